/*
 * Checks a bake's parameters at run time and throws a TypeError naming the first one that fails. A
 * table pairs names with a wording and a test and is walked in order; the seed direction comes
 * last, since its test needs a computed length.
 */
import { BOUNDARY_MODES, VOLUME_SHAPES } from '#engine';
import type { ObserverBakeParameters } from './observerBakeRecords';
import { OBSERVER_DIRECTION_GATES } from './observerDirection';

/**
 * Blanks alone count as empty, so '  ' fails.
 */
const isText = (value: unknown) => typeof value === 'string' && value.trim().length > 0;

/** What each parameter of a bake must be; the first that isn't stops the bake before it changes anything. */
const REQUIREMENTS: readonly (readonly [
  name: keyof ObserverBakeParameters,
  requirement: string,
  isMet: (value: never) => boolean,
])[] = [
  [
    'boundaryMode',
    `one of: ${Object.values(BOUNDARY_MODES).join(', ')}`,
    (mode) => Object.values(BOUNDARY_MODES).includes(mode),
  ],
  [
    'volumeShape',
    `one of: ${Object.values(VOLUME_SHAPES).join(', ')}`,
    (shape) => Object.values(VOLUME_SHAPES).includes(shape),
  ],
  ['observationTimeSeconds', 'a nonnegative finite number', (time) => Number.isFinite(time) && time >= 0],
  ['observationAdvancing', 'a boolean', (advancing) => typeof advancing === 'boolean'],
  ['geometryExposureSeconds', 'a positive finite number', (time) => Number.isFinite(time) && time > 0],
  ['observationResetToken', 'a nonempty string', isText],
  ['observationCheckpointKey', 'null or a nonempty string', (key) => key === null || isText(key)],
];

export function validateObserverBakeParameters(parameters: ObserverBakeParameters): void {
  for (const [name, requirement, isMet] of REQUIREMENTS) {
    if (!isMet(parameters[name] as never)) throw new TypeError(`${name} must be ${requirement}`);
  }
  const seed = parameters.modalFieldSpectralSeedDirection;
  // A missing seed or one without exactly two entries becomes NaN, which the next test turns away;
  // [3, 4] gives 5, as unit length isn't required.
  const length = seed?.length === 2 ? Math.hypot(seed[0]!, seed[1]!) : Number.NaN;
  // Negated as a whole because NaN fails every comparison; infinity would pass the first one,
  // hence isFinite. The bound is the length below which normalizeObserverDirection drops a vector
  // for its fallback.
  if (!(length >= OBSERVER_DIRECTION_GATES.directionEpsilon && Number.isFinite(length))) {
    throw new TypeError('modalFieldSpectralSeedDirection must contain a nonzero finite direction');
  }
}
