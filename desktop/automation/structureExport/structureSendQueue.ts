import type { StructureMessage } from './structureMessages';

/** Where datagrams go. */
export interface StructureTarget {
  readonly address: string;
  readonly port: number;
}

/** Messages that belong together, and where they were meant to go when they were queued. */
interface Batch {
  readonly messages: readonly StructureMessage[];
  readonly kind: StructureBatchKind;
  readonly target: StructureTarget;
  readonly settle: (isSent: boolean) => void;
  isStale: boolean;
}
export type StructureBatchKind = 'control' | 'topology' | 'state';

/** What became of the batches. */
export interface StructureSendEvents {
  readonly onSent: (kind: StructureBatchKind) => void;
  readonly onFailed: (kind: StructureBatchKind, error: unknown) => void;
  readonly onReplaced: (kind: StructureBatchKind) => void;
}

/** A receiver's buffer of usual size holds no hundred datagrams at once. */
const BREATH_DATAGRAMS = 16;
const BREATH_MS = 1;

/**
 * Sends one batch at a time and lets one wait, the newest: a stream that can't keep up leaves moments out, and never
 * falls behind.
 */
export function createStructureSendQueue({
  send,
  onSent,
  onFailed,
  onReplaced,
}: StructureSendEvents & {
  readonly send: (message: StructureMessage, target: StructureTarget) => Promise<void>;
}) {
  let active: Batch | null = null;
  let pending: Batch | null = null;
  let epoch = 0;
  let mostHeld = 0;
  const idleWaiters = new Set<() => void>();

  const releaseIdleWaiters = () => {
    for (const release of idleWaiters) release();
    idleWaiters.clear();
  };

  async function run(batch: Batch): Promise<void> {
    let isSent = false;
    try {
      for (const [index, message] of batch.messages.entries()) {
        if (index > 0 && index % BREATH_DATAGRAMS === 0)
          await new Promise((resolve) => setTimeout(resolve, BREATH_MS));
        if (batch.isStale) break;
        await send(message, batch.target);
      }
      isSent = !batch.isStale;
      if (isSent) onSent(batch.kind);
    } catch (error) {
      if (!batch.isStale) onFailed(batch.kind, error);
    }
    active = pending;
    pending = null;
    batch.settle(isSent);
    if (active) void run(active);
    else releaseIdleWaiters();
  }

  function enqueue(
    kind: StructureBatchKind,
    messages: readonly StructureMessage[],
    target: StructureTarget,
  ): Promise<boolean> {
    return new Promise((settle) => {
      const batch = { kind, messages, target, settle, isStale: false };
      if (!active) {
        active = batch;
        void run(batch);
      } else {
        if (pending) {
          pending.settle(false);
          onReplaced(pending.kind);
        }
        pending = batch;
      }
      mostHeld = Math.max(mostHeld, pending ? 2 : 1);
    });
  }

  return {
    enqueue,
    /** Waits until everything before it has left; false when that was discarded meanwhile. */
    async enqueueLast(...batch: Parameters<typeof enqueue>): Promise<boolean> {
      const asked = epoch;
      while (active) {
        await new Promise<void>((resolve) => idleWaiters.add(resolve));
        if (asked !== epoch) return false;
      }
      return enqueue(...batch);
    },
    discard(): void {
      epoch += 1;
      if (active) active.isStale = true;
      pending?.settle(false);
      pending = null;
      if (!active) releaseIdleWaiters();
    },
    readDepth: () => Number(active !== null) + Number(pending !== null),
    readMostHeld: () => mostHeld,
  };
}
