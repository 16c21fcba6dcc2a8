import type { ReportedAuthoritativeStatus } from '#shared';
import { createSinkDiagnostics, type SinkDiagnostics } from '../../coordinator/coordinatorDiagnostics';
import type { OutputNativeRuntime } from '../assembleOutputNativeRuntime';
import type { RunUnsafeOutputWork } from '../life/helperUpdateWorkSafety';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { HostedCoordinatorDiagnostics } from './coordinatorHost';

/** What the stage says now, and of which of its sessions. */
export interface StageReport {
  readonly authoritativeStatus: ReportedAuthoritativeStatus | null;
  readonly sessionId: string | null;
  readonly sourceBootstrapped: boolean;
  readonly isSourceLive: boolean;
}

interface StageSyncOptions {
  readonly nativeOutputSink: string;
  readonly nativeSinkState: SinkDeliveryState;
  readonly native: Pick<
    OutputNativeRuntime,
    | 'resetSteadyStateTracking'
    | 'resetSessionProgramCompletion'
    | 'markLatestSeenRenderedFrame'
    | 'clearProfileRenderAckWatchdog'
    | 'clearNativeOutputStartupWatchdogs'
    | 'clearStageReadyWatchdog'
    | 'scheduleBootstrapAckWatchdog'
    | 'rearmNativeOutputWatchdogs'
    | 'scheduleSteadyStatePublishWatchdog'
    | 'isAwaitingFirstProgramCompletion'
    | 'setSinkPhase'
    | 'isNativeOutputStageActive'
    | 'requestNativeOutputRepaint'
    | 'pushNativeOutputTrace'
    | 'handleSteadyStateRenderedFrame'
  >;
  hasStageWindow(): boolean;
  getUpdateWorkSafe(): boolean;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  getCoordinatorDiagnostics(): HostedCoordinatorDiagnostics;
  /** Comes before the native output draws its conclusions. */
  onStageReport(report: StageReport): void;
  emitStatusChange(): void;
}

/** What the native output's record has from the coordinator, under the same names. */
const REPORTED_FIELDS = [
  'connected',
  'ready',
  'bootstrapped',
  'lastAckedBootstrapSessionId',
  'renderCount',
  'lastRenderedFrameSequence',
  'lastRenderedQualityPreset',
  'lastRenderedAt',
  'lastRenderRequestedAtMs',
  'lastRenderRequestReason',
  'lastStageRenderCompletedAtMs',
  'lastStageRenderedMessageReceivedAtMs',
  'lastStageRenderLeadMs',
  'lastStageRenderCoalescedRequestCount',
] as const satisfies readonly (keyof SinkDeliveryState & keyof SinkDiagnostics)[];

/** Those that say how far the output has come. */
const CONNECTION_FIELDS = ['connected', 'ready', 'bootstrapped'] as const;

const NO_STAGE = createSinkDiagnostics();

/**
 * Brings what the coordinator hears of the stage into the native output's record, and moves its start along. Called
 * with every report.
 */
export function createStageSync({
  nativeOutputSink,
  nativeSinkState: sink,
  native,
  hasStageWindow,
  getUpdateWorkSafe,
  runUnsafeOutputWork,
  getCoordinatorDiagnostics,
  onStageReport,
  emitStatusChange,
}: StageSyncOptions): () => void {
  let wasSourceLive = false;
  let wasStageLive = false;

  function read() {
    const { sinks, sourceLiveState } = getCoordinatorDiagnostics();
    return { stage: sinks[nativeOutputSink] ?? NO_STAGE, isSourceLive: sourceLiveState?.isLive === true };
  }

  function followStart(wasBootstrapped: boolean) {
    // From there on, the phases are those of the paints.
    if (sink.bootstrapped) {
      if (!wasBootstrapped) native.setSinkPhase('bootstrapped');
    } else if (sink.ready) {
      native.clearStageReadyWatchdog();
      native.scheduleBootstrapAckWatchdog('stage ready');
      native.setSinkPhase('stage-ready');
    } else if (hasStageWindow()) native.setSinkPhase('url-loaded');
  }

  function sync() {
    const { sessionId, renderCount, bootstrapped, ready } = sink;
    const { stage, isSourceLive } = read();
    wasSourceLive = isSourceLive;
    for (const field of REPORTED_FIELDS) Object.assign(sink, { [field]: stage[field] });
    sink.sessionId = stage.sinkSessionId;
    onStageReport({
      authoritativeStatus: stage.authoritativeStatus,
      sessionId: sink.sessionId,
      sourceBootstrapped: sink.bootstrapped,
      isSourceLive,
    });

    if (sink.sessionId !== null && sink.sessionId !== sessionId) {
      native.resetSteadyStateTracking();
      native.resetSessionProgramCompletion();
    }
    const hasRendered = sink.renderCount > renderCount && native.markLatestSeenRenderedFrame();
    if (hasRendered) native.clearProfileRenderAckWatchdog();
    if (sink.bootstrapped) native.clearNativeOutputStartupWatchdogs();
    if (native.isAwaitingFirstProgramCompletion()) followStart(bootstrapped);
    if (sink.bootstrapped && !bootstrapped && native.isNativeOutputStageActive()) {
      native.requestNativeOutputRepaint('bootstrap ack');
      native.rearmNativeOutputWatchdogs('bootstrap ack');
    }
    // A page whose line has broken opens another one, unless it has frozen: then nobody else would notice.
    if (bootstrapped && !sink.bootstrapped) native.rearmNativeOutputWatchdogs('lost line');
    // From now on frames are owed, and a stage that freezes before its next one would have nobody watching it.
    const isStageLive = stage.authoritativeStatus?.canonicalLive.phase === 'live';
    if (isStageLive && !wasStageLive) native.scheduleSteadyStatePublishWatchdog('stage live');
    wasStageLive = isStageLive;
    if (sink.ready && !ready && !sink.bootstrapped) {
      native.pushNativeOutputTrace('native-output-stage-ready', { sinkSessionId: sink.sessionId });
    }
    if (hasRendered) {
      native.handleSteadyStateRenderedFrame(sink.latestSeenRenderCount, sink.latestSeenFrameSequence);
    }
    emitStatusChange();
  }

  return () => {
    const { stage, isSourceLive } = read();
    const movesOutput =
      isSourceLive !== wasSourceLive || CONNECTION_FIELDS.some((field) => stage[field] !== sink[field]);
    // Asks until it is heard: nothing else would bring this news again. Only an end refuses for good.
    if (movesOutput && getUpdateWorkSafe()) {
      runUnsafeOutputWork(sync, { isCurrent: () => true }).catch(() => {});
    } else sync();
  };
}
