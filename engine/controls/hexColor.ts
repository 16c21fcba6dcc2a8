import { clamp01 } from '../numbers/clamp';

/** Red, green and blue, each from 0 to 1. */
export type RgbColor = [red: number, green: number, blue: number];

/** Reads "#rrggbb", the one form in which colours are stored and sent; anything else is null. */
export function parseHexColor(value: unknown): RgbColor | null {
  const digits = typeof value === 'string' ? /^#([0-9a-f]{6})$/i.exec(value.trim())?.[1] : undefined;
  if (!digits) return null;
  const channel = (start: number) => Number.parseInt(digits.slice(start, start + 2), 16) / 255;
  return [channel(0), channel(2), channel(4)];
}

export function toHexByte(value: number): string {
  return Math.round(clamp01(value) * 255)
    .toString(16)
    .padStart(2, '0');
}
