import type { BoundaryMode } from '../contracts/featureProtocol';
import { normalizeBoundaryMode } from './boundaryMode';
import { CAVITY_ACOUSTIC_DEFAULTS } from './cavityDefaults';
import type { CavityGeometry } from './cavityGeometry';
import { getModeMagnitude } from './cavityOptions';
import {
  deriveCavityModalFieldCacheBandwidth,
  deriveModalFieldCacheTransferAmplitude,
  FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER,
  isModalFamilyResolvedByFieldCache,
} from './fieldCachePassband';
import type { ModalDampingApparatus, PartialAcousticScale } from './modalDamping';
import { computeLoadedModalQualityFactor, readPositive, resolveModalDampingApparatus } from './modalDamping';
import type { GaussianSourceProfile } from './modalSourceCoupling';
import {
  buildModalSourceProfileCacheKey,
  centeredAxisBasisValue,
  DEFAULT_MODAL_SOURCE_PROFILE,
  uniformAxisBasisAverage,
} from './modalSourceCoupling';
import { getRectangularModeShellKey } from './modalTopology';
import { getModalGeometryBackend } from './rectangularModeBackend';

const ATLAS_CACHE_MAX_SIZE = 8;
/** Shells whose modes reach this index sum ring more than they are driven. */
const RESONANT_MODE_ORDER = 20;
/** Whatever lies farther out has an index that the field cache can't draw, and so has its whole shell. */
const HIGHEST_DRAWABLE_MAGNITUDE = Math.sqrt(3) * FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER;

type ModeLayer = 'source-coupled' | 'resonant';

/** The cavity as the atlas sees it: rounded to millimetres, so that nearly equal ones share an atlas. */
interface ModalExcitationApparatus extends ModalDampingApparatus {
  readonly safeRadius: number;
  readonly sideLengthMeters: number;
  readonly soundSpeedMetersPerSecond: number;
  readonly boundaryMode: BoundaryMode;
}

/** A mode family by itself: where it sounds, how it is damped and how the source drives it. */
interface ModalFamilyRecord {
  readonly modeKey: string;
  readonly familyId: string;
  readonly u: number;
  readonly v: number;
  readonly w: number;
  readonly naturalFrequencyHz: number;
  readonly order: number;
  readonly sourceCouplingAmplitude: number;
  readonly sourceCouplingEnergy: number;
  readonly sourceGeneralizedForce: number;
  readonly sourceSupported: boolean;
  readonly qualityFactor: number;
}

/**
 * A mode family in its shell. Families of one natural frequency answer the source together, so order, coupling
 * and layer are the shell's; `sourceProjectionWeight` is the family's own signed share.
 */
export interface ModalAtlasFamily extends ModalFamilyRecord {
  readonly familyOrder: number;
  readonly responseModeKey: string;
  readonly shellMemberCount: number;
  readonly shellSourceGeneralizedForceNorm: number;
  readonly sourceProjectionWeight: number;
  readonly layer: ModeLayer;
  readonly renderLayer: ModeLayer;
}

interface ShellSourceProfile {
  generalizedForceEnergy: number;
  generalizedForceNorm: number;
  shellOrder: number;
  layer: ModeLayer;
  memberCount: number;
}

function toThousandth(value: number): number {
  return Math.round(value * 1000) / 1000;
}

export function resolveModalExcitationApparatus({
  radius,
  cavityAcousticScale,
  boundaryMode,
}: {
  readonly radius: number;
  readonly cavityAcousticScale?: PartialAcousticScale | null;
  readonly boundaryMode?: string | null;
}): ModalExcitationApparatus {
  return {
    safeRadius: Math.max(0.1, toThousandth(radius)),
    sideLengthMeters: toThousandth(readPositive(cavityAcousticScale, 'sideLengthMeters')),
    soundSpeedMetersPerSecond: toThousandth(readPositive(cavityAcousticScale, 'soundSpeedMetersPerSecond')),
    boundaryMode: normalizeBoundaryMode(boundaryMode),
    ...resolveModalDampingApparatus(cavityAcousticScale),
  };
}

export function computeModeOrder({ u = 0, v = 0, w = 0 }: { u?: number; v?: number; w?: number }): number {
  return u + v + w;
}

export function classifyModeLayer(modeOrder: number): ModeLayer {
  return modeOrder < RESONANT_MODE_ORDER ? 'source-coupled' : 'resonant';
}

/** The largest axis index that can sound below the end of the passband. */
export function deriveMaximumObservedAxisOrder({
  sideLengthMeters,
  soundSpeedMetersPerSecond,
  tailMaxFrequencyHz,
}: {
  readonly sideLengthMeters: number;
  readonly soundSpeedMetersPerSecond: number;
  readonly tailMaxFrequencyHz: number;
}): number {
  return Math.max(1, Math.ceil((2 * sideLengthMeters * tailMaxFrequencyHz) / soundSpeedMetersPerSecond));
}

/** Drops every shell of which the field cache can't draw all families: half a shell would be a wrong picture. */
export function retainCacheCompleteShells<Family extends { u: number; v: number; w: number }>(
  families: readonly Family[],
): Family[] {
  const incompleteShells = new Set(
    families.filter((family) => !isModalFamilyResolvedByFieldCache(family)).map(getRectangularModeShellKey),
  );
  return families.filter((family) => !incompleteShells.has(getRectangularModeShellKey(family)));
}

export function buildSourceProjectedShellAtlas(families: readonly ModalFamilyRecord[]): ModalAtlasFamily[] {
  const shells = new Map<string, ShellSourceProfile>();
  for (const family of families) {
    const key = getRectangularModeShellKey(family);
    const shell = shells.get(key) ?? {
      generalizedForceEnergy: 0,
      generalizedForceNorm: 0,
      shellOrder: Number.NEGATIVE_INFINITY,
      layer: 'source-coupled',
      memberCount: 0,
    };
    shell.generalizedForceEnergy += (family.sourceGeneralizedForce ?? 0) ** 2;
    shell.generalizedForceNorm = Math.sqrt(shell.generalizedForceEnergy);
    shell.shellOrder = Math.max(shell.shellOrder, family.order);
    shell.layer = classifyModeLayer(shell.shellOrder);
    shell.memberCount += 1;
    shells.set(key, shell);
  }
  let largestNorm = 0;
  for (const { generalizedForceNorm } of shells.values())
    largestNorm = Math.max(largestNorm, generalizedForceNorm);

  return families.map((family) => {
    const responseModeKey = getRectangularModeShellKey(family);
    const shell = shells.get(responseModeKey)!;
    const norm = shell.generalizedForceNorm;
    const sourceCouplingAmplitude = largestNorm > 0 ? norm / largestNorm : 0;
    return {
      ...family,
      order: shell.shellOrder,
      sourceCouplingAmplitude,
      sourceCouplingEnergy: sourceCouplingAmplitude ** 2,
      familyOrder: computeModeOrder(family),
      responseModeKey,
      shellMemberCount: shell.memberCount,
      shellSourceGeneralizedForceNorm: norm,
      sourceProjectionWeight: norm > 0 ? family.sourceGeneralizedForce / norm : 0,
      layer: shell.layer,
      renderLayer: shell.layer,
    };
  });
}

/** Finished atlases by apparatus, oldest first. Shared by all who ask: nobody changes them. */
const atlasCache = new Map<string, readonly ModalAtlasFamily[]>();

/**
 * The finite set of modes that the analysis follows and the renderer draws: those the centred source drives,
 * the field cache lets through, and whose whole shell it can draw. Ascending by frequency.
 */
export function buildModalExcitationAtlas({
  radius,
  cavityGeometry = 'rectangular',
  cavityAcousticScale = CAVITY_ACOUSTIC_DEFAULTS,
  boundaryMode = null,
  sourceProfile = DEFAULT_MODAL_SOURCE_PROFILE,
}: {
  readonly radius: number;
  readonly cavityGeometry?: CavityGeometry;
  readonly cavityAcousticScale?: PartialAcousticScale | null;
  readonly boundaryMode?: string | null;
  readonly sourceProfile?: GaussianSourceProfile;
}): readonly ModalAtlasFamily[] {
  const apparatus = resolveModalExcitationApparatus({ radius, cavityAcousticScale, boundaryMode });
  const band = deriveCavityModalFieldCacheBandwidth(apparatus);
  const backend = getModalGeometryBackend(cavityGeometry);
  const key = [
    backend.cavityGeometry,
    apparatus.boundaryMode,
    apparatus.sideLengthMeters.toFixed(3),
    apparatus.soundSpeedMetersPerSecond.toFixed(3),
    apparatus.modalIntrinsicQualityFactorAt100Hz.toFixed(3),
    apparatus.modalLoadLinewidthHz.toFixed(3),
    FIELD_CACHE_MAX_ACCURATE_MODAL_AXIS_ORDER.toFixed(6),
    buildModalSourceProfileCacheKey(sourceProfile),
  ].join(':');
  const cached = atlasCache.get(key);
  if (cached) return cached;

  const { sideLengthMeters, soundSpeedMetersPerSecond } = apparatus;
  const maximumAxisOrder = Math.min(
    deriveMaximumObservedAxisOrder({ ...apparatus, ...band }),
    HIGHEST_DRAWABLE_MAGNITUDE,
  );
  const candidates = backend.enumerateAtlasCandidates({
    radius: apparatus.safeRadius,
    acousticScale: { sideLengthMeters, soundSpeedMetersPerSecond },
    boundaryMode: apparatus.boundaryMode,
    maximumAxisOrder,
  });
  // A wave that the source can't reach along one axis it can't reach at all, which spares most a closer look.
  const isReached = Array.from({ length: maximumAxisOrder + 1 }, (_, index) =>
    [centeredAxisBasisValue, uniformAxisBasisAverage].some(
      (axis) => axis(index, apparatus.boundaryMode) !== 0,
    ),
  );
  const families: ModalFamilyRecord[] = [];
  for (const { u, v, w, naturalFrequencyHz } of candidates) {
    if (!isReached[u] || !isReached[v] || !isReached[w]) continue;
    const coupling = backend.computeSourceCoupling({
      u,
      v,
      w,
      boundaryMode: apparatus.boundaryMode,
      sourceProfile,
    });
    if (!coupling.sourceSupported || naturalFrequencyHz > band.tailMaxFrequencyHz) continue;
    if (deriveModalFieldCacheTransferAmplitude(getModeMagnitude(u, v, w)) < band.tailTransferAmplitude)
      continue;
    const modeKey = `${u}:${v}:${w}`;
    families.push({
      modeKey,
      familyId: `family:${modeKey}`,
      u,
      v,
      w,
      naturalFrequencyHz,
      order: computeModeOrder({ u, v, w }),
      sourceCouplingAmplitude: coupling.couplingAmplitude,
      sourceCouplingEnergy: coupling.couplingEnergy,
      sourceGeneralizedForce: coupling.generalizedForce,
      sourceSupported: true,
      qualityFactor: computeLoadedModalQualityFactor({ ...apparatus, naturalFrequencyHz }),
    });
  }
  const atlas = buildSourceProjectedShellAtlas(retainCacheCompleteShells(families)).sort(
    (left, right) =>
      left.naturalFrequencyHz - right.naturalFrequencyHz ||
      left.u - right.u ||
      left.v - right.v ||
      left.w - right.w,
  );
  atlasCache.set(key, atlas);
  if (atlasCache.size > ATLAS_CACHE_MAX_SIZE) atlasCache.delete(atlasCache.keys().next().value!);
  return atlas;
}
