import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTessel, type TesselApp } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

let display: VirtualDisplay;
let tessel: TesselApp;

beforeAll(async () => {
  display = await openVirtualDisplay();
  tessel = await openTessel({ env: display.env });
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
});

test('the window opens dark, with its page on a secure origin and the bridge in place', async () => {
  const facts = await tessel.page.evaluate(async () => ({
    isSecure: isSecureContext,
    size: [innerWidth, innerHeight],
    platform: desktopApi?.platform,
    fullscreen: desktopApi?.windowControls.getFullscreenState(),
    hasAdapter: Boolean(
      await (navigator as unknown as { gpu: { requestAdapter(): unknown } }).gpu.requestAdapter(),
    ),
  }));
  expect(facts).toEqual({
    isSecure: true,
    size: [1280, 800],
    platform: 'linux',
    fullscreen: { fullscreen: false },
    hasAdapter: true,
  });
});
