import { act, useRef } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { DesktopApi } from '#shared';
import { mount } from '../mount.fixture';
import { mergeOutputHudMetrics } from '../operator/hud/outputHudMetrics';
import {
  createPerformanceHudChannel,
  type PerformanceHudChannel,
} from '../operator/hud/performanceHudChannel';
import { useExternalStoreSnapshot } from './externalStoreSnapshot';
import { CHROME_IDLE_MS, useChromeAutoHide } from './useChromeAutoHide';
import { useFullscreenToggle } from './useFullscreenToggle';
import { useShowUiInFullscreenPreference } from './useShowUiInFullscreenPreference';

const STORAGE_KEY = 'tessel.ui.showUiInFullscreen.v1';

beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.useRealTimers();
  delete globalThis.desktopApi;
});

function Stage() {
  const ref = useRef(null);
  const { isFullscreen } = useFullscreenToggle(ref);
  return (
    <div ref={ref}>
      <output>{String(isFullscreen)}</output>
      <input type="range" />
      <div contentEditable suppressContentEditableWarning />
    </div>
  );
}

test('F toggles full screen, but never while somebody types or moves a slider', async () => {
  const toggled = vi.fn();
  let tell = (_: { fullscreen: boolean }) => {};
  globalThis.desktopApi = {
    windowControls: {
      getFullscreenState: () => ({ fullscreen: false }),
      subscribeFullscreenState: (listener: typeof tell) => {
        tell = listener;
        return () => {};
      },
      toggleFullscreen: async () => toggled(),
    },
  } as unknown as DesktopApi;
  const page = await mount(<Stage />);
  await userEvent.keyboard('f');
  await userEvent.keyboard('{Shift>}F{/Shift}');
  for (const selector of ['input', '[contenteditable]']) {
    page.querySelector<HTMLElement>(selector)!.focus();
    await userEvent.keyboard('f');
  }
  (document.activeElement as HTMLElement).blur();
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', repeat: true }));
  expect(toggled).toHaveBeenCalledTimes(1);

  await act(async () => tell({ fullscreen: true }));
  expect(page.querySelector('output')!.textContent).toBe('true');
});

const Idle = () => String(useChromeAutoHide());

test('the controls fade once nobody has moved for a while, and return with the next movement', async () => {
  vi.useFakeTimers();
  const page = await mount(<Idle />);
  await act(async () => vi.advanceTimersByTime(CHROME_IDLE_MS - 1));
  await act(async () => window.dispatchEvent(new Event('pointermove')));
  await act(async () => vi.advanceTimersByTime(CHROME_IDLE_MS - 1));
  expect(page.textContent).toBe('false');
  await act(async () => vi.advanceTimersByTime(1));
  expect(page.textContent).toBe('true');
  await act(async () => window.dispatchEvent(new Event('keydown')));
  expect(page.textContent).toBe('false');
});

function Preference() {
  const { showUiInFullscreen, setShowUiInFullscreen } = useShowUiInFullscreenPreference();
  return (
    <button onClick={() => setShowUiInFullscreen(!showUiInFullscreen)} type="button">
      {String(showUiInFullscreen)}
    </button>
  );
}

test('the wish to see the controls in full screen is remembered', async () => {
  localStorage.setItem(STORAGE_KEY, 'true');
  const page = await mount(<Preference />);
  expect(page.textContent).toBe('false');
  await act(async () => page.querySelector('button')!.click());
  expect([page.textContent, localStorage.getItem(STORAGE_KEY)]).toEqual(['true', '1']);
});

const renders = vi.fn();
function FrameRate({ channel }: { channel: PerformanceHudChannel }) {
  renders();
  return String(useExternalStoreSnapshot(channel, (snapshot) => snapshot && Math.round(snapshot.fps!)));
}

test('figures reach a display, which renders only when what it shows has changed', async () => {
  const channel = createPerformanceHudChannel();
  const page = await mount(<FrameRate channel={channel} />);
  type Snapshot = Parameters<typeof channel.publish>[0];
  for (const fps of [59.8, 60.1, 30]) await act(async () => channel.publish({ fps } as unknown as Snapshot));
  expect([page.textContent, renders.mock.calls.length]).toEqual(['30', 3]);
});

test("an output stage's figures join the renderer's", () => {
  const snapshot = { fps: 60, outputFps: 50, outputFailedPublishCount: 3 };
  expect(mergeOutputHudMetrics(snapshot, { outputDroppedPublishCount: 0 })).toEqual({
    fps: 60,
    outputTargetFps: null,
    outputFps: null,
    outputPaintFps: null,
    renderCompletedToPaintMs: null,
    outputFailedPublishCount: 3,
    outputDroppedPublishCount: 0,
  });
  expect(mergeOutputHudMetrics(snapshot, { outputFps: null })).toEqual(snapshot);
  expect(mergeOutputHudMetrics(null, {})).toBeNull();
});
