/*
 * Sends commands to the helper and matches its responses to the waiting callers by request id.
 * Ordinary requests and configurations first make sure of a child, and are checked against it
 * before sending and again after the answer. Bound requests skip that and go to the given child or
 * fail. Whoever receives the helper's messages has to pass responses to `settle`, and has to call
 * `rejectAll` when the helper is lost, or callers wait forever.
 */
import type { ChildProcess } from 'node:child_process';
import { isRecord } from '#engine';
import {
  createSupersededOutputConfigError,
  type MessageToOutputHelper,
  normalizeOutputConfigIdentity,
  OUTPUT_HELPER_COMMANDS,
  OUTPUT_HELPER_MESSAGE_TYPES,
  type OutputConfigIdentity,
  type OutputHelperCommand,
  type OutputHelperMessage,
} from '#shared';
import { createPendingRequests } from '../wire/pendingRequests';
import type { HelperChildProcessRuntime } from './helperChildProcess';
import type { HelperLifecycleRuntime } from './helperLifecycle';
import type { UpdateWorkSafety } from './updateWorkSafety';

/** What the main process asks of its helper. Nothing here has a time limit: a lost helper ends every wait. */
export interface HelperRequests {
  /** Starts a helper when there is none to ask. */
  invokeHelper(command: OutputHelperCommand, payload?: unknown): Promise<unknown>;
  /** Settles when the helper has accepted it; one that `isCurrent` no longer wants fails as superseded. */
  configureHelper(payload: unknown, configRevision: string, isCurrent: () => boolean): Promise<void>;
  /** Asks this very helper or nobody. */
  invokeBoundHelper(
    child: ChildProcess | null,
    command: OutputHelperCommand,
    payload?: unknown,
  ): Promise<unknown>;
  settle(response: OutputHelperMessage<'response'>): void;
  rejectAll(reason: string): void;
}

interface HelperRequestsOptions {
  ensureChild(): Promise<ChildProcess>;
  notifyHelper(message: MessageToOutputHelper): boolean;
  readonly childProcess: Pick<HelperChildProcessRuntime, 'isCurrent'>;
  readonly lifecycle: Pick<HelperLifecycleRuntime, 'getSnapshot' | 'canSend'>;
  readonly safety: Pick<UpdateWorkSafety, 'runControl'>;
}

/** Debug commands that only look don't disturb an output. */
function isOutputControl(command: OutputHelperCommand, payload: unknown): boolean {
  // Configurations don't pass through here; `configureHelper` goes through `runControl` by itself.
  if (command !== OUTPUT_HELPER_COMMANDS.runDebugCommand) return false;
  const debugCommand = String(isRecord(payload) ? payload.command : '');
  // "get-stage-debug-state" is no control, "set-live-input-state" is one. A payload without a
  // readable name counts as control as well.
  return !debugCommand.startsWith('get-') && debugCommand !== 'reset-native-output-benchmark-stats';
}

export function createHelperRequests({
  ensureChild,
  notifyHelper,
  childProcess,
  lifecycle,
  safety,
}: HelperRequestsOptions): HelperRequests {
  const pending = createPendingRequests();

  function ask(command: OutputHelperCommand, payload: unknown, configuration?: OutputConfigIdentity) {
    const type = OUTPUT_HELPER_MESSAGE_TYPES.invoke;
    const answer = pending.ask((requestId) =>
      notifyHelper({ type, requestId, command, payload, ...(configuration && { configuration }) }),
    );
    // Both ways to this line run inside an async function, so the caller sees a rejected promise
    // and not a throw.
    if (!answer) throw new Error('Output helper message channel is unavailable.');
    return answer;
  }

  /** Runs with the current helper, as long as it is that and the caller still cares. */
  async function withHelper<Result>(work: () => Promise<Result>, isWanted = () => true): Promise<Result> {
    const child = await ensureChild();
    const assertCurrent = () => {
      if (!isWanted() || !childProcess.isCurrent(child)) throw createSupersededOutputConfigError();
    };
    // Starting a child can take a while, in which a newer configuration may have arrived or the
    // child been replaced; then nothing is sent.
    assertCurrent();
    const result = await work();
    // An answer that comes too late is dropped even if it was a success. If the work itself fails,
    // its own error passes through instead.
    assertCurrent();
    return result;
  }

  return {
    invokeHelper(command, payload = null) {
      const run = () => withHelper(() => ask(command, payload));
      return isOutputControl(command, payload) ? safety.runControl(run) : run();
    },
    configureHelper: (payload, configRevision, isCurrent) =>
      safety.runControl(async () => {
        let sent: OutputConfigIdentity | null = null;
        const receipt = await withHelper(() => {
          // Read only once the child is there, because each start raises the generation; taken
          // earlier, it could name the previous helper.
          sent = { helperGeneration: lifecycle.getSnapshot().generation, configRevision };
          return ask(OUTPUT_HELPER_COMMANDS.configureOutput, payload, sent);
        }, isCurrent);
        // The work has run by the time `withHelper` returns, so the identity is set.
        assertAcceptance(receipt, sent!);
      }),
    async invokeBoundHelper(child, command, payload = null) {
      // Having no child is an answer of null, whereas a child that was replaced or isn't ready is
      // an error.
      if (!child) return null;
      if (!childProcess.isCurrent(child) || !lifecycle.canSend()) {
        throw new Error('Original program producer is unavailable.');
      }
      return ask(command, payload);
    },
    settle({ requestId, error, errorCode, result }) {
      // An empty error text counts as success. The code travels on the error object, null when the
      // helper gave none.
      const failure = error ? Object.assign(new Error(error), { code: errorCode ?? null }) : null;
      pending.settle(requestId, failure, result);
    },
    rejectAll: pending.rejectAll,
  };
}

/**
 * The receipt has to name the very helper and revision that were sent: with generation 2 and
 * revision "5" sent, a receipt for generation 1 or revision "4" is refused.
 */
function assertAcceptance(receipt: unknown, sent: OutputConfigIdentity) {
  const { helperGeneration, configRevision } = normalizeOutputConfigIdentity(receipt);
  if (
    (receipt as { state?: unknown }).state !== 'accepted' ||
    helperGeneration !== sent.helperGeneration ||
    configRevision !== sent.configRevision
  ) {
    throw new Error('Invalid output configuration acceptance receipt.');
  }
}
