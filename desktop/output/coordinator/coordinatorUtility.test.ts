import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { expect, test, vi } from 'vitest';
import { PAGE_ORIGIN } from '../../../shell/chromium/pages/pageAddresses';
import { createTokenSockets } from '../../../shell/chromium/pages/tokenSockets';
import { createPortPair } from '../../../shell/chromium/ports/port';
import { createTravellingPorts } from '../../../shell/chromium/ports/travellingPorts';
import { startUtility } from '../../../shell/chromium/utility/utilityProcess';
import type { FromCoordinatorUtility, ToCoordinatorUtility } from './coordinatorUtility';

test('the coordinator works just the same in a process of its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tessel-coordinator-'));
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      outDir: folder,
      ssr: true,
      rolldownOptions: { input: join(import.meta.dirname, 'utilityMain.ts'), output: { format: 'cjs' } },
    },
    ssr: { noExternal: true },
  });
  const server = createServer().listen(0, '127.0.0.1');
  await vi.waitUntil(() => server.listening);
  const sockets = createTokenSockets(PAGE_ORIGIN);
  sockets.serve(server);
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}${sockets.path}`;
  const ports = createTravellingPorts({
    sockets,
    pageAddress: address,
    loopbackAddress: () => address,
  });
  const utility = startUtility(
    join(folder, 'utilityMain.cjs'),
    { serviceName: 'Tessel Output Coordinator' },
    { whenReachable: Promise.resolve(), sendPort: ports.sendToUtility, gone: () => {} },
  );
  try {
    const told: FromCoordinatorUtility[] = [];
    utility.on('message', (message) => told.push(message as FromCoordinatorUtility));
    const connect = (role: string) => {
      const [own, far] = createPortPair();
      const heard: { type: string; payload: Record<string, unknown> }[] = [];
      own.on('message', ({ data }) => heard.push(data as never));
      own.start();
      const message: ToCoordinatorUtility = {
        type: 'connect-port',
        key: role,
        role,
        sink: 'spout',
        generation: 1,
      };
      utility.postMessage(message, [far]);
      return { port: own, heard };
    };
    const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 50_000 });

    const source = connect('source');
    source.port.postMessage({ type: 'output-authoritative-bootstrap', payload: { controls: {} } });
    source.port.postMessage({ type: 'structure-export-producer-registration', payload: { available: true } });
    await until(() => told.some(({ type }) => type === 'structure-export-message'));
    const stage = connect('sink');
    stage.port.postMessage({ type: 'stage-ready', payload: { sink: 'spout' } });
    await until(() => stage.heard.length === 2);
    expect(stage.heard[1]).toMatchObject({
      type: 'output-authoritative-bootstrap',
      payload: { replay: true },
    });

    const disconnect: ToCoordinatorUtility = {
      type: 'disconnect-port',
      key: 'sink',
      role: 'sink',
      sink: 'spout',
    };
    utility.postMessage(disconnect);
    await until(() => {
      const last = told.findLast(({ type }) => type === 'diagnostics');
      return last?.type === 'diagnostics' && last.diagnostics.sinks.spout?.connected === false;
    });
  } finally {
    utility.kill();
    server.close();
    server.closeAllConnections();
    rmSync(folder, { recursive: true });
  }
});
