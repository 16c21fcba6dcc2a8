import { readErrorMessage } from '#engine';
import { isSupersededOutputConfigError } from '#shared';
import type { RunUnsafeOutputWork } from '../life/helperUpdateWorkSafety';
import type { OutputProfileRuntime } from '../life/outputProfile';
import type { NativeStallClassification, SinkDeliveryState } from '../program/sinkDeliveryState';
import type { SinkLifecycle } from '../program/sinkLifecycle';
import type { NativeStageSurface } from '../surfaces/nativeStageSurface';
import type { NativeSurfaceLifecycle } from '../surfaces/nativeSurfaceLifecycle';
import type { PushNativeOutputTrace } from './nativeDiagnostics';
import type { NativeInvalidate } from './nativeInvalidate';
import {
  chooseRemedy,
  describeStall,
  isStillMissing,
  NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS,
  shouldDisposeNativeServerForRecovery,
  type Watch,
  type WatchdogName,
  type WatchedStage,
} from './watchdogs';

const STARTUP_REPAINT_RETRY_INTERVAL_MS = 250;
/** So many stages in a row may be lost before one of them has shown anything. */
const MOST_LOST_STAGES = 3;

/** How long each thing may take. The first two grow with the size of the output, so they are asked for each time. */
export interface NativeOutputPatience {
  readonly resolveStageReadyTimeoutBudgetMs: () => number;
  readonly resolveFirstPublishTimeoutBudgetMs: () => number;
  readonly bootstrapAckTimeoutMs: number;
  readonly profileRenderAckTimeoutMs: number;
  readonly steadyStatePublishStallTimeoutMs: number;
}

export const DEFAULT_NATIVE_OUTPUT_PATIENCE: NativeOutputPatience = Object.freeze({
  resolveStageReadyTimeoutBudgetMs: () => 8000,
  resolveFirstPublishTimeoutBudgetMs: () => 8000,
  bootstrapAckTimeoutMs: 12_000,
  profileRenderAckTimeoutMs: 10_000,
  steadyStatePublishStallTimeoutMs: NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS,
});

/** The same where everything may take `scale` times longer than with a GPU. */
export function scaleNativeOutputPatience(
  scale: () => number,
  resolveTimeoutBudgetMs: OutputProfileRuntime['resolveTimeoutBudgetMs'],
): NativeOutputPatience {
  const { bootstrapAckTimeoutMs, profileRenderAckTimeoutMs, steadyStatePublishStallTimeoutMs } =
    DEFAULT_NATIVE_OUTPUT_PATIENCE;
  return {
    resolveStageReadyTimeoutBudgetMs: () => resolveTimeoutBudgetMs('stageReady'),
    resolveFirstPublishTimeoutBudgetMs: () => resolveTimeoutBudgetMs('firstPublish'),
    get bootstrapAckTimeoutMs() {
      return bootstrapAckTimeoutMs * scale();
    },
    get profileRenderAckTimeoutMs() {
      return profileRenderAckTimeoutMs * scale();
    },
    // A crowded processor that draws by itself stands still for seconds; a stage built anew would cost it more.
    get steadyStatePublishStallTimeoutMs() {
      return steadyStatePublishStallTimeoutMs * scale() ** 2;
    },
  };
}

interface NativeRecoveryOptions {
  readonly nativeSinkState: SinkDeliveryState;
  readonly usingNativeOutput: boolean;
  readonly patience: NativeOutputPatience;
  readonly isNativeOutputSinkEnabled: () => boolean;
  readonly shouldUseAuthoritativeRenderHost: () => boolean;
  readonly isStageLive: () => boolean;
  readonly shouldExpectSteadyStatePublishes: () => boolean;
  readonly surface: Pick<
    NativeStageSurface,
    'isNativeOutputStageActive' | 'getActiveNativeOutputStageWindowGeneration'
  >;
  readonly surfaces: Pick<
    NativeSurfaceLifecycle,
    'destroyActiveSurface' | 'getAuthoritativeRenderHostFailure'
  >;
  /** Builds what the present configuration asks for. */
  readonly syncNativeOutputState: () => Promise<unknown>;
  readonly repaint: Pick<NativeInvalidate, 'requestNativeOutputRepaint' | 'requestSteadyStateRecoveryRetry'>;
  readonly markSinkUnhealthy: SinkLifecycle['markSinkUnhealthy'];
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  readonly emitStatusChange: () => void;
  readonly pushNativeOutputTrace: PushNativeOutputTrace;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

/** A wish to have the stage's surface built anew. */
interface SurfaceRecoveryRequest {
  readonly reason: string;
  readonly classification?: NativeStallClassification | null;
  readonly expectedWindowGeneration?: number | null;
  readonly isCurrent?: () => boolean;
}

export type NativeRecovery = ReturnType<typeof createNativeRecoveryRuntime>;

/**
 * Watches over each wait between a new stage window and a steady show, and mends what takes too long: another paint
 * first, then another surface, and in the end it gives the output up and says why.
 */
export function createNativeRecoveryRuntime({
  nativeSinkState: sink,
  usingNativeOutput,
  patience,
  isNativeOutputSinkEnabled,
  shouldUseAuthoritativeRenderHost,
  isStageLive,
  shouldExpectSteadyStatePublishes,
  surface,
  surfaces,
  syncNativeOutputState,
  repaint,
  markSinkUnhealthy,
  runUnsafeOutputWork,
  emitStatusChange,
  pushNativeOutputTrace,
  debugLog,
}: NativeRecoveryOptions) {
  const budgetsMs: Record<WatchdogName, () => number> = {
    'stage-ready': patience.resolveStageReadyTimeoutBudgetMs,
    'bootstrap-ack': () => patience.bootstrapAckTimeoutMs,
    'first-publish': patience.resolveFirstPublishTimeoutBudgetMs,
    'profile-render-ack': () => patience.profileRenderAckTimeoutMs,
    // On its way there, a stage may have to build what it draws a live picture with.
    'steady-state': () =>
      isStageLive() ? patience.steadyStatePublishStallTimeoutMs : patience.profileRenderAckTimeoutMs,
  };
  const timers = new Map<WatchdogName | 'startup-repaint', ReturnType<typeof setTimeout>>();
  /** Whose first remedy is spent, until a program image shows that it helped. */
  const tried = new Set<WatchdogName>();
  let lostStages = 0;
  let recoveryCount = 0;
  /** The number of the recovery that runs; null when none does. */
  let activeRecovery: number | null = null;

  const readStage = (): WatchedStage => ({
    generation:
      usingNativeOutput && surface.isNativeOutputStageActive()
        ? surface.getActiveNativeOutputStageWindowGeneration()
        : null,
    rendersForHost: shouldUseAuthoritativeRenderHost(),
    publishesExpected: shouldExpectSteadyStatePublishes(),
  });

  const isWatchable = () =>
    usingNativeOutput && surface.isNativeOutputStageActive() && !sink.unhealthy && !sink.isRecovering;

  function clear(...names: readonly (WatchdogName | 'startup-repaint')[]) {
    for (const name of names) {
      clearTimeout(timers.get(name));
      timers.delete(name);
    }
  }
  const clearNativeOutputWatchdogs = () => clear(...timers.keys());

  function watchFor(name: WatchdogName, reason: string) {
    const stage = readStage();
    const { sessionId, renderCount, programCompletedCount } = sink;
    const watch: Watch = {
      name,
      reason,
      budgetMs: budgetsMs[name](),
      generation: stage.generation,
      sessionId,
      renderCount,
      programCompletedCount,
    };
    if (!isStillMissing(watch, sink, stage)) return;
    clear(name);
    timers.set(
      name,
      setTimeout(() => mend(watch), watch.budgetMs),
    );
  }

  function mend(watch: Watch) {
    timers.delete(watch.name);
    const isCurrent = () => isStillMissing(watch, sink, readStage());
    if (!isCurrent()) return;

    const stall = describeStall(watch, sink);
    sink.stallReason = stall.reason;
    sink.stallClassification = stall.classification;
    sink.phase = 'stalled';
    pushNativeOutputTrace(
      sink.hasCompletedProgram ? 'native-output-stalled' : 'native-output-startup-stalled',
      { classification: stall.classification, reason: watch.reason, sinkSessionId: watch.sessionId },
    );
    emitStatusChange();

    const steady = watch.name === 'steady-state';
    const rebuild = () => {
      tried.add(watch.name);
      if (steady) noteRecoveryStage('surface-recovery-requested');
      void requestFullNativeSurfaceRecovery({
        ...stall,
        expectedWindowGeneration: watch.generation,
        isCurrent,
      });
    };
    const remedy = chooseRemedy(watch.name, tried.has(watch.name));
    if (remedy === 'give-up') markSinkUnhealthy(stall.reason);
    else if (remedy === 'rebuild-surface') rebuild();
    else {
      const askForPaint = () => {
        if (!isCurrent()) return;
        tried.add('steady-state');
        noteRecoveryStage('repaint-requested');
        const asked = repaint.requestSteadyStateRecoveryRetry({
          reason: stall.reason,
          expectedWindowGeneration: watch.generation,
          expectedSessionId: watch.sessionId,
        });
        if (asked) watchFor('steady-state', 'steady-state repaint retry');
        else rebuild();
      };
      // Refused only when nobody needs it any more, or the main process is gone.
      runUnsafeOutputWork(askForPaint, { isCurrent }).catch(() => {});
    }
  }

  function noteRecoveryStage(stage: SinkDeliveryState['steadyStateRecoveryStage']) {
    sink.steadyStateRecoveryStage = stage;
    emitStatusChange();
  }

  async function requestFullNativeSurfaceRecovery({
    reason,
    classification = null,
    expectedWindowGeneration = null,
    isCurrent = () => true,
  }: SurfaceRecoveryRequest): Promise<boolean> {
    const isWanted = () =>
      usingNativeOutput &&
      (shouldUseAuthoritativeRenderHost() || isNativeOutputSinkEnabled()) &&
      !surfaces.getAuthoritativeRenderHostFailure() &&
      !sink.unhealthy &&
      !sink.isRecovering &&
      (expectedWindowGeneration === null ||
        expectedWindowGeneration === surface.getActiveNativeOutputStageWindowGeneration()) &&
      isCurrent();
    if (!isWanted()) return false;
    try {
      // A new configuration makes the main process ask anew whether this may happen; so must we.
      return await runUnsafeOutputWork(() => isWanted() && rebuildSurface(reason, classification), {
        isCurrent: isWanted,
      });
    } catch {
      return false;
    }
  }

  /** The stage is gone, maybe before it has shown anything: it is replaced as a frozen one is. False once that is vain. */
  async function replaceLostStage(reason: string): Promise<boolean> {
    if (lostStages === MOST_LOST_STAGES) return false;
    lostStages += 1;
    abandonActiveRecovery();
    return requestFullNativeSurfaceRecovery({ reason, classification: 'stage-lost' });
  }

  async function rebuildSurface(reason: string, classification: NativeStallClassification | null) {
    clearNativeOutputWatchdogs();
    const recoveryGeneration = (recoveryCount += 1);
    activeRecovery = recoveryGeneration;
    sink.isRecovering = true;
    sink.surfaceRecoveryCount += 1;
    sink.stallReason = reason;
    sink.stallClassification = classification;
    emitStatusChange();
    const details = { recoveryGeneration, reason, classification, sessionId: sink.sessionId };
    debugLog('recovering native output surface', details);
    try {
      await surfaces.destroyActiveSurface({
        disposeServer: shouldDisposeNativeServerForRecovery(classification),
        abandonRecovery: false,
      });
      await syncNativeOutputState();
      return true;
    } catch (error) {
      // A new configuration builds the surface in its own way.
      if (isSupersededOutputConfigError(error)) return true;
      debugLog('native output surface recovery failed', { ...details, error: readErrorMessage(error) });
      if (lostStages < MOST_LOST_STAGES) return replaceLostStage(readErrorMessage(error));
      markSinkUnhealthy(`Native output surface recovery failed: ${readErrorMessage(error)}`);
      return false;
    } finally {
      if (activeRecovery === recoveryGeneration) {
        abandonActiveRecovery();
        // The new surface asked for both while it loaded, and was refused because of this recovery.
        if (isWatchable()) {
          repaint.requestNativeOutputRepaint('surface recovery');
          rearmNativeOutputWatchdogs('surface recovery');
        }
        emitStatusChange();
      }
    }
  }

  function abandonActiveRecovery() {
    activeRecovery = null;
    sink.isRecovering = false;
  }

  function scheduleStartupRepaintRetry(reason: string) {
    const expectedWindowGeneration = surface.getActiveNativeOutputStageWindowGeneration();
    const isWanted = () => isWatchable() && !sink.hasCompletedProgram;
    if (!isWanted()) return;
    clear('startup-repaint');
    timers.set(
      'startup-repaint',
      setTimeout(() => {
        timers.delete('startup-repaint');
        if (!isWanted()) return;
        if (surface.getActiveNativeOutputStageWindowGeneration() !== expectedWindowGeneration) return;
        repaint.requestNativeOutputRepaint(reason, { expectedWindowGeneration });
        scheduleStartupRepaintRetry(reason);
      }, STARTUP_REPAINT_RETRY_INTERVAL_MS),
    );
  }

  /** Watches for whatever comes next. */
  function rearmNativeOutputWatchdogs(reason: string) {
    if (!isWatchable()) return;
    if (sink.ready || sink.bootstrapped) clear('stage-ready');
    if (sink.bootstrapped) clear('bootstrap-ack');
    if (sink.hasCompletedProgram && sink.bootstrapped && shouldExpectSteadyStatePublishes()) {
      clear('startup-repaint');
      watchFor('steady-state', reason);
      return;
    }
    scheduleStartupRepaintRetry(reason);
    watchFor(sink.bootstrapped ? 'first-publish' : sink.ready ? 'bootstrap-ack' : 'stage-ready', reason);
  }

  function resetRecoveryAttempts() {
    tried.clear();
    lostStages = 0;
    sink.steadyStateRecoveryStage = 'none';
  }

  return {
    requestFullNativeSurfaceRecovery,
    replaceLostStage,
    abandonActiveRecovery,
    resetRecoveryAttempts,
    rearmNativeOutputWatchdogs,
    scheduleBootstrapAckWatchdog: (reason: string) => watchFor('bootstrap-ack', reason),
    scheduleProfileRenderAckWatchdog: (reason: string) => watchFor('profile-render-ack', reason),
    scheduleSteadyStatePublishWatchdog: (reason: string) => watchFor('steady-state', reason),
    clearNativeOutputWatchdogs,
    clearNativeOutputStartupWatchdogs: () => clear('stage-ready', 'bootstrap-ack'),
    clearStageReadyWatchdog: () => clear('stage-ready'),
    clearProfileRenderAckWatchdog: () => clear('profile-render-ack'),
    clearSteadyStateWatchdog: () => clear('steady-state'),
    /** A program image is there: what was tried to get one may be tried anew. */
    noteProgramCompletion() {
      clear('startup-repaint');
      if (!sink.bootstrapped) return;
      resetRecoveryAttempts();
      clear('bootstrap-ack', 'first-publish');
    },
  };
}
