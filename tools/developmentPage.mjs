// Opens one of the repository's development pages in a browser, straight from its source.
import { join } from 'node:path';
import { webGpuFlags } from '../shell/chromium/browserFlags.mjs';
import { ensureBrowser, ensurePackages, ROOT } from './prepare.mjs';

/**
 * @param {string} path the page's HTML file, from `renderer/`
 * @param {{ headless?: boolean, width?: number, height?: number }} [options]
 */
export async function openDevelopmentPage(path, { headless = true, width = 1280, height = 800 } = {}) {
  ensurePackages();
  const executablePath = ensureBrowser();
  const { createServer } = await import('vite');
  const { chromium } = await import('playwright');
  const server = await createServer({
    configFile: false,
    root: join(ROOT, 'renderer'),
    publicDir: join(ROOT, 'public'),
    cacheDir: join(ROOT, 'node_modules/.vite/development'),
    define: { DEV_BUILD: 'true' },
    worker: { format: 'es' },
    logLevel: 'warn',
    optimizeDeps: { entries: [path] },
    server: { port: 0, host: '127.0.0.1', hmr: false, fs: { allow: [ROOT] } },
  });
  await server.listen();
  const browser = await chromium.launch({
    executablePath,
    headless,
    args: [...webGpuFlags(), '--autoplay-policy=no-user-gesture-required'],
  });
  const page = await browser.newPage({ viewport: { width, height } });
  page.on('pageerror', (error) => console.error(error.stack));
  await page.goto(`${server.resolvedUrls?.local[0]}${path}`);
  return {
    page,
    browser,
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
