type Rgb = readonly [number, number, number];

/** From linear sRGB into the space of the filmic curve, and back; one row for each result. */
const ACES_INPUT = [
  [0.59719, 0.35458, 0.04823],
  [0.076, 0.90834, 0.01566],
  [0.0284, 0.13383, 0.83777],
] as const;
const ACES_OUTPUT = [
  [1.60475, -0.53108, -0.07367],
  [-0.10208, 1.10813, -0.00605],
  [-0.00327, -0.07276, 1.07602],
] as const;

function multiply(matrix: readonly Rgb[], [r, g, b]: Rgb): Rgb {
  return matrix.map((row) => row[0] * r + row[1] * g + row[2] * b) as unknown as Rgb;
}

function encodeSrgb(linear: number): number {
  const value = Math.min(1, Math.max(0, linear));
  return value <= 0.0031308 ? value * 12.92 : 1.055 * value ** (1 / 2.4) - 0.055;
}

/**
 * What the renderer's filmic tone mapping and the sRGB curve make of a scene-linear colour: for the parts of the
 * screen that are filled without a shader.
 */
export function toDisplayColor(color: Rgb, exposure = 1): Rgb {
  const curved = multiply(
    ACES_INPUT,
    color.map((channel) => (channel * exposure) / 0.6) as unknown as Rgb,
  ).map(
    (value) =>
      (value * (value + 0.0245786) - 0.000090537) / (value * (0.983729 * value + 0.432951) + 0.238081),
  ) as unknown as Rgb;
  return multiply(ACES_OUTPUT, curved).map(encodeSrgb) as unknown as Rgb;
}
