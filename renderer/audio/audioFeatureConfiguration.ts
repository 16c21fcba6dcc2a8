/*
 * Completes and checks the settings of the analysis, and turns such values into text by which two
 * of them can be compared.
 */
import {
  type BoundaryMode,
  CAVITY_ACOUSTIC_DEFAULTS,
  type CavityAcousticScale,
  DEFAULT_EXPOSURE_SECONDS,
} from '#engine';

/** The cavity that a page's sound is analysed with, and how long its moments remember. */
export interface AudioFeatureConfiguration {
  readonly boundaryMode: BoundaryMode;
  readonly exposureSeconds: number;
  readonly cavityAcousticScale: CavityAcousticScale;
}

export interface AudioFeatureConfigurationInput {
  readonly boundaryMode?: string;
  readonly exposureSeconds?: number;
  readonly cavityAcousticScale?: Partial<CavityAcousticScale>;
}

export function resolveAudioFeatureConfiguration({
  boundaryMode = 'neumann',
  exposureSeconds = DEFAULT_EXPOSURE_SECONDS,
  cavityAcousticScale,
}: AudioFeatureConfigurationInput = {}): AudioFeatureConfiguration {
  // The comparison with zero alone would let NaN and Infinity through, hence the finite check as
  // well.
  const hasKnownWalls = boundaryMode === 'neumann' || boundaryMode === 'dirichlet';
  if (!hasKnownWalls || !Number.isFinite(exposureSeconds) || exposureSeconds <= 0)
    throw new RangeError('Invalid broadband apparatus configuration');
  // The scale is merged field by field, so a caller may give one of its fields and keep the
  // defaults of the others.
  return {
    boundaryMode,
    exposureSeconds,
    cavityAcousticScale: { ...CAVITY_ACOUSTIC_DEFAULTS, ...cavityAcousticScale },
  };
}

/** The same text for the same values, in whatever order their keys were written. */
export function signature(value: unknown): string {
  // JSON has no text for undefined, so the word stands in for it.
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'undefined';
  const entries = Object.entries(value).sort(([left], [right]) => (left < right ? -1 : 1));
  // Sorting happens at each depth: {b: 1, a: {d: 2, c: 3}} gives {"a":{"c":3,"d":2},"b":1}.
  return `{${entries.map(([key, entry]) => `${JSON.stringify(key)}:${signature(entry)}`).join(',')}}`;
}
