import type { RgbColor } from './hexColor';

/** A colour as controllers turn it, each part from 0 to 1; a hue of 1 would be a full turn. */
export interface HsbColor {
  readonly hue: number;
  readonly saturation: number;
  readonly brightness: number;
}

function turnFraction(hue: number): number {
  return ((hue % 1) + 1) % 1;
}

/** Greys and black have no hue of their own; it reads as 0. */
export function rgbToHsb([red, green, blue]: readonly [number, number, number]): HsbColor {
  const brightness = Math.max(red, green, blue);
  const spread = brightness - Math.min(red, green, blue);
  let sextant = 0;
  if (spread > 0) {
    if (brightness === red) sextant = ((green - blue) / spread) % 6;
    else if (brightness === green) sextant = (blue - red) / spread + 2;
    else sextant = (red - green) / spread + 4;
  }
  return {
    hue: turnFraction(sextant / 6),
    saturation: brightness === 0 ? 0 : spread / brightness,
    brightness,
  };
}

export function hsbToRgb({ hue, saturation, brightness }: HsbColor): RgbColor {
  const sextant = turnFraction(hue) * 6;
  const chroma = brightness * saturation;
  const between = chroma * (1 - Math.abs((sextant % 2) - 1));
  const base = brightness - chroma;
  const sextants: RgbColor[] = [
    [chroma, between, 0],
    [between, chroma, 0],
    [0, chroma, between],
    [0, between, chroma],
    [between, 0, chroma],
    [chroma, 0, between],
  ];
  const [red, green, blue] = sextants[Math.floor(sextant)] ?? sextants[5]!;
  return [red + base, green + base, blue + base];
}
