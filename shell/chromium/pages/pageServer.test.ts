import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PAGE_HOST } from '#identity';
import { PAGE_ORIGIN } from './pageAddresses';
import { createPageServer } from './pageServer';
import { createTokenSockets } from './tokenSockets';

const folder = mkdtempSync(join(tmpdir(), 'tessel-pages-'));
let entrance: { port: number; close(): void };
const options = {
  pagesFolder: join(folder, 'pages'),
  sockets: createTokenSockets(PAGE_ORIGIN),
  shellFiles: new Map([['relay.js', 'relay']]),
  iconPath: () => undefined,
};
const server = createPageServer(options);

beforeAll(async () => {
  mkdirSync(join(folder, 'pages'));
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  writeFileSync(join(folder, 'pages/index.html'), '<title>page</title>');
  writeFileSync(join(folder, 'pages/sound.mp3'), '0123456789');
  entrance = await server.listen();
});
afterAll(() => {
  entrance.close();
  rmSync(folder, { recursive: true });
});

const get = (path: string, headers: Record<string, string> = {}, method = 'GET', { port } = entrance) =>
  new Promise<[status: number, body: string]>((resolve, reject) => {
    const options = { port, path, method, headers: { host: PAGE_HOST, ...headers } };
    request(options, (response) => {
      let body = '';
      response.on('data', (chunk) => (body += chunk)).on('end', () => resolve([response.statusCode!, body]));
    })
      .on('error', reject)
      .end();
  });

test.each([
  ['/index.html?a=b', {}, [200, '<title>page</title>']],
  ['/.shell/relay.js', {}, [200, 'relay']],
  ['/sound.mp3', { range: 'bytes=2-4' }, [206, '234']],
  ['/sound.mp3', { range: 'bytes=8-' }, [206, '89']],
  ['/sound.mp3', { range: 'bytes=10-' }, [416, '']],
  ['/../secret.txt', {}, [404, '']],
  ['/%2e%2e/secret.txt', {}, [404, '']],
  ['/..%2fsecret.txt', {}, [404, '']],
  ['/%zz', {}, [400, '']],
  ['/index.html', { host: 'localhost' }, [421, '']],
])('%s %o', async (path, headers, answer) => {
  expect(await get(path, headers as Record<string, string>)).toEqual(answer);
});

test('documents wait until their bridge is in place, and nothing is written here', async () => {
  let release = () => {};
  const starting = await server.listen(new Promise<void>((resolve) => (release = resolve)));
  const page = get('/index.html', {}, 'GET', starting);
  expect((await get('/sound.mp3', {}, 'GET', starting))[0]).toBe(200);
  // Another browser's are none of its business.
  expect((await get('/index.html'))[0]).toBe(200);
  expect(await Promise.race([page, new Promise((resolve) => setTimeout(resolve, 50, 'held'))])).toBe('held');
  release();
  expect((await page)[0]).toBe(200);
  starting.close();
  expect(await get('/index.html', {}, 'POST')).toEqual([405, '']);
});

test('pages come from another server while they are worked on, the rest from here', async () => {
  const other = createServer(({ headers, url }, response) => {
    response.writeHead(url === '/gone.js' ? 404 : 200).end(`${headers.host}${url}`);
  }).listen(0, '127.0.0.1');
  await once(other, 'listening');
  const host = `127.0.0.1:${(other.address() as AddressInfo).port}`;
  const both = await createPageServer({ ...options, devServerUrl: `http://${host}/` }).listen();
  const ask = (path: string, headers = {}) => get(path, headers, 'GET', both);
  expect(await ask('/index.html?a=b')).toEqual([200, `${host}/index.html?a=b`]);
  expect(await ask('//evil.example/')).toEqual([200, `${host}//evil.example/`]);
  expect(await ask('/gone.js')).toEqual([404, `${host}/gone.js`]);
  expect(await ask('/.shell/relay.js')).toEqual([200, 'relay']);
  expect(await ask('/index.html', { host })).toEqual([421, '']);
  other.close();
  other.closeAllConnections();
  await expect(ask('/index.html')).rejects.toThrow();
  both.close();
});
