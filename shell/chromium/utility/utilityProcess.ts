import { fork } from 'node:child_process';
import type { Port, ProcessGoneDetails, UtilityOptions, UtilityProcess } from '../../contract';
import { describeEnd } from '../describeEnd';
import { endWithThisProcess } from '../endWithThisProcess';
import { createEvents } from '../events';
import type { PortForUtility } from '../ports/travellingPorts';
import type { FromUtility, ToUtility } from './utilityMessages';

interface UtilityContext {
  /** Settles when this process itself can be found by ports. */
  readonly whenReachable: Promise<unknown>;
  /** Sends a port on its way, so that the utility at this address holds it until it is gone. */
  readonly sendPort: (port: Port, utilityAddress: string, gone: AbortSignal) => PortForUtility;
  /** It ended by itself, and not in order. */
  readonly gone: (details: ProcessGoneDetails) => void;
}

export function startUtility(
  entryPath: string,
  { serviceName }: UtilityOptions,
  { whenReachable, sendPort, gone }: UtilityContext,
): UtilityProcess {
  const { events, emit } = createEvents<{
    spawn: [];
    message: [data: unknown];
    exit: [code: number | null];
  }>();
  const child = fork(entryPath, [], { serialization: 'advanced', stdio: ['ignore', 'pipe', 'pipe', 'ipc'] });
  endWithThisProcess(child);
  let address: string | null = null;
  let wasKilled = false;
  const end = new AbortController();
  const waiting: { data: unknown; ports: readonly Port[] }[] = [];

  const send = (data: unknown, ports: readonly Port[]) => {
    const message: ToUtility = { data, ports: ports.map((port) => sendPort(port, address!, end.signal)) };
    if (child.connected) child.send(message);
  };
  child.on('spawn', () => emit('spawn'));
  child.on('message', async (message) => {
    const received = message as unknown as FromUtility;
    if ('data' in received) return emit('message', received.data);
    await whenReachable;
    address = received.address;
    for (const { data, ports } of waiting.splice(0)) send(data, ports);
  });
  // A script that can't be started ends at once, and "exit" tells.
  child.on('error', () => {});
  child.on('exit', (code, signal) => {
    if (code !== 0 && !wasKilled)
      gone({ type: 'Utility', ...describeEnd(code, signal), name: serviceName, serviceName });
    end.abort();
    for (const { ports } of waiting.splice(0)) for (const port of ports) port.close();
    emit('exit', code);
  });

  return {
    ...events,
    get pid() {
      return child.pid;
    },
    stdout: child.stdout!,
    stderr: child.stderr!,
    postMessage(data, ports = []) {
      // Until it says where it listens, no port can find it; everything waits, to keep its order.
      if (end.signal.aborted) for (const port of ports) port.close();
      else if (address === null) waiting.push({ data: structuredClone(data), ports });
      else send(data, ports);
    },
    kill() {
      wasKilled = true;
      child.kill('SIGKILL');
    },
  };
}
