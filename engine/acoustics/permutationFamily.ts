type ModeTriple = [number, number, number];

/** Which places of the sorted triple each member of a family takes, by how many indices are equal. */
const PERMUTATION_ORDERS = {
  allEqual: [[0, 1, 2]],
  repeatedHead: [
    [0, 1, 2],
    [0, 2, 1],
    [2, 0, 1],
  ],
  repeatedTail: [
    [0, 1, 2],
    [1, 0, 2],
    [1, 2, 0],
  ],
  distinct: [
    [0, 1, 2],
    [0, 2, 1],
    [1, 0, 2],
    [2, 0, 1],
    [1, 2, 0],
    [2, 1, 0],
  ],
} as const satisfies Record<string, readonly (readonly [number, number, number])[]>;

export function canonicalTriple(u: number, v: number, w: number): ModeTriple {
  let [a, b, c] = [u, v, w];
  if (a > b) [a, b] = [b, a];
  if (b > c) [b, c] = [c, b];
  if (a > b) [a, b] = [b, a];
  return [a, b, c];
}

function ordersOf([a, b, c]: ModeTriple): readonly (readonly [number, number, number])[] {
  if (a === c) return PERMUTATION_ORDERS.allEqual;
  if (a === b) return PERMUTATION_ORDERS.repeatedHead;
  if (b === c) return PERMUTATION_ORDERS.repeatedTail;
  return PERMUTATION_ORDERS.distinct;
}

export function getUniquePermutationCount(u: number, v: number, w: number): number {
  if (u === v && v === w) return 1;
  return u === v || v === w || u === w ? 3 : 6;
}

/** The 1, 3 or 6 distinct orderings of a triple, the sorted one first. They share one natural frequency. */
export function getPermutationFamily(u: number, v: number, w: number): ModeTriple[] {
  const sorted = canonicalTriple(u, v, w);
  return ordersOf(sorted).map(([first, second, third]) => [sorted[first], sorted[second], sorted[third]]);
}
