/*
 * Builds the frozen list of control definitions once, when the module loads. Each row passes
 * through define, which fills in the shared fields and has withControlGroup add the folder, the
 * sort order and the preset scope, so a row with surfaces that are refused makes the import itself
 * throw. Defaults and several bounds are read from the engine's constants, and a change there
 * reaches the table without an edit here. A row's position and its controlOrder are separate:
 * within a group the sidebar sorts by controlOrder, and position decides where that is absent.
 */
import {
  CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS,
  CYMATIC_OBSERVER_REFERENCE,
} from '../render/observerCalibration';
import { MIN_PRESENTATION_RAYMARCH_STEPS } from '../render/raymarchSteps';
import { AUDIO_DEFAULTS } from '../sources/audioDefaults';
import type { ControlKey } from './controlValues';
import {
  ALL_METHODS,
  BLOOM_ENHANCER_LIMITS,
  CONTROL_GROUPS,
  CONTROL_PRESET_SCOPES,
  CONTROL_STATUSES,
  type ControlDeclaration,
  type ControlDefinition,
  type ControlGroup,
  LISTENER_CONTROL_SURFACES,
  methodsFor,
  SHARED_CONTROL_SURFACES,
  withControlGroup,
} from './controlVocabulary';
import {
  AUDIT_DEFAULTS,
  RAYMARCH_DEFAULTS,
  REACTIVITY_DEFAULTS,
  RENDER_DEFAULTS,
  SIMULATION_DEFAULTS,
} from './defaults';
import { VISUALIZATION_METHODS } from './visualizationMethod';

/**
 * These are the fields that a row may leave out because define supplies them. The two lists have
 * to change together: a field named here without a default in define would leave the merged object
 * short of a required property, and it would no longer compile, while a default for a field that
 * isn't named here would spare no row from stating it. Most rows rely on all or some of them:
 * bloomEnabled states none, densityGain states its methods, and traaEnabled states both methods
 * and status.
 */
type CommonFields = 'surfaces' | 'methods' | 'status';
/**
 * The common fields are removed first and then added back as optional, because intersecting a
 * required property with an optional one would leave it required. Everything else keeps the
 * strictness of ControlDeclaration, so a row without a key, label, title or defaultValue doesn't
 * compile. The key must be a ControlKey, so a new control first needs its seed in the types behind
 * ControlValues. The key inside visibleWhen is a plain string, however: the compiler won't notice
 * a misspelt one there, and the table's test looks it up instead.
 */
type ControlRow = Omit<ControlDeclaration<ControlKey>, CommonFields> &
  Partial<Pick<ControlDeclaration, CommonFields>>;

/** One row of the table. What most controls share is said once, here. */
function define(group: ControlGroup, row: ControlRow): ControlDefinition<ControlKey> {
  // The row is spread last, so its own fields win: outputBackgroundColor replaces the shared
  // surfaces with the listener's. Leave a field out rather than setting it to undefined, which
  // would overwrite the default as well. Surfaces must be one of the exported lists, since
  // withControlGroup compares by identity. For densityGain the result has folder 'Volume',
  // groupOrder 30 and status 'live', and its scope becomes 'look' because neither row nor group
  // names one. The freeze comes after the join, on the finished object, and is shallow: it doesn't
  // reach into binding or visibleWhen.
  return Object.freeze(
    withControlGroup(
      { surfaces: SHARED_CONTROL_SURFACES, methods: ALL_METHODS, status: CONTROL_STATUSES.live, ...row },
      group,
    ),
  );
}

/**
 * The group passed to define settles more than the heading. It also gives the group's sort order
 * and the scope for rows that name none, so moving bloomRadius from appearance to diagnostics
 * would turn its scope from 'look' to 'device' and stop it counting as part of the look. Seven of
 * the eight groups are taken, as no row belongs to presetsArea. Within this module the name
 * performance means the control group and hides the global timing object. Values of controlOrder
 * are compared within a group, and their gaps, such as 10 to 30 in volume, leave room for new
 * rows.
 */
const { input, volume, appearance, logo, motion, performance, diagnostics } = CONTROL_GROUPS;

/**
 * Every control that a person can set. The order is part of the contract: stored settings, the values handed
 * to an output stage and controls without an order of their own follow it.
 */
export const CONTROL_DEFINITIONS: readonly ControlDefinition<ControlKey>[] = Object.freeze([
  define(input, {
    key: 'liveInputAnalysisClass',
    label: 'Input type',
    title: 'Describe the capture setup or let Tessel detect the input type automatically',
    defaultValue: AUDIO_DEFAULTS.liveInputAnalysisClass,
    binding: { options: { Auto: 'auto', 'Line Feed': 'line-feed', 'Acoustic Mic': 'acoustic-mic' } },
    sidebarHidden: true,
  }),
  define(input, {
    key: 'liveInputAcousticIntent',
    label: 'Tuned for',
    title: 'Describe whether the microphone is capturing music in the room or voice',
    defaultValue: AUDIO_DEFAULTS.liveInputAcousticIntent,
    binding: { options: { Ambient: 'ambient', Vocal: 'vocal' } },
    sidebarHidden: true,
  }),
  define(input, {
    key: 'echoCancellation',
    label: 'Echo cancellation',
    title:
      'Suppress speaker bleed and room echo from mic input — helpful when using speakers, but may color the audio spectrum',
    defaultValue: AUDIO_DEFAULTS.echoCancellation,
    sidebarHidden: true,
  }),
  define(input, {
    key: 'noiseSuppression',
    label: 'Noise suppression',
    title:
      'Filter out steady background noise before analysis — good for noisy rooms, but can soften quieter harmonics',
    defaultValue: AUDIO_DEFAULTS.noiseSuppression,
    sidebarHidden: true,
  }),
  define(input, {
    key: 'autoGainControl',
    label: 'Automatic gain',
    title:
      'Automatically normalize mic volume — convenient for speech, but flattens dynamics for visualization',
    defaultValue: AUDIO_DEFAULTS.autoGainControl,
    sidebarHidden: true,
  }),
  define(volume, {
    key: 'volumeShape',
    label: 'Shape',
    title: 'Clip the rectangular cymatic field to a sphere, or reveal its full cubic domain',
    defaultValue: SIMULATION_DEFAULTS.volumeShape,
    methods: methodsFor('shared'),
    binding: { options: { Sphere: 'sphere', Cube: 'cube' } },
    controlOrder: 5,
  }),
  define(volume, {
    key: 'boundaryMode',
    label: 'Boundary',
    title:
      'Choose whether the modal family behaves like a reflective boundary (Neumann) or a fixed node at the boundary (Dirichlet)',
    defaultValue: SIMULATION_DEFAULTS.boundaryMode,
    methods: methodsFor('shared'),
    binding: { options: { Neumann: 'neumann', Dirichlet: 'dirichlet' } },
    controlOrder: 10,
  }),
  define(volume, {
    key: 'densityGain',
    label: 'Material Density',
    title: "Scales the luminous cymatic carrier's emission and extinction without changing acoustic topology",
    defaultValue: RAYMARCH_DEFAULTS.densityGain,
    methods: methodsFor('shared'),
    binding: { min: 0.1, max: 4, step: 0.01 },
    controlOrder: 30,
  }),
  define(volume, {
    key: 'laserDeflectionGain',
    label: 'Laser Bending',
    title:
      'How strongly laser rays bend through the acoustic pressure field, changing caustic placement and concentration',
    defaultValue: RAYMARCH_DEFAULTS.laserDeflectionGain,
    methods: methodsFor('raymarchOnly'),
    binding: { min: 0, max: 1.2, step: 0.01 },
    controlOrder: 45,
  }),
  define(volume, {
    key: 'raymarchSteps',
    presetScope: CONTROL_PRESET_SCOPES.device,
    label: 'Max Samples',
    title:
      'Maximum analytic camera-ray sample budget; Auto and Custom profiles may use fewer samples to hold their target frame rate',
    defaultValue: RAYMARCH_DEFAULTS.raymarchSteps,
    methods: methodsFor('volume'),
    binding: { min: MIN_PRESENTATION_RAYMARCH_STEPS, max: 192, step: 1 },
    controlOrder: 60,
  }),
  define(appearance, {
    key: 'volumeColor',
    label: 'Volume Color',
    title: 'Main color of the volume interior',
    defaultValue: RENDER_DEFAULTS.volumeColor,
    binding: { view: 'color' },
    visibleWhen: { key: 'colorMode', value: 'static' },
    controlOrder: 20,
  }),
  define(appearance, {
    key: 'surfaceColor',
    label: 'Caustic Color',
    title: 'Color of focused laser irradiance revealed by the tracer',
    defaultValue: RENDER_DEFAULTS.surfaceColor,
    binding: { view: 'color' },
    visibleWhen: { key: 'colorMode', value: 'static' },
    controlOrder: 30,
  }),
  define(appearance, {
    key: 'outputBackgroundColor',
    surfaces: LISTENER_CONTROL_SURFACES,
    label: 'Background Color',
    title: 'Color behind the visualization in Listener and on the web',
    defaultValue: RENDER_DEFAULTS.outputBackgroundColor,
    binding: { view: 'color' },
    controlOrder: 150,
  }),
  define(appearance, {
    key: 'colorMode',
    label: 'Color Mode',
    title:
      'Static uses your chosen colors; Spectral maps the persistent cymatic phase field through its cyclic palette',
    defaultValue: RENDER_DEFAULTS.colorMode,
    binding: { options: { Static: 'static', Spectral: 'spectral' } },
    controlOrder: 10,
  }),
  define(appearance, {
    key: 'spectralChroma',
    label: 'Spectral Chroma',
    title: 'Controls spectral color vividness at constant luminance without blending in static colors',
    defaultValue: RENDER_DEFAULTS.spectralChroma,
    binding: { min: 0, max: 1, step: 0.01 },
    visibleWhen: { key: 'colorMode', value: 'spectral' },
    controlOrder: 40,
  }),
  define(appearance, {
    key: 'holographicIntensity',
    label: 'Caustic Strength',
    title:
      'Scales the camera-visible focused-light lane without changing the acoustic field, ray bending, or material extinction',
    defaultValue: RAYMARCH_DEFAULTS.holographicIntensity,
    methods: methodsFor('raymarchOnly'),
    binding: { min: 0, max: 1, step: 0.01 },
    controlOrder: 50,
  }),
  define(appearance, {
    key: 'holographicFresnelPower',
    label: 'Laser Focus',
    title:
      'Controls finite-source angular spread: higher focus produces narrower caustic folds without changing the acoustic field',
    defaultValue: RAYMARCH_DEFAULTS.holographicFresnelPower,
    methods: methodsFor('raymarchOnly'),
    binding: { min: 0.5, max: 32, step: 0.1 },
    controlOrder: 70,
  }),
  define(logo, {
    key: 'idleLogoIntensity',
    label: 'Logo Intensity',
    title: 'Brightness of the idle logo shown when no audio is playing',
    defaultValue: RENDER_DEFAULTS.idleLogoIntensity,
    binding: { min: 0, max: 0.25, step: 0.005 },
    controlOrder: 10,
  }),
  define(logo, {
    key: 'idleLogoSize',
    label: 'Logo Size',
    title: 'Size of the 3D idle logo shown when no audio is playing',
    defaultValue: RENDER_DEFAULTS.idleLogoSize,
    binding: { min: 0.1, max: 2, step: 0.01 },
    controlOrder: 20,
  }),
  define(logo, {
    key: 'idleLogoColor',
    label: 'Logo Color',
    title: 'Color of the 3D idle logo shown when no audio is playing',
    defaultValue: RENDER_DEFAULTS.idleLogoColor,
    binding: { view: 'color' },
    controlOrder: 30,
  }),
  define(logo, {
    key: 'idleLogoRotationMode',
    label: 'Logo Rotation',
    title: 'Manual = rotate the idle logo at the speed below; Off = keep the idle logo stationary',
    defaultValue: RENDER_DEFAULTS.idleLogoRotationMode,
    binding: { options: { Manual: 'manual', Off: 'off' } },
    controlOrder: 40,
  }),
  define(logo, {
    key: 'idleLogoRotationSpeed',
    label: 'Logo Rotation Speed',
    title: 'Idle-logo spin speed in Manual mode — negative values reverse direction',
    defaultValue: RENDER_DEFAULTS.idleLogoRotationSpeed,
    binding: { min: -12, max: 12, step: 0.01 },
    visibleWhen: { key: 'idleLogoRotationMode', value: 'manual' },
    controlOrder: 50,
  }),
  define(motion, {
    key: 'rotationMode',
    label: 'Rotation Mode',
    title:
      'Audio = cymatic render rotates with the music; Manual = set a fixed speed below; Off = stationary',
    defaultValue: RENDER_DEFAULTS.rotationMode,
    methods: methodsFor('raymarchOnly'),
    binding: { options: { Audio: 'audio', Manual: 'manual', Off: 'off' } },
    controlOrder: 10,
  }),
  define(motion, {
    key: 'rotationSpeed',
    label: 'Manual Spin Speed',
    title: 'Cymatic-render spin speed in Manual rotation mode — negative values reverse direction',
    defaultValue: RENDER_DEFAULTS.rotationSpeed,
    methods: methodsFor('raymarchOnly'),
    binding: { min: -12, max: 12, step: 0.01 },
    visibleWhen: { key: 'rotationMode', value: 'manual' },
    controlOrder: 20,
  }),
  define(motion, {
    key: 'motionAmount',
    label: 'Audio Rotation Amount',
    title: "How strongly audio drives the scene's rotation in Audio mode",
    defaultValue: REACTIVITY_DEFAULTS.motionAmount,
    binding: { min: 0, max: 3, step: 0.01 },
    controlOrder: 30,
  }),
  define(motion, {
    key: 'patternPersistenceSeconds',
    label: 'Pattern Persistence',
    title:
      'How long cymatic geometry remains visible while it deforms into the next pattern. Higher values are steadier but can overlap more.',
    defaultValue: CYMATIC_OBSERVER_REFERENCE.geometryExposureSeconds,
    methods: methodsFor('raymarchOnly'),
    binding: {
      min: CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS.minimumSeconds,
      max: CYMATIC_OBSERVER_GEOMETRY_EXPOSURE_LIMITS.maximumSeconds,
      step: 0.05,
    },
    controlOrder: 40,
  }),
  define(appearance, {
    key: 'bloomEnabled',
    label: 'Bloom',
    title: 'Optional soft optical halo. Leave off for the sharp scene-radiance render.',
    defaultValue: RENDER_DEFAULTS.bloomEnabled,
    controlOrder: 110,
  }),
  define(appearance, {
    key: 'bloomStrength',
    label: 'Bloom Strength',
    title: 'How bright the bounded highlight halo is',
    defaultValue: RENDER_DEFAULTS.bloomStrength,
    binding: { min: 0, max: BLOOM_ENHANCER_LIMITS.maximumStrength, step: 0.01 },
    controlOrder: 120,
  }),
  define(appearance, {
    key: 'bloomRadius',
    label: 'Bloom Radius',
    title: 'How far the bounded highlight halo spreads',
    defaultValue: RENDER_DEFAULTS.bloomRadius,
    binding: { min: 0, max: BLOOM_ENHANCER_LIMITS.maximumRadius, step: 0.01 },
    controlOrder: 130,
  }),
  define(appearance, {
    key: 'bloomThreshold',
    label: 'Bloom Threshold',
    title:
      'Minimum brightness before a region contributes to bloom — raise to limit it to the brightest highlights',
    defaultValue: RENDER_DEFAULTS.bloomThreshold,
    methods: methodsFor('shared'),
    binding: { min: BLOOM_ENHANCER_LIMITS.minimumThreshold, max: 1, step: 0.01 },
    controlOrder: 140,
  }),
  define(appearance, {
    key: 'backgroundColor',
    label: 'Background',
    title: 'Legacy transparent-preview backdrop retained for saved presets',
    defaultValue: RENDER_DEFAULTS.backgroundColor,
    binding: { view: 'color' },
    sidebarHidden: true,
    publicReferenceHidden: true,
  }),
  define(performance, {
    key: 'renderQualityPreset',
    label: 'Profile',
    title:
      'Auto adapts analytic camera-ray samples toward 60 FPS, Custom uses your Target FPS, and Max Quality leaves the sample budget ungoverned.',
    defaultValue: RENDER_DEFAULTS.renderQualityPreset,
    binding: { view: 'segmented', options: { Auto: 'auto', Custom: 'custom', Max: 'max-quality' } },
    controlOrder: 10,
  }),
  define(performance, {
    key: 'customTargetFps',
    label: 'Target FPS',
    title: 'Used when Profile is Custom to set performer cadence and the adaptive raymarch target.',
    defaultValue: RENDER_DEFAULTS.customTargetFps,
    binding: { min: 24, max: 240, step: 1 },
    visibleWhen: { key: 'renderQualityPreset', value: 'custom' },
    controlOrder: 20,
  }),
  define(performance, {
    key: 'performanceHudEnabled',
    label: 'HUD',
    title: 'Shows FPS and render resolution on screen',
    defaultValue: RENDER_DEFAULTS.performanceHudEnabled,
    pinnedPlacement: 'section-header',
    controlOrder: 30,
  }),
  define(volume, {
    key: 'visualizationMethod',
    label: 'Visualizer',
    title: 'Visualization method (single 3D Volume raymarch renderer)',
    defaultValue: VISUALIZATION_METHODS.raymarch,
    sidebarHidden: true,
    publicReferenceHidden: true,
  }),
  define(motion, {
    key: 'cameraLocked',
    presetScope: CONTROL_PRESET_SCOPES.device,
    label: 'Lock Camera',
    title: 'Lock the camera so orbit drag cannot accidentally move the view',
    defaultValue: RENDER_DEFAULTS.cameraLocked,
    sidebarHidden: true,
    publicReferenceHidden: true,
  }),
  define(diagnostics, {
    key: 'traaEnabled',
    label: 'TRAA',
    title:
      'Toggle temporal anti-aliasing for diagnostics. Disable only when isolating render latency, shimmer, or post-process cost.',
    defaultValue: RENDER_DEFAULTS.traaEnabled,
    methods: methodsFor('raymarchOnly'),
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'smaaEnabled',
    label: 'SMAA',
    title: 'Toggle screen-space morphological anti-aliasing on the final output for visual A/B comparison.',
    defaultValue: RENDER_DEFAULTS.smaaEnabled,
    publicReferenceHidden: true,
  }),
  define(diagnostics, {
    key: 'auditEnabled',
    label: 'Capture Debug Data',
    title: 'Record per-frame debug data for the active analysis and renderer.',
    defaultValue: AUDIT_DEFAULTS.auditEnabled,
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'freezeModeSlots',
    label: 'Freeze Pattern',
    title: 'Hold the current modal pattern in place instead of updating it from live audio.',
    defaultValue: AUDIT_DEFAULTS.freezeModeSlots,
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'forceWebGLFallbackTest',
    label: 'Force WebGL2',
    title:
      'Restart the renderer on the WebGL2 fallback path for compatibility testing. This remounts the canvas.',
    defaultValue: AUDIT_DEFAULTS.forceWebGLFallbackTest,
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'suppressPlaybackTelemetry',
    label: 'Suppress Playback Telemetry',
    title:
      'Pause per-frame devtools snapshots and console audit logs during playback. Rendering quality and frame cadence are unchanged.',
    defaultValue: AUDIT_DEFAULTS.suppressPlaybackTelemetry,
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'cavityGeometry',
    label: 'Cavity Geometry',
    title:
      'Choose which cavity geometry to request for diagnostics. Spherical is wired through the pipeline, but the renderer still falls back to the rectangular basis today.',
    defaultValue: SIMULATION_DEFAULTS.cavityGeometry,
    methods: methodsFor('raymarchOnly'),
    binding: { options: { Rectangular: 'rectangular', Spherical: 'spherical' } },
    status: CONTROL_STATUSES.debugOnly,
    sidebarHidden: true,
    publicReferenceHidden: true,
  }),
  define(diagnostics, {
    key: 'injectTestTone',
    label: 'Inject Tone',
    title: 'Replace live audio with a synthetic test tone so you can inspect a known, repeatable input.',
    defaultValue: AUDIT_DEFAULTS.injectTestTone,
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'testToneHz',
    label: 'Tone Hz',
    title:
      'Frequency of the injected test tone in Hz. Low values inspect renderable patterns; high values exercise bandwidth-limit diagnostics.',
    defaultValue: AUDIT_DEFAULTS.testToneHz,
    binding: { min: 40, max: 16000, step: 1 },
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'testToneSignal',
    label: 'Tone Signal',
    title: 'Choose whether the injected test signal is a pure sine or an explicit harmonic series.',
    defaultValue: AUDIT_DEFAULTS.testToneSignal,
    binding: { options: { 'Pure Sine': 'pure-sine', 'Harmonic Series': 'harmonic-series' } },
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'testToneAmplitude',
    label: 'Tone Amp',
    title: 'How strongly the injected test tone excites the pattern.',
    defaultValue: AUDIT_DEFAULTS.testToneAmplitude,
    binding: { min: 0, max: 1, step: 0.01 },
    status: CONTROL_STATUSES.debugOnly,
  }),
  define(diagnostics, {
    key: 'logEveryFrames',
    label: 'Log Frames',
    title: 'Write a debug snapshot to the browser console every N frames. Use 1 for every frame.',
    defaultValue: AUDIT_DEFAULTS.logEveryFrames,
    binding: { min: 1, max: 240, step: 1 },
    status: CONTROL_STATUSES.debugOnly,
  }),
]);
