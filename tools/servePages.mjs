// Serves the pages from their source, with each edit as it is saved. To see them in Tessel, start `node
// tools/servePages.mjs`, and type what it says in another terminal.
import { join } from 'node:path';
import { ensurePackages, ROOT } from './prepare.mjs';

/** Gives the address that the pages' own begin with. */
export async function servePages(port = 0) {
  await ensurePackages();
  const { createServer } = await import('vite');
  const { DEVELOPMENT_CONSTANTS, PAGE_CONSTANTS } = await import('./bundle.mjs');
  const host = '127.0.0.1';
  const server = await createServer({
    configFile: false,
    root: join(ROOT, 'renderer'),
    publicDir: join(ROOT, 'public'),
    define: { ...PAGE_CONSTANTS, ...DEVELOPMENT_CONSTANTS },
    worker: { format: 'es' },
    logLevel: 'warn',
    // Edits are told on a line of their own: Tessel lets pages come through, and nothing else.
    server: { port, host, hmr: { host, clientPort: port }, strictPort: true, fs: { allow: [ROOT] } },
  });
  await server.listen();
  return { address: server.resolvedUrls?.local[0] ?? '', close: () => server.close() };
}

if (process.argv[1] === join(ROOT, 'tools/servePages.mjs')) {
  const { address } = await servePages(5173);
  console.log(`TESSEL_DEV_SERVER_URL=${address} node tools/probe.mjs --start`);
}
