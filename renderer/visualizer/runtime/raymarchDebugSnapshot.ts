/** What the observation history says about itself when asked. */
export interface ObservationHistoryReading {
  capacity: number;
  queued: number;
  accepted: number;
  consumed: number;
  highWaterMark: number;
  fault: string | null;
}

/** How far the observer's fixed clock has come, and whether it remembers anything yet. */
export interface ObserverReading {
  hasHistory: boolean;
  stepIndex: number | null;
  checkpointKey: string | null;
  checkpointStepIndex: number | null;
}

/** A gap in the sound that the picture has followed: the queue overflowed, and the picture started over. */
export interface ObservationDiscontinuity {
  readonly count: number;
  readonly reason: 'observation-history-overflow';
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
  readonly topologyRevision: number;
  readonly firstDiscardedEndSample: number;
  readonly overflowEndSample: number;
  /** End of the first observation after the gap; null until one was admitted. */
  readonly resumedEndSample: number | null;
}

export const RENDER_QUANTITY_LEDGER_VERSION = 'broadband-observer-quantity-v13';
export const OPTICAL_FIELD_REPRESENTATION =
  'complete-broadband-moment-gorkov-field-fixed-scale-space-persistent-topology-u0-observer';
export const SPECTRAL_PHASE_REPRESENTATION = 'observer-phase-cache-filtered-rgb-companion';

/** What the raymarch runtime shows and why, rebuilt with every tick for diagnostics, probes and audits. */
export interface RaymarchDebugSnapshot {
  renderQuantityLedgerVersion: string;
  opticalFieldRepresentation: string;
  spectralPhaseRepresentation: string;
  volumeVisible: boolean;
  idleOverlayVisible: boolean;
  protocolVersion: number | null;
  familyCount: number;
  shellCount: number;
  normalizationEnergy: number | null;
  latestAcceptedEndSample: number | null;
  observationEndSample: number | null;
  sourcePhase: string | null;
  renderAuthority: boolean;
  presentationReady: boolean;
  preparationPending: boolean;
  preparationError: string | null;
  basisCompileCount: number;
  observationUploadCount: number;
  derivedTextureBytes: number;
  observationHistory: ObservationHistoryReading | null;
  observationDiscontinuity: ObservationDiscontinuity | null;
  observer: ObserverReading;
  presentationFailure: string | null;
}
