import { max, min } from 'three/tsl';
import type { Node } from 'three/webgpu';

// What does not change when axes or shells are swapped is kept once, in sorted order: pairs a ≤ b and triples
// a ≤ b ≤ c, each with a place in a gapless list. The functions that take nodes compute the same places in shaders.

/** How many pairs a ≤ b < n there are. */
export const triangle = (n: number) => (n * (n + 1)) / 2;

/** For a ≤ b ≤ c. */
export const triplePlace = (a: number, b: number, c: number) => (c * (c + 1) * (c + 2)) / 6 + triangle(b) + a;

// The library's types know these operations for floats only.
type Choose = (a: Node<'int'>, b: Node<'int'>) => Node<'int'>;
const [larger, smaller] = [max, min] as unknown as [Choose, Choose];

export function pairPlaceNode(a: Node<'int'>, b: Node<'int'>): Node<'int'> {
  const high = larger(a, b).toVar();
  return high.mul(high.add(1)).div(2).add(smaller(a, b));
}

/** For a ≤ b ≤ c. */
export function triplePlaceNode(a: Node<'int'>, b: Node<'int'>, c: Node<'int'>): Node<'int'> {
  return c
    .mul(c.add(1))
    .mul(c.add(2))
    .div(6)
    .add(b.mul(b.add(1)).div(2))
    .add(a);
}
