/*
 * Gathers the scattered runtime state into one flat record for diagnostics, changing nothing
 * itself. What depends on a frame falls back to null, 0 or false without one.
 */
import type { RendererFeatureFrame } from '#engine';
import type { RaymarchDebugSnapshot } from './raymarchDebugRecords';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';

const RENDER_QUANTITY_LEDGER_VERSION = 'broadband-observer-quantity-v13';
export const OPTICAL_FIELD_REPRESENTATION =
  'complete-broadband-moment-gorkov-field-fixed-scale-space-persistent-topology-u0-observer';
const SPECTRAL_PHASE_REPRESENTATION = 'observer-phase-cache-filtered-rgb-companion';

export function buildRaymarchDebugSnapshot(
  state: RaymarchRuntimeState,
  frame: RendererFeatureFrame | null,
): RaymarchDebugSnapshot {
  // Read once, so that all the field's figures belong to the same moment.
  const field = state.fieldSource.read();
  // A round counts as pending until prepareRaymarchPresentation clears it, thus also after its
  // compilation has ended; an error ends the pending state at once.
  const { preparation } = state;
  // Two end samples are told apart: latestAcceptedEndSample belongs to the frame passed in,
  // observationEndSample to the last one baked. With 96000 and 94080 the picture is 1920 samples
  // behind.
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
