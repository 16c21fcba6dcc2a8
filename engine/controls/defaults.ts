import { CAVITY_ACOUSTIC_DEFAULTS } from '../acoustics/cavityDefaults';
import { DEFAULT_REQUESTED_CAVITY_GEOMETRY } from '../acoustics/cavityGeometry';
import { DEFAULT_PERFORMANCE_PROFILE } from '../render/performanceProfile';
import { table } from '../table';
import { TEST_TONE_SIGNALS, type TestToneSignal } from './testToneSignals';
import { VOLUME_SHAPES, type VolumeShape } from './volumeShape';

export type RotationMode = 'audio' | 'manual' | 'off';
export type IdleLogoRotationMode = 'manual' | 'off';
type ColorMode = 'static' | 'spectral';

// Each table seeds the controls of the same names, unless a table or a field says otherwise.

export const SIMULATION_DEFAULTS = table({
  /** The drawn radius, in scene units; no control. */
  radius: 3,
  /** No control. */
  cavityAcousticScale: CAVITY_ACOUSTIC_DEFAULTS,
  boundaryMode: 'neumann' as 'neumann' | 'dirichlet',
  cavityGeometry: DEFAULT_REQUESTED_CAVITY_GEOMETRY,
  volumeShape: VOLUME_SHAPES.sphere as VolumeShape,
});

export const RENDER_DEFAULTS = table({
  rotationMode: 'off' as RotationMode,
  rotationSpeed: 4.78,
  idleLogoIntensity: 0.04,
  idleLogoSize: 1,
  idleLogoColor: '#f7fdff',
  idleLogoRotationMode: 'manual' as IdleLogoRotationMode,
  idleLogoRotationSpeed: 2.5,
  /** An older backdrop, kept for the presets that hold it. */
  backgroundColor: '#000000',
  renderQualityPreset: DEFAULT_PERFORMANCE_PROFILE,
  customTargetFps: 60,
  volumeColor: '#5be3f4',
  surfaceColor: '#5be3f4',
  colorMode: 'spectral' as ColorMode,
  spectralChroma: 1,
  /** No control: whoever mounts a renderer decides it. */
  outputMode: 'opaque' as 'opaque' | 'transparent',
  outputBackgroundColor: '#000000',
  bloomEnabled: true,
  bloomStrength: 0.5,
  bloomRadius: 0,
  bloomThreshold: 1,
  smaaEnabled: true,
  performanceHudEnabled: false,
  traaEnabled: false,
  cameraLocked: false,
});

export const REACTIVITY_DEFAULTS = table({ motionAmount: 0.88 });

/** The retired beat pulse. Nothing reads it any more but the migration of settings that still hold it. */
export const BEAT_DEFAULTS = table({
  beatSensitivity: 0.78,
  lowBandFloor: 0.05,
  refractoryMs: 140,
  thresholdSmoothingMs: 250,
  pulseEnabled: true,
  pulseAmount: 0.055,
  pulseDecayMs: 180,
});

export const RAYMARCH_DEFAULTS = table({
  raymarchSteps: 70,
  densityGain: 3.5,
  laserDeflectionGain: 1.2,
  holographicIntensity: 1,
  holographicFresnelPower: 10,
});

export const AUDIT_DEFAULTS = table({
  auditEnabled: false,
  freezeModeSlots: false,
  forceWebGLFallbackTest: false,
  suppressPlaybackTelemetry: false,
  injectTestTone: false,
  testToneSignal: TEST_TONE_SIGNALS.pureSine as TestToneSignal,
  testToneHz: 440,
  testToneAmplitude: 0.5,
  logEveryFrames: 30,
});
