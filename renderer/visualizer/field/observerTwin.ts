// The observer by the book, in double precision and on the whole grid: no octant, no sorting, no mirrors. It tells
// tests what the shaders should have found at a few voxels.
import { CYMATIC_OBSERVER_REFERENCE, clamp, exposureBlendWeight } from '#engine';
import { FIELD_CACHE_RESOLUTION, FIELD_CACHE_VOXEL_SIZE } from './fieldCacheGrid';
import { OBSERVER_DIRECTION_GATES } from './observerDirection';

export type Vec2 = readonly [number, number];
export type Vec3 = readonly [number, number, number];

/** What `ApertureField` is to shaders. */
export interface ApertureFieldValues {
  readonly fineEnergy: number;
  readonly finePotential: number;
  readonly finePotentialGradient: Vec3;
  readonly topologyPotential: number;
  readonly topologyPotentialGradient: Vec3;
  readonly fineSupport: number;
  readonly fineSpectralFirstMoment: Vec2;
  readonly fineSpectralSecondMoment: Vec2;
}

/** The field as an observer takes it in; linear mixtures of two fields mix these numbers. */
interface ResolvedValues {
  readonly potential: number;
  readonly gradient: Vec3;
  readonly firstMoment: Vec2;
  readonly secondMoment: Vec2;
  readonly radiance: number;
  readonly agreement: number;
  readonly residual: number;
  readonly presence: number;
}

export interface ObserverStateValues {
  readonly signedDistanceWorld: number;
  readonly surfaceNormal: Vec3;
  readonly direction: Vec2;
  readonly support: number;
  readonly authority: number;
}

const { fineResidualScaleWorld, fineResidualDetailLimit, opticalReferenceEnergy } =
  CYMATIC_OBSERVER_REFERENCE;
const GATES = OBSERVER_DIRECTION_GATES;
const EPSILON = GATES.directionEpsilon;

const dot = (a: readonly number[], b: readonly number[]) =>
  a.reduce((sum, value, at) => sum + value * b[at]!, 0);
const mix = (a: number, b: number, weight: number) => a + (b - a) * weight;
const mixAll = <T extends readonly number[]>(a: T, b: T, weight: number) =>
  a.map((value, at) => mix(value, b[at]!, weight)) as unknown as T;
const scale = <T extends readonly number[]>(a: T, factor: number) =>
  a.map((value) => value * factor) as unknown as T;
const smoothstep = (from: number, to: number, value: number) => {
  const t = clamp((value - from) / (to - from), 0, 1);
  return t * t * (3 - 2 * t);
};
const validityOf = (gradient: Vec3) => dot(gradient, gradient) / (dot(gradient, gradient) + 1e-16);

export function resolveFieldValues(field: ApertureFieldValues, radius: number): ResolvedValues {
  const seeThrough = (potential: number, gradient: Vec3) =>
    potential / Math.max(Math.hypot(...gradient) / Math.max(radius, 1e-4), 1e-8);
  const [gF, gU] = [field.finePotentialGradient, field.topologyPotentialGradient];
  const apart = seeThrough(field.finePotential, gF) - seeThrough(field.topologyPotential, gU);
  const aligned = dot(gF, gU) / Math.max(Math.hypot(...gF) * Math.hypot(...gU), 1e-16);
  const nearness = Math.exp(-4 * Math.LN2 * (apart / fineResidualScaleWorld) ** 2);
  const energy = Math.max(field.fineEnergy, 0);
  const support = Math.max(field.fineSupport, 0);
  const normalize = (moment: Vec2) => {
    const relative = scale(moment, 1 / Math.max(support, GATES.supportEpsilon));
    return scale(relative, 1 / Math.max(1, Math.hypot(...relative)));
  };
  return {
    potential: field.topologyPotential,
    gradient: gU,
    firstMoment: normalize(field.fineSpectralFirstMoment),
    secondMoment: normalize(field.fineSpectralSecondMoment),
    radiance: Math.sqrt(energy / (energy + opticalReferenceEnergy)),
    agreement: clamp(validityOf(gF) * validityOf(gU) * nearness * clamp(aligned, 0, 1), 0, 1),
    residual: apart / (fineResidualScaleWorld + Math.abs(apart)),
    presence: clamp(support / (support + GATES.supportEpsilon), 0, 1),
  };
}

function mixFields(a: ResolvedValues, b: ResolvedValues, weight: number): ResolvedValues {
  const mixed = Object.entries(a).map(([name, value]) => {
    const other = b[name as keyof ResolvedValues];
    return [
      name,
      typeof value === 'number' ? mix(value, other as number, weight) : mixAll(value, other as never, weight),
    ];
  });
  return Object.fromEntries(mixed) as ResolvedValues;
}

function decode({ potential, gradient, radiance, agreement, residual }: ResolvedValues, radius: number) {
  const slope = Math.hypot(...gradient);
  const validity = validityOf(gradient);
  return {
    validity,
    signedDistanceWorld: potential / Math.max(slope / Math.max(radius, 1e-4), 1e-8),
    surfaceNormal: scale(gradient, validity / Math.max(slope, 1e-8)),
    support: clamp(radiance * validity, 0, 1),
    authority: clamp(clamp(agreement, 0, 1) * (1 + fineResidualDetailLimit * clamp(residual, -1, 1)), 0, 1),
  };
}

const normalizeDirection = (v: Vec2, fallback: Vec2): Vec2 =>
  Math.hypot(...v) >= EPSILON ? scale(v, 1 / Math.hypot(...v)) : fallback;

function halveAngle(moment: Vec2, prior: Vec2): Vec2 {
  const half = Math.atan2(moment[1], moment[0]) / 2;
  const axis: Vec2 = Math.hypot(...moment) >= EPSILON ? [Math.cos(half), Math.sin(half)] : [1, 0];
  return dot(axis, prior) < 0 ? scale(axis, -1) : axis;
}

function aim({ firstMoment, secondMoment }: ResolvedValues, prior: Vec2) {
  const first = smoothstep(GATES.firstMomentGateStart, GATES.firstMomentGateEnd, Math.hypot(...firstMoment));
  const second =
    (1 - first) *
    smoothstep(GATES.secondMomentGateStart, GATES.secondMomentGateEnd, Math.hypot(...secondMoment)) *
    GATES.secondMomentWeight;
  const direct = normalizeDirection(firstMoment, [1, 0]);
  const axis = halveAngle(secondMoment, prior);
  const sum: Vec2 = [direct[0] * first + axis[0] * second, direct[1] * first + axis[1] * second];
  const isClear = Math.hypot(...sum) >= EPSILON;
  return { gate: isClear ? clamp(first + second, 0, 1) : 0, direction: normalizeDirection(sum, prior) };
}

function turn(from: Vec2, to: Vec2, fraction: number): Vec2 {
  const cross = from[0] * to[1] - from[1] * to[0];
  const along = dot(from, to);
  const angle = (along < 0 && Math.abs(cross) <= EPSILON ? Math.PI : Math.atan2(cross, along)) * fraction;
  const [c, s] = [Math.cos(angle), Math.sin(angle)];
  return [from[0] * c - from[1] * s, from[0] * s + from[1] * c];
}

export function seedState(field: ResolvedValues, radius: number, seed: Vec2): ObserverStateValues {
  const seen = decode(field, radius);
  const { firstMoment, secondMoment, presence } = field;
  const direction = () => {
    if (Math.hypot(...firstMoment) > GATES.firstMomentGateStart)
      return normalizeDirection(firstMoment, [1, 0]);
    if (Math.hypot(...secondMoment) > GATES.secondMomentGateStart) return halveAngle(secondMoment, seed);
    return presence > 0 ? seed : ([1, 0] as const);
  };
  return { ...seen, direction: direction() };
}

/** Reads a state between voxels: everything is filtered, but authority moves in whole voxels within a slice. */
function readBetween(read: (voxel: Vec3) => ObserverStateValues, place: Vec3): ObserverStateValues {
  const inside = place.map((value) => clamp(value, 0, FIELD_CACHE_RESOLUTION - 1.001));
  const lower = inside.map(Math.floor);
  const sum = {
    signedDistanceWorld: 0,
    surfaceNormal: [0, 0, 0],
    direction: [0, 0],
    support: 0,
    authority: 0,
  };
  for (let corner = 0; corner < 8; corner++) {
    const offsets = [corner & 1, (corner >> 1) & 1, corner >> 2];
    const weight = offsets.reduce((product, offset, axis) => {
      const fraction = inside[axis]! - lower[axis]!;
      return product * (offset ? fraction : 1 - fraction);
    }, 1);
    const state = read(lower.map((value, axis) => value + offsets[axis]!) as unknown as Vec3);
    sum.signedDistanceWorld += weight * state.signedDistanceWorld;
    sum.support += weight * state.support;
    state.surfaceNormal.forEach((value, axis) => {
      sum.surfaceNormal[axis]! += weight * value;
    });
    state.direction.forEach((value, axis) => {
      sum.direction[axis]! += weight * value;
    });
  }
  const [x, y] = [Math.floor(inside[0]! + 0.5), Math.floor(inside[1]! + 0.5)];
  const authorityAt = (z: number) => read([x, y, z]).authority;
  sum.authority = mix(authorityAt(lower[2]!), authorityAt(lower[2]! + 1), inside[2]! - lower[2]!);
  return sum as unknown as ObserverStateValues;
}

interface StepValues {
  readonly previousField: ResolvedValues;
  readonly currentField: ResolvedValues;
  readonly previousFieldMix: number;
  readonly currentFieldMix: number;
  readonly geometryExposureSeconds: number;
  readonly radius: number;
  readonly seed: Vec2;
  /** The observer at any voxel before this step. */
  readonly read: (voxel: Vec3) => ObserverStateValues;
}

/** One step of 1/60 s at one voxel. */
export function evolveState(voxel: Vec3, step: StepValues): ObserverStateValues {
  const { previousField, currentField, radius } = step;
  const start = mixFields(previousField, currentField, step.previousFieldMix);
  const end = mixFields(previousField, currentField, step.currentFieldMix);
  const seen = decode(end, radius);
  const travelled = (end.potential - start.potential) / (dot(end.gradient, end.gradient) + 1e-10);
  const origin = voxel.map(
    (value, axis) => value + (end.gradient[axis]! * travelled) / FIELD_CACHE_VOXEL_SIZE,
  );
  const before = readBetween(step.read, origin as unknown as Vec3);
  const isKnown = before.signedDistanceWorld !== 0 || before.surfaceNormal.some((value) => value !== 0);
  const dt = CYMATIC_OBSERVER_REFERENCE.fixedStepSeconds;
  const blend = exposureBlendWeight(dt, step.geometryExposureSeconds);
  const geometryWeight = seen.validity > 0 ? (isKnown ? blend * seen.validity : 1) : 0;
  const radianceWeight = exposureBlendWeight(dt, CYMATIC_OBSERVER_REFERENCE.radianceExposureSeconds);
  const prior = normalizeDirection(before.direction, step.seed);
  const target = aim(end, prior);
  return {
    signedDistanceWorld: mix(before.signedDistanceWorld, seen.signedDistanceWorld, geometryWeight),
    surfaceNormal: mixAll(before.surfaceNormal, seen.surfaceNormal, geometryWeight),
    direction: turn(
      prior,
      target.direction,
      exposureBlendWeight(dt, GATES.spectralExposureSeconds) * target.gate,
    ),
    support: mix(before.support, seen.support, radianceWeight),
    authority: mix(before.authority, seen.authority, geometryWeight),
  };
}
