import { createFailure } from './codedFailure';
import type { DesktopUpdateTransport } from './transport/updateTransport';

/** Ends transports that are no longer wanted, one after the other, so that no two ever work at once. */
interface TransportRetirement {
  retire(transport: DesktopUpdateTransport): void;
  /** Fails for good once a transport could not be ended: nobody knows what it still does. */
  whenDone(): Promise<void>;
}

export function createTransportRetirement(): TransportRetirement {
  let done = Promise.resolve();
  let isStuck = false;
  return {
    retire(transport) {
      transport.cancel();
      done = done.then(transport.dispose).catch(() => {
        isStuck = true;
      });
    },
    async whenDone() {
      await done;
      if (isStuck) throw createFailure('update-transport-undrained');
    },
  };
}
