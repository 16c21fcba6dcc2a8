/*
 * Runs a small HTTP server that hands POST requests for `/rpc` to the probe method named in their
 * JSON body. It first listens, then publishes port and token in a manifest file, so that a tool
 * finding the file finds a listening server. Each request passes the route check, then the token
 * check, then the method lookup. The manifest variable is shared by `getManifest` and the
 * handshake, and is null until the port is known. When not enabled, neither server nor file is
 * made.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { isRecord, readErrorMessage } from '#engine';
import { onceReleasedSync, removeSync } from '#shell';
import { createProbeMethodHandlers, type DevPerfProbeOperations } from './probeMethods';

const DEV_PERF_PROBE_MANIFEST_FILENAME = 'tessel-dev-perf-probe.json';
const DEV_PERF_PROBE_TOKEN_HEADER = 'x-tessel-dev-perf-probe-token';
const DEV_PERF_PROBE_DEFAULT_HOST = '127.0.0.1';

const getDevPerfProbeManifestPath = () => join(tmpdir(), DEV_PERF_PROBE_MANIFEST_FILENAME);

/** Where a running probe listens, and the word that opens it: for tools of the same user alone. */
interface DevPerfProbeManifest {
  readonly version: 1;
  readonly pid: number;
  readonly port: number;
  readonly token: string;
  readonly startedAt: string;
}

export interface DevPerfProbe {
  readonly enabled: boolean;
  readonly manifestPath: string;
  getManifest(): DevPerfProbeManifest | null;
  dispose(): Promise<void>;
}

/** Puts a fresh file in the path's place: what is there now may belong to somebody else, or lead elsewhere. */
function writeManifest(path: string, manifest: DevPerfProbeManifest): void {
  // The temporary folder lies beside the target because a rename can't cross file systems.
  // Renaming replaces a symbolic link at the path instead of writing through it.
  const folder = mkdtempSync(join(dirname(path), '.tessel-dev-perf-probe-'));
  try {
    const fresh = join(folder, DEV_PERF_PROBE_MANIFEST_FILENAME);
    // The mode takes effect only when a file is created, so writing over an existing one would
    // keep its old permissions.
    writeFileSync(fresh, `${JSON.stringify(manifest, null, 2)}\n`, { mode: 0o600 });
    onceReleasedSync(() => renameSync(fresh, path));
  } finally {
    removeSync(folder);
  }
}

/**
 * Null stands for a file that is missing, unreadable or no JSON. It never equals a token, so
 * `dispose` then leaves the path alone.
 */
function readManifestToken(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).token;
  } catch {
    return null;
  }
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' });
  response.end(`${JSON.stringify(body)}\n`);
}

/** Lets tools on this machine drive and measure the running application. It exists in development builds only. */
export async function createDevPerfProbeServer({
  enabled = false,
  host = DEV_PERF_PROBE_DEFAULT_HOST,
  manifestPath = getDevPerfProbeManifestPath(),
  token = randomUUID(),
  pid = process.pid,
  startedAt = new Date().toISOString(),
  operations,
}: {
  readonly enabled?: boolean;
  readonly host?: string;
  readonly manifestPath?: string;
  readonly token?: string;
  readonly pid?: number;
  readonly startedAt?: string;
  readonly operations?: DevPerfProbeOperations;
} = {}): Promise<DevPerfProbe> {
  let manifest: DevPerfProbeManifest | null = null;
  const getManifest = () => manifest;
  if (!enabled) return { enabled, manifestPath, getManifest, dispose: async () => {} };
  if (!operations) throw new Error('Enabled dev perf probe server requires all probe callbacks.');
  // The handshake reads the manifest when it is called, not now, since the handlers are built
  // before the port exists.
  const methods = createProbeMethodHandlers(operations, () => ({
    version: 1,
    pid,
    startedAt,
    port: manifest?.port ?? null,
  }));

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'POST' || request.url !== '/rpc')
      return reply(response, 404, { ok: false, error: 'Not found' });
    // Node types a header as a string, a list or undefined. Wrapping and flattening brings all
    // three to one value or undefined.
    const given = [request.headers[DEV_PERF_PROBE_TOKEN_HEADER]].flat()[0];
    if (!token || given !== token)
      return reply(response, 401, { ok: false, error: 'Unauthorized dev perf probe request.' });
    try {
      // An empty body counts as an empty record, so it ends in the unknown-method error below
      // instead of a JSON syntax error.
      const body: unknown = JSON.parse((await text(request)) || '{}');
      const { method, params = null } = isRecord(body) ? body : {};
      // Only the table's own names count. Without `hasOwn`, a name such as `toString` would find
      // an inherited function.
      const handle =
        typeof method === 'string' && Object.hasOwn(methods, method)
          ? methods[method as keyof typeof methods]
          : null;
      if (!handle) throw new Error(`Unknown dev perf probe method: ${method || 'unknown'}`);
      // The handler is awaited before `reply` starts, so its failure reaches the catch block while
      // no header has been sent.
      reply(response, 200, { ok: true, result: await handle(params) });
    } catch (error) {
      reply(response, 500, { ok: false, error: readErrorMessage(error) });
    }
  }

  const server = createServer((request, response) => void serve(request, response));
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    // Port 0 lets the system choose a free port, which is read back from the address afterwards.
    server.listen(0, host, resolve);
  });
  const address = server.address();
  if (typeof address !== 'object' || address === null) {
    server.close();
    throw new Error('Dev perf probe server did not expose a TCP port.');
  }
  manifest = { version: 1, pid, port: address.port, token, startedAt };
  writeManifest(manifestPath, manifest);

  return {
    enabled,
    manifestPath,
    getManifest,
    async dispose() {
      // A probe started later may have put its own manifest at this path. The file is removed only
      // while it still carries this server's token.
      if (readManifestToken(manifestPath) === token) onceReleasedSync(() => removeSync(manifestPath));
      // `close` waits until the connections have ended, so a client that keeps one open would hold
      // up disposal. Requests still being answered are cut off too.
      server.closeAllConnections();
      if (server.listening) await new Promise((resolve) => server.close(resolve));
    },
  };
}
