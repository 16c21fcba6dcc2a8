// Runs a module of the pages headless, for commands that draw or measure something without the application.
import { chromium } from 'playwright';
import { createServer } from 'vite';
import { webGpuFlags } from '../shell/chromium/browserFlags.mjs';
import { ensureBrowser, ROOT } from './prepare.mjs';

/**
 * Opens an empty page that can import the repository's modules.
 * @param {{ browserFlags?: string[], pixelRatio?: number }} [options]
 */
export async function openModulePage({ browserFlags = [], pixelRatio = 1 } = {}) {
  const server = await createServer({
    root: ROOT,
    configFile: false,
    logLevel: 'error',
    define: { DEV_BUILD: 'true' },
    server: { host: '127.0.0.1', port: 0, hmr: false, watch: null },
    optimizeDeps: {
      noDiscovery: true,
      include: [
        'react',
        'react-dom/client',
        'react/jsx-dev-runtime',
        'three',
        'three/addons/tsl/display/SMAANode.js',
        'three/tsl',
        'three/webgpu',
      ],
    },
    plugins: [
      {
        name: 'empty-page',
        configureServer: ({ middlewares }) => {
          middlewares.use('/empty.html', (_request, response) => {
            response.setHeader('content-type', 'text/html');
            response.end('<!doctype html><title>Tessel</title><link rel="icon" href="data:,">');
          });
        },
      },
    ],
  });
  await server.listen();
  const address = server.resolvedUrls?.local[0] ?? '';
  const browser = await chromium.launch({
    executablePath: ensureBrowser(),
    args: [...webGpuFlags(), ...browserFlags],
  });
  const page = await browser.newPage({ deviceScaleFactor: pixelRatio });
  page.on('console', (message) => console.log(message.text()));
  page.on('pageerror', (error) => console.error(error));
  await page.goto(`${address}empty.html`);
  return {
    page,
    browser,
    /**
     * Calls a function that a module exports; arguments and result travel as plain data.
     * @param {string} module path from the repository's root
     * @param {string} name
     * @param {unknown[]} args
     */
    call: (module, name, ...args) =>
      page.evaluate(
        async ([path, exported, given]) => (await import(path))[exported](...given),
        [`/${module}`, name, args],
      ),
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
