import { float, vec3 } from 'three/tsl';
import type { Node } from 'three/webgpu';

// Fields don't change when axes are swapped, so they are stored for sorted coordinates only. Directions do
// change: their components are stored in sorted order and given back to the axes that they belong to.

/** Coordinates in ascending order, and for each axis the place that its own one took. */
export interface AxisOrder {
  readonly sorted: Node<'vec3'>;
  readonly rank: Node<'vec3'>;
}

/** Where coordinates are equal, the earlier axis comes first. */
export function sortAxes(v: Node<'vec3'>): AxisOrder {
  const over = (a: Node<'float'>, b: Node<'float'>) => a.greaterThan(b).select(float(1), float(0)).toVar();
  const [xy, xz, yz] = [over(v.x, v.y), over(v.x, v.z), over(v.y, v.z)];
  const rank = vec3(xy.add(xz), yz.add(1).sub(xy), float(2).sub(xz).sub(yz)).toVar();
  const low = v.x.min(v.y).min(v.z).toVar();
  const high = v.x.max(v.y).max(v.z).toVar();
  // Not sum - low - high: whole and half coordinates must stay exact.
  const middle = v.x.min(v.y).max(v.x.max(v.y).min(v.z));
  return { sorted: vec3(low, middle, high).toVar(), rank };
}

/** Gives the components of a direction stored in sorted order back to their axes. */
export function unsortAxes(sorted: Node<'vec3'>, rank: Node<'vec3'>): Node<'vec3'> {
  const pick = (place: Node<'float'>) =>
    place.lessThan(0.5).select(sorted.x, place.lessThan(1.5).select(sorted.y, sorted.z));
  return vec3(pick(rank.x), pick(rank.y), pick(rank.z));
}
