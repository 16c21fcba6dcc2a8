/*
 * Sends reports from the runtime to a real local server and compares what arrived, what the caller
 * is told and what the next summary remembers. The server replies with the shared `answer` and
 * collects bodies in `received`; both are reset before each test, so a test changes the answer
 * before it submits. Each test makes its own runtime through create, with a fixed clock, version
 * and environment. The diagnostics tests need no request at all.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { OutputStatus, SupportDiagnosticsSummary } from '#shared';
import { createDesktopSupportRuntime, type DesktopSupportRuntimeOptions } from './supportRuntime';

// The runtime insists on https; the server of these tests is reached by plain http behind that.
let server: Server;
interface Answer {
  readonly status: number;
  readonly body: string;
  readonly location?: string;
}
const WELCOME: Answer = { status: 200, body: '{"ok":true,"reportId":"R-1"}' };
/**
 * Null makes the server take a request and never reply.
 */
let answer: Answer | null;
let received: string[];

beforeAll(async () => {
  server = createServer((request, response) => {
    let body = '';
    request.on('data', (part) => (body += part));
    request.on('end', () => {
      received.push(body);
      // The body is already noted by now; the request stays open until the client gives up.
      if (!answer) return;
      // Whoever follows a report elsewhere is welcome there.
      const { status, location, body: text } = request.url === '/' ? answer : WELCOME;
      response.writeHead(status, location ? { location } : {});
      response.end(text);
    });
  });
  // Port 0 lets the system pick a free port, which create looks up later.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterAll(() => {
  // close() only stops new connections, so those still open are ended first.
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  received = [];
  answer = WELCOME;
});

const URL_VARIABLE = 'TESSEL_DESKTOP_BUG_REPORT_URL';
const report = { category: 'rendering', description: 'The picture stutters.' };

function create(options: Partial<DesktopSupportRuntimeOptions> = {}, url = 'https://reports.example/') {
  const port = (server.address() as AddressInfo).port;
  return createDesktopSupportRuntime({
    app: { getVersion: () => '1.6.1', isPackaged: false },
    processObject: { ...process, env: { [URL_VARIABLE]: url }, uptime: () => 5 },
    // The address is replaced but init is passed on, so the method, the redirect rule and the
    // timeout are the ones the runtime chose.
    fetchImpl: (_url, init) => fetch(`http://127.0.0.1:${port}/`, init),
    now: () => new Date('2026-10-01T12:00:00Z'),
    ...options,
  });
}

describe('a report', () => {
  test('arrives redacted, with the diagnostics of its moment', async () => {
    // The report names no event of its own, so this crash's id has to appear as its sentryEventId.
    const support = create({ getRecentCrashReportEvent: () => ({ id: 'a'.repeat(32), capturedAt: 1 }) });
    support.recordEvent('odd', { file: '/home/Jane Doe/song.wav' });
    const description = 'At /home/Jane Doe/song.wav with password: hunter2';
    expect(await support.submitBugReport({ ...report, description })).toMatchObject({
      ok: true,
      reportId: 'R-1',
      status: 'submitted',
      message: null,
    });
    // Searching the raw body covers the description and the event's metadata alike.
    expect(received[0]).not.toMatch(/Jane|Doe|hunter2/);
    const sent = JSON.parse(received[0]!);
    // Pins the order of the fields too, as JSON.stringify keeps the order in which the payload was
    // built.
    expect(Object.keys(sent).join()).toBe(
      'kind,category,description,reproductionNotes,sentryEventId,diagnostics,appVersion,platform,arch,submittedAt',
    );
    expect(sent).toMatchObject({ kind: 'bug', appVersion: '1.6.1', sentryEventId: 'a'.repeat(32) });
    expect(sent.diagnostics.recentEvents).toMatchObject([
      { type: 'odd', metadata: { file: '[local-path]' } },
    ]);
  });

  test('gets through with as much of the diagnostics as there is room for', async () => {
    const support = create();
    // Seven characters repeated 30 times are 210, and escaping the 60 quotes makes that 270 bytes
    // of JSON. Eight such texts in each of 20 events come to 43,200 bytes as they are passed in.
    const word = 'ab "c" '.repeat(30);
    for (let index = 0; index < 20; index += 1)
      support.recordEvent(
        'full',
        Object.fromEntries(Array.from({ length: 8 }, (_, key) => [`n${key}`, word])),
      );
    // Without a report around them the events still fit, so their loss below is due to the room
    // that the report takes.
    const { recentEvents } = await support.getDiagnosticsSummary();
    expect(recentEvents).toHaveLength(20);
    // In UTF-8 each of these characters takes two bytes, so the text needs 4,000 bytes and not
    // 2,000.
    const description = 'é'.repeat(2000);
    expect((await support.submitBugReport({ ...report, description })).ok).toBe(true);
    expect(Buffer.byteLength(received[0]!)).toBeLessThanOrEqual(49_152);
    // An empty list, without the 'diagnostics.truncated' event, shows that dropping the events was
    // enough and the last step of shrinking wasn't reached.
    expect(JSON.parse(received[0]!)).toMatchObject({ description, diagnostics: { recentEvents: [] } });
  });

  // Each row holds the server's reply and the status and message that the caller gets for it.
  // Texts from the reply go before the built-in ones. A missing status becomes 'failed', while one
  // that is no text, such as 7, becomes 'unknown'.
  test.each([
    [
      'is refused with a reason',
      { status: 500, body: '{"error":"full","message":"Later"}' },
      'full',
      'Later',
    ],
    [
      'meets a server that is away',
      { status: 503, body: 'away' },
      'failed',
      'Bug report submission failed with HTTP 503.',
    ],
    ['gets an empty answer', { status: 200, body: '' }, 'failed', null],
    ['gets a status that is none', { status: 200, body: '{"ok":false,"status":7}' }, 'unknown', null],
    ['is sent elsewhere', { status: 307, body: '', location: '/elsewhere' }, 'network_error', 'fetch failed'],
    ['is never answered', null, 'network_error', 'The operation was aborted due to timeout'],
  ])('that %s says so, and is remembered', async (_, reply, status, message) => {
    answer = reply;
    // The row without a reply has to wait this long for its timeout.
    const support = create({ requestTimeoutMs: 300 });
    const result = await support.submitBugReport(report);
    expect(result).toMatchObject({ ok: false, status, message });
    const summary = await support.getDiagnosticsSummary();
    expect(summary.support.lastSubmit).toEqual(result);
    expect(summary.recentEvents).toMatchObject([
      { type: 'support.submit_failed', metadata: { status, error: message } },
    ]);
  });

  // Only the empty address counts as unconfigured; 'nowhere' is configured but can't be used.
  test.each([
    ['', 'unconfigured', 'Bug reporting is not configured for this build.'],
    ['http://reports.example/', 'configuration_error', 'Bug reporting URL must use HTTPS.'],
    ['nowhere', 'configuration_error', 'Bug reporting URL must use HTTPS.'],
  ])('has nowhere to go with the address "%s"', async (url, status, message) => {
    const support = create({}, url);
    expect(await support.submitBugReport(report)).toMatchObject({ ok: false, status, message });
    // Any request would reach the test server, whatever address it was meant for, so an empty list
    // proves that none was made.
    expect(received).toEqual([]);
    expect(support.isReportingConfigured()).toBe(url !== '');
  });
});

describe('the diagnostics', () => {
  const status = { enabledSinks: ['syphon'], diagnostics: { runtime: { publishFps: 60 } } } as OutputStatus;

  test('are complete whatever a part of the application says', async () => {
    const support = create({
      getOutputStatus: () => status,
      // A rejected read may cost only its own section, which is null in the summary below.
      getUpdateStatus: () => Promise.reject(new Error('gone')),
      getCrashReportStatus: () => 'initialized',
    });
    // The second sample replaces the first if both fall in the same second. The test looks at the
    // last one only, which is right either way.
    support.recordOutputStatus({ ...status, error: 'first' });
    support.recordOutputStatus(status);
    const summary = await support.getDiagnosticsSummary({ activeMode: 'performer' });
    expect(summary).toMatchObject({
      app: { version: '1.6.1', packaged: false, uptimeSeconds: 5 },
      sentry: { initialization: 'initialized' },
      update: null,
      output: { sink: 'syphon', recentError: null },
      modeContext: { activeMode: 'performer' },
      support: { reportingConfigured: true, reportingConfigSource: 'env', lastSubmit: null },
    });
    expect(summary.outputHistory?.at(-1)).toMatchObject({ publishFps: 60, recentError: null });
  });

  test('keep the newest twenty events', async () => {
    const support = create();
    // The loop includes 20, so it records 21 events. The two below make 23, and with room for
    // twenty the first three, e0 to e2, are gone.
    for (let index = 0; index <= 20; index += 1) support.recordEvent(`e${index}`);
    expect(support.recordEvent('x'.repeat(100)).type).toHaveLength(80);
    expect(support.recordEvent('').type).toBe('unknown');
    const { recentEvents } = await support.getDiagnosticsSummary();
    expect([recentEvents.length, recentEvents[0]?.type]).toEqual([20, 'e3']);
  });

  test('go to the clipboard as people can read them', async () => {
    let written = '';
    const clipboard = { writeText: async (text: string) => void (written = text) };
    const { ok, bytes } = await create({ clipboard }).copyDiagnostics();
    // Counts the bytes of the very text that was written, its final line break included.
    expect([ok, bytes]).toEqual([true, Buffer.byteLength(written)]);
    expect((JSON.parse(written) as SupportDiagnosticsSummary).diagnosticsVersion).toBe(2);
    // Without a clipboard the copy resolves all the same, with ok false.
    expect((await create().copyDiagnostics()).ok).toBe(false);
  });
});
