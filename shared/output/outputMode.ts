import { RENDER_DEFAULTS } from '#engine';

/** Opaque lays the visual over the background colour; transparent keeps the scene's own alpha for a compositor. */
export const OUTPUT_MODES = Object.freeze({ transparent: 'transparent', opaque: 'opaque' });
export type OutputMode = (typeof OUTPUT_MODES)[keyof typeof OUTPUT_MODES];

export function normalizeOutputMode(value: unknown): OutputMode {
  return value === OUTPUT_MODES.transparent ? value : RENDER_DEFAULTS.outputMode;
}
