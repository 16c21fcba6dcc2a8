/*
 * Builds the coordinator, forks it and drives it through port pairs: a source sends a bootstrap, a
 * stage page arrives later and gets it as a replay, and a disconnect then shows up in the
 * diagnostics. Each step waits for a visible effect before the next begins.
 */
import { expect, test, vi } from 'vitest';
import { createPortPair } from '../../../shell/chromium/ports/port';
import type { FromCoordinatorUtility, ToCoordinatorUtility } from './coordinatorUtility';
import { buildCoordinatorUtility } from './testing/builtUtility';

test('the coordinator works just the same in a process of its own', async () => {
  const { fork, dispose } = await buildCoordinatorUtility();
  const utility = fork();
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
    // Source and stage speak over separate ports with no order between them. The export message
    // was sent after the bootstrap on the same port, so its arrival shows that the bootstrap is
    // already cached.
    await until(() => told.some(({ type }) => type === 'structure-export-message'));
    const stage = connect('sink');
    stage.port.postMessage({ type: 'stage-ready', payload: { sink: 'spout' } });
    // The first message opens the session and the second is the replayed bootstrap.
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
      // Each diagnostics message is a whole snapshot, so only the latest one tells how things
      // stand.
      const last = told.findLast(({ type }) => type === 'diagnostics');
      return last?.type === 'diagnostics' && last.diagnostics.sinks.spout?.connected === false;
    });
  } finally {
    dispose();
  }
});
