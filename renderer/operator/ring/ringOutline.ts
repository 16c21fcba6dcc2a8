import type { RingFxKind } from './ringRenderer';

interface OutlinePoint {
  readonly x: number;
  readonly y: number;
}

const clampRadius = (w: number, h: number, r: number) => Math.max(0, Math.min(r, w / 2, h / 2));

export function roundedRectPerimeter(w: number, h: number, r: number): number {
  const radius = clampRadius(w, h, r);
  return 2 * Math.max(0, w - 2 * radius) + 2 * Math.max(0, h - 2 * radius) + 2 * Math.PI * radius;
}

export const outlineLength = (w: number, h: number, r: number, kind: RingFxKind) =>
  kind === 'circle' ? 2 * Math.PI * clampRadius(w, h, r) : roundedRectPerimeter(w, h, r);

/** Right, down, left, up: the way round, on a screen whose y runs down. */
const SIDES = [
  [1, 0],
  [0, 1],
  [-1, 0],
  [0, -1],
] as const;

/**
 * A point on the way round a box, clockwise from where its top edge begins.
 * @param arc how far along the outline; more than one round goes on with the next
 * @param inset how far inside the outline, as opposed to `offset`, which leads outwards
 */
export function outlinePoint(
  arc: number,
  w: number,
  h: number,
  r: number,
  inset: number,
  offset: number,
  kind: RingFxKind,
): OutlinePoint {
  const radius = clampRadius(w, h, r);
  const length = outlineLength(w, h, r, kind);
  const outwards = offset - inset;
  if (length === 0) return { x: w / 2, y: h / 2 };
  let rest = ((arc % length) + length) % length;
  if (kind === 'circle') {
    const angle = rest / radius - Math.PI / 2;
    const reach = radius + outwards;
    return { x: w / 2 + reach * Math.cos(angle), y: h / 2 + reach * Math.sin(angle) };
  }

  const starts = [
    [radius, 0],
    [w, radius],
    [w - radius, h],
    [0, h - radius],
  ] as const;
  const quarter = (Math.PI / 2) * radius;
  for (const [side, [dx, dy]] of SIDES.entries()) {
    const [x, y] = starts[side]!;
    const straight = (side % 2 === 0 ? w : h) - 2 * radius;
    if (rest <= straight) {
      return { x: x + dx * rest + dy * outwards, y: y + dy * rest - dx * outwards };
    }
    rest -= straight;
    if (rest <= quarter) {
      const angle = rest / radius;
      const normalX = dy * Math.cos(angle) + dx * Math.sin(angle);
      const normalY = -dx * Math.cos(angle) + dy * Math.sin(angle);
      const reach = radius + outwards;
      return {
        x: x + dx * straight - dy * radius + normalX * reach,
        y: y + dy * straight + dx * radius + normalY * reach,
      };
    }
    rest -= quarter;
  }
  return { x: radius, y: -outwards };
}

/** Which way the outline runs at a point, in radians. */
export function outlineTangentAngle(
  arc: number,
  w: number,
  h: number,
  r: number,
  inset: number,
  kind: RingFxKind,
): number {
  const before = outlinePoint(arc - 0.1, w, h, r, inset, 0, kind);
  const after = outlinePoint(arc + 0.1, w, h, r, inset, 0, kind);
  return Math.atan2(after.y - before.y, after.x - before.x);
}
