/*
 * Decides whether an unknown value is a well-formed basis, topology packet or observation packet,
 * answering false instead of throwing on ordinary malformed data. Each check runs from cheap to
 * costly: scalars first, then array types and lengths derived from them, then the contents, so
 * that the later loops can index without testing bounds. A topology is a basis with valid
 * revisions. An observation carries no counts of its own, so its shell and channel counts are
 * worked out from array lengths; comparing them with a topology is left to
 * `audioFeatureObservationMatchesTopology`.
 */
import type {
  AudioFeatureBasis,
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
} from './featureProtocol';
import { FEATURE_PROTOCOL_VERSION } from './featureProtocol';
import { floats, isPositiveProtocolInteger, isRecord, nonnegativeInteger } from './fieldChecks';
import { symmetricPositiveSemidefinite } from './momentMatrix';

/**
 * Keeps every shell number within the 16 bits of `familyShells`, since there are never more shells
 * than families.
 */
const MAXIMUM_FAMILY_COUNT = 65535;
const LOWEST_QUALITY_FACTOR = 0.5;

/**
 * Timeline and processing revisions may be 0; the generations and the topology revision start at
 * 1.
 */
export function validRevisions(record: Record<string, unknown>): boolean {
  return (
    record.protocolVersion === FEATURE_PROTOCOL_VERSION &&
    isPositiveProtocolInteger(record.sourceGeneration) &&
    isPositiveProtocolInteger(record.workerGeneration) &&
    nonnegativeInteger(record.timelineRevision) &&
    nonnegativeInteger(record.processingRevision) &&
    isPositiveProtocolInteger(record.topologyRevision)
  );
}

export function isAudioFeatureBasis(value: unknown): value is AudioFeatureBasis {
  if (!isRecord(value)) return false;
  const basis = value as Partial<Record<keyof AudioFeatureBasis, unknown>>;
  const { boundaryMode, sampleRate, channelCount, exposureSeconds, familyCount, shellCount } = basis;
  if (basis.basisConvention !== 'rectangular-permutation-v1') return false;
  if (boundaryMode !== 'neumann' && boundaryMode !== 'dirichlet') return false;
  if (typeof sampleRate !== 'number' || !Number.isFinite(sampleRate) || sampleRate <= 0) return false;
  if (channelCount !== 1 && channelCount !== 2) return false;
  if (typeof exposureSeconds !== 'number' || !Number.isFinite(exposureSeconds)) return false;
  // Exactly one sample passes, so 1 / 48000 is enough at 48000 Hz but 1 / 48001 is not.
  if (exposureSeconds < 1 / sampleRate) return false;
  if (!isPositiveProtocolInteger(familyCount) || familyCount > MAXIMUM_FAMILY_COUNT) return false;
  // Every shell needs a family of its own, so more shells than families cannot be filled.
  if (!isPositiveProtocolInteger(shellCount) || shellCount > familyCount) return false;

  const { familyIndices, familyShells, naturalFrequenciesHz, qualityFactors } = basis;
  if (!(familyIndices instanceof Uint16Array) || familyIndices.length !== 3 * familyCount) return false;
  if (!(familyShells instanceof Uint16Array) || familyShells.length !== familyCount) return false;
  if (!floats(basis.sourceOverlaps, familyCount)) return false;
  if (!floats(naturalFrequenciesHz, shellCount) || !floats(qualityFactors, shellCount)) return false;

  const { spectrum } = basis;
  if (!isRecord(spectrum) || spectrum.representation !== 'finite-response-window-v1') return false;
  const { frameSize, hopSize, transitions } = spectrum;
  if (!isPositiveProtocolInteger(frameSize) || frameSize < 8 || !Number.isInteger(Math.log2(frameSize)))
    return false;
  if (!isPositiveProtocolInteger(hopSize) || frameSize % hopSize !== 0) return false;
  if (!floats(transitions, 6 * shellCount)) return false;

  // Relies on the lengths checked above: three indices and one shell number for each family.
  if (!coversEveryShellOnce(familyIndices, familyShells, boundaryMode === 'dirichlet', shellCount))
    return false;
  // `floats` has already refused NaN, which would slip through these comparisons because each of
  // them would be false.
  for (let shell = 0; shell < shellCount; shell++) {
    const frequency = naturalFrequenciesHz[shell]!;
    if (frequency <= 0 || frequency > sampleRate / 2) return false;
    if (qualityFactors[shell]! < LOWEST_QUALITY_FACTOR) return false;
    if (!isDecaying(transitions, 6 * shell)) return false;
  }
  return true;
}

/** Whether the families are distinct, in canonical order and allowed by the walls, and leave no shell empty. */
function coversEveryShellOnce(
  indices: Uint16Array,
  shells: Uint16Array,
  oddIndices: boolean,
  shellCount: number,
): boolean {
  // Rigid walls take even indices only, pressure-release walls odd ones only.
  const parity = oddIndices ? 1 : 0;
  const triples = new Set<number>();
  const usedShells = new Set<number>();
  for (let family = 0; family < shells.length; family++) {
    const u = indices[3 * family]!;
    const v = indices[3 * family + 1]!;
    const w = indices[3 * family + 2]!;
    // With the order established, `w === 0` means that all three are 0, the constant mode.
    if (u > v || v > w || w === 0) return false;
    if (u % 2 !== parity || v % 2 !== parity || w % 2 !== parity) return false;
    if (shells[family]! >= shellCount) return false;
    // Packs three 16-bit indices into one 48-bit number, which a double holds exactly; (2, 4, 4)
    // becomes 8590196740. A repeated triple leaves the set one short of `family + 1`.
    triples.add((u * 65536 + v) * 65536 + w);
    if (triples.size !== family + 1) return false;
    usedShells.add(shells[family]!);
  }
  // Each number is below `shellCount`, so that many distinct ones means no shell is empty.
  return usedShells.size === shellCount;
}

/** The Jury conditions: both eigenvalues of the 2 × 2 step lie inside the unit circle. */
function isDecaying(transitions: Float64Array, offset: number): boolean {
  // Reads f00, f01, f10 and f11; the drive terms b0 and b1 have no part in whether the step
  // decays.
  const a = transitions[offset]!;
  const b = transitions[offset + 1]!;
  const c = transitions[offset + 2]!;
  const d = transitions[offset + 3]!;
  const determinant = a * d - b * c;
  // The last two terms equal 1 ∓ trace + determinant. For 0.9, −0.1, 0.1, 0.9 the three values are
  // 0.82, 0.02 and 3.62, so it passes. A determinant of 0 is refused although such a step decays,
  // because it cannot be inverted.
  return determinant > 0 && determinant < 1 && (1 - a) * (1 - d) - b * c > 0 && (1 + a) * (1 + d) - b * c > 0;
}

export function isAudioFeatureTopologyPacket(value: unknown): value is AudioFeatureTopologyPacket {
  return isRecord(value) && validRevisions(value) && isAudioFeatureBasis(value);
}

/** Judges an observation by itself; which topology it belongs to is another question. */
export function isAudioFeatureObservationPacket(value: unknown): value is AudioFeatureObservationPacket {
  if (!isRecord(value) || !validRevisions(value)) return false;
  const packet = value as Partial<Record<keyof AudioFeatureObservationPacket, unknown>>;
  const { startSample, endSample, inputEndSample, preparationDelayFrames, normalizationEnergy } = packet;
  if (!isPositiveProtocolInteger(packet.frameId)) return false;
  // Equal start and end are valid: an observation may bring no new samples.
  if (!nonnegativeInteger(startSample) || !nonnegativeInteger(endSample) || startSample > endSample)
    return false;
  if (!nonnegativeInteger(inputEndSample) || !nonnegativeInteger(preparationDelayFrames)) return false;
  if (inputEndSample - endSample !== preparationDelayFrames) return false;
  const { sourcePhase } = packet;
  if (sourcePhase !== 'running' && sourcePhase !== 'paused' && sourcePhase !== 'draining') return false;
  if (typeof normalizationEnergy !== 'number' || !Number.isFinite(normalizationEnergy)) return false;
  if (normalizationEnergy < 0) return false;

  const { pressure, pressureMoments, velocityMoments, spectrum } = packet;
  if (!(pressureMoments instanceof Float64Array) || !isRecord(spectrum)) return false;
  // Nine moments mean 3 shells; six pressures then mean 2 channels, and `boundaryDelta` must hold
  // 12 numbers. An empty matrix gives 0 and a length that is no square gives a fraction, and both
  // are refused.
  const shellCount = Math.sqrt(pressureMoments.length);
  if (!isPositiveProtocolInteger(shellCount)) return false;
  if (!floats(pressureMoments, shellCount ** 2) || !floats(velocityMoments, shellCount ** 2)) return false;
  if (!(pressure instanceof Float64Array)) return false;
  const channelCount = pressure.length / shellCount;
  if (channelCount !== 1 && channelCount !== 2) return false;
  const stateLength = shellCount * channelCount;
  if (!floats(pressure, stateLength) || !floats(packet.velocity, stateLength)) return false;
  // Comes after the length and finiteness checks, which the elimination depends on.
  if (!symmetricPositiveSemidefinite(pressureMoments, shellCount)) return false;
  if (!symmetricPositiveSemidefinite(velocityMoments, shellCount)) return false;

  const { frameEndSample, inputSpectrum, boundaryDelta } = spectrum;
  if (!nonnegativeInteger(frameEndSample) || frameEndSample > endSample) return false;
  if (!(inputSpectrum instanceof Float64Array) || inputSpectrum.length === 0) return false;
  // Only whole complex bins for each channel can be required here, as the frame size is known to
  // the topology alone.
  if (inputSpectrum.length % (2 * channelCount) !== 0) return false;
  // Passing the array's own length leaves only the finiteness test.
  return floats(inputSpectrum, inputSpectrum.length) && floats(boundaryDelta, 2 * stateLength);
}
