// Looks into a running development build: `node tools/probe.mjs` tries the whole tour, and
// `node tools/probe.mjs setAppMode '{"appMode":"performer"}'` calls one method. To have something to look into:
// `node tools/probe.mjs --start`.
import { spawn } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureBrowser, ROOT } from './prepare.mjs';

/** Calls the methods of the probe that listens now; its manifest lies in the system's temporary folder. */
export function connectProbe(folder = tmpdir()) {
  const { port, token } = JSON.parse(readFileSync(join(folder, 'tessel-dev-perf-probe.json'), 'utf8'));
  /** @param {string} method @param {unknown} [params] @returns {Promise<any>} */
  return async (method, params) => {
    const response = await fetch(`http://127.0.0.1:${port}/rpc`, {
      method: 'POST',
      headers: { 'x-tessel-dev-perf-probe-token': token },
      body: JSON.stringify({ method, params }),
    });
    const { ok, result, error } = /** @type {any} */ (await response.json());
    if (!ok) throw new Error(error);
    return result;
  };
}

const demo = () => ({
  name: 'tessel-demo.mp3',
  type: 'audio/mpeg',
  dataBase64: readFileSync(join(ROOT, 'public/audio/tessel-demo.mp3'), 'base64'),
});

/**
 * Plays the demo, photographs and measures the application, and puts everything back.
 * @param {ReturnType<typeof connectProbe>} call
 */
export async function takeTour(call, patienceMs = 60_000) {
  const baseline = await call('getSnapshot');
  const dark = await call('captureWindowScreenshot');
  await call('loadProbeAudioFile', demo());
  let lit = dark;
  for (const end = Date.now() + patienceMs; Date.now() < end; ) {
    lit = await call('captureWindowScreenshot');
    if (lit.visualMetrics.ridgeActivePixelShare > dark.visualMetrics.ridgeActivePixelShare + 0.02) break;
  }
  const playing = await call('getSnapshot');
  const memory = await call('sampleRendererMemory');
  const heap = await call('takeRendererHeapSnapshot', { runId: 'tour' });
  const restored = await call('restoreBaseline', { baseline });
  return { baseline, dark, lit, playing, memory, heap, restored };
}

if (process.argv[1] === join(ROOT, 'tools/probe.mjs')) {
  const [method, params] = process.argv.slice(2);
  if (method === '--start') {
    const { build } = await import('./build.mjs');
    const folder = await build({ withTests: true });
    const env = { ...process.env, TESSEL_BROWSER: ensureBrowser(), TESSEL_DEV_PERF_PROBE: '1' };
    spawn(process.execPath, [join(folder, 'development/desktop/main.js')], { stdio: 'inherit', env });
  } else if (method) {
    console.log(JSON.stringify(await connectProbe()(method, params && JSON.parse(params)), null, 2));
  } else {
    const { dark, lit, memory, heap } = await takeTour(connectProbe());
    writeFileSync('tessel-probe.png', Buffer.from(lit.pngBase64, 'base64'));
    const share = ({
      visualMetrics: { ridgeActivePixelShare: value, fieldMorphologyClassification: kind },
    }) => `${(100 * value).toFixed(1)} % lit, ${kind}`;
    console.log(`Before: ${share(dark)}. While the demo plays: ${share(lit)} (tessel-probe.png).`);
    console.log(`The page holds ${Math.round(memory.processMemory?.workingSetSizeKb / 1024)} MB.`);
    console.log(`Its heap, for a browser's developer tools: ${heap.path}`);
  }
}
