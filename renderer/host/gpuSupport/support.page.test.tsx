/*
 * Tests the support check and the warning screen in a page. The first test follows a client
 * without a WebGPU adapter through the WebGL2 fallback to a later renderer failure; the second
 * presses the copy button with a failing and then a working clipboard.
 */
import { act, useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { mount } from '../../mount.fixture';
import { UnsupportedBrowserWarning } from './UnsupportedBrowserWarning';
import { useBrowserSupportStatus } from './useBrowserSupportStatus';
import { buildRendererInitFailureProbe } from './webGpuSupportProbe';

afterEach(() => {
  // The first test defines `gpu` on the `navigator` object itself, as configurable; deleting it
  // uncovers whatever the browser inherits there.
  Reflect.deleteProperty(navigator, 'gpu');
  vi.restoreAllMocks();
});

let support: ReturnType<typeof useBrowserSupportStatus>;
/**
 * Filled at each render, so it also catches states too brief for `waitFor` to see. It is never
 * emptied, so another test that mounts `Client` would find these entries.
 */
const seen: string[] = [];
function Client() {
  const [needsWebGl, setNeedsWebGl] = useState(false);
  support = useBrowserSupportStatus(needsWebGl, () => setNeedsWebGl(true));
  seen.push(`${support.browserSupportStatus}${needsWebGl ? ' WebGL2' : ''}`);
  return null;
}

test('a client that lacks only WebGPU draws with WebGL2, and is never called unsupported', async () => {
  Object.defineProperty(navigator, 'gpu', {
    configurable: true,
    value: { requestAdapter: async () => null },
  });
  await mount(<Client />);
  await vi.waitFor(() => expect(support.isSupportReady).toBe(true));
  // The Set ignores how often each state was rendered. An 'unsupported' on the way, or a
  // 'supported' without WebGL2, would fail here.
  expect(new Set(seen)).toEqual(new Set(['checking', 'checking WebGL2', 'supported WebGL2']));
  expect(globalThis.__tesselSupportProbe?.status).toBe('supported');

  // The probe must carry the message of the cause, 'no device', and not that of the error around
  // it.
  const initError = new Error('WebGPU renderer initialization failed', { cause: new Error('no device') });
  await act(async () => support.markRendererInitUnsupported(initError));
  expect(support).toMatchObject({
    isUnsupported: true,
    supportProbe: { failureCode: 'renderer-init-error', rawError: 'no device' },
  });
});

test('what support needs is copied, and where that fails the code is on the screen', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('no'));
  const page = await mount(<UnsupportedBrowserWarning probe={buildRendererInitFailureProbe('no device')} />);
  expect(page.querySelector('code')!.textContent).toBe('renderer-init-error');
  // Index 1 is the copy button; the first one reloads the page.
  const copy = page.querySelectorAll('button')[1]!;
  await act(async () => copy.click());
  expect([copy.textContent, page.querySelector('small')?.textContent]).toEqual([
    'Copy diagnostics',
    'Copy unavailable. Use the diagnostic code above for support.',
  ]);
  // The second attempt succeeds on the same mounted card, so the earlier notice has to disappear.
  writeText.mockResolvedValueOnce();
  await act(async () => copy.click());
  expect([copy.textContent, page.querySelector('small')]).toEqual(['Diagnostics copied', null]);
  expect(writeText.mock.lastCall![0]).toContain('Failure code: renderer-init-error\n');
});
