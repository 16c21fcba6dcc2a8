import { float, mix, step, vec3 } from 'three/tsl';
import type { Node } from 'three/webgpu';

// Fields don't change when axes are swapped, so they are stored for sorted coordinates only. Directions do
// change: their components are stored in sorted order and given back to the axes that they belong to.

/** Coordinates in ascending order, and for each axis the place that its own one took. */
export interface AxisOrder {
  readonly sorted: Node<'vec3'>;
  readonly rank: Node<'vec3'>;
}

/** 1 where a > b, else 0. Arithmetic stands here for a choice: a processor that draws dislikes branches. */
const isGreater = (a: Node<'float'>, b: Node<'float'>) => float(1).sub(step(a, b)).toVar();

/** Where coordinates are equal, the earlier axis comes first. */
export function sortAxes(v: Node<'vec3'>): AxisOrder {
  const [xy, xz, yz] = [isGreater(v.x, v.y), isGreater(v.x, v.z), isGreater(v.y, v.z)];
  const rank = vec3(xy.add(xz), yz.add(1).sub(xy), float(2).sub(xz).sub(yz)).toVar();
  const [low, high] = [v.x.min(v.y).toVar(), v.x.max(v.y).toVar()];
  return { sorted: vec3(low.min(v.z), low.max(high.min(v.z)), high.max(v.z)).toVar(), rank };
}

/** Gives the components of a direction stored in sorted order back to their axes. */
export function unsortAxes(sorted: Node<'vec3'>, rank: Node<'vec3'>): Node<'vec3'> {
  const firstTwo = mix(vec3(sorted.x), vec3(sorted.y), step(0.5, rank));
  return mix(firstTwo, vec3(sorted.z), step(1.5, rank));
}
