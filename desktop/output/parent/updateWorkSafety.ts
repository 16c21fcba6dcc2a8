import type { ChildProcess } from 'node:child_process';
import { isPositiveProtocolInteger } from '#engine';
import {
  type MessageFromOutputHelper,
  notifyMirrorObserver,
  OUTPUT_HELPER_MESSAGE_TYPES,
  type OutputHelperMessage,
  type UpdateWorkSafetyContext,
} from '#shared';
import type { HelperChildProcessRuntime } from './helperChildProcess';
import type { HelperLifecycleRuntime } from './helperLifecycle';

export type UpdateWorkSafetyListener = (safe: boolean) => void;

/** Whether an update of the application may be fetched and installed now, as far as outputs go. */
export interface UpdateWorkSafety {
  getUpdateWorkSafe(): boolean;
  /** Hears changes only. Returns the unsubscribe operation. */
  subscribeUpdateWorkSafe(listener: UpdateWorkSafetyListener): () => void;
  /** Something about the output changes: what the helper said before no longer counts. */
  invalidate(): void;
  /** Tells the helper which moment its next word is to be about. */
  sendContext(): void;
  /** Does what an update must not disturb. */
  runControl<Result>(work: () => Promise<Result>): Promise<Result>;
  /** True when the message has been dealt with. */
  handleHelperMessage(message: MessageFromOutputHelper, child: ChildProcess): boolean;
  /** Ends the helper, which may still ask for leave to clean up; nothing else that it says is heard. */
  shutdownHelper(): Promise<boolean>;
  /** Never safe again. */
  dispose(): void;
}

type SafetyMessage = OutputHelperMessage<'updateWorkSafetyFact' | 'updateWorkSafetyRevoke'>;

/** The last context that reached a helper, and how far its answers have come. */
interface DeliveredContext extends UpdateWorkSafetyContext {
  readonly child: ChildProcess;
  safetyRevision: number;
}

export function createUpdateWorkSafety({
  lifecycle,
  childProcess,
}: {
  lifecycle: Pick<HelperLifecycleRuntime, 'getSnapshot' | 'canSend'>;
  childProcess: HelperChildProcessRuntime;
}): UpdateWorkSafety {
  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  const listeners = new Set<UpdateWorkSafetyListener>();
  let safe = true;
  let disposed = false;
  let controlRevision = 0;
  let pendingControls = 0;
  let helperSaysSafe = false;
  let delivered: DeliveredContext | null = null;
  let retiring: DeliveredContext | null = null;

  function publish(next: boolean) {
    const value = next && !disposed;
    if (value === safe) return;
    safe = value;
    for (const listener of listeners) notifyMirrorObserver(listener, safe);
  }

  function refresh() {
    const { phase, desired } = lifecycle.getSnapshot();
    const isIdle = !childProcess.getChild() && phase === 'idle' && !desired;
    publish(pendingControls === 0 && (isIdle || helperSaysSafe));
  }

  function sendContext() {
    const child = childProcess.getChild();
    if (disposed || !child || !lifecycle.canSend()) return;
    const context = { helperGeneration: lifecycle.getSnapshot().generation, controlRevision };
    if (childProcess.notify({ type: types.updateWorkSafetyContext, ...context })) {
      delivered = { ...context, child, safetyRevision: -1 };
    }
  }

  function invalidate() {
    controlRevision++;
    helperSaysSafe = false;
    publish(false);
    sendContext();
  }

  /** Whether a helper speaks of this very moment, and says something new. */
  function answers(context: DeliveredContext, message: SafetyMessage) {
    return (
      message.helperGeneration === context.helperGeneration &&
      message.controlRevision === context.controlRevision &&
      Number.isSafeInteger(message.safetyRevision) &&
      message.safetyRevision > context.safetyRevision
    );
  }

  function takeRevoke(context: DeliveredContext, revoke: OutputHelperMessage<'updateWorkSafetyRevoke'>) {
    const { helperGeneration, controlRevision, safetyRevision, requestId } = revoke;
    if (!answers(context, revoke) || !isPositiveProtocolInteger(requestId)) return;
    context.safetyRevision = safetyRevision;
    helperSaysSafe = false;
    publish(false);
    const permission = { helperGeneration, controlRevision, safetyRevision, requestId };
    childProcess.notify({ type: types.updateWorkSafetyAck, ...permission });
  }

  return {
    getUpdateWorkSafe: () => safe,
    subscribeUpdateWorkSafe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    invalidate,
    sendContext,
    async runControl(work) {
      pendingControls++;
      invalidate();
      try {
        return await work();
      } finally {
        pendingControls--;
        refresh();
      }
    },
    handleHelperMessage(message, child) {
      if (retiring?.child === child) {
        if (message.type === types.updateWorkSafetyRevoke) takeRevoke(retiring, message);
        return true;
      }
      if (message.type !== types.updateWorkSafetyFact && message.type !== types.updateWorkSafetyRevoke) {
        return false;
      }
      const isAboutNow = delivered?.child === child && delivered.controlRevision === controlRevision;
      if (!delivered || !isAboutNow || !lifecycle.canSend()) return true;
      if (message.type === types.updateWorkSafetyRevoke) {
        takeRevoke(delivered, message);
      } else if (answers(delivered, message) && typeof message.safe === 'boolean') {
        delivered.safetyRevision = message.safetyRevision;
        helperSaysSafe = message.safe;
        refresh();
      }
      return true;
    },
    async shutdownHelper() {
      const context = delivered?.child === childProcess.getChild() ? delivered : null;
      retiring = context;
      helperSaysSafe = false;
      publish(false);
      try {
        return await childProcess.shutdown();
      } finally {
        if (retiring === context) retiring = null;
      }
    },
    dispose() {
      disposed = true;
      invalidate();
    },
  };
}
