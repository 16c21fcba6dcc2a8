import type { PixelSize } from '#shared';
import type { OffscreenWindow } from '#shell';
import type { AuthoritativeRenderHost } from './authoritativeRenderHost';

/** The window that the program is painted in. There is one at most, and readers never see one that is ending. */
export interface StageSurfaceState {
  window: OffscreenWindow | null;
  /** Another one for each window, so that whoever has waited can tell whether it is still the same. */
  generation: number;
  /** Of the window's page, and so of every frame. */
  frameSize: PixelSize | null;
  /** Set while the long-lived stage renders the program; its window is the one above as soon as it has loaded. */
  renderHost: AuthoritativeRenderHost | null;
  /** Why the long-lived stage has died. None is made again until it is no longer asked for. */
  renderHostFailure: Error | null;
}

export function createStageSurfaceState(): StageSurfaceState {
  return { window: null, generation: 0, frameSize: null, renderHost: null, renderHostFailure: null };
}
