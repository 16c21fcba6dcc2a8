import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';
import { pipeline } from 'node:stream';
import { PAGE_HOST } from '#identity';
import { GUARD_HOST, PAGE_ORIGIN, SHELL_PATH } from './pageAddresses';
import type { TokenSockets } from './tokenSockets';

const MEDIA_TYPES: Record<string, string> = {
  '.bin': 'application/octet-stream',
  '.css': 'text/css; charset=utf-8',
  '.glb': 'model/gltf-binary',
  '.html': 'text/html; charset=utf-8',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** Serves the built pages, the shell's own few files and the pages' sockets, on loopback and under one host name. */
export interface PageServer {
  /**
   * Opens a port for one browser. Its documents wait for `documentsReady`: a new browser asks for the first one before
   * that one's bridge is in place.
   */
  listen(documentsReady?: Promise<unknown>): Promise<{ readonly port: number; close(): void }>;
}

interface PageServerOptions {
  readonly pagesFolder: string;
  /** Asked for the pages instead. */
  readonly devServerUrl?: string | undefined;
  readonly sockets: TokenSockets;
  /** What lies under the shell's own path: text by file name. */
  readonly shellFiles: ReadonlyMap<string, string>;
  /** The picture that windows show for pages without one of their own. */
  readonly iconPath: () => string | undefined;
}

function forward({ url, method, headers }: IncomingMessage, response: ServerResponse, server: string) {
  const { host } = new URL(server);
  const forwarded = request(server, { path: url, method, headers: { ...headers, host } }, (answer) => {
    response.writeHead(answer.statusCode!, answer.headers);
    pipeline(answer, response, () => {});
  });
  forwarded.on('error', () => response.destroy()).end();
}

export function createPageServer({
  pagesFolder,
  devServerUrl,
  sockets,
  shellFiles,
  iconPath,
}: PageServerOptions): PageServer {
  async function answer(
    request: IncomingMessage,
    response: ServerResponse,
    documentsReady: Promise<unknown> | undefined,
  ) {
    const end = (status: number, body = '') => response.writeHead(status).end(body);
    const { pathname } = new URL(request.url ?? '/', PAGE_ORIGIN);
    const host = pathname === `${SHELL_PATH}guard.html` ? GUARD_HOST : PAGE_HOST;
    if (request.headers.host !== host) return end(421);
    if (request.method !== 'GET' && request.method !== 'HEAD') return end(405);
    const type = MEDIA_TYPES[extname(pathname)] ?? 'application/octet-stream';
    response.setHeader('Content-Type', type);
    response.setHeader('Cache-Control', 'no-cache');
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Cross-Origin-Resource-Policy', 'same-origin');
    if (extname(pathname) === '.html') await documentsReady;

    if (pathname.startsWith(SHELL_PATH)) {
      const text = shellFiles.get(pathname.slice(SHELL_PATH.length));
      return text === undefined ? end(404) : end(200, text);
    }
    const isIcon = pathname === '/favicon.ico';
    if (devServerUrl && !isIcon) return forward(request, response, devServerUrl);
    const path = isIcon ? (iconPath() ?? '') : join(pagesFolder, normalize(decodeURIComponent(pathname)));
    if (isIcon && path === '') return end(204);
    if (!isIcon && !path.startsWith(pagesFolder + sep)) return end(404);
    const file = await stat(path).catch(() => null);
    if (!file?.isFile()) return end(404);

    // Media elements seek by asking for a part of the file.
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '');
    const start = Number(range?.[1] ?? 0);
    const last = Math.min(Number(range?.[2] || file.size - 1), file.size - 1);
    if (range && start > last) return end(416);
    response.setHeader('Accept-Ranges', 'bytes');
    response.setHeader('Content-Length', last - start + 1);
    if (range) response.setHeader('Content-Range', `bytes ${start}-${last}/${file.size}`);
    response.writeHead(range ? 206 : 200);
    if (request.method === 'HEAD' || file.size === 0) return response.end();
    createReadStream(path, { start, end: last })
      .on('error', () => response.destroy())
      .pipe(response);
  }

  return {
    async listen(documentsReady) {
      const server = createServer((request, response) => {
        answer(request, response, documentsReady).catch(() => {
          if (response.headersSent) response.destroy();
          else response.writeHead(400).end();
        });
      });
      sockets.serve(server);
      server.listen(0, '127.0.0.1');
      await new Promise<void>((resolve, reject) => server.once('listening', resolve).once('error', reject));
      return {
        port: (server.address() as AddressInfo).port,
        close() {
          server.close();
          server.closeAllConnections();
        },
      };
    },
  };
}
