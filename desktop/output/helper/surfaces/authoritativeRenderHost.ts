import {
  buildOutputStageUrl,
  getOutputStageRendererFromUrl,
  getOutputStageSinkFromUrl,
  OUTPUT_STAGE_HOST_AUTHORITATIVE_RENDER,
  OUTPUT_STAGE_SINK_SYPHON,
  OUTPUT_STAGE_SURFACE_TRANSPORT,
  type PixelSize,
} from '#shared';
import type { OffscreenWindow, Page } from '#shell';
import { type CreateStageWindow, destroyStageWindow, loadStageWindow } from './stageWindow';

/** The long-lived stage: one page renders the whole show, whatever size it takes on meanwhile. */
export interface AuthoritativeRenderHost {
  /**
   * The loaded window at that size: the present one where it lives, else a new one. Null when a later call, or the
   * caller's own change of mind, has overtaken this one.
   */
  create(size: PixelSize, options: RenderHostRequest): Promise<OffscreenWindow | null>;
  /** Settles when the window has closed. */
  dispose(): Promise<void>;
  matchesSender(sender: Page): boolean;
  getWindow(): OffscreenWindow | null;
  isActive(): boolean;
}

interface RenderHostRequest {
  readonly isCurrent: () => boolean;
  /** Called for a new window only, before its page can do anything. */
  readonly prepareWindowForLoad: (window: OffscreenWindow) => void;
}

interface AuthoritativeRenderHostOptions {
  readonly createWindow: CreateStageWindow;
  readonly getStageUrl: () => string | null;
  readonly resolveLoadTimeoutMs: () => number;
  /** The page's process is gone. */
  readonly onFatal: (error: Error) => void;
}

function buildHostUrl(stageUrl: string | null): string {
  const hostUrl =
    stageUrl &&
    buildOutputStageUrl(stageUrl, {
      sink: getOutputStageSinkFromUrl(stageUrl) ?? OUTPUT_STAGE_SINK_SYPHON,
      host: OUTPUT_STAGE_HOST_AUTHORITATIVE_RENDER,
      renderer: getOutputStageRendererFromUrl(stageUrl),
      surface: OUTPUT_STAGE_SURFACE_TRANSPORT,
    });
  if (!hostUrl) throw new Error('Could not resolve the authoritative render host URL.');
  return hostUrl;
}

export function createAuthoritativeRenderHost({
  createWindow,
  getStageUrl,
  resolveLoadTimeoutMs,
  onFatal,
}: AuthoritativeRenderHostOptions): AuthoritativeRenderHost {
  let current: { readonly window: OffscreenWindow; readonly loaded: Promise<void> } | null = null;
  /** Each call overtakes the ones before it. */
  let generation = 0;

  const isActive = () => current !== null && !current.window.isDestroyed();

  async function release() {
    const released = current;
    current = null;
    await destroyStageWindow(released?.window ?? null);
  }

  function open(size: PixelSize, prepareWindowForLoad: RenderHostRequest['prepareWindowForLoad']) {
    const url = buildHostUrl(getStageUrl());
    const window = createWindow(size);
    window.page.on('process-gone', (details) => {
      if (current?.window !== window) return;
      onFatal(new Error(`Authoritative render host renderer process exited. ${JSON.stringify(details)}`));
    });
    prepareWindowForLoad(window);
    return { window, loaded: loadStageWindow(window, url, resolveLoadTimeoutMs()) };
  }

  return {
    async create(size, { isCurrent, prepareWindowForLoad }) {
      const call = (generation += 1);
      const isWanted = () => call === generation && isCurrent();
      if (isActive()) current!.window.setContentSize(size.width, size.height);
      else {
        await release();
        if (!isWanted()) return null;
        current = open(size, prepareWindowForLoad);
      }
      const created = current!;
      try {
        await created.loaded;
      } catch (error) {
        if (current === created) await release();
        throw error;
      }
      return isWanted() && current === created && isActive() ? created.window : null;
    },
    async dispose() {
      generation += 1;
      await release();
    },
    matchesSender: (sender) => isActive() && current!.window.page === sender,
    getWindow: () => current?.window ?? null,
    isActive,
  };
}
