import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTessel, removeFolder, type TesselApp, until } from './tesselApp';

let folder: string;
let tessel: TesselApp;

/** What has been handed to the system's browser, one address a line. */
const openedOutside = () => {
  const file = join(folder, 'opened');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
};

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tessel-test-'));
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${folder}/opened'\n`, { mode: 0o755 });
  tessel = await openTessel({ env: { PATH: folder + delimiter + process.env.PATH } });
});
afterAll(async () => {
  await tessel?.quit();
  removeFolder(folder);
});

test('links leave the page where it is, and only known addresses open outside', async () => {
  const address = tessel.page.url();
  await tessel.page.evaluate(() => {
    window.open('https://foreign.example/');
    window.open('http://tessel.example/');
    window.open('https://tessel.example/docs?about=a b');
  });
  await until('the window’s link is open', () => openedOutside().length === 1);
  await tessel.page.evaluate(() => {
    location.href = 'https://api.tessel.example/';
  });
  await until('the page’s link is open', () => openedOutside().length === 2);
  expect(openedOutside()).toEqual(['https://tessel.example/docs?about=a%20b', 'https://api.tessel.example/']);
  expect(tessel.page.url()).toBe(address);
});

test.each([
  ['an empty document', () => (location.href = 'about:blank')],
  [
    'a document of its own',
    () => (location.href = URL.createObjectURL(new Blob(['<p>'], { type: 'text/html' }))),
  ],
  ['a mail program', () => (location.href = 'mailto:somebody@example.org')],
  ['another program, by a link', () => Object.assign(document.createElement('a'), { href: 'tel:1' }).click()],
])('the page can not leave for %s', async (_, leave) => {
  const { page } = tessel;
  const address = page.url();
  await page.evaluate(leave);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect([page.url(), await page.evaluate(() => typeof desktopApi)]).toEqual([address, 'object']);
});

test('a form that wants a window sends nothing, and opens outside where it may', async () => {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(request.url ?? '');
    response.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const opened = openedOutside().length;
  await tessel.page.evaluate(
    (port) => {
      const send = (action: string, byItself: boolean) => {
        const form = Object.assign(document.createElement('form'), { action, target: '_blank' });
        form.append(Object.assign(document.createElement('input'), { name: 'about', value: 'a b' }));
        document.body.append(form);
        if (byItself) form.submit();
        else form.requestSubmit();
        form.remove();
      };
      send(`http://127.0.0.1:${port}/asked`, false);
      send(`http://127.0.0.1:${port}/by-itself`, true);
      send('https://tessel.example/docs', false);
    },
    (server.address() as AddressInfo).port,
  );
  await until('the form’s address is open', () => openedOutside().length === opened + 1);
  expect(openedOutside().at(-1)).toBe('https://tessel.example/docs?about=a+b');
  await until('no window is left', () => tessel.page.context().pages().length === 1);
  expect(requests).toEqual([]);
  server.close();
});

test('a frame inside the page has no way to the main process', async () => {
  const seen = await tessel.page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = location.pathname;
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const inside = typeof (frame.contentWindow as unknown as { desktopApi: unknown }).desktopApi;
    frame.remove();
    return inside;
  });
  expect(seen).toBe('undefined');
});

test('the page gets the demo track as it ships, and can play it', async () => {
  const track = await tessel.page.evaluate(async () => {
    const { dataBase64, ...facts } = await desktopApi!.demoAudio.readFile();
    const bytes = Uint8Array.from(atob(dataBase64), (letter) => letter.charCodeAt(0));
    const { duration } = await new OfflineAudioContext(2, 1, 48_000).decodeAudioData(bytes.buffer.slice(0));
    return { ...facts, byteCount: bytes.length, lastsAMinute: duration >= 60 };
  });
  expect(track).toEqual({
    name: 'tessel-demo.mp3',
    type: 'audio/mpeg',
    lastModified: 0,
    byteCount: statSync(fileURLToPath(new URL('../public/audio/tessel-demo.mp3', import.meta.url))).size,
    lastsAMinute: true,
  });
});
