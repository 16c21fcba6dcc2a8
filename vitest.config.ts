import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { webGpuFlags } from './shell/chromium/browserFlags.mjs';
import { findBrowser } from './shell/chromium/findBrowser.mjs';

// `npm run bench` runs the files named *.bench.ts instead: they print figures and judge nothing.
const kind = process.env.TESSEL_BENCH ? 'bench' : 'test';
const benchFlags = kind === 'bench' ? ['--disable-dawn-features=timestamp_quantization'] : [];

const ignored = ['**/node_modules/**', '**/dist/**'];

export default defineConfig({
  define: { DEV_BUILD: true },
  test: {
    setupFiles: ['tests/patience.ts'],
    expect: { poll: { timeout: 20_000 } },
    // Read here for all projects.
    browser: { connectTimeout: 180_000 },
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
            '@sentry/browser',
            'react',
            'react-dom',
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
          include: [`**/*.page.${kind}.{ts,tsx}`],
          exclude: ignored,
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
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
          include: [`tests/**/*.${kind}.ts`],
          // It fetches what it tries, and comes only when somebody asks for it.
          exclude: process.env.TESSEL_NODES ? ignored : [...ignored, 'tests/everyNode.test.ts'],
          sequence: { groupOrder: 2 },
          globalSetup: ['tests/prepareRun.ts'],
          // A window whose picture is drawn in software keeps three processors busy.
          maxWorkers: Math.max(1, Math.floor(availableParallelism() / 4)),
          testTimeout: 240_000,
          hookTimeout: 240_000,
        },
      },
    ],
  },
});
