/*
 * Holds the fixed sizes of the program picture and maps any value to one of them. The preset table
 * is the single source: the key type, the valid keys and the menu options are derived from it.
 * Lookups pass through the normaliser first, so an unknown key gives the 1080p preset, not
 * undefined.
 */
import { table } from '#engine';

/** A size of the program picture, in pixels, with the name that menus show. */
interface OutputResolutionPreset {
  readonly width: number;
  readonly height: number;
  readonly label: string;
}

export function createOutputResolutionPreset(
  width: number,
  height: number,
  label: string,
): OutputResolutionPreset {
  return table({ width, height, label });
}

export const OUTPUT_RESOLUTION_PRESETS = table({
  '720p': createOutputResolutionPreset(1280, 720, '720p'),
  '1080p': createOutputResolutionPreset(1920, 1080, '1080p'),
  '1440p': createOutputResolutionPreset(2560, 1440, '1440p'),
  '2160p': createOutputResolutionPreset(3840, 2160, 'UHD 4K · 16:9'),
  dci4k: createOutputResolutionPreset(4096, 2160, 'DCI 4K · 256:135'),
});
export type OutputResolutionPresetKey = keyof typeof OUTPUT_RESOLUTION_PRESETS;

const KEYS = Object.keys(OUTPUT_RESOLUTION_PRESETS) as OutputResolutionPresetKey[];

export const DEFAULT_OUTPUT_RESOLUTION_PRESET: OutputResolutionPresetKey = '1080p';
export const VALID_RESOLUTION_PRESET_KEYS: ReadonlySet<string> = new Set(KEYS);
export const OUTPUT_RESOLUTION_PRESET_OPTIONS: readonly {
  readonly value: OutputResolutionPresetKey;
  readonly label: string;
}[] = Object.freeze(KEYS.map((value) => table({ value, label: OUTPUT_RESOLUTION_PRESETS[value].label })));

export function normalizeOutputResolutionPreset(value: unknown): OutputResolutionPresetKey {
  // Searching the key list keeps inherited names out: 'toString' matches nothing and becomes
  // '1080p', while an `in` check on an ordinary object would accept it.
  return KEYS.find((key) => key === value) ?? DEFAULT_OUTPUT_RESOLUTION_PRESET;
}

export function getOutputResolutionPreset(value: unknown): OutputResolutionPreset {
  return OUTPUT_RESOLUTION_PRESETS[normalizeOutputResolutionPreset(value)];
}
