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
  // The sum of the series, and its latest term. Plain numbers throughout: a worker makes some 600 of these
  // transitions before it can begin.
  let p = 1;
  let q = 0;
  let r = 0;
  let s = 1;
  let u = 0;
  let v = 0;
  let termP = a;
  let termQ = b;
  let termR = c;
  let termS = 0;
  let termU = damping * step;
  let termV = 0;
  for (let order = 1; order <= HIGHEST_ORDER; order++) {
    p += termP;
    q += termQ;
    r += termR;
    s += termS;
    u += termU;
    v += termV;
    const largestInMatrix = Math.max(Math.abs(termP), Math.abs(termQ), Math.abs(termR), Math.abs(termS));
    if (Math.max(largestInMatrix, Math.abs(termU), Math.abs(termV)) < NEGLIGIBLE_TERM) break;
    const next = order + 1;
    const nextP = (a * termP + b * termR) / next;
    const nextQ = (a * termQ + b * termS) / next;
    const nextU = (a * termU + b * termV) / next;
    termR = (c * termP) / next;
    termS = (c * termQ) / next;
    termV = (c * termU) / next;
    termP = nextP;
    termQ = nextQ;
    termU = nextU;
  }
  // Twice the time: the matrix squared, and the column carried on by the matrix.
  for (let count = 0; count < squarings; count++) {
    const nextU = p * u + q * v + u;
    v = r * u + s * v + v;
    u = nextU;
    const nextP = p * p + q * r;
    const nextQ = p * q + q * s;
    const nextR = r * p + s * r;
    s = r * q + s * s;
    p = nextP;
    q = nextQ;
    r = nextR;
  }
  return [p, q, r, s, u, v];
}
