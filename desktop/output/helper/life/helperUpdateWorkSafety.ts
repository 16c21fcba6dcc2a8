/*
 * Keeps the main process informed whether an update may happen now, and holds back disturbing work
 * until it has confirmed that it may not. A context from the main process opens the exchange;
 * without one nothing is sent and work is refused. Facts are published on change while no work is
 * counted. Work first sends a revocation, waits for the acknowledgement that matches it, runs, and
 * lets the facts resume when the last work ends. All of it shares one context, one pending
 * revocation and one rising safety revision.
 */
import {
  createDeferred,
  type Deferred,
  isPositiveProtocolInteger,
  isRecord,
  nonnegativeInteger,
} from '#engine';
import {
  createOutputError,
  OUTPUT_ERROR_CODES,
  OUTPUT_HELPER_MESSAGE_TYPES,
  type OutputHelperMessage,
  type UpdateWorkSafetyContext,
} from '#shared';

/**
 * Runs what an update of the application must not disturb. It begins once the main process knows; with `isCurrent`,
 * it asks again when the main process has changed its mind about outputs meanwhile.
 */
export type RunUnsafeOutputWork = <Result>(
  work: () => Result | PromiseLike<Result>,
  context?: { isCurrent?(): boolean },
) => Promise<Result>;

/** The helper's side of one question: may the application be updated now? */
interface HelperUpdateWorkSafetyRuntime {
  /** Whether the message was one of this exchange. */
  handleMessage(message: unknown): boolean;
  readonly runUnsafeWork: RunUnsafeOutputWork;
  dispose(): void;
}

type SafetyMessage = OutputHelperMessage<'updateWorkSafetyFact' | 'updateWorkSafetyRevoke'>;
type Acknowledgement = Omit<OutputHelperMessage<'updateWorkSafetyAck'>, 'type'>;

const { updateWorkSafetyContext, updateWorkSafetyFact, updateWorkSafetyRevoke, updateWorkSafetyAck } =
  OUTPUT_HELPER_MESSAGE_TYPES;

const unavailable = () => new Error('Output safety parent is unavailable.');
const contextChanged = () =>
  createOutputError(OUTPUT_ERROR_CODES.safetyContextChanged, 'Output safety control changed.');

/**
 * Null for an invalid context, which `takeContext` then ignores. Generations start at 1, control
 * revisions at 0.
 */
function readContext(message: Readonly<Record<string, unknown>>): UpdateWorkSafetyContext | null {
  const { helperGeneration, controlRevision } = message;
  return isPositiveProtocolInteger(helperGeneration) && nonnegativeInteger(controlRevision)
    ? { helperGeneration, controlRevision }
    : null;
}

export interface HelperUpdateWorkSafetyOptions {
  getUpdateWorkSafe(): boolean;
  subscribeUpdateWorkSafe(listener: () => void): () => void;
  /** True only when the message was handed to the channel. */
  sendMessage(message: SafetyMessage): boolean;
}

export function createHelperUpdateWorkSafetyRuntime({
  getUpdateWorkSafe,
  subscribeUpdateWorkSafe,
  sendMessage,
}: HelperUpdateWorkSafetyOptions): HelperUpdateWorkSafetyRuntime {
  let context: UpdateWorkSafetyContext | null = null;
  let disposed = false;
  // Both only ever rise, so that every message is newer than all before it.
  let safetyRevision = 0;
  let requestId = 0;
  // The one revocation awaiting its acknowledgement, with the exact fields that must come back;
  // null when none is pending.
  let revoke: (Deferred<void> & { readonly expected: Acknowledgement }) | null = null;
  // Counts work that is waiting as well as work that is running.
  let unsafeWorkCount = 0;
  /** What the main process believes. */
  let lastPublishedSafe: boolean | null = null;

  function publishFact() {
    // While work is counted the main process must go on believing in unsafe, whatever the local
    // state says.
    if (disposed || !context || unsafeWorkCount > 0) return;
    const safe = getUpdateWorkSafe() === true;
    if (safe === lastPublishedSafe) return;
    lastPublishedSafe = safe;
    sendMessage({ type: updateWorkSafetyFact, ...context, safetyRevision: ++safetyRevision, safe });
  }

  function failRevoke(error: Error) {
    revoke?.reject(error);
    revoke = null;
  }

  /** Settles once the main process takes updating for unsafe. Whoever asks meanwhile shares the answer. */
  async function revokeSafety() {
    if (disposed || !context) throw unavailable();
    if (!revoke) {
      const expected = { ...context, requestId: ++requestId, safetyRevision: ++safetyRevision };
      // Stored before sending, so that an acknowledgement arriving during the send already finds
      // it. The local name is needed too, because a failed send clears `revoke` before the promise
      // is returned.
      const pending = (revoke = { ...createDeferred(), expected });
      // A revocation tells the main process the same as an unsafe fact. Remembering it makes a
      // safe state afterwards count as a change, so it is published.
      lastPublishedSafe = false;
      if (!sendMessage({ type: updateWorkSafetyRevoke, ...expected })) failRevoke(unavailable());
      return pending.promise;
    }
    return revoke.promise;
  }

  async function obtainPermission(isCurrent?: () => boolean) {
    for (;;) {
      // Kept to notice a context that replaces this one during the wait; each context taken is a
      // new object, so identity is enough.
      const asked = context;
      try {
        await revokeSafety();
        // An acknowledgement clears `revoke` at once, but this code resumes a little later. A
        // context taken in between has no revocation left to fail and would go unnoticed without
        // this comparison.
        if (context !== asked) throw contextChanged();
        break;
      } catch (error) {
        const changed = (error as { code?: unknown }).code === OUTPUT_ERROR_CODES.safetyContextChanged;
        const sameHelper = context?.helperGeneration === asked?.helperGeneration;
        // Asks again only for a changed context of the same helper generation, and only if the
        // caller passed `isCurrent` and it still says yes. A failed send carries no such code and
        // ends the wait.
        if (!changed || disposed || !sameHelper || !isCurrent?.()) throw error;
      }
    }
    if (disposed) throw unavailable();
    // Work without `isCurrent` passes, since undefined is not false.
    if (isCurrent?.() === false) throw new Error('Output work was superseded.');
  }

  function takeContext(next: UpdateWorkSafetyContext | null) {
    if (disposed || !next) return;
    // Control revisions count within a generation: after generation 1 with revision 9, generation
    // 2 with revision 0 is newer, while generation 1 with revision 9 again is stale.
    const stale =
      context &&
      (next.helperGeneration < context.helperGeneration ||
        (next.helperGeneration === context.helperGeneration &&
          next.controlRevision <= context.controlRevision));
    if (stale) return;
    context = next;
    // Nothing has been said under the new context, so even an unchanged value is published again.
    // With work counted, nothing goes out here; a waiting work that asks again sends a fresh
    // revocation.
    lastPublishedSafe = null;
    failRevoke(contextChanged());
    publishFact();
  }

  function takeAcknowledgement(message: Readonly<Record<string, unknown>>) {
    // Every expected field must match, so a late answer to an earlier request cannot release the
    // present one.
    if (!revoke || Object.entries(revoke.expected).some(([field, value]) => message[field] !== value)) return;
    revoke.resolve();
    revoke = null;
  }

  const unsubscribe = subscribeUpdateWorkSafe(publishFact);

  return {
    handleMessage(message) {
      if (!isRecord(message)) return false;
      if (message.type === updateWorkSafetyContext) takeContext(readContext(message));
      else if (message.type === updateWorkSafetyAck) takeAcknowledgement(message);
      else return false;
      return true;
    },
    async runUnsafeWork(work, { isCurrent } = {}) {
      // Counted before permission is sought, so that no safe fact can slip out between the
      // revocation and the work.
      unsafeWorkCount++;
      try {
        await obtainPermission(isCurrent);
        // Awaited here, not just returned: otherwise the count would fall while the work was still
        // running.
        return await work();
      } finally {
        unsafeWorkCount--;
        // With two works, the first to end brings the count from 2 to 1 and this stays silent; the
        // second brings it to 0 and the present state goes out. It happens after a failure or
        // refusal as well.
        publishFact();
      }
    },
    dispose() {
      if (disposed) return;
      // Set first, so that callers woken by the failed revocation see the end and do not ask
      // again.
      disposed = true;
      unsubscribe();
      failRevoke(unavailable());
    },
  };
}
