import { expect, test } from 'vitest';
import { CRASH_REPORT_MESSAGE } from '#shared';
import { initializeRendererCrashReporting, reportRenderingCrash } from './crashReporting';

test('a page that fails at once tells the process that opened it, and nothing of what people did before', async () => {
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

  const song = document.body.appendChild(document.createElement('button'));
  song.title = song.textContent = 'A private song';
  console.info('Playing A private song');
  song.addEventListener('click', () => {
    throw new Error('no second picture');
  });
  // The test's own watch over errors hears of it last, and would fail.
  window.addEventListener('error', (event) => event.stopImmediatePropagation(), {
    once: true,
    capture: true,
  });
  song.click();
  await expect.poll(() => told).toHaveLength(2);
  expect(JSON.stringify(told[1])).not.toContain('private song');
  song.remove();
});
