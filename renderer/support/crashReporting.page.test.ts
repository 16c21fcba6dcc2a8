import { expect, test } from 'vitest';
import { CRASH_REPORT_MESSAGE } from '#shared';
import { initializeRendererCrashReporting, reportRenderingCrash } from './crashReporting';

test('a page that fails at once tells the process that opened it', async () => {
  // A build that names a server; the page itself never writes to it.
  Object.assign(globalThis, { DESKTOP_BUILD_CONFIG: { crashReportEndpoint: 'https://key@127.0.0.1/1' } });
  const told: unknown[] = [];
  window.addEventListener('message', ({ data }) => {
    if (data.type === CRASH_REPORT_MESSAGE) told.push(data.event);
  });

  initializeRendererCrashReporting('stage');
  reportRenderingCrash(new Error('no first picture'), { componentStack: 'at Stage' });
  await expect.poll(() => told).toHaveLength(1);
  expect(told[0]).toMatchObject({
    contexts: { react: { componentStack: 'at Stage' } },
    exception: { values: [{ value: 'no first picture' }] },
    tags: { 'desktop.page': 'stage' },
  });
});
