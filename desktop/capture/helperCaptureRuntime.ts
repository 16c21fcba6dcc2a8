import {
  type CaptureReply,
  type CaptureStateSnapshot,
  type CaptureUtilityCommand,
  createCaptureError,
  decodeAudioCaptureControl,
  encodeAudioCaptureControl,
  readAudioCaptureMessage,
} from '#shared';
import type { Application, ChannelRegistry } from '#shell';
import { createAudioCaptureUtilityExecutor } from './captureUtilityExecutor';
import type { CaptureUtilityHandle } from './captureUtilityHandle';
import { type PageCaptureHost, servePageCaptureHosts } from './pageCaptureHosts';

const INVENTORY_INTERVAL_MS = 250;

interface HelperCaptureRuntimeOptions {
  readonly app: Pick<Application, 'getProcesses'>;
  /** Admits the stage page only. */
  readonly channelHost: ChannelRegistry;
  createUtility(): CaptureUtilityHandle;
  sendHelperMessage(data: string): unknown;
  invokeHelperParentCommand(payload: string): Promise<unknown>;
}

/**
 * The sound of other programs for the stage page. The main process decides everything; here stand only the utility and
 * the port between it and the page, so that no sample leaves this process's side.
 */
export function createHelperAudioCaptureRuntime({
  app,
  channelHost,
  createUtility,
  sendHelperMessage,
  invokeHelperParentCommand,
}: HelperCaptureRuntimeOptions) {
  const tell = (value: unknown) => sendHelperMessage(encodeAudioCaptureControl(value));
  const executor = createAudioCaptureUtilityExecutor({
    createUtility,
    send(event) {
      try {
        tell({ type: 'utility', event });
      } catch {
        // What the parent can't be told, it would wait for.
        executor.dispose();
      }
    },
  });

  async function ask({ id }: PageCaptureHost, operation: string, argument: unknown): Promise<unknown> {
    const payload = encodeAudioCaptureControl({ hostId: id, operation, argument });
    const answer = await invokeHelperParentCommand(payload).catch(() => null);
    if (typeof answer !== 'string') throw createCaptureError('capture-failed');
    const reply = decodeAudioCaptureControl(answer) as CaptureReply;
    if (!reply.ok) throw createCaptureError(reply.error.code, reply.error.message);
    return reply.value;
  }

  const pages = servePageCaptureHosts({
    channelHost,
    perform: ask,
    async prepare(host, grant, port) {
      const token = executor.registerPort(grant.leaseId, port);
      return ask(host, 'prepare', { grant, token });
    },
    onHost: ({ id }) => tell({ type: 'host', hostId: id }),
    onGone: ({ id }) => tell({ type: 'host-gone', hostId: id }),
  });

  const inventory = setInterval(async () => {
    const processes = await app.getProcesses();
    tell({ type: 'inventory', pids: [process.pid, ...processes.map(({ pid }) => pid)] });
  }, INVENTORY_INTERVAL_MS).unref();

  return {
    handleMessage(data: string): void {
      const message = readAudioCaptureMessage(data);
      if (message.type === 'utility') executor.handle(message.event as CaptureUtilityCommand);
      if (message.type === 'state') {
        const host = pages.list().find(({ id }) => id === message.hostId);
        if (host) pages.pushState(host, message.state as CaptureStateSnapshot);
      }
    },
    dispose(): void {
      clearInterval(inventory);
      executor.dispose();
      pages.dispose();
    },
  };
}
