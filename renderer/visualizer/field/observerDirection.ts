import { atan, clamp, cos, dot, float, length, max, mix, sin, smoothstep, step, vec2 } from 'three/tsl';
import type { Node } from 'three/webgpu';

/** When a spectral moment is clear enough to say where on the pitch circle a colour lies. */
export const OBSERVER_DIRECTION_GATES = Object.freeze({
  supportEpsilon: 2 ** -16,
  directionEpsilon: 2 ** -20,
  firstMomentGateStart: 0.06,
  firstMomentGateEnd: 0.28,
  secondMomentGateStart: 0.18,
  secondMomentGateEnd: 0.5,
  secondMomentWeight: 0.65,
  spectralExposureSeconds: 0.1,
} as const);

const GATES = OBSERVER_DIRECTION_GATES;
const EPSILON = GATES.directionEpsilon;

export function normalizeObserverDirection(
  v: Node<'vec2'>,
  fallback: Node<'vec2'> = vec2(1, 0),
): Node<'vec2'> {
  const size = length(v).toVar();
  return mix(fallback, v.div(max(size, EPSILON)), step(EPSILON, size)).toVar();
}

/** -1 for what is negative, else 1. */
const signOf = (value: Node<'float'>) => step(0, value).mul(2).sub(1);

/** The second moment holds the doubled angle: this is the half of it that lies on the side of `prior`. */
function resolveSecondMomentAxis(moment: Node<'vec2'>, prior: Node<'vec2'>): Node<'vec2'> {
  const size = length(moment).toVar();
  const doubled = clamp(moment.x.div(max(size, EPSILON)), -1, 1).toVar();
  const cosine = doubled.add(1).div(2).max(0).sqrt();
  const sine = float(1).sub(doubled).div(2).max(0).sqrt().mul(signOf(moment.y));
  const axis = mix(vec2(1, 0), vec2(cosine, sine), step(EPSILON, size)).toVar();
  return axis.mul(signOf(dot(axis, prior))).toVar();
}

/** Where the moments point, and how clearly; `prior` decides when they say nothing. */
export function resolveObserverDirection(
  firstMoment: Node<'vec2'>,
  secondMoment: Node<'vec2'>,
  prior: Node<'vec2'>,
) {
  const firstClarity = clamp(length(firstMoment), 0, 1).toVar();
  const secondClarity = clamp(length(secondMoment), 0, 1).toVar();
  const directDirection = normalizeObserverDirection(firstMoment);
  const secondMomentAxis = resolveSecondMomentAxis(secondMoment, prior);
  const firstGate = smoothstep(GATES.firstMomentGateStart, GATES.firstMomentGateEnd, firstClarity).toVar();
  const secondGate = float(1)
    .sub(firstGate)
    .mul(smoothstep(GATES.secondMomentGateStart, GATES.secondMomentGateEnd, secondClarity))
    .mul(GATES.secondMomentWeight)
    .toVar();
  const sum = directDirection.mul(firstGate).add(secondMomentAxis.mul(secondGate)).toVar();
  return {
    firstClarity,
    secondClarity,
    directDirection,
    secondMomentAxis,
    gate: clamp(firstGate.add(secondGate), 0, 1)
      .mul(step(EPSILON, length(sum)))
      .toVar(),
    direction: normalizeObserverDirection(sum, prior),
  };
}

/** Where a new observer's colour begins. */
export function seedObserverDirection({
  firstMoment,
  secondMoment,
  spectralPresence,
  seedDirection,
}: {
  readonly firstMoment: Node<'vec2'>;
  readonly secondMoment: Node<'vec2'>;
  readonly spectralPresence: Node<'float'>;
  readonly seedDirection: Node<'vec2'>;
}): Node<'vec2'> {
  const seed = normalizeObserverDirection(seedDirection);
  const resolved = resolveObserverDirection(firstMoment, secondMoment, seed);
  const fallback = spectralPresence.greaterThan(0).select(seed, vec2(1, 0));
  return resolved.firstClarity
    .greaterThan(GATES.firstMomentGateStart)
    .select(
      resolved.directDirection,
      resolved.secondClarity
        .greaterThan(GATES.secondMomentGateStart)
        .select(resolved.secondMomentAxis, fallback),
    )
    .toVar();
}

/** Turns one unit direction towards another by a fraction of the angle between them. */
export function rotateObserverDirection(
  from: Node<'vec2'>,
  to: Node<'vec2'>,
  fraction: Node<'float'>,
): Node<'vec2'> {
  const cross = from.x.mul(to.y).sub(from.y.mul(to.x)).toVar();
  const along = dot(from, to).toVar();
  // Opposite directions have no nearer side: they turn to the left.
  const isOpposite = step(cross.abs(), EPSILON).mul(float(1).sub(step(0, along)));
  const angle = mix(atan(cross, along), Math.PI, isOpposite).mul(fraction).toVar();
  const [c, s] = [cos(angle).toVar(), sin(angle).toVar()];
  const rotated = vec2(from.x.mul(c).sub(from.y.mul(s)), from.x.mul(s).add(from.y.mul(c))).toVar();
  return rotated.div(max(length(rotated), EPSILON)).toVar();
}
