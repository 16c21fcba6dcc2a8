import type { Port } from '#shell';

/** One end of a line that somebody hands to the coordinator; a stand-in for a port need do no more than this. */
export type CoordinatorPort = Pick<Port, 'on' | 'postMessage' | 'close'> & Partial<Pick<Port, 'start'>>;

/**
 * The place of one port. A port of an older generation than the last is turned away, a newer or equal one takes over,
 * and nothing is heard any more of the one that it replaced.
 */
interface PortSlot {
  attach(port: CoordinatorPort | null | undefined, generation: number): boolean;
  /** Closes the port; the far end learns of it, the slot's owner doesn't. */
  release(): void;
  /** False when there is no port. */
  post(message: unknown): boolean;
}

interface PortSlotOptions {
  /** A port has taken its place, and nothing of it has been heard yet. */
  attached(generation: number): void;
  hear(message: unknown): void;
  /** The far end has closed the port. */
  lost(): void;
}

function closeQuietly(port: CoordinatorPort | null | undefined): void {
  try {
    port?.close();
  } catch {
    // It is gone, which is all that was wanted.
  }
}

export function createPortSlot({ attached, hear, lost }: PortSlotOptions): PortSlot {
  let current: CoordinatorPort | null = null;
  let newestGeneration = 0;

  function release() {
    const former = current;
    current = null;
    closeQuietly(former);
  }

  return {
    attach(port, generation) {
      if (!port || generation < newestGeneration) {
        closeQuietly(port);
        return false;
      }
      release();
      current = port;
      newestGeneration = generation;
      port.on('message', ({ data }) => {
        if (current === port) hear(data);
      });
      port.on('close', () => {
        if (current !== port) return;
        current = null;
        lost();
      });
      attached(generation);
      port.start?.();
      return true;
    },
    release,
    post(message) {
      current?.postMessage(message);
      return current !== null;
    },
  };
}
