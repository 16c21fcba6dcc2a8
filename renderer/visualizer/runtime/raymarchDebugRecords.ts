import type { ObservationHistorySnapshot } from '../field/observationHistory';
import type { ObserverStateSnapshot } from '../field/observerBakeRecords';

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
  observationHistory: ObservationHistorySnapshot | null;
  observationDiscontinuity: ObservationDiscontinuity | null;
  observer: ObserverStateSnapshot;
  presentationFailure: string | null;
}
