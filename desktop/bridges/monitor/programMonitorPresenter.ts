import type { MonitorDelivery } from '#shared';
import type { TexturePicture } from '#shell/page';

/** Draws one picture after the other into its canvas. */
export interface ProgramMonitorRenderer {
  /** Settles when the picture is no longer read. */
  draw(picture: TexturePicture, lease: MonitorDelivery): Promise<void>;
  dispose(): void;
}

/** A failed drawing. The GPU may still be reading the picture. */
export interface DrawFailure extends Error {
  readonly gpuReadUnconfirmed?: boolean;
}

/** Shows the newest picture; at most one waits while another is drawn. */
export interface ProgramMonitorPresenter {
  accept(picture: TexturePicture, lease: MonitorDelivery): void;
  dispose(): void;
}

/** Pictures that a GPU may still read: kept for the page's whole life, since their memory must not be drawn over. */
const quarantined = new Set<TexturePicture>();

export function createProgramMonitorPresenter({
  renderer,
  onPresented,
  onError,
}: {
  readonly renderer: ProgramMonitorRenderer;
  readonly onPresented: (lease: MonitorDelivery) => void;
  readonly onError: (error: DrawFailure, lease: MonitorDelivery) => void;
}): ProgramMonitorPresenter {
  let isDrawing = false;
  let isDisposed = false;
  let waiting: Parameters<ProgramMonitorPresenter['accept']> | null = null;

  function dispose() {
    if (isDisposed) return;
    isDisposed = true;
    waiting?.[0].close();
    waiting = null;
    if (!isDrawing) renderer.dispose();
  }

  async function present(picture: TexturePicture, lease: MonitorDelivery) {
    isDrawing = true;
    try {
      await renderer.draw(picture, lease);
      if (!isDisposed) onPresented(lease);
      picture.close();
    } catch (thrown) {
      const error = thrown as DrawFailure;
      if (error.gpuReadUnconfirmed) quarantined.add(picture);
      else picture.close();
      dispose();
      onError(error, lease);
    } finally {
      isDrawing = false;
    }
    const next = waiting;
    waiting = null;
    if (isDisposed) renderer.dispose();
    else if (next) present(...next);
  }

  return {
    accept(picture, lease) {
      if (isDisposed) picture.close();
      else if (!isDrawing) present(picture, lease);
      else {
        waiting?.[0].close();
        waiting = [picture, lease];
      }
    },
    dispose,
  };
}
