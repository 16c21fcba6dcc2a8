import { afterEach, expect, test, vi } from 'vitest';
import { browserArguments } from './browserArguments';

afterEach(() => vi.unstubAllEnvs());

const find = (themeFolder: string, start: RegExp) =>
  browserArguments({
    profileFolder: '/data/browser',
    themeFolder,
    serverPort: 1,
    address: 'about:blank',
    isHeadless: false,
    asRoot: false,
    switches: ['--load-extension=/own'],
  }).filter((text) => start.test(text));

test.each([
  ['', 'wayland-0', ['--ozone-platform=wayland']],
  [':0', 'wayland-0', []],
  [':0', '', []],
])('on the displays "%s" and "%s" a browser finds the one that is there', (x11, wayland, expected) => {
  vi.stubEnv('DISPLAY', x11);
  vi.stubEnv('WAYLAND_DISPLAY', wayland);
  expect(find('/theme', /ozone/)).toEqual(expected);
});

test('a folder whose name a browser would take for two is not among its extensions', () => {
  expect(find('/theme', /extension/)).toEqual(['--load-extension=/theme,/own']);
  expect(find('/a, b/theme', /extension/)).toEqual(['--load-extension=/own']);
});
