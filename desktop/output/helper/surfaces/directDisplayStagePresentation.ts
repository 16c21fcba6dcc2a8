import type { DirectDisplayConfig } from '#shared';
import type { FrameSize } from '../program/frameSize';

/** A screen that the desktop knows, measured in its own coordinates. */
export interface PresentationDisplay {
  readonly id: number;
  readonly label?: string;
  readonly bounds?: WindowBounds | null;
  readonly scaleFactor?: number;
}

export interface WindowBounds extends FrameSize {
  readonly x: number;
  readonly y: number;
}

/** How the program fills a screen: the window to cover it with, and the frame that has exactly its pixels. */
export interface DirectDisplayStagePresentation {
  readonly displayId: number;
  readonly displayName: string | null;
  readonly windowBounds: WindowBounds;
  readonly framebufferPixelRatio: number;
  readonly frameSize: FrameSize;
}

const wholePixels = (length: number) => Math.max(1, Math.round(length) || 1);

export function resolveOutputStageWindowBounds({ x, y, width, height }: WindowBounds): WindowBounds {
  return {
    x: Math.round(x) || 0,
    y: Math.round(y) || 0,
    width: wholePixels(width),
    height: wholePixels(height),
  };
}

/** Null when no screen is chosen, or the chosen one is gone. */
export function resolveDirectDisplayStagePresentation(
  screen: { getAllDisplays(): readonly PresentationDisplay[] },
  { enabled, displayId }: Readonly<DirectDisplayConfig>,
): DirectDisplayStagePresentation | null {
  if (!enabled || displayId === null) return null;
  const display = screen.getAllDisplays().find(({ id }) => id === displayId);
  if (!display?.bounds) return null;
  const { bounds, scaleFactor, label } = display;
  const ratio = scaleFactor && Number.isFinite(scaleFactor) && scaleFactor > 0 ? scaleFactor : 1;
  return {
    displayId,
    displayName: label || null,
    windowBounds: resolveOutputStageWindowBounds(bounds),
    framebufferPixelRatio: ratio,
    frameSize: { width: wholePixels(bounds.width * ratio), height: wholePixels(bounds.height * ratio) },
  };
}
