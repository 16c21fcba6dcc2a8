import { lowestModeSpectralDirection } from '../field/spectralPhase';
import type { FixtureDescriptor } from './auditFixtureDescriptor';

const SMALLEST_ENERGY = 1e-5;

/** The feature frame that a descriptor stands for: a source that is paused, complete and always the same. */
export function buildFixtureFeatureFrame(
  { descriptorId, modal, phase }: FixtureDescriptor,
  descriptorHash: string,
  revision: number,
) {
  const count = modal.activeModeCount;
  const coefficients = modal.coefficientSlots.slice(0, count).map((value) => Math.max(0, value));
  const sum = coefficients.reduce((total, value) => total + value, 0);
  const energy = coefficients.reduce((total, value) => total + value ** 2, 0);
  const modes = coefficients.map((_, index) => ({
    naturalFrequencyHz: modal.metadataSlots[4 * index],
    responseFrequencyHz: modal.metadataSlots[4 * index + 2],
  }));
  const slotViews = {
    identitySlots: Float32Array.from(modal.identitySlots),
    coefficientSlots: Float32Array.from(modal.coefficientSlots),
    phaseSlots: Float32Array.from(modal.phaseSlots),
    spectralMomentSlots: Float32Array.from(modal.spectralMomentSlots),
    metadataSlots: Float32Array.from(modal.metadataSlots),
  };
  return Object.freeze({
    frameId: revision,
    topologyRevision: revision,
    basisIdentityHash: descriptorHash,
    fieldState: 'active',
    renderAuthority: true,
    sourceEvidence: { currentSourceEvidence: false, sourceBoundaryState: 'fixture' },
    energyLedger: { projectedRenderEnergy: energy, renderEnergyEpsilon: 0.000001 },
    modalDescriptor: {
      fieldAuthority: modal.fieldAuthority,
      counts: { modalFieldModeCount: count, validModeCount: count, overflowModeCount: 0 },
      capacity: { maxTotalModes: modal.capacity },
      diagnostics: {
        descriptorOverflow: false,
        modeIdentityRetentionRatio: 1,
        phaseAuthorityModeCount: count,
        modalVarietyAudit: null,
      },
      slotViews,
    },
    modalIdentitySlots: slotViews.identitySlots,
    modalCoefficientSlots: slotViews.coefficientSlots,
    modalFieldPhaseSlots: slotViews.phaseSlots,
    modalFieldSpectralMomentSlots: slotViews.spectralMomentSlots,
    modalFieldMetadataSlots: slotViews.metadataSlots,
    modalFieldSpectralSeedDirection: lowestModeSpectralDirection(modes),
    activeModeCount: count,
    activeModalFieldModeCount: count,
    modalPhaseAuthority: phase.authority,
    observationTimeSeconds: phase.evaluationTimeSec,
    observationAdvancing: false,
    observationPaused: true,
    observationSessionKey: `fixture:${descriptorId}`,
    averageAmplitude: sum / Math.max(1, count),
    modalResponseEnergy: Math.max(energy, SMALLEST_ENERGY),
    observationEnergy: energy,
    structureSignal: 1,
    energySignal: 1,
    changeSignal: 0,
    pulseSignal: 0,
    bandEnergies: [1, 0, 0, 0],
  });
}
