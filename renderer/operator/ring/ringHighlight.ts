/*
 * Draws a soft light on a ring as an SVG overlay and moves it to where the metal is bright.
 * `createGlowSvg` builds the elements once for a fixed box and returns the handles, which hold all
 * the state that later paints change. Each call of `paintRingFxGlow` first settles the place and
 * opacity from sampled luminance, then lets the place drift, and last turns it into transforms,
 * colours and opacities. Times come from the caller and must share one clock, while the drift and
 * the slow opacity changes advance by paints.
 */
import { hsvToRgb, type RingColor, rgbToHsv } from './ringColors';
import { outlineLength, outlinePoint, outlineTangentAngle, roundedRectPerimeter } from './ringOutline';
import type { RingFxThemeMode } from './ringPresets';
import {
  type RingFxInstance,
  type RingFxKind,
  sampleGlowColor,
  sampleGlowLuminance,
  sampleVividGlowColor,
} from './ringRenderer';

/**
 * About 325.7: two straights of 100 and a full circle of radius 20. Lengths of the light grow with
 * the outline's ratio to this.
 */
const REFERENCE_PERIMETER = roundedRectPerimeter(140, 40, 20);
const SAMPLE_COUNT = 16;
const SAMPLE_RADIUS = 2;
const INSET_PX = 1.5;

/**
 * Counted from the start of the fade-in, so the first 1500 ms of the stay are spent appearing.
 */
const STAY_MS = 3000;
const FADE_MS = 1500;
const LUMINANCE_LEAD = 0.05;
/**
 * Share of the remaining difference closed at each paint, not per millisecond.
 */
const OPACITY_STEP = 0.00875;

const DRIFT_PX = 15;
const DRIFT_PAINTS = 120;
const DRIFT_STEP = 0.0075;

const TINT_MS = 400;
/**
 * Also counted from the start of a turn: 400 ms of change, then 1600 ms of rest.
 */
const DARK_TINT_HOLD_MS = 2000;
const WHITE: RingColor = { r: 255, g: 255, b: 255 };

/** A value on its way from one number to another. */
interface GlowTween {
  readonly from: number;
  readonly to: number;
  readonly dur: number;
  readonly ease: (x: number) => number;
  readonly startMs: number;
  val: number;
  /**
   * Set by the `advance` call that reaches the end; from then on `val` stays at its last value.
   */
  done: boolean;
}

/** One ring's highlight: the elements that draw it, and what it is about to do. */
export interface GlowHandles {
  readonly svg: SVGSVGElement;
  readonly haloGroup: SVGGElement;
  readonly haloInner: SVGGElement;
  readonly extraGroup: SVGGElement;
  readonly extraInner: SVGGElement;
  readonly width: number;
  readonly height: number;
  readonly cornerRadius: number;
  readonly kind: RingFxKind;
  readonly scale: number;
  /**
   * Candidate places, fixed at creation. `arc` is kept so that drift can go on along the outline
   * from a sample.
   */
  readonly perim: readonly { readonly x: number; readonly y: number; readonly arc: number }[];
  /** Which way the highlight lies; it turns on from there, never the long way round. */
  angle: number;
  currentIdx: number;
  appearedAt: number;
  glowOpacity: number;
  /**
   * Null until the first paint. A target of 0 marks a fade-out before a move; any other target is
   * a fade-in.
   */
  relocTween: GlowTween | null;
  /**
   * Set when a fade-out starts and read when it has ended; -1 until the first move.
   */
  relocNextIdx: number;
  wanderS: number;
  wanderTargetS: number;
  wanderFrames: number;
  tintFrom: RingColor;
  tintTarget: RingColor;
  tintTween: GlowTween | null;
  tintHoldUntil: number;
  /**
   * The strokes last written, kept so that an unchanged colour causes no style write.
   */
  lastHaloStroke: string;
  lastExtraStroke: string;
}

type GlowBox = Pick<GlowHandles, 'width' | 'height' | 'cornerRadius' | 'kind' | 'scale'>;

const clampUnit = (x: number) => Math.max(0, Math.min(1, x));
const linear = (x: number) => x;
const smooth = (x: number) => x * x * (3 - 2 * x);
/**
 * Runs from 0.34 at a luminance of 0.08 or less to 0.85 at 0.32 or more; 0.2 lies halfway and
 * gives 0.595.
 */
const restingOpacity = (luminance: number) => 0.34 + 0.51 * smooth(clampUnit((luminance - 0.08) / 0.24));

const startTween = (
  from: number,
  to: number,
  dur: number,
  ease: GlowTween['ease'],
  now: number,
): GlowTween => ({
  from,
  to,
  dur,
  ease,
  startMs: now,
  val: from,
  done: false,
});

/**
 * Moves the tween to `now` and returns its value. The clamp holds it at `from` before its start
 * and at `to` after its end, however late the paint comes.
 */
function advance(tween: GlowTween, now: number): number {
  if (tween.done) return tween.val;
  const share = clampUnit((now - tween.startMs) / tween.dur);
  tween.val = tween.from + (tween.to - tween.from) * tween.ease(share);
  tween.done = share === 1;
  return tween.val;
}

/**
 * A level line centred on the origin, so a transform can place and turn it about its middle. Half
 * length 2 in 4 segments gives x = -2, -1, 0, 1, 2.
 */
function straightStrokePath(halfLength: number, segments: number): string {
  const points = Array.from({ length: segments + 1 }, (_, index) =>
    (halfLength * ((2 * index) / segments - 1)).toFixed(3),
  );
  return `M${points.map((x) => `${x} 0.000`).join('L')}`;
}

const perimeterRatio = ({ width, height, cornerRadius, kind }: GlowBox) =>
  outlineLength(width, height, cornerRadius, kind) / REFERENCE_PERIMETER;

function sampleOutlinePoints({ width, height, cornerRadius, kind, scale }: GlowBox) {
  const length = outlineLength(width, height, cornerRadius, kind);
  return Array.from({ length: SAMPLE_COUNT }, (_, index) => {
    // The last sample lies at 15/16 of the way, since a full round would repeat the first.
    const arc = (index / SAMPLE_COUNT) * length;
    return { arc, ...outlinePoint(arc, width, height, cornerRadius, INSET_PX * scale, 0, kind) };
  });
}

/**
 * References such as `url(#…)` are looked up in the whole document, so each overlay needs ids of
 * its own.
 */
let lastId = 0;

function drawOverlay(id: string, box: GlowBox): string {
  const { width, height, cornerRadius, kind, scale } = box;
  const ratio = perimeterRatio(box);
  const px = (length: number) => (length * scale).toFixed(3);
  const haloHalf = Math.max(1, 7.8 * ratio);
  // No larger than the light reaches: the browser keeps whole pictures of both, and joins them at every frame.
  const reach = Math.ceil(haloHalf + 40 * scale);
  // `region` covers the box with a margin all round. `around`, with spans of 0, is a square about
  // the origin, which suits the parts that are drawn there and then moved.
  const spanning = (spanX: number, spanY: number) =>
    `x="${-reach}" y="${-reach}" width="${spanX + 2 * reach}" height="${spanY + 2 * reach}"`;
  const region = spanning(width, height);
  const around = spanning(0, 0);
  const blur = (suffix: string, deviation: number) =>
    `<filter id="${id}_${suffix}" filterUnits="userSpaceOnUse" ${around} color-interpolation-filters="sRGB">
      <feGaussianBlur stdDeviation="${px(deviation)}"/></filter>`;
  // Sets no stroke colour: the paths inherit it from their inner group, so one style write
  // recolours them all.
  const stroke = (suffix: string, path: string, strokeWidth: number, opacity: number, filter: string) =>
    `<path id="${id}_${suffix}" d="${path}" stroke-width="${px(strokeWidth)}" opacity="${opacity}"
      filter="url(#${id}_${filter})"/>`;
  const halo = straightStrokePath(haloHalf, 16);
  const catchLight = straightStrokePath(Math.max(0.6, (9.13952 / 3) * ratio), 8);
  const band = kind === 'circle' ? 2 : 1;
  const place = 'fill="none" stroke="#ffffff" stroke-linecap="round" stroke-linejoin="round"';
  // Stretches the group's bounds over the whole region, wherever the light lies in it, without
  // catching the pointer.
  const spread = `<rect ${region} fill="transparent" pointer-events="none"/>`;
  const mask = (suffix: string, area: string, content: string) =>
    `<mask id="${id}_${suffix}" maskUnits="userSpaceOnUse" ${area}>${content}</mask>`;

  // The `rm` mask shows the light in full on a thin band along the edge, at about half strength
  // outside the box, and not at all inside. For a 140 by 40 pill the black part is 138 by 38,
  // starting at 1, 1. The `fm` mask moves with the catch light and fades out its ends.
  return `<defs>
    ${blur('bXl', 8.4)}${blur('bLg', 4.8)}${blur('bMd', 2.1)}${blur('bSm', 0.9)}${blur('ebO', 2 / 3)}${blur('ebC', 0.45)}
    <radialGradient id="${id}_fg">
      <stop offset="0" stop-color="#ffffff"/><stop offset="0.30" stop-color="#ffffff"/>
      <stop offset="0.65" stop-color="#404040"/><stop offset="1" stop-color="#000000"/>
    </radialGradient>
    ${mask('fm', around, `<circle r="${px(13 / 3)}" fill="url(#${id}_fg)"/>`)}
    ${mask(
      'rm',
      region,
      `<rect ${region} fill="#808080"/>
      <rect width="${width}" height="${height}" rx="${cornerRadius}" fill="#ffffff"/>
      <rect x="${band}" y="${band}" width="${Math.max(0, width - 2 * band)}" height="${Math.max(0, height - 2 * band)}"
        rx="${Math.max(0, cornerRadius - band)}" fill="#000000"/>`,
    )}
  </defs>
  <g id="${id}_h" class="ring-fx-glow-group" mask="url(#${id}_rm)" opacity="0">${spread}
    <g id="${id}_hI" class="ring-fx-glow-place" ${place}>
      ${stroke('pXl', halo, 26.4, 0.385, 'bXl')}${stroke('pLg', halo, 15.6, 0.595, 'bLg')}
      ${stroke('pMd', halo, 7.2, 0.7, 'bMd')}${stroke('pSm', halo, 3, 0.7, 'bSm')}
    </g>
  </g>
  <g id="${id}_e" class="ring-fx-glow-group" mask="url(#${id}_rm)" opacity="0">${spread}
    <g id="${id}_eI" class="ring-fx-glow-place" ${place}>
      <g mask="url(#${id}_fm)">
        ${stroke('eO', catchLight, 4 / 3, 0.85, 'ebO')}${stroke('eC', catchLight, 2 / 3, 1, 'ebC')}
      </g>
    </g>
  </g>`;
}

/**
 * The box goes into the view box, the masks and the sample points, so a ring of another size needs
 * a new overlay. The light starts invisible, and its first place is chosen by the first paint.
 */
export function createGlowSvg(container: HTMLElement, box: GlowBox): GlowHandles {
  const id = `rfxg_${++lastId}`;
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  svg.classList.add('ring-fx-glow-svg');
  svg.setAttribute('preserveAspectRatio', 'none');
  svg.setAttribute('viewBox', `0 0 ${box.width} ${box.height}`);
  svg.innerHTML = drawOverlay(id, box);
  container.append(svg);
  // Relies on `drawOverlay` giving out the ids ending in `h`, `hI`, `e` and `eI`.
  const part = <Element extends SVGElement>(suffix: string) =>
    svg.querySelector<Element>(`#${id}_${suffix}`)!;
  return {
    ...box,
    svg,
    haloGroup: part('h'),
    haloInner: part('hI'),
    extraGroup: part('e'),
    extraInner: part('eI'),
    perim: sampleOutlinePoints(box),
    angle: 0,
    currentIdx: 0,
    appearedAt: 0,
    glowOpacity: 0,
    relocTween: null,
    relocNextIdx: -1,
    wanderS: 0,
    wanderTargetS: 0,
    wanderFrames: 0,
    tintFrom: WHITE,
    tintTarget: WHITE,
    tintTween: null,
    tintHoldUntil: 0,
    lastHaloStroke: '',
    lastExtraStroke: '',
  };
}

/** Lets the highlight rest where the metal is bright, and moves it when another place has clearly become brighter. */
function fade(handles: GlowHandles, instance: RingFxInstance, now: number): void {
  // Brightness is read at the fixed sample points, not at the drifted place.
  const luminances = handles.perim.map(({ x, y }) => sampleGlowLuminance(instance, x, y, SAMPLE_RADIUS));
  const brightest = luminances.indexOf(Math.max(...luminances));
  const current = luminances[handles.currentIdx]!;
  // The jump to another place is not seen, because the opacity starts again from 0. Clearing the
  // drift puts the light exactly on its sample.
  const appear = (index: number) => {
    handles.currentIdx = index;
    handles.appearedAt = now;
    handles.wanderS = handles.wanderTargetS = handles.wanderFrames = 0;
    handles.relocTween = startTween(0, restingOpacity(luminances[index]!), FADE_MS, smooth, now);
  };
  // A running fade is left to finish; a new step is chosen only between fades.
  if (!handles.relocTween || handles.relocTween.done) {
    const isDwelling = now - handles.appearedAt < STAY_MS;
    if (!handles.relocTween) appear(brightest);
    else if (handles.relocTween.to === 0) appear(handles.relocNextIdx);
    else if (!isDwelling && luminances[brightest]! - current > LUMINANCE_LEAD) {
      // The new place is settled now but taken up only when the fade-out has ended, even if
      // another has become brighter by then.
      handles.relocNextIdx = brightest;
      handles.relocTween = startTween(handles.glowOpacity, 0, FADE_MS, smooth, now);
    } else handles.glowOpacity += (restingOpacity(current) - handles.glowOpacity) * OPACITY_STEP;
  }
  // Skipped once a fade-in is done, or its final value would undo the slow approach to the resting
  // opacity made above.
  if (!handles.relocTween!.done) handles.glowOpacity = advance(handles.relocTween!, now);
  handles.glowOpacity = clampUnit(handles.glowOpacity);
}

/**
 * The first 120 paints aim at 0, so the light stays on its sample. After that a random target, up
 * to 15 either way for the reference outline, is held for 121 paints, in which about 60 % of the
 * way to it is covered.
 */
function drift(handles: GlowHandles): void {
  if (handles.wanderFrames >= DRIFT_PAINTS) {
    handles.wanderTargetS = (2 * Math.random() - 1) * DRIFT_PX * perimeterRatio(handles);
    handles.wanderFrames = 0;
  } else handles.wanderFrames++;
  handles.wanderS += (handles.wanderTargetS - handles.wanderS) * DRIFT_STEP;
}

function mixTint({ tintFrom, tintTarget, tintTween }: GlowHandles): RingColor {
  const share = tintTween?.val ?? 0;
  const mix = (from: number, to: number) => from + (to - from) * share;
  return {
    r: mix(tintFrom.r, tintTarget.r),
    g: mix(tintFrom.g, tintTarget.g),
    b: mix(tintFrom.b, tintTarget.b),
  };
}

/**
 * Smooths the sampled colour over time. Instead of following each sample, it takes one as a
 * target, travels there in a straight blend, and only then takes the next.
 */
function tint(handles: GlowHandles, seen: RingColor, now: number, theme: RingFxThemeMode): RingColor {
  const isDark = theme === 'dark';
  const turn = (from: RingColor) => {
    handles.tintFrom = from;
    handles.tintTarget = { ...seen };
    handles.tintTween = startTween(0, 1, TINT_MS, linear, now);
    handles.tintHoldUntil = isDark ? now + DARK_TINT_HOLD_MS : 0;
  };
  // The first colour is both start and target, so the light appears in it without a blend from
  // white.
  if (!handles.tintTween) turn({ ...seen });
  else if (handles.tintTween.done && now >= handles.tintHoldUntil) turn(handles.tintTarget);
  advance(handles.tintTween!, now);

  const { r, g, b } = mixTint(handles);
  // On dark ground the highlight is a light of the metal's hue, however dark the metal is there.
  const gain = isDark ? 255 / (Math.max(r, g, b) || 1) : 1;
  return { r: Math.round(r * gain), g: Math.round(g * gain), b: Math.round(b * gain) };
}

function catchLightStroke({ r, g, b }: RingColor, theme: RingFxThemeMode): string {
  if (theme === 'dark') return '#ffffff';
  const { h, s, v } = rgbToHsv(r, g, b);
  // Strengthens the hue and keeps the stroke from getting too dark: a saturation of 0.2 becomes
  // 0.525, and a value under 0.31 is raised to about that. Greys stay grey.
  return rgbText(hsvToRgb(h, Math.min(1, 2.625 * s), Math.min(1, Math.max(0.31, 1.008 * v))));
}

const rgbText = ({ r, g, b }: RingColor) => `rgb(${r}, ${g}, ${b})`;

export function paintRingFxGlow(
  handles: GlowHandles,
  instance: RingFxInstance,
  now: number,
  opacity: number,
  theme: RingFxThemeMode = 'dark',
): void {
  // Must run before `drift`, since a change of place resets the wander that `drift` then advances.
  fade(handles, instance, now);
  drift(handles);

  const { width, height, cornerRadius, kind, scale } = handles;
  // May fall below 0 or beyond one round; `outlinePoint` wraps it.
  const arc = handles.perim[handles.currentIdx]!.arc + handles.wanderS;
  const inset = INSET_PX * scale;
  const lift = perimeterRatio(handles) * scale;
  const point = outlinePoint(arc, width, height, cornerRadius, inset, 0, kind);
  const lifted = outlinePoint(arc, width, height, cornerRadius, inset, lift, kind);
  const angle = outlineTangentAngle(arc, width, height, cornerRadius, inset, kind);
  // Picks the full turn nearest to the last angle. From 3.1 to a measured -3.1 it goes on to 3.18
  // instead of swinging back almost a whole round.
  handles.angle = angle + 2 * Math.PI * Math.round((handles.angle - angle) / (2 * Math.PI));
  const moveTo = ({ x, y }: { x: number; y: number }) => `translate(${x.toFixed(3)}px, ${y.toFixed(3)}px)`;
  const turn = `rotate(${handles.angle.toFixed(4)}rad)`;
  handles.haloInner.style.transform = `${moveTo(point)} ${turn}`;
  handles.extraInner.style.transform = `${moveTo(lifted)} ${turn}`;

  const look = theme === 'light' ? sampleVividGlowColor : sampleGlowColor;
  // The colour is taken where the halo now lies, drift included.
  const color = tint(handles, look(instance, point.x, point.y, SAMPLE_RADIUS), now, theme);
  const haloStroke = rgbText(color);
  const extraStroke = catchLightStroke(color, theme);
  if (haloStroke !== handles.lastHaloStroke) handles.haloInner.style.stroke = haloStroke;
  if (extraStroke !== handles.lastExtraStroke) handles.extraInner.style.stroke = extraStroke;
  handles.lastHaloStroke = haloStroke;
  handles.lastExtraStroke = extraStroke;

  const strength = clampUnit(opacity);
  handles.haloGroup.style.opacity = (handles.glowOpacity * 0.8 * strength).toFixed(3);
  // At full strength this reaches 1 from a glow opacity of about 0.285, so the catch light is
  // complete at rest, while the halo stays at 0.68 or less.
  handles.extraGroup.style.opacity = Math.min(1, handles.glowOpacity * 3.51 * strength).toFixed(3);
}
