// The coordinator's utility entry, built and started as the shell would.
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { vi } from 'vitest';
import type { UtilityProcess } from '#shell';
import { PAGE_ORIGIN } from '../../../../shell/chromium/pages/pageAddresses';
import { createTokenSockets } from '../../../../shell/chromium/pages/tokenSockets';
import { createTravellingPorts } from '../../../../shell/chromium/ports/travellingPorts';
import { startUtility } from '../../../../shell/chromium/utility/utilityProcess';

/**
 * Builds the entry once into a temporary folder and opens a loopback server for the sockets that
 * carry ports. Each fork then starts another process from the same build, and dispose ends them
 * all.
 */
export async function buildCoordinatorUtility(): Promise<{ fork(): UtilityProcess; dispose(): void }> {
  const folder = mkdtempSync(join(tmpdir(), 'tessel-coordinator-'));
  // Dependencies are bundled in, because the output runs from a temporary folder where no packages
  // could be resolved.
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      outDir: folder,
      ssr: true,
      rolldownOptions: {
        input: join(import.meta.dirname, '..', 'utilityMain.ts'),
        output: { format: 'cjs' },
      },
    },
    ssr: { noExternal: true },
  });
  // Port 0 lets the system choose a free one, so runs side by side don't collide.
  const server = createServer().listen(0, '127.0.0.1');
  // The address, and with it the chosen port, can be read only once the server is listening.
  await vi.waitUntil(() => server.listening);
  const sockets = createTokenSockets(PAGE_ORIGIN);
  sockets.serve(server);
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}${sockets.path}`;
  const ports = createTravellingPorts({ sockets, pageAddress: address, loopbackAddress: () => address });
  const utilities: UtilityProcess[] = [];
  return {
    fork() {
      const utility = startUtility(
        join(folder, 'utilityMain.cjs'),
        { serviceName: 'Tessel Output Coordinator' },
        { whenReachable: Promise.resolve(), sendPort: ports.sendToUtility, gone: () => {} },
      );
      utilities.push(utility);
      return utility;
    },
    dispose() {
      // The processes are told to stop before the server and the folder they use go away. Closing
      // the server only refuses new connections, so open HTTP ones are ended separately.
      for (const utility of utilities) utility.kill();
      server.close();
      server.closeAllConnections();
      rmSync(folder, { recursive: true });
    },
  };
}
