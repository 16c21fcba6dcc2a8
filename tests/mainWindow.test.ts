import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { launchTessel, openTessel, removeFolder, type TesselApp, until } from './tesselApp';
import { openVirtualDisplay, type VirtualDisplay } from './virtualDisplay';

let display: VirtualDisplay;
let tessel: TesselApp;

const isFullscreen = () =>
  tessel.page.evaluate(() => innerWidth === screen.width && innerHeight === screen.height);
/** Settles when the window has told of its change, too: asked before, it would still be on its way. */
const changeFullscreen = () =>
  tessel.page.evaluate(async () => {
    const { subscribeFullscreenState, toggleFullscreen } = desktopApi!.windowControls;
    let stop = () => {};
    await new Promise<void>((resolve) => {
      // What the page knows, what it is told when it asks, the answer to the change, and the news of it.
      let heard = 0;
      stop = subscribeFullscreenState(() => void (++heard === 4 && resolve()));
      toggleFullscreen();
    });
    stop();
  });
const isAsking = () => tessel.page.locator('tessel-shell').count();
const windowCount = () => tessel.page.context().pages().length;

beforeAll(async () => {
  display = await openVirtualDisplay();
  tessel = await openTessel({ env: display.env });
});
afterAll(async () => {
  await tessel?.quit();
  display?.close();
});

test('the window opens with its page on a secure origin and the bridge in place', async () => {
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

test('requests answer with values, and fail with the reason', async () => {
  const answers = await tessel.page.evaluate(async () => {
    const api = desktopApi!;
    const states: boolean[] = [];
    const listener = (state: { fullscreen: boolean }) => void states.push(state.fullscreen);
    const stop = api.windowControls.subscribeFullscreenState(listener);
    const heardAtOnce = [...states];
    stop();
    return {
      heardAtOnce,
      written: await api.clipboard.writeText('a text'),
      refused: await api.clipboard.writeText(42 as unknown as string),
    };
  });
  expect(answers).toEqual({
    heardAtOnce: [false],
    written: { ok: true },
    refused: { ok: false, reason: 'invalid-text' },
  });
});

test('full screen follows the page, the keyboard and the menu, and every change is heard', async () => {
  await tessel.page.evaluate(() => {
    const heard: boolean[] = [];
    Object.assign(window, { heard });
    desktopApi!.windowControls.subscribeFullscreenState((state) => heard.push(state.fullscreen));
  });
  await tessel.page.evaluate(() => desktopApi!.windowControls.toggleFullscreen());
  await until('the window fills the screen', isFullscreen);
  display.xdotool('key', 'F11');
  await until('F11 leaves full screen', async () => !(await isFullscreen()));

  display.xdotool('key', 'F10');
  await until('the menu bar is there', isAsking);
  display.xdotool('key', 'v', 'Up', 'Return');
  await until('the menu item fills the screen', isFullscreen);
  display.xdotool('key', 'F11');
  await until('the window is itself again', async () => !(await isFullscreen()));
  const changesHeard = async () => {
    const heard = await tessel.page.evaluate(() => (window as unknown as { heard: boolean[] }).heard);
    return heard.filter((state, index) => state !== heard[index - 1]);
  };
  await expect.poll(changesHeard, { timeout: 20_000 }).toEqual([false, true, false, true, false]);
});

test('keys do the same on keyboards of every script', async () => {
  onTestFinished(() => display.setKeyboard('us'));
  const { page } = tessel;
  await page.getByRole('button', { name: 'Toggle settings' }).click();
  const filter = page.getByPlaceholder('Filter controls');
  // By the places of A, X, V and Z; the last layout has a "(" on Shift and Z.
  const [all, cut, paste, undo] = ['ctrl+38', 'ctrl+53', 'ctrl+55', 'ctrl+52'] as const;
  const seeText = (text: string) => expect.poll(() => filter.inputValue()).toBe(text);
  for (const layout of ['ru', 'gr', 'ara', 'th']) {
    display.setKeyboard(layout);
    await filter.fill('ab');
    display.xdotool('key', all, cut);
    await seeText('');
    display.xdotool('key', paste, paste);
    await seeText('abab');
    display.xdotool('key', undo);
    await seeText('ab');
    display.xdotool('key', 'ctrl+shift+52');
    await seeText('abab');
  }
  await filter.fill('');
  display.xdotool('key', 'Escape');
  await filter.waitFor({ state: 'hidden' });
  display.xdotool('key', '41');
  await until('F fills the screen', isFullscreen);
  display.xdotool('key', '41');
  await until('F gives the window back', async () => !(await isFullscreen()));
});

test('of quick changes to full screen and back the last one counts', async () => {
  await tessel.page.evaluate(() => desktopApi!.windowControls.toggleFullscreen());
  await until('the window fills the screen', isFullscreen);
  const last = await tessel.page.evaluate(async () => {
    const { toggleFullscreen } = desktopApi!.windowControls;
    for (let count = 0; count < 4; count += 1) await toggleFullscreen();
    return (await toggleFullscreen()).fullscreen;
  });
  await until('the window is as the last one asked', async () => (await isFullscreen()) === last);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(await isFullscreen()).toBe(last);
  if (last) display.xdotool('key', 'F11');
  await until('the window is itself again', async () => !(await isFullscreen()));
});

test('a maximised window is maximised again after full screen', async () => {
  const session = await tessel.page.context().newCDPSession(tessel.page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  const becomes = (state: 'maximized' | 'normal') =>
    until(`the window is ${state}`, async () => {
      const { bounds } = await session.send('Browser.getWindowBounds', { windowId });
      return bounds.windowState === state;
    });
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
  await becomes('maximized');
  await changeFullscreen();
  await until('the window fills the screen', isFullscreen);
  await changeFullscreen();
  await becomes('maximized');
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
  await becomes('normal');
});

test('a window in full screen can be minimised', async () => {
  const window = display.xdotool('getactivewindow');
  await changeFullscreen();
  await until('the window fills the screen', isFullscreen);
  display.xdotool('key', 'ctrl+m');
  await until('the window is minimised', () => display.xdotool('getwindowfocus') !== window);
  await tessel.page.bringToFront();
  await until('the window is itself again', async () => !(await isFullscreen()));
});

test('nothing of the browser shows through: its keys, its windows, its ways of loading', async () => {
  const { page } = tessel;
  const address = page.url();
  await page.evaluate(() => {
    const link = Object.assign(document.createElement('a'), {
      href: '/index.html',
      target: '_blank',
      id: 'link',
    });
    link.textContent = 'a link';
    document.body.prepend(link);
    window.open('https://example.org/');
    location.href = 'https://example.org/';
  });
  await page.locator('#link').click();
  await page.locator('#link').click({ button: 'middle' });
  display.xdotool(
    'key',
    'ctrl+n',
    'ctrl+t',
    'ctrl+shift+n',
    'ctrl+u',
    'ctrl+p',
    'ctrl+shift+c',
    'ctrl+shift+Delete',
    'ctrl+plus',
    'F12',
    'alt+Left',
  );
  await new Promise((resolve) => setTimeout(resolve, 500));
  // A window that was refused may still be on its way out.
  await until('there is one window', () => windowCount() === 1);
  expect([page.url(), await page.evaluate(() => [innerWidth, devicePixelRatio])]).toEqual([
    address,
    [1280, 1],
  ]);

  display.xdotool('key', 'ctrl+r');
  await until('the page has loaded anew', () => page.evaluate(() => !document.querySelector('#link')));
  expect(await page.evaluate(() => desktopApi?.platform)).toBe('linux');
});

test('a second launch ends, and brings the first window to the front, also out of a container', async () => {
  const window = display.xdotool('getactivewindow');
  const file = join(tessel.dataFolder, 'instance.json');
  const holder = JSON.parse(readFileSync(file, 'utf8'));
  // There, no process has the id by which the first one knows itself.
  for (const elsewhere of [{}, { pid: 2 ** 22 + 1, idSpace: 1 }]) {
    writeFileSync(file, JSON.stringify({ ...holder, ...elsewhere }));
    display.xdotool('windowminimize', window);
    await until('the window is minimised', () => display.xdotool('getwindowfocus') !== window);
    const second = launchTessel({ env: display.env, dataFolder: tessel.dataFolder });
    expect(await second.exited, second.output()).toBe(0);
    expect(second.output()).toMatch(/^Tessel is open already, .* close it first\.\n$/);
    await until('the window is back', () => display.xdotool('getactivewindow') === window);
  }
});

test('a window that comes back from the taskbar hears its keys at once', async () => {
  // Nobody else looks into this one: a page that is looked at believes that it is always seen.
  const { process, exited, dataFolder } = launchTessel({ env: display.env });
  const first = display.xdotool('getactivewindow');
  const window = await until('its window is there', () => {
    const active = display.xdotool('getactivewindow');
    return active === first ? null : active;
  });
  const size = () => /Geometry: (.*)/.exec(display.xdotool('getwindowgeometry', window))![1];
  const pressUntil = (expected: string) =>
    until(`the key "f" leads to ${expected}`, async () => {
      display.xdotool('key', 'f');
      await new Promise((resolve) => setTimeout(resolve, 1000));
      return size() === expected;
    });
  await pressUntil('1440x900');
  await pressUntil('1280x800');
  display.xdotool('windowminimize', window);
  await until('it is minimised', () => display.xdotool('getwindowfocus') !== window);
  display.xdotool('windowactivate', window);
  await until('it is back', () => display.xdotool('getwindowfocus') === window);
  await pressUntil('1440x900');
  process.kill('SIGTERM');
  expect(await exited).toBe(0);
  removeFolder(dataFolder);
});

test('on air, closing and reloading ask first, and only consent ends the show', async () => {
  const setShowOnAir = async (isOnAir: boolean) => {
    // The page itself says once that it isn't, as soon as it stands.
    await tessel.page.getByRole('button', { name: 'try the demo', exact: true }).waitFor();
    await tessel.page.evaluate(async (value) => {
      desktopApi!.windowControls.setShowOnAir(value);
      // Messages arrive in order: when this one is answered, the first was heard.
      await desktopApi!.clipboard.writeText('heard');
    }, isOnAir);
  };
  await setShowOnAir(true);
  // Refused, which must not be taken for the reason why the page goes away.
  const refused = tessel.page.waitForEvent('requestfailed');
  await tessel.page.evaluate(() => {
    location.href = 'https://example.org/';
  });
  await refused;
  for (const keys of ['alt+F4', 'ctrl+r']) {
    display.xdotool('key', keys);
    await until('the question is there', isAsking);
    display.xdotool('key', 'Escape');
    await until('the question is gone', async () => !(await isAsking()));
    expect(await tessel.page.evaluate(() => desktopApi!.platform)).toBe('linux');
  }

  // A developer's tool may load the page anew, which is no reason to close it.
  await setShowOnAir(false);
  await tessel.page.reload();
  await setShowOnAir(true);
  display.xdotool('key', 'ctrl+w');
  await until('the question is there again', isAsking);
  display.xdotool('key', 'Right', 'Return');
  expect(await tessel.exited, tessel.output()).toBe(0);
});
