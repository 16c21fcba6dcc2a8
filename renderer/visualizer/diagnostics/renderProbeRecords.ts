import type { ObserverStateSnapshot } from '../field/observerBakeRecords';

export const RENDER_PROBE_SCHEMA_VERSION = 'tessel-render-probe-v3';

/** Figures of the plasma material that a probe could measure. */
export const PLASMA_PROBE_METRICS = [
  'plasmaProbeLocalRadiance',
  'plasmaProbePersistence',
  'plasmaProbeOrganizedDensity',
  'plasmaProbeExtinction',
  'plasmaProbePreBloomRadiance',
  'plasmaProbePostBloomRisk',
  'plasmaProbeBloomAmplification',
] as const;

export type PlasmaProbeMetric = (typeof PLASMA_PROBE_METRICS)[number];

/** One look at what the renderer knows of the frame it is drawing; the basis of probe samples. */
export interface RenderProbeSnapshot {
  schemaVersion: typeof RENDER_PROBE_SCHEMA_VERSION;
  capturedAtMs: number | null;
  health: {
    available: boolean;
    activeCandidate: boolean;
    status: 'available' | 'unavailable';
    unavailableReason: 'material-readback-unavailable' | null;
  };
  state: {
    renderAuthority: boolean;
    sourcePhase: string | null;
    familyCount: number;
    shellCount: number;
    normalizationEnergy: number | null;
    latestAcceptedEndSample: number | null;
    observerConsumedEndSample: number | null;
    basisCompileCount: number;
    observationUploadCount: number;
    presentationFailure: string | null;
  };
  material: Record<PlasmaProbeMetric, number | null>;
  visual: {
    volumeVisible: boolean;
    idleOverlayVisible: boolean;
    bloomEnabled: boolean;
    screenshotMetricSource: null;
  };
}

export type ProbeSampleClass =
  | 'presentation-failed'
  | 'model-unavailable'
  | 'observer-pending'
  | 'render-hidden'
  | 'source-held'
  | 'source-draining'
  | 'active';

/** One recorded frame: what came in, what the observer had, and what was drawn. */
export interface RenderProbeSample {
  readonly tMs: number;
  readonly input: {
    readonly sourceGeneration: number | null;
    readonly inputEndSample: number | null;
    readonly preparationDelayFrames: number | null;
  };
  readonly frame: RenderProbeSnapshot['state'];
  readonly observer: Partial<ObserverStateSnapshot>;
  readonly render: RenderProbeSnapshot['visual'] & RenderProbeSnapshot['material'];
  readonly probe: RenderProbeSnapshot;
  readonly classification: ProbeSampleClass;
}
