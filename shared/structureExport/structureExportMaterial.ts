/*
 * Defines the colouring that goes out with a state, and offers two ways to deal with unknown
 * input. Normalizing turns any value into a complete material, while the guard accepts only one
 * that is complete already.
 */
import { clamp01, isRecord, parseHexColor } from '#engine';

/** How the exported state is coloured, each part of a colour from 0 to 1. */
export interface StructureExportMaterial {
  readonly colorMode: 'spectral' | 'static';
  readonly colorSpace: 'srgb';
  readonly volumeColorRgb: readonly number[];
  readonly surfaceColorRgb: readonly number[];
  readonly spectralChroma: number;
}

/**
 * Strings aren't converted: '0.5' is refused, as are NaN and 1.2.
 */
const isPart = (value: unknown): value is number =>
  Number.isFinite(value) && (value as number) >= 0 && (value as number) <= 1;
const isColor = (value: unknown): value is readonly number[] =>
  Array.isArray(value) && value.length === 3 && value.every(isPart);

/**
 * An array of three is repaired part by part: [2, NaN, 0.5] with the fallback [0, 0, 0] gives [1,
 * 0, 0.5]. Anything else is read as a hex colour or replaced by a copy of the fallback.
 */
function normalizeColor(value: unknown, fallback: readonly number[]): readonly number[] {
  if (Array.isArray(value) && value.length === 3)
    return value.map((part, index) => (Number.isFinite(part) ? clamp01(part) : fallback[index]!));
  return parseHexColor(value) ?? [...fallback];
}

/**
 * The fields have a fixed order, which matters because the result is also turned into JSON and
 * compared as text.
 */
export function normalizeStructureExportMaterial(value: unknown): StructureExportMaterial {
  const controls = isRecord(value) ? value : {};
  return {
    colorMode: controls.colorMode === 'spectral' ? 'spectral' : 'static',
    colorSpace: 'srgb',
    volumeColorRgb: normalizeColor(controls.volumeColorRgb, [0, 0, 0]),
    surfaceColorRgb: normalizeColor(controls.surfaceColorRgb, [1, 1, 1]),
    spectralChroma: Number.isFinite(controls.spectralChroma) ? clamp01(controls.spectralChroma as number) : 1,
  };
}

export function isStructureExportMaterial(value: unknown): value is StructureExportMaterial {
  return (
    isRecord(value) &&
    (value.colorMode === 'spectral' || value.colorMode === 'static') &&
    value.colorSpace === 'srgb' &&
    isColor(value.volumeColorRgb) &&
    isColor(value.surfaceColorRgb) &&
    isPart(value.spectralChroma)
  );
}
