/** Terms of the series below this no longer change a 64-bit sum of order one. */
const NEGLIGIBLE_TERM = 1e-18;
const HIGHEST_ORDER = 32;
/** The series runs on a step that is this small at most; longer steps are doubled up from it. */
const LARGEST_SERIES_STEP = 0.5;

/** (p, q, r, s, u, v): next pressure = p·P + q·R + u·x and next velocity = r·P + s·R + v·x. */
export type ModalTransition = [number, number, number, number, number, number];

/**
 * The exact step of one damped shell over `time` seconds of constant input, by scaling and squaring:
 * dP/dt = −damping·P − angular·R + damping·x and dR/dt = angular·P.
 */
export function modalTransition(angular: number, damping: number, time: number): ModalTransition {
  const squarings = Math.max(0, Math.ceil(Math.log2(((2 * damping + angular) * time) / LARGEST_SERIES_STEP)));
  if (!Number.isFinite(squarings))
    return [Number.NaN, Number.NaN, Number.NaN, Number.NaN, Number.NaN, Number.NaN];
  const step = time / 2 ** squarings;
  const a = -damping * step;
  const b = -angular * step;
  const c = angular * step;
  let sum: ModalTransition = [1, 0, 0, 1, 0, 0];
  let term: ModalTransition = [a, b, c, 0, damping * step, 0];
  for (let order = 1; order <= HIGHEST_ORDER; order++) {
    for (let index = 0; index < 6; index++) sum[index]! += term[index]!;
    if (term.every((element) => Math.abs(element) < NEGLIGIBLE_TERM)) break;
    const next = order + 1;
    const [t0, t1, t2, t3, t4, t5] = term;
    term = [
      (a * t0 + b * t2) / next,
      (a * t1 + b * t3) / next,
      (c * t0) / next,
      (c * t1) / next,
      (a * t4 + b * t5) / next,
      (c * t4) / next,
    ];
  }
  for (let count = 0; count < squarings; count++) {
    const [p, q, r, s, u, v] = sum;
    sum = [p * p + q * r, p * q + q * s, r * p + s * r, r * q + s * s, p * u + q * v + u, r * u + s * v + v];
  }
  return sum;
}
