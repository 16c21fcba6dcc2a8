import type { NativeStallClassification, SinkDeliveryState } from '../program/sinkDeliveryState';
import { HANDLE_STARVATION_THRESHOLD } from '../program/sinkPublishState';

/** A published frame older than this means that publishing has stopped. */
export const NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS = 1500;

/** What the native output waits for on its way from a new window to a steady show, in that order. */
export type WatchdogName =
  'stage-ready' | 'bootstrap-ack' | 'first-publish' | 'profile-render-ack' | 'steady-state';

/** What a watchdog has to know beside the sink's own record. */
export interface WatchedStage {
  /** Of the live stage window that has a program session; null without one. */
  readonly generation: number | null;
  readonly rendersForHost: boolean;
  /** Somebody watches, and the stage is live or on its way there. */
  readonly publishesExpected: boolean;
}

/** How things stood when a watchdog was armed. */
export interface Watch {
  readonly name: WatchdogName;
  /** What happened then; it goes into the text of a stall. */
  readonly reason: string;
  readonly budgetMs: number;
  readonly generation: number | null;
  readonly sessionId: string | null;
  readonly renderCount: number;
  readonly programCompletedCount: number;
}

export interface Stall {
  readonly classification: NativeStallClassification;
  readonly reason: string;
}

type WatchedSink = Pick<
  SinkDeliveryState,
  | 'ready'
  | 'bootstrapped'
  | 'unhealthy'
  | 'isRecovering'
  | 'hasCompletedProgram'
  | 'sessionId'
  | 'renderCount'
  | 'programCompletedCount'
  | 'consecutiveMissingHandleCount'
>;

/** Whether the awaited thing is still missing. */
const IS_MISSING: Record<WatchdogName, (sink: WatchedSink, stage: WatchedStage, watch: Watch) => boolean> = {
  // A stage that isn't ready may still change its session.
  'stage-ready': (sink) => !sink.ready && !sink.bootstrapped,
  'bootstrap-ack': (sink, _stage, watch) =>
    sink.ready && !sink.bootstrapped && sink.sessionId === watch.sessionId,
  'first-publish': (sink, _stage, watch) =>
    sink.bootstrapped && !sink.hasCompletedProgram && sink.sessionId === watch.sessionId,
  'profile-render-ack': (sink, stage, watch) =>
    sink.bootstrapped &&
    sink.hasCompletedProgram &&
    stage.rendersForHost &&
    sink.renderCount <= watch.renderCount &&
    sink.sessionId === watch.sessionId,
  'steady-state': (sink, stage, watch) =>
    sink.bootstrapped &&
    sink.hasCompletedProgram &&
    stage.publishesExpected &&
    sink.programCompletedCount === watch.programCompletedCount &&
    sink.sessionId === watch.sessionId,
};

/** True while a watch has a point: when it is armed, when its time is up, and as long as its remedy waits. */
export function isStillMissing(watch: Watch, sink: WatchedSink, stage: WatchedStage): boolean {
  return (
    stage.generation !== null &&
    stage.generation === watch.generation &&
    !sink.unhealthy &&
    !sink.isRecovering &&
    IS_MISSING[watch.name](sink, stage, watch)
  );
}

export function describeStall(watch: Watch, sink: WatchedSink): Stall {
  const { name, reason, sessionId } = watch;
  switch (name) {
    case 'stage-ready':
      return {
        classification: name,
        reason: `Native output stage did not report ready after ${reason}.`,
      };
    case 'bootstrap-ack':
      return {
        classification: name,
        reason: `Native output stage did not acknowledge bootstrap ${sessionId ? `for ${sessionId} ` : ''}after ${reason}.`,
      };
    case 'first-publish':
      return {
        classification: name,
        reason: `Native output did not complete a program image within ${watch.budgetMs}ms after ${reason}.`,
      };
    case 'profile-render-ack':
      return {
        classification: 'render-ack',
        reason: `Native output stage did not acknowledge a profile-driven render after ${reason}.`,
      };
    case 'steady-state':
      if (sink.renderCount <= watch.renderCount) {
        return { classification: 'render-stall', reason: `Native output render stalled after ${reason}.` };
      }
      return {
        classification:
          sink.consecutiveMissingHandleCount >= HANDLE_STARVATION_THRESHOLD
            ? 'handle-starvation'
            : 'pure-publish-stall',
        reason: `Native output program completion stalled after ${reason}.`,
      };
  }
}

type Remedy = 'rebuild-surface' | 'repaint' | 'give-up';

/** The next rung of the ladder; `tried` is true when this watchdog has had its first remedy since the last image. */
export function chooseRemedy(name: WatchdogName, tried: boolean): Remedy {
  if (name === 'steady-state') return tried ? 'rebuild-surface' : 'repaint';
  return tried && name !== 'profile-render-ack' ? 'give-up' : 'rebuild-surface';
}

/** Where the fault may lie in the program session, it is made anew too, and the Syphon or Spout server with it. */
export function shouldDisposeNativeServerForRecovery(
  classification: NativeStallClassification | null,
): boolean {
  return (
    classification === null || classification === 'first-publish' || classification === 'pure-publish-stall'
  );
}
