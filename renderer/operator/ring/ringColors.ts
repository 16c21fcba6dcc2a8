/** A colour with channels from 0 to 255. */
export interface RingColor {
  r: number;
  g: number;
  b: number;
}

/** Hue, saturation and value, each from 0 to 1. */
interface HsvColor {
  readonly h: number;
  readonly s: number;
  readonly v: number;
}

/** Three channels from 0 to 1 of `#rgb` or `#rrggbb`. */
export function hexToUnitRgb(hex: string): [number, number, number] {
  const digits = hex.replace('#', '');
  // `f80` becomes `ff8800`, so the two-digit slices below serve both forms.
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  const channel = (at: number) => Number.parseInt(full.slice(at, at + 2), 16) / 255;
  return [channel(0), channel(2), channel(4)];
}

/**
 * Takes channels from 0 to 255. Greys keep hue 0, and black gets saturation 0 instead of a
 * division by zero.
 */
export function rgbToHsv(r: number, g: number, b: number): HsvColor {
  const max = Math.max(r, g, b);
  const range = max - Math.min(r, g, b);
  let h = 0;
  if (range > 0) {
    // Adding 6 keeps hues just below red positive: 255, 0, 51 gives -0.2, which becomes 5.8.
    if (max === r) h = ((g - b) / range + 6) % 6;
    else if (max === g) h = (b - r) / range + 2;
    else h = (r - g) / range + 4;
  }
  return { h: h / 6, s: max === 0 ? 0 : range / max, v: max / 255 };
}

export function hsvToRgb(h: number, s: number, v: number): RingColor {
  const channel = (shift: number) => {
    // For pure red (h = 0) the red channel has sector 5 and stays at 255, while green has sector 3
    // and drops to 0.
    const sector = (shift + h * 6) % 6;
    return Math.round(255 * v * (1 - s * Math.max(0, Math.min(sector, 4 - sector, 1))));
  };
  return { r: channel(5), g: channel(3), b: channel(1) };
}
