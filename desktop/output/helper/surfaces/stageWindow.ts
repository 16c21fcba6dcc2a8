import { OUTPUT_STAGE_FRAMEBUFFER_PIXEL_RATIO_ARGUMENT_PREFIX, type PixelSize } from '#shared';
import type { OffscreenWindow, OffscreenWindowOptions, PlatformName } from '#shell';
import { OUTPUT_STAGE_PARTITION } from '../../../rules/permissions';

interface StageWindowOptions {
  readonly createOffscreenWindow: (options: OffscreenWindowOptions) => OffscreenWindow;
  readonly platform: PlatformName;
  /** The built bridge of the output-stage page. */
  readonly preloadPath: string;
}

/** Makes the windows in which the output-stage page renders. */
export type CreateStageWindow = (size: PixelSize) => OffscreenWindow;

export function createStageWindowFactory({
  createOffscreenWindow,
  platform,
  preloadPath,
}: StageWindowOptions): CreateStageWindow {
  const useSharedTexture = process.env.TESSEL_DISABLE_SHARED_TEXTURE !== '1';
  return ({ width, height }) =>
    createOffscreenWindow({
      width,
      height,
      partition: OUTPUT_STAGE_PARTITION,
      bridge: {
        scriptPath: preloadPath,
        arguments: [`${OUTPUT_STAGE_FRAMEBUFFER_PIXEL_RATIO_ARGUMENT_PREFIX}1`],
      },
      useSharedTexture,
      ...(useSharedTexture && platform === 'win32' ? { pixelFormat: 'rgbaf16' } : {}),
    });
}

/** Loads the stage's page. One that hangs on its way would hold up every later wish: it is ended, and said so. */
export async function loadStageWindow(
  window: OffscreenWindow,
  url: string,
  patienceMs: number,
): Promise<void> {
  let isTooLate = false;
  const timer = setTimeout(() => {
    isTooLate = true;
    window.destroy();
  }, patienceMs);
  try {
    await window.loadURL(url);
  } catch (error) {
    throw isTooLate ? new Error(`The output stage did not load within ${patienceMs}ms.`) : error;
  } finally {
    clearTimeout(timer);
  }
}

/** Settles when the window has closed, however its page fares. */
export async function destroyStageWindow(window: OffscreenWindow | null): Promise<void> {
  if (!window || window.isDestroyed()) return;
  const closed = new Promise<void>((resolve) => window.once('closed', resolve));
  window.destroy();
  await closed;
}
