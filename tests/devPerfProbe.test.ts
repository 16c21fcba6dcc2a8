import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { connectProbe, takeTour } from '../tools/probe.mjs';
import { openTessel, removeFolder, until } from './tesselApp';

const folder = mkdtempSync(join(tmpdir(), 'tessel-probe-test-'));
const manifest = join(folder, 'tessel-dev-perf-probe.json');
const env = { TESSEL_DEV_PERF_PROBE: '1', TMPDIR: folder };
const browserFlags = ['--autoplay-policy=no-user-gesture-required'];
afterAll(() => removeFolder(folder));

test('a developer build can be driven, photographed and measured from outside', async () => {
  writeFileSync(manifest, 'from an earlier run', { mode: 0o644 });
  const app = await openTessel({ env, browserFlags, program: 'development/desktop/main.js' });
  const call = await until('the probe listens', () => connectProbe(folder));
  expect(statSync(manifest).mode & 0o777).toBe(0o600);
  const { port } = JSON.parse(readFileSync(manifest, 'utf8'));
  const ask = (path: string, init: RequestInit) => fetch(`http://127.0.0.1:${port}${path}`, init);
  expect((await ask('/rpc', { method: 'POST', body: '{}' })).status).toBe(401);
  expect((await ask('/rpc?x', { method: 'POST' })).status).toBe(404);
  await expect(call('toString')).rejects.toThrow('Unknown dev perf probe method: toString');
  await expect(call('restoreBaseline')).rejects.toThrow('Baseline payload is required for restore.');

  await until('the page answers', () => call('getSnapshot'), 60_000);
  await call('dispatchControlCommand', { key: 'densityGain', value: 2 });
  const { baseline, dark, lit, playing, memory, heap, restored } = await takeTour(call);
  expect(playing.renderer).toMatchObject({ appMode: 'listener', audio: { isPlaying: true } });
  expect(lit.visualMetrics.ridgeActivePixelShare).toBeGreaterThan(dark.visualMetrics.ridgeActivePixelShare);
  expect(lit.previewCanvas.visualMetrics.ridgeActivePixelShare).toBeGreaterThan(0);
  expect(memory.rendererPid).toBeGreaterThan(0);
  expect(memory.processMemory.workingSetSizeKb).toBeGreaterThan(50_000);
  expect(JSON.parse(readFileSync(heap.path, 'utf8'))).toHaveProperty('snapshot.meta');
  expect(restored.renderer).toMatchObject({
    controls: baseline.renderer.controls,
    audio: { isPlaying: false },
  });
  await app.quit();
  expect(existsSync(manifest)).toBe(false);
}, 180_000);

test('what people start knows nothing of it', async () => {
  const app = await openTessel({ env });
  const answer = () =>
    app.page.evaluate(() => [desktopApi!.devPerfProbeEnabled, '__tesselDevPerfProbe' in globalThis]);
  expect(await answer()).toEqual([false, false]);
  await app.quit();
  expect(existsSync(manifest)).toBe(false);
});
