/*
 * Sends an error through the real client to a local HTTP server and examines the raw body that
 * arrives. Stack frames have to keep their file names and lose their folders, and the server's
 * redirect must not be followed.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { createCrashReportClient } from './crashReportClient';
import { identifyCrashReports } from './crashReportIdentity';
import { sanitizeCrashReportEvent } from './redactValue';

test('an error arrives with the names of its files but not the way to them, and goes nowhere else', async () => {
  let received = '';
  let requests = 0;
  const server = createServer((request, response) => {
    // Following the redirect to /elsewhere would come back to this same server and raise the count
    // to 2.
    requests++;
    request.setEncoding('utf8').on('data', (part) => (received += part));
    request.on('end', () => response.writeHead(302, { location: '/elsewhere' }).end());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const client = createCrashReportClient({
    endpoint: `http://key@127.0.0.1:${(server.address() as AddressInfo).port}/1`,
    identity: identifyCrashReports({
      appVersion: '1.6.1',
      environment: '',
      platform: 'linux',
      arch: 'x64',
      processRole: 'main',
    }),
    beforeSend: sanitizeCrashReportEvent,
  });
  const error = new Error('No room');
  // Adds one frame with slashes and one with backslashes, since the folders have to go from both
  // kinds of path.
  error.stack +=
    '\n    at open (/home/jane/Apps/Tessel/main.js:7:1)\n    at C:\\Users\\jane\\Tessel\\late.js:8:1';
  client.captureException(error);
  // Capturing returns before anything is sent, so this waits up to ten seconds for the request to
  // finish.
  await client.flush(10_000);
  server.close();
  expect(requests).toBe(1);
  expect(received).toContain('"filename":"crashReportClient.test.ts"');
  expect(received).toContain('"filename":"main.js"');
  expect(received).toContain('"filename":"late.js"');
  expect(received).not.toContain('jane');
  expect(received).not.toContain(dirname(fileURLToPath(import.meta.url)));
});
