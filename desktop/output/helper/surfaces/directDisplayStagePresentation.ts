import type { DirectDisplayConfig, DisplayRectangle, OutputDisplayRecord, PixelSize } from '#shared';

/** How the program fills a screen: the window to cover it with, and the frame that has exactly its pixels. */
interface DirectDisplayStagePresentation {
  readonly displayId: number;
  readonly displayName: string;
  readonly windowBounds: DisplayRectangle;
  readonly framebufferPixelRatio: number;
  readonly frameSize: PixelSize;
}

const wholePixels = (length: number) => Math.max(1, Math.round(length) || 1);

function resolveOutputStageWindowBounds({ x, y, width, height }: DisplayRectangle): DisplayRectangle {
  return {
    x: Math.round(x) || 0,
    y: Math.round(y) || 0,
    width: wholePixels(width),
    height: wholePixels(height),
  };
}

/** Null when no screen is chosen, or the chosen one is gone. */
export function resolveDirectDisplayStagePresentation(
  displays: readonly OutputDisplayRecord[],
  { enabled, displayId }: Readonly<DirectDisplayConfig>,
): DirectDisplayStagePresentation | null {
  if (!enabled || displayId === null) return null;
  const display = displays.find(({ id }) => id === displayId);
  if (!display) return null;
  const { bounds, scaleFactor, label } = display;
  return {
    displayId,
    displayName: label,
    windowBounds: resolveOutputStageWindowBounds(bounds),
    framebufferPixelRatio: scaleFactor,
    frameSize: {
      width: wholePixels(bounds.width * scaleFactor),
      height: wholePixels(bounds.height * scaleFactor),
    },
  };
}
