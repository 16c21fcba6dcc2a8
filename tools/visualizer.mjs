// Opens the visualizer alone, with generated music: for whoever works on the picture. With `--measure SECONDS` it
// runs without a window and prints how fast frames came and what they cost; `--ring` shows a control in liquid metal
// above the picture, which must cost it nothing: then it prints both figures in turn, without the ring and with it.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { compositingFlags, webGpuFlags } from '../shell/chromium/browserFlags.mjs';
import { findBrowser } from '../shell/chromium/findBrowser.mjs';
import { ROOT } from './prepare.mjs';
import { servePages } from './servePages.mjs';

const { values } = parseArgs({
  options: {
    measure: { type: 'string' },
    size: { type: 'string', default: '1280x800' },
    query: { type: 'string', default: '' },
    picture: { type: 'string' },
    ring: { type: 'boolean' },
  },
});

const server = await servePages();
const { chromium } = await import('playwright');
const address = `${server.address}visualizer/development/index.html?${values.query}`;
console.log(address);

const [width, height] = values.size.split('x').map(Number);
const browser = await chromium.launch({
  executablePath: findBrowser() ?? undefined,
  headless: values.measure !== undefined,
  args: [...webGpuFlags(), ...compositingFlags(), '--autoplay-policy=no-user-gesture-required'],
});
const page = await browser.newPage({ viewport: { width, height } });
const told = new Set();
page.on('console', (message) => {
  if (!told.has(message.text())) console.log(`[page] ${message.text()}`);
  told.add(message.text());
});
page.on('pageerror', (error) => console.log(`[page] ${error.stack}`));
await page.goto(address);
const showCheck = (hasRing) =>
  page.evaluate(
    async ([path, ring]) => (await import(path)).showCheck(ring),
    [`/@fs${join(ROOT, 'tests/pictures/showRings.tsx')}`, hasRing],
  );
if (values.ring) await showCheck(true);

/** Processor time of a process and its threads so far, in milliseconds; only Linux tells. */
function readCpuMs(pid) {
  try {
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1].split(' ');
    return (Number(fields[11]) + Number(fields[12])) * 10;
  } catch {
    return Number.NaN;
  }
}

if (values.measure === undefined) {
  await page.waitForEvent('close', { timeout: 0 });
} else {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const gpu = processInfo.find(({ type }) => type === 'GPU');
  const read = () =>
    page.evaluate(() => {
      const metrics = globalThis.__tesselPerfMetrics;
      return metrics && { ...metrics, atMs: performance.now() };
    });
  const isSilent = new URLSearchParams(values.query).has('silent');
  const isShown = (silent) => {
    const metrics = globalThis.__tesselPerfMetrics;
    return silent ? metrics?.completedFrameCount > 5 : metrics?.render?.materialOutputVisible;
  };
  await page.waitForFunction(isShown, isSilent, { timeout: 120_000 });
  console.log(`the ${isSilent ? 'logo' : 'volume'} is to be seen`);
  const turns = values.ring ? [false, true] : [false];
  for (let second = 0; second < Number(values.measure); second += 5) {
    for (const ring of turns) {
      if (values.ring) await showCheck(ring);
      const [before, cpuBefore] = [await read(), readCpuMs(gpu.id)];
      await page.waitForTimeout(5000);
      const [after, cpuAfter] = [await read(), readCpuMs(gpu.id)];
      const frames = after.completedFrameCount - before.completedFrameCount;
      console.log(
        JSON.stringify({
          ...(values.ring && { ring }),
          fps: Math.round((frames * 10_000) / (after.atMs - before.atMs)) / 10,
          gpuCpuMsPerFrame: Math.round((cpuAfter - cpuBefore) / frames),
          costMs: Math.round(after.lastFrameCostMs),
          lagMs: after.pictureLagMs,
          slowGpu: after.slowGpu,
          steps: after.render.effectiveRaymarchSteps,
          surface: `${after.renderSurface.backingWidth}x${after.renderSurface.backingHeight}`,
        }),
      );
    }
  }
  if (values.picture) await page.screenshot({ path: values.picture });
  await browser.close();
}
await server.close();
process.exit(0);
