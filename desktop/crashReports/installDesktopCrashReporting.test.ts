/*
 * Runs the installed crash reporting against a local HTTP server, with the application and the
 * page host replaced by stubs that hand over their listeners. The test then calls those listeners
 * itself, once for a page that crashed and once for an error that a page reports, and reads what
 * was sent.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ProcessGoneDetails } from '#shell';
import { installDesktopCrashReporting } from './installDesktopCrashReporting';

test('reports of crashed pages, and of errors in them, name the page', async () => {
  let received = '';
  const server = createServer((request, response) => {
    request.setEncoding('utf8').on('data', (part) => (received += part));
    request.on('end', () => response.end('{}'));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const endpoint = `http://key@127.0.0.1:${(server.address() as AddressInfo).port}/1`;
  // Has to be set before installing, since without an endpoint the installer returns a reporter
  // that does nothing.
  vi.stubEnv('TESSEL_DESKTOP_CRASH_REPORT_ENDPOINT', endpoint);
  // What the test runner's own process suffers is no business of this one.
  vi.spyOn(process, 'on').mockReturnThis();
  onTestFinished(() => {
    server.close();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  });

  let tellGone = (_details: ProcessGoneDetails) => {};
  const { servePages } = installDesktopCrashReporting({
    app: {
      getVersion: () => '1.6.1',
      isPackaged: false,
      // Keeping one listener is enough, because the installer listens to a single application
      // event.
      on: (_event: string, listener: typeof tellGone) => void (tellGone = listener),
    } as never,
    processRole: 'output-helper',
    hasConsent: async () => true,
  });
  let report = (_event: unknown, _payload: unknown) => {};
  servePages({ on: (_channel: string, listener: typeof report) => (report = listener) } as never);
  tellGone({ type: 'renderer', reason: 'crashed', name: 'tessel://app/output-stage.html?sink=syphon' });
  report({ sender: { mainFrame: { url: 'tessel://app/index.html' } } }, { message: 'No such thing' });
  await vi.waitFor(
    () => {
      // The dot matches no line break, so the message and its page tag have to stand on the same
      // line, which ties the tag to its own event.
      expect(received).toMatch(/A renderer process is gone: crashed.*"renderer\.surface":"stage"/);
      expect(received).toMatch(/No such thing.*"renderer\.surface":"operator"/);
    },
    { timeout: 20_000 },
  );
});
