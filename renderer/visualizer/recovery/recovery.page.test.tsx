/*
 * Mounts the crash boundaries, the recovery panel and the lifecycle hook in a page and checks what
 * a user would read and press. The boundary tests share one component that throws while a module
 * flag is set, so a test breaks or mends the content by flipping the flag between renders. The
 * last test drives the hook through a small component that shows its state as text.
 */
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mount, remount } from '../../mount.fixture';
import { AppCrashBoundary } from './AppCrashBoundary';
import { RenderErrorBoundary } from './RenderErrorBoundary';
import { RendererRecoveryPanel } from './RendererRecoveryPanel';
import {
  RENDERER_DISPOSAL_SETTLE_MS,
  type RendererLifecycle,
  useRendererLifecycle,
} from './useRendererLifecycle';

/**
 * Read on each render of `Content`, so flipping it shows nothing until something renders that
 * component again.
 */
let isBroken = true;
function Content() {
  if (isBroken) throw new Error('broken');
  return 'content';
}
/**
 * The async act lets React finish the updates a click causes before the test goes on. The label
 * must match the button's whole text; without such a button the press throws and the test fails.
 */
const press = (page: HTMLElement, label: string) =>
  act(async () =>
    [...page.querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click(),
  );

beforeEach(() => {
  isBroken = true;
  // React logs errors that a boundary catches, which would bury the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

test('a crashed page offers its content again, as often as it takes', async () => {
  const onError = vi.fn();
  const onReload = vi.fn();
  const page = await mount(
    <AppCrashBoundary onError={onError} onReload={onReload}>
      <Content />
    </AppCrashBoundary>,
  );
  expect(page.querySelector('[role=alert] p')!.textContent).toBe('Tessel stopped unexpectedly.');
  await press(page, 'Try again');
  // Once for the mount and once for the retry, which renders `Content` while it is still broken.
  expect(onError).toHaveBeenCalledTimes(2);
  expect(onError.mock.calls[0]![1].componentStack).toContain('Content');
  isBroken = false;
  // The mock stands in for a real reload, so the crash screen is still there for the retry below.
  await press(page, 'Reload Tessel');
  expect(onReload).toHaveBeenCalledTimes(1);
  await press(page, 'Try again');
  expect(page.textContent).toBe('content');
});

test('a page that crashes while a show is on air offers only what asks before it ends the show', async () => {
  const page = await mount(
    <AppCrashBoundary isShowOnAir={() => true}>
      <Content />
    </AppCrashBoundary>,
  );
  expect([...page.querySelectorAll('button')].map(({ textContent }) => textContent)).toEqual([
    'Reload Tessel',
  ]);
});

test('a given fallback counts even when it is nothing, and a new key ends the failure', async () => {
  const crashing = (resetKey: string) => (
    <AppCrashBoundary fallback={null} resetKey={resetKey}>
      <Content />
    </AppCrashBoundary>
  );
  const page = await mount(crashing('webgpu-0'));
  expect(page.textContent).toBe('');
  isBroken = false;
  // The content would render now, but under the same key the boundary keeps its failure; only the
  // changed key further down clears it.
  await remount(page, crashing('webgpu-0'));
  expect(page.textContent).toBe('');
  await remount(page, crashing('webgpu-1'));
  expect(page.textContent).toBe('content');
});

test('a failure that comes with a new canvas is kept, and reported once', async () => {
  const onError = vi.fn();
  const surface = (resetKey: string) => (
    <RenderErrorBoundary onError={onError} resetKey={resetKey}>
      <Content />
    </RenderErrorBoundary>
  );
  isBroken = false;
  const page = await mount(surface('webgpu-0'));
  isBroken = true;
  // New key and new failure arrive in one update. The boundary had no failure before that update,
  // so it doesn't take the changed key as a reason to retry; a retry would fail again and report a
  // second time.
  await remount(page, surface('webgpu-1'));
  expect([page.querySelector('p')!.textContent, onError.mock.calls.length]).toEqual([
    'Rendering stopped unexpectedly.',
    1,
  ]);
});

test('the panel asks, then waits, and has more to say the next time', async () => {
  const onRetry = vi.fn();
  const panel = (recovery: 'awaiting-retry' | 'retrying', retryCount: number) => (
    <RendererRecoveryPanel onRetry={onRetry} recovery={recovery} retryCount={retryCount} />
  );
  const page = await mount(panel('awaiting-retry', 0));
  const readTitle = () => page.querySelector('h2')!.textContent;
  await press(page, 'Restart visuals');
  // The count rises with the request itself, yet this is still the first failure for the user, so
  // the title has to stay.
  await remount(page, panel('retrying', 1));
  expect(readTitle()).toBe('Graphics stopped responding');
  await press(page, 'Restarting visuals…');
  expect(onRetry).toHaveBeenCalledTimes(1);
  await remount(page, panel('awaiting-retry', 1));
  expect(readTitle()).toBe("Graphics still aren't responding");
});

let lifecycle: RendererLifecycle;
const setIsEngineReady = vi.fn();
/**
 * Hands the hook's latest result to the test through `lifecycle`, and renders backend and
 * generation as text, such as `webgl2-1`.
 */
function Renderer() {
  lifecycle = useRendererLifecycle({ initialRendererFallback: false, setIsEngineReady });
  return lifecycle.showCanvas ? `${lifecycle.activeBackend}-${lifecycle.generation}` : 'none';
}

test('the canvas goes for a moment when the settings ask for another backend', async () => {
  // Has to come before the switch, so that the wait for the old canvas to settle runs on the fake
  // clock.
  vi.useFakeTimers();
  const page = await mount(<Renderer />);
  await act(async () => lifecycle.markRendererReady(0, 'webgpu'));
  const force = (forceWebGLFallbackTest: boolean) =>
    act(async () =>
      window.dispatchEvent(
        new CustomEvent('__tessel-controls-change', { detail: { forceWebGLFallbackTest } }),
      ),
    );
  await force(true);
  expect([page.textContent, setIsEngineReady.mock.calls]).toEqual(['none', [[false]]]);
  // Once the settle time has passed, the canvas returns on the new backend, with its generation
  // raised from 0 to 1.
  await act(async () => vi.advanceTimersByTime(RENDERER_DISPOSAL_SETTLE_MS));
  expect(page.textContent).toBe('webgl2-1');
  vi.useRealTimers();
});
