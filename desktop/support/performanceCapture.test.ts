/*
 * Drives the capture with fakes that log each step, to check the order of a recording and what
 * comes of one that is cancelled, overlaps another or fails.
 */
import { expect, test } from 'vitest';
import { createPerformanceCapture } from './performanceCapture';

test('records once at a time, and leaves the diagnostics beside the trace', async () => {
  const steps: string[] = [];
  // The first capture is cancelled, the second saves and the third fails in stop. The busy call
  // never asks, so it uses up no path.
  const paths = [null, '/tmp/trace', '/tmp/broken'];
  const capture = createPerformanceCapture({
    tracing: {
      start: async () => void steps.push('start'),
      async stop(path) {
        steps.push(`stop ${path}`);
        if (path.endsWith('broken')) throw new Error('disk full');
      },
    },
    selectPath: async () => paths.shift() ?? null,
    getDiagnostics: async () => ({ diagnosticsVersion: 2 }),
    writeDiagnostics: async (path, text) => void steps.push(path, ...Object.keys(JSON.parse(text))),
    wait: async (durationMs) => void steps.push(`wait ${durationMs}`),
  });
  expect(await Promise.all([capture(), capture()])).toEqual([{ status: 'cancelled' }, { status: 'busy' }]);
  expect(steps).toEqual([]);
  expect(await capture()).toEqual({ status: 'saved', path: '/tmp/trace' });
  const recorded = ['start', 'wait 10000', 'stop /tmp/trace'];
  expect(steps).toEqual([...recorded, '/tmp/trace.diagnostics.json', 'startedAt', 'endedAt', 'diagnostics']);
  await expect(capture()).rejects.toThrow('disk full');
  // With stop as the last step, no diagnostics were written for the broken trace.
  expect(steps.at(-1)).toBe('stop /tmp/broken');
});
