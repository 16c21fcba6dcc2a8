/*
 * Sends commands to the probe object that the page keeps on its global scope, and turns pictures
 * into a description with size, Base64 data and visual metrics. A screenshot combines the window's
 * image with the preview canvas, which the page itself supplies as a data URL. The window's image
 * is required and its failure reaches the caller; the canvas may be null.
 */
import { isRecord, readErrorMessage } from '#engine';
import { DEV_PERF_PROBE_RENDERER_COMMANDS, type DevPerfProbeRendererCommand } from '#shared';
import type { AppWindow } from '#shell';
import { decodePng } from '../output/helper/debug/pngImage';
import { analyzeVisualRidgeBitmap } from './visualRidgeMetrics';

/**
 * This text is thrown inside the page and recognized again by `capturePreviewCanvas`, so both must
 * use the same constant.
 */
const HELPER_UNAVAILABLE = 'Renderer dev perf probe helper unavailable.';
const PNG_DATA_URL = /^data:image\/png;base64,(.+)$/s;

function describeImage(png: Uint8Array) {
  const { width, height, pixels } = decodePng(png);
  return {
    pngBase64: Buffer.from(png).toString('base64'),
    width,
    height,
    visualMetrics: analyzeVisualRidgeBitmap({ bitmap: pixels, width, height }),
  };
}

/** Drives and photographs the main window's page by way of its own probe. */
export function createRendererProbeCommands(getWindow: () => AppWindow | null) {
  function getMainDesktopWindow(): AppWindow {
    const window = getWindow();
    if (!window) throw new Error('Desktop dev perf probe main window is unavailable.');
    return window;
  }

  async function invokeRendererDevPerfProbe(command: DevPerfProbeRendererCommand, payload: unknown = null) {
    const { page } = getMainDesktopWindow();
    // The type is gone at run time, so the name is checked against the known commands before
    // anything reaches the page.
    if (!Object.values(DEV_PERF_PROBE_RENDERER_COMMANDS).includes(command))
      throw new Error(`Unknown renderer dev perf probe command: ${command || 'unknown'}`);
    // The function runs in the page and can't see this module's variables. All it needs, even the
    // error text, is passed as arguments.
    return page.run(
      (name, given, unavailable) => {
        const { __tesselDevPerfProbe: probe } = globalThis as {
          __tesselDevPerfProbe?: { invoke?(command: string, payload: unknown): Promise<unknown> };
        };
        if (typeof probe?.invoke !== 'function') throw new Error(unavailable);
        return probe.invoke(name, given);
      },
      command as string,
      payload,
      HELPER_UNAVAILABLE,
    );
  }

  /** At best effort: a picture without it is worth having too. */
  async function capturePreviewCanvas() {
    try {
      const answer = await invokeRendererDevPerfProbe(DEV_PERF_PROBE_RENDERER_COMMANDS.capturePreviewCanvas);
      if (!isRecord(answer) || answer.available !== true) return null;
      // An answer without a PNG data URL gives no match, so `data` is undefined and the canvas
      // counts as unavailable.
      const [, data] = PNG_DATA_URL.exec(String(answer.dataUrl)) ?? [];
      if (!data) return null;
      const { clientRect = null, devicePixelRatio = null } = answer;
      return { ...describeImage(Buffer.from(data, 'base64')), clientRect, devicePixelRatio };
    } catch (error) {
      // A page without the probe is an expected case and stays quiet. Other failures, including a
      // picture that can't be decoded, are logged, and the result is null either way.
      if (readErrorMessage(error) !== HELPER_UNAVAILABLE)
        console.warn('[dev-perf-probe] preview canvas capture unavailable:', error);
      return null;
    }
  }

  return {
    getMainDesktopWindow,
    invokeRendererDevPerfProbe,
    async captureMainWindowScreenshot() {
      const { inspection } = getMainDesktopWindow().page;
      // The canvas is fetched before the window is photographed, so the two pictures show slightly
      // different moments.
      const previewCanvas = await capturePreviewCanvas();
      return { ...describeImage(await inspection.captureImage()), previewCanvas };
    },
  };
}
