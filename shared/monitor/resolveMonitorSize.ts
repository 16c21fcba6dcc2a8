import type { PixelSize } from './programFrame';

/** The program's size as it fits into a view, never enlarged; null when nothing of it would be left. */
export function resolveMonitorSize(program: PixelSize, viewport: PixelSize): PixelSize | null {
  const sizes = [program.width, program.height, viewport.width, viewport.height];
  if (!sizes.every((size) => Number.isFinite(size) && size > 0)) return null;
  const scale = Math.min(1, viewport.width / program.width, viewport.height / program.height);
  const width = Math.floor(scale * program.width);
  const height = Math.floor(scale * program.height);
  return width > 0 && height > 0 ? { width, height } : null;
}
