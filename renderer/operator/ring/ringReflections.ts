/*
 * Mirrors a ring's canvas on the edge of elements near it. `attachRingFxReflection` puts two
 * canvases into an element and files a record; `scheduleRingFxReflections` asks for a frame in
 * which every record is painted from freshly measured boxes. Observers only refresh the stored
 * corner and outline sizes, so a change shows at the next scheduled paint. Records stay in the
 * shared map, and their elements with them, until `detachRingFxReflection` is called.
 */
import { RING_FRAME_GAP_MS, type RingFxInstance } from './ringRenderer';

const REACH_PX = 32;
const LEAST_OVERLAP_PX = 1;
/**
 * Used twice: as the gap over which the mirror weakens, and as the depth to which it shows inside
 * the element.
 */
const FADE_PX = 12;
const FILL_BAND_PX = 24;
const MIRROR_DEPTH_PX = 235;
const MOST_AMOUNT = 3.6;
const MOST_PASSES = 3;
const LEAST_AMOUNT = 0.0001;
const FILL_SHARE = 2.535 * 0.7 * 0.5;
const STROKE_SHARE = 0.52;
const HAIRLINE_SHARE = 0.044;
/**
 * Form controls, which do not show a `div` placed inside them.
 */
const REFUSED_TAGS = ['INPUT', 'TEXTAREA', 'SELECT', 'OPTION'];

interface Hairline {
  readonly width: number;
  /** How far it reaches beyond the element's box. */
  readonly outerCssPx: number;
}

/** An element on which a ring next to it is mirrored. */
interface ReflectionRecord {
  readonly el: HTMLElement;
  readonly anchor: RingFxInstance;
  readonly anchorEl: HTMLElement;
  readonly wrap: HTMLElement;
  readonly ctx: CanvasRenderingContext2D;
  readonly strokeCtx: CanvasRenderingContext2D;
  cornerRadius: number;
  hairline: Hairline;
  /**
   * These two remember which inline styles were set on attaching, so that detaching clears only
   * those.
   */
  readonly appliedPositionRelative: boolean;
  readonly appliedIsolation: boolean;
  readonly resizeObserver: ResizeObserver;
  readonly mutationObserver: MutationObserver;
}

const records = new Map<HTMLElement, ReflectionRecord>();

const readPx = (text: string) => Number.parseFloat(text) || 0;
/**
 * Zeros are left out, so one square corner or missing shadow does not hide the others; 0 if
 * nothing is positive.
 */
const leastAboveZero = (lengths: readonly number[]) => {
  const positive = lengths.filter((length) => length > 0);
  return positive.length > 0 ? Math.min(...positive) : 0;
};

function minCornerRadius(element: HTMLElement): number {
  const style = getComputedStyle(element);
  const { borderTopLeftRadius, borderTopRightRadius, borderBottomRightRadius, borderBottomLeftRadius } =
    style;
  const corners = [
    borderTopLeftRadius,
    borderTopRightRadius,
    borderBottomRightRadius,
    borderBottomLeftRadius,
  ];
  return leastAboveZero(corners.map(readPx));
}

/** Elements draw their thin outline as a border or as a shadow that only spreads. */
function measureHairline(element: HTMLElement): Hairline {
  const style = getComputedStyle(element);
  const { borderTopWidth, borderRightWidth, borderBottomWidth, borderLeftWidth, boxShadow } = style;
  const border = Math.max(
    ...[borderTopWidth, borderRightWidth, borderBottomWidth, borderLeftWidth].map(readPx),
  );
  // Splits between shadows but not at the commas inside `rgb(0, 0, 0)`. The fourth length of a
  // shadow is its spread, and `none` has no lengths and counts as 0.
  const spreads = boxShadow.split(/,(?![^(]*\))/).map((shadow) => ({
    isInset: shadow.includes('inset'),
    spread: readPx(shadow.match(/-?[\d.]+px/g)?.[3] ?? ''),
  }));
  const spreadOf = (inset: boolean) =>
    leastAboveZero(spreads.filter(({ isInset }) => isInset === inset).map(({ spread }) => spread));
  const outer = spreadOf(false);
  // The width falls back to 1, so there is a line to paint even on an element without an outline.
  // An inset shadow counts towards the width but not the outer reach.
  return { width: Math.max(border, spreadOf(true), outer) || 1, outerCssPx: Math.max(border, outer) };
}

/**
 * An element holds one reflection at most: a second call returns the first record and ignores the
 * new anchor. Returns null for a refused tag or without a 2D context, and leaves the element
 * untouched then.
 */
export function attachRingFxReflection(
  el: HTMLElement,
  anchor: RingFxInstance,
  anchorEl: HTMLElement,
): ReflectionRecord | null {
  const known = records.get(el);
  if (known || REFUSED_TAGS.includes(el.tagName)) return known ?? null;
  const wrap = document.createElement('div');
  wrap.setAttribute('data-ring-fx-reflection', '');
  wrap.setAttribute('aria-hidden', 'true');
  const addCanvas = (className: string) => {
    const canvas = wrap.appendChild(document.createElement('canvas'));
    canvas.className = className;
    return canvas.getContext('2d', { alpha: true });
  };
  const ctx = addCanvas('ring-fx-reflection-canvas');
  const strokeCtx = addCanvas('ring-fx-reflection-stroke-canvas');
  if (!ctx || !strokeCtx) return null;

  // Read before anything is written, so the flags describe the element as it was.
  const { position, isolation } = getComputedStyle(el);
  const appliedPositionRelative = position === 'static';
  const appliedIsolation = isolation !== 'isolate';
  if (appliedPositionRelative) el.style.position = 'relative';
  if (appliedIsolation) el.style.isolation = 'isolate';
  el.setAttribute('data-ring-fx-reflect-host', '');
  el.prepend(wrap);

  // May name `record` before its declaration, because the observers call it only later.
  const measure = () => {
    record.cornerRadius = minCornerRadius(el);
    record.hairline = measureHairline(el);
  };
  const record: ReflectionRecord = {
    el,
    anchor,
    anchorEl,
    wrap,
    ctx,
    strokeCtx,
    cornerRadius: minCornerRadius(el),
    hairline: measureHairline(el),
    appliedPositionRelative,
    appliedIsolation,
    resizeObserver: new ResizeObserver(measure),
    mutationObserver: new MutationObserver(measure),
  };
  record.resizeObserver.observe(el);
  record.mutationObserver.observe(el, { attributes: true, attributeFilter: ['style', 'class'] });
  records.set(el, record);
  return record;
}

/**
 * Does nothing for an element without a reflection, so it may be called twice.
 */
export function detachRingFxReflection(el: HTMLElement): void {
  const record = records.get(el);
  if (!record) return;
  records.delete(el);
  record.resizeObserver.disconnect();
  record.mutationObserver.disconnect();
  // A size of 0 lets go of the canvases' pixels at once.
  sizeCanvases(record, 0, 0);
  record.wrap.remove();
  el.removeAttribute('data-ring-fx-reflect-host');
  if (record.appliedPositionRelative) el.style.position = '';
  if (record.appliedIsolation) el.style.isolation = '';
}

let isRepaintPending = false;
let lastRepaintMs = 0;

/**
 * Calls made while a frame is pending fold into that one. A frame that comes too soon after the
 * last paint paints nothing and asks for no other, so the next call has to.
 */
export function scheduleRingFxReflections(): void {
  if (isRepaintPending) return;
  isRepaintPending = true;
  requestAnimationFrame((now) => {
    isRepaintPending = false;
    if (now - lastRepaintMs < RING_FRAME_GAP_MS) return;
    lastRepaintMs = now;
    paintRingFxReflections();
  });
}

function paintRingFxReflections(): void {
  // Several elements may mirror the same ring; its box is measured once per paint.
  const ringBoxes = new Map<HTMLElement, DOMRect>();
  for (const record of records.values()) {
    const ring = ringBoxes.get(record.anchorEl) ?? record.anchorEl.getBoundingClientRect();
    ringBoxes.set(record.anchorEl, ring);
    paintReflection(record, record.el.getBoundingClientRect(), ring);
  }
}

function sizeCanvases({ ctx, strokeCtx }: ReflectionRecord, width: number, height: number): void {
  for (const { canvas } of [ctx, strokeCtx]) {
    // Setting a canvas size clears it even when the number is the same, hence the comparison.
    if (canvas.width !== width) canvas.width = width;
    if (canvas.height !== height) canvas.height = height;
  }
}

/** Where two boxes lie to each other along one axis. */
function compareSpans(targetStart: number, targetEnd: number, ringStart: number, ringEnd: number) {
  // For a target from 0 to 100 and a ring from 110 to 150, the overlap is -10 and the gap 10, and
  // the ring is beyond. Where they overlap, the gap is 0.
  const start = Math.max(targetStart, ringStart);
  const overlap = Math.min(targetEnd, ringEnd) - start;
  return {
    start: start - targetStart,
    overlap,
    gap: Math.max(0, -overlap),
    ringIsBeyond: ringStart + ringEnd > targetStart + targetEnd,
  };
}

function paintReflection(record: ReflectionRecord, target: DOMRect, ring: DOMRect): void {
  const { anchor, ctx, strokeCtx, wrap, hairline } = record;
  if (Math.min(target.width, target.height, ring.width, ring.height) < 1) return;
  const across = compareSpans(target.left, target.right, ring.left, ring.right);
  const down = compareSpans(target.top, target.bottom, ring.top, ring.bottom);
  const isSideBySide = down.overlap >= LEAST_OVERLAP_PX && across.gap <= REACH_PX;
  const isStacked = across.overlap >= LEAST_OVERLAP_PX && down.gap <= REACH_PX;
  if (!isSideBySide && !isStacked) {
    // Out of reach, the old picture goes and the canvases shrink to one pixel until the ring comes
    // near again.
    sizeCanvases(record, 1, 1);
    for (const context of [ctx, strokeCtx]) context.clearRect(0, 0, 1, 1);
    return;
  }
  if (Math.min(anchor.canvas.width, anchor.canvas.height) < 4) return;

  const ratio = devicePixelRatio || 1;
  const closeness = 1 - Math.min(1, Math.hypot(across.gap, down.gap) / FADE_PX);
  // Eases from 1 at contact to 0.55 at a gap of 12 or more. A gap of 6 gives 0.775, and so a
  // strength of about 0.71.
  const base = 0.55 + 0.45 * closeness * closeness * (3 - 2 * closeness);
  const strength = Math.min(MOST_AMOUNT, base * 1.3 * 0.7);

  const outer = hairline.outerCssPx;
  wrap.style.inset = `${-outer}px`;
  wrap.style.borderRadius = `${record.cornerRadius}px`;
  const width = Math.max(1, Math.round((target.width + 2 * outer) * ratio));
  const height = Math.max(1, Math.round((target.height + 2 * outer) * ratio));
  sizeCanvases(record, width, height);

  // The axis with the larger gap tells which side faces the ring; equal gaps count as side by
  // side.
  const isHorizontal = across.gap >= down.gap;
  const side = isHorizontal ? across : down;
  const along = isHorizontal ? down : across;
  // The element's edge that faces the ring. With the ring on the right that is `width`, and the
  // fade runs from there to the left.
  const edge = side.ringIsBeyond ? (isHorizontal ? width : height) : 0;
  const inwards = side.ringIsBeyond ? -1 : 1;
  const fadeLength = Math.min(FADE_PX * ratio, Math.max(width, height));
  const fadeEnd = edge + inwards * fadeLength;
  const line: [number, number, number, number] = isHorizontal
    ? [edge, height / 2, fadeEnd, height / 2]
    : [width / 2, edge, width / 2, fadeEnd];

  // Grows with the ring's width: 235 CSS pixels for a ring 140 wide, 117.5 for one of 70, and
  // never under 23.5.
  const depth = Math.max(
    1,
    Math.round(MIRROR_DEPTH_PX * Math.max(0.1, anchor.canvas.width / ratio / 140) * ratio),
  );
  const depthStart = side.ringIsBeyond ? edge - depth : 0;
  // The canvas starts `outer` pixels before the element's box, so places within the box move on by
  // that much.
  const alongStart = Math.round((along.start + outer) * ratio);
  const alongLength = Math.max(1, Math.round(along.overlap * ratio));
  // Moves to the far end and flips the axis, so the ring's picture is drawn reversed. The restore
  // keeps the flip away from the fade that is filled next.
  const mirror = (context: CanvasRenderingContext2D) => {
    context.save();
    if (isHorizontal) {
      context.translate(depthStart + depth, alongStart);
      context.scale(-1, 1);
      context.drawImage(anchor.canvas, 0, 0, depth, alongLength);
    } else {
      context.translate(alongStart, depthStart + depth);
      context.scale(1, -1);
      context.drawImage(anchor.canvas, 0, 0, alongLength, depth);
    }
    context.restore();
  };

  const radius = record.cornerRadius * ratio;
  // With the even-odd rule the inner shape cuts a hole, which leaves a frame. A box too small for
  // the hole, such as one 40 high with a band of 24, is used whole.
  const clipToBand = (context: CanvasRenderingContext2D, band: number) => {
    context.beginPath();
    roundedRectPath(context, 0, 0, width, height, radius);
    if (band >= 1 && Math.min(width, height) > 2 * band) {
      roundedRectPath(context, band, band, width - 2 * band, height - 2 * band, Math.max(0, radius - band));
    }
    context.clip('evenodd');
  };
  // Needs exactly three alphas, for the stops 0, 0.5 and 1; a fourth would put a stop beyond 1,
  // which throws.
  const fade = (context: CanvasRenderingContext2D, color: string, alphas: readonly number[]) => {
    const gradient = context.createLinearGradient(...line);
    for (const [index, alpha] of alphas.entries())
      gradient.addColorStop(index / 2, `rgb(${color} / ${alpha})`);
    return gradient;
  };
  const paint = (context: CanvasRenderingContext2D, amount: number, band: number) => {
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, width, height);
    context.save();
    clipToBand(context, band);
    let left = amount;
    // Alpha cannot exceed 1, so a larger amount is split: 2.4 takes two full passes and one of
    // about 0.4, the later ones added as light.
    for (let pass = 0; pass < MOST_PASSES && left > LEAST_AMOUNT; pass++) {
      context.globalCompositeOperation = pass === 0 ? 'source-over' : 'lighter';
      context.globalAlpha = Math.min(1, left);
      left -= context.globalAlpha;
      mirror(context);
      // Keeps what is drawn only as far as the fade is opaque: full at the facing edge, nothing
      // from `fadeEnd` on.
      context.globalCompositeOperation = 'destination-in';
      context.globalAlpha = 1;
      context.fillStyle = fade(context, '0 0 0', [1, 0.85, 0]);
      context.fillRect(0, 0, width, height);
    }
    context.restore();
  };

  // At contact the strength is 0.91, which makes the fill amount about 0.81.
  paint(ctx, Math.min(MOST_AMOUNT, strength * FILL_SHARE), Math.max(1, Math.round(FILL_BAND_PX * ratio)));
  const thinBand = Math.max(1, Math.round(Math.max(anchor.scale, hairline.width) * ratio));
  paint(strokeCtx, strength * STROKE_SHARE, thinBand);

  const shine = Math.min(0.85, HAIRLINE_SHARE * strength);
  // Goes on top of the mirror in the stroke canvas, so it must follow the `paint` call, which
  // clears that canvas.
  strokeCtx.save();
  clipToBand(strokeCtx, thinBand);
  strokeCtx.globalCompositeOperation = 'lighter';
  strokeCtx.strokeStyle = fade(strokeCtx, '255 255 255', [shine, 0.45 * shine, 0]);
  // The stroke is centred on the outline and the clip cuts off its outer half, so twice the band's
  // width fills the band.
  strokeCtx.lineWidth = 2 * thinBand;
  strokeCtx.beginPath();
  roundedRectPath(strokeCtx, 0, 0, width, height, radius);
  strokeCtx.stroke();
  strokeCtx.restore();
}

function roundedRectPath(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  w: number,
  h: number,
  r: number,
): void {
  // `roundRect` throws on a negative radius; the upper bound keeps the corners within half of the
  // shorter side.
  context.roundRect(x, y, w, h, Math.max(0, Math.min(r, w / 2, h / 2)));
}
