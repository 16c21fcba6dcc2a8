import type { AUDIO_DEFAULTS } from '../sources/audioDefaults';
import type {
  AUDIT_DEFAULTS,
  RAYMARCH_DEFAULTS,
  REACTIVITY_DEFAULTS,
  RENDER_DEFAULTS,
  SIMULATION_DEFAULTS,
} from './defaults';
import type { VisualizationMethod } from './visualizationMethod';

/** The value of every control, by its key: what a page holds, applies and hands on. */
export type ControlValues = {
  -readonly [Key in keyof ControlSeeds]: ControlSeeds[Key];
};
export type ControlKey = keyof ControlValues;

type ControlSeeds = typeof AUDIO_DEFAULTS &
  Omit<typeof SIMULATION_DEFAULTS, 'radius' | 'cavityAcousticScale'> &
  Omit<typeof RENDER_DEFAULTS, 'outputMode'> &
  typeof REACTIVITY_DEFAULTS &
  typeof RAYMARCH_DEFAULTS &
  typeof AUDIT_DEFAULTS & { patternPersistenceSeconds: number; visualizationMethod: VisualizationMethod };
