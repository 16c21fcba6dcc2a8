import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import type { Reporter, TestModule } from 'vitest/node';
import { webGpuFlags } from './shell/chromium/browserFlags.mjs';
import { findBrowser } from './shell/chromium/findBrowser.mjs';

/** Ends the run with one plain line that any script can read, below the tests that are to be looked at all the same. */
const closingLine: Reporter = {
  onTestRunEnd(modules: readonly TestModule[]) {
    const tests = modules.flatMap((module) => [...module.children.allTests()]);
    for (const test of tests)
      if (test.diagnostic()?.flaky) console.log(`Only at the second try: ${test.fullName}`);
    const count = (state: string) => tests.filter((test) => test.result().state === state).length;
    console.log(`${count('passed')} passed, ${count('failed')} failed, ${count('skipped')} skipped`);
  },
};

// `npm run bench` runs the files named *.bench.ts instead: they print figures and judge nothing.
const kind = process.env.TESSEL_BENCH ? 'bench' : 'test';
const benchFlags = kind === 'bench' ? ['--disable-dawn-features=timestamp_quantization'] : [];

const ignored = ['**/node_modules/**', '**/dist/**'];

/** Real browsers on a crowded machine miss a moment now and then; what fails twice is a fault. */
const TRIES_AGAIN = 1;

export default defineConfig({
  define: { DEV_BUILD: true },
  test: {
    reporters: ['default', closingLine],
    projects: [
      {
        extends: true,
        test: {
          name: 'node',
          include: [`*/**/*.${kind}.{ts,tsx}`],
          exclude: [...ignored, '**/*.page.*', 'tests/**'],
          sequence: { groupOrder: 0 },
          // Shared imports take a quarter of the time; so a test leaves no global changed.
          pool: 'threads',
          isolate: false,
          // Long calculations take their time on a crowded machine.
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        // Named here so that the first test to need one doesn't make the page load again.
        optimizeDeps: {
          include: [
            '@react-three/fiber',
            'react',
            'react-dom/client',
            'react/jsx-dev-runtime',
            'react/jsx-runtime',
            'three',
            'three/addons/controls/OrbitControls.js',
            'three/addons/loaders/GLTFLoader.js',
            'three/addons/tsl/display/SMAANode.js',
            'three/addons/utils/BufferGeometryUtils.js',
            'three/tsl',
            'three/webgpu',
          ],
        },
        test: {
          name: 'page',
          retry: TRIES_AGAIN,
          include: [`**/*.page.${kind}.{ts,tsx}`],
          exclude: ignored,
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            connectTimeout: 180_000,
            provider: playwright({
              launchOptions: {
                executablePath: findBrowser() ?? undefined,
                args: [
                  ...webGpuFlags(),
                  ...benchFlags,
                  '--autoplay-policy=no-user-gesture-required',
                  '--use-fake-ui-for-media-stream',
                  '--use-fake-device-for-media-stream',
                ],
              },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'window',
          retry: TRIES_AGAIN,
          include: [`tests/**/*.${kind}.ts`],
          sequence: { groupOrder: 2 },
          globalSetup: ['tests/prepareRun.ts'],
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
