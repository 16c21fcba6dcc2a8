import type { OffscreenWindow, Page } from '#shell';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { StageSurfaceState } from './stageSurfaceState';

interface NativeStageSurfaceOptions {
  readonly stage: StageSurfaceState;
  readonly nativeSinkState: SinkDeliveryState;
  readonly usingNativeOutput: boolean;
  readonly hasProgramSession: () => boolean;
}

export type NativeStageSurface = ReturnType<typeof createNativeStageSurfaceRuntime>;

const isAlive = (window: OffscreenWindow | null | undefined): window is OffscreenWindow =>
  !!window && !window.isDestroyed();

/** Answers what the present stage window is up to, and asks it to paint. */
export function createNativeStageSurfaceRuntime({
  stage,
  nativeSinkState,
  usingNativeOutput,
  hasProgramSession,
}: NativeStageSurfaceOptions) {
  const getWindow = (expectedGeneration: number | null = null) =>
    isAlive(stage.window) && (expectedGeneration ?? stage.generation) === stage.generation
      ? stage.window
      : null;

  return {
    /** Null without a living window. */
    getActiveNativeOutputStageWindowGeneration: () => (getWindow() ? stage.generation : null),
    /** Whether what the window paints can become program frames. */
    isNativeOutputStageActive: () => getWindow() !== null && hasProgramSession(),
    /** The page that renders the program, also while it still loads. */
    getCurrentStageWebContents: (): Page | null =>
      [stage.renderHost?.getWindow(), stage.window].find(isAlive)?.page ?? null,
    /** True when that window paints from now on. */
    maybeStartSinkPainting(expectedGeneration: number | null = null): boolean {
      const window = usingNativeOutput ? getWindow(expectedGeneration) : null;
      if (!window) return false;
      window.startPainting();
      nativeSinkState.painting = window.isPainting();
      return true;
    },
    /** True when that window was there to be asked for another paint. */
    forceSinkInvalidate(expectedGeneration: number | null = null): boolean {
      const window = getWindow(expectedGeneration);
      window?.invalidate();
      return window !== null;
    },
  };
}
