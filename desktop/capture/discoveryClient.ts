import { createDeferred, type Deferred } from '#engine';
import { createCaptureError } from '#shared';
import type { CaptureUtilityHandle, FromCaptureUtility } from './captureUtilityHandle';
import type { CaptureDiscoveryContext } from './sourceCatalog';

const PATIENCE_MS = 5000;

/** Keeps one utility that says what plays. It is started by the first question, and anew after it has ended. */
export function createDiscoveryClient({
  createUtility,
  patienceScale = () => 1,
}: {
  createUtility(): CaptureUtilityHandle;
  readonly patienceScale?: () => number;
}) {
  interface Discovery {
    readonly utility: CaptureUtilityHandle;
    readonly ready: Deferred<void>;
    readonly pending: Map<number, Deferred<unknown>>;
  }
  let current: Discovery | null = null;
  let requests = 0;
  let isDisposed = false;

  function start(): Discovery {
    const utility = createUtility();
    const discovery: Discovery = { utility, ready: createDeferred(), pending: new Map() };
    const { ready, pending } = discovery;
    utility.on('message', (data) => {
      const message = data as FromCaptureUtility | null;
      if (message?.version !== 1) return;
      if (message.type === 'ready') ready.resolve();
      if (message.type !== 'response') return;
      const { requestId } = message;
      if (message.ok) pending.get(requestId)?.resolve(message.value);
      else pending.get(requestId)?.reject(createCaptureError(message.error.code, message.error.message));
    });
    utility.on('exit', () => {
      if (current === discovery) current = null;
      const error = createCaptureError('discovery-exited');
      for (const waiting of [ready, ...pending.values()]) waiting.reject(error);
    });
    return discovery;
  }

  /** Fails with "discovery-timeout" when nothing comes. */
  async function wait<Value>(answer: Deferred<Value>, onTimeout = () => {}): Promise<Value> {
    const timer = setTimeout(() => {
      answer.reject(createCaptureError('discovery-timeout'));
      onTimeout();
    }, PATIENCE_MS * patienceScale());
    try {
      return await answer.promise;
    } finally {
      clearTimeout(timer);
    }
  }

  async function discover(): Promise<unknown> {
    if (isDisposed) throw createCaptureError('cancelled');
    const discovery = (current ??= start());
    const { utility, ready, pending } = discovery;
    await wait(ready, () => utility.kill());
    if (isDisposed || current !== discovery) throw createCaptureError('cancelled');
    const requestId = ++requests;
    const answer = createDeferred<unknown>();
    pending.set(requestId, answer);
    try {
      utility.postMessage({ version: 1, type: 'discover', requestId });
      return await wait(answer);
    } finally {
      pending.delete(requestId);
    }
  }

  return {
    discover,
    /** Whom the catalogue is to ask. */
    readContext: (): CaptureDiscoveryContext => ({ utilityPid: current?.utility.pid, discover }),
    dispose(): void {
      isDisposed = true;
      current?.utility.kill();
    },
  };
}
