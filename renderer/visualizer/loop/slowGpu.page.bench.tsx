import { createRoot } from 'react-dom/client';
import { test, vi } from 'vitest';
import { getAudioSession } from '../../audio/getAudioSession';
import { BareVisualizer } from '../development/BareVisualizer';
import { createGeneratedMusic } from '../development/generatedMusic';

/** What a whole frame takes; one with fewer pixels or steps takes less in proportion. */
const FRAMES_MS = [100, 300, 600, 800, 1200, 2500];
const PLAYED_MS = 12_000;
const PAUSED_MS = 4000;
const SIZE = { width: 640, height: 400 };

const rest = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));

interface DrawnFrame {
  readonly startedAtMs: number;
  readonly durationMs: number;
  /** Of the canvas's own size on each side. */
  readonly share: number;
}

/** Lets the processor pass for a GPU that needs this long for a whole frame. */
function imitateGpu(element: HTMLElement, wholeMs: number): DrawnFrame[] {
  const frames: DrawnFrame[] = [];
  const { onSubmittedWorkDone } = GPUQueue.prototype;
  for (const [name, value] of Object.entries({ isFallbackAdapter: false, architecture: 'imitated' }))
    Object.defineProperty(GPUAdapterInfo.prototype, name, { configurable: true, get: () => value });
  vi.spyOn(GPUQueue.prototype, 'onSubmittedWorkDone').mockImplementation(async function (this: GPUQueue) {
    const startedAtMs = performance.now();
    const share = (element.querySelector('canvas')?.width ?? 0) / SIZE.width;
    const { render } = globalThis.__tesselPerfMetrics ?? {};
    await onSubmittedWorkDone.call(this);
    if (!render?.materialOutputVisible) return;
    const steps = render.effectiveRaymarchSteps / render.requestedRaymarchSteps;
    await rest(wholeMs * share ** 2 * steps - (performance.now() - startedAtMs));
    frames.push({ startedAtMs, durationMs: performance.now() - startedAtMs, share });
  });
  return frames;
}

test('how soon a GPU that is too slow gets less to draw', { timeout: 300_000 }, async () => {
  const session = getAudioSession();
  const figures: string[] = [];
  const track = URL.createObjectURL(createGeneratedMusic(200));
  for (const wholeMs of FRAMES_MS) {
    const element = document.body.appendChild(document.createElement('div'));
    element.style.cssText = `width: ${SIZE.width}px; height: ${SIZE.height}px`;
    const frames = imitateGpu(element, wholeMs);
    const root = createRoot(element);
    root.render(<BareVisualizer />);
    await session.loadAudio(track);
    await session.playPauseAudio();
    await vi.waitUntil(() => frames.length > 0, { timeout: 60_000 });
    await rest(PLAYED_MS);
    const played = frames.splice(0);
    await session.playPauseAudio();
    await rest(PAUSED_MS);

    const helped = played.find(({ share }) => share < 1);
    const helpedAfterMs = helped && helped.startedAtMs - played[0]!.startedAtMs;
    const last = played.at(-1)!;
    const longestMs = Math.max(0, ...frames.map(({ durationMs }) => durationMs));
    figures.push(
      `${wholeMs} ms a frame: ${helpedAfterMs ? `helped after ${(helpedAfterMs / 1000).toFixed(1)} s` : 'never helped'}, ` +
        `${played.length} frames in ${PLAYED_MS / 1000} s, the last in ${Math.round(last.durationMs)} ms at ${last.share.toFixed(2)}; ` +
        `paused, the longest took ${Math.round(longestMs)} ms`,
    );
    root.unmount();
    session.stopAudio();
    element.remove();
    vi.restoreAllMocks();
    await vi.waitUntil(() => !globalThis.__tesselPerfMetrics);
  }
  console.log(figures.join('\n'));
});
