import type { RendererFeatureFrame } from '#engine';
import type { ObservationHistorySnapshot } from '../field/observationHistory';
import type { ObserverStateSnapshot } from '../field/observerBakeRecords';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';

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
  observationHistory: ObservationHistorySnapshot | null;
  observationDiscontinuity: ObservationDiscontinuity | null;
  observer: ObserverStateSnapshot;
  presentationFailure: string | null;
}

export function buildRaymarchDebugSnapshot(
  state: RaymarchRuntimeState,
  frame: RendererFeatureFrame | null,
): RaymarchDebugSnapshot {
  const field = state.fieldSource.read();
  const { preparation } = state;
  return {
    renderQuantityLedgerVersion: RENDER_QUANTITY_LEDGER_VERSION,
    opticalFieldRepresentation: OPTICAL_FIELD_REPRESENTATION,
    spectralPhaseRepresentation: SPECTRAL_PHASE_REPRESENTATION,
    volumeVisible: state.volumeMesh.visible,
    idleOverlayVisible: state.idleOverlay.visible,
    protocolVersion: frame?.topology.protocolVersion ?? null,
    familyCount: frame?.topology.familyCount ?? 0,
    shellCount: frame?.topology.shellCount ?? 0,
    normalizationEnergy: frame?.observation.normalizationEnergy ?? null,
    latestAcceptedEndSample: frame?.observation.endSample ?? null,
    observationEndSample: state.lastBakedFeatureFrame?.observation.endSample ?? null,
    sourcePhase: frame?.observation.sourcePhase ?? null,
    renderAuthority: frame?.renderAuthority === true,
    presentationReady: state.presentationReady,
    preparationPending: preparation !== null && preparation.error === null,
    preparationError: preparation?.error ?? null,
    basisCompileCount: field.basisCompileCount,
    observationUploadCount: field.observationUploadCount,
    derivedTextureBytes: field.textureBytes,
    observationHistory: state.observationHistory?.read() ?? null,
    observationDiscontinuity: state.observationDiscontinuity ?? null,
    observer: state.fieldCache.getObserverState(),
    presentationFailure: state.presentationFailure,
  };
}
