/*
 * Turns the state of the output into a phase and a status, and sends the status to the listener.
 * The lifecycle works from facts gathered on request, the status runtime adds details from the
 * program, the native output and the display, and the publisher passes the result on. Lifecycle
 * and status both call the publisher, which is built last, so neither may publish or ask for the
 * heartbeat while being created.
 */
import type { OutputStatus } from '#shared';
import type { GraphicsDevice } from '#shell';
import type { OutputNativeRuntime } from './assembleOutputNativeRuntime';
import type { Program } from './assembleProgram';
import { createOutputLifecycleStateRuntime } from './life/orchestrationState';
import type { OutputBackendRuntime } from './life/outputBackend';
import type { OutputProfileRuntime } from './life/outputProfile';
import type { OutputShutdownGate } from './life/outputShutdown';
import type { OutputFacts } from './outputFacts';
import { createOutputStatusRuntime } from './report/outputStatusRuntime';
import type { OutputRuntimeAuthority } from './report/runtimeAuthority';
import { createOutputStatusPublishRuntime } from './report/statusPublisher';

/**
 * Program and native must be complete on arrival, since some of their methods are taken off them
 * during assembly.
 */
interface ReportOptions {
  readonly facts: OutputFacts;
  readonly backend: OutputBackendRuntime;
  readonly authority: OutputRuntimeAuthority;
  readonly profile: OutputProfileRuntime;
  readonly program: Program;
  readonly native: OutputNativeRuntime;
  readonly shutdown: OutputShutdownGate;
  getGraphicsDevice(): GraphicsDevice | null;
  onStatusChange(status: OutputStatus): void;
}

/** What the output says of itself: its phase, whether the application may be updated meanwhile, and its status. */
export function assembleReport(options: ReportOptions) {
  const { facts, backend, authority, program, native, shutdown } = options;
  const { nativeSinkState } = facts;
  const { delivery, display } = program;

  const lifecycle = createOutputLifecycleStateRuntime({
    // Gives a new snapshot on each call. The stage counts as bootstrapped only with all three
    // flags set: connected and ready but not yet bootstrapped gives false.
    readFacts: () => ({
      isDisposed: shutdown.isDisposed(),
      isDisposing: shutdown.isDisposing(),
      isRecovering: nativeSinkState.isRecovering,
      isGoingLive: delivery.isPending(),
      isStageWanted: facts.isProgramOutputConfigured() && authority.isAuthoritativeRuntimeRequested(),
      isStageBootstrapped: nativeSinkState.connected && nativeSinkState.ready && nativeSinkState.bootstrapped,
      isSourceLive: facts.isSourceLive(),
    }),
    // Either output is enough. With the native sink disabled, a display in the phase 'presenting'
    // still makes this true, and the native stage is not asked.
    isProgramOutputActive: () =>
      (backend.isNativeOutputSinkEnabled() && native.isNativeOutputStageActive()) ||
      display.getStatus().phase === 'presenting',
    publishStatus: () => publisher.emitStatusChange(),
  });
  const { getOrchestrationPhase } = lifecycle;
  const status = createOutputStatusRuntime({
    ...facts,
    nativeOutputSink: backend.outputBackend,
    authority,
    getProgramSession: program.getProgramSession,
    getDisplayStatus: display.getStatus,
    getProgramDeliveryStatus: delivery.getStatus,
    getNativePublisherStatus: program.frames.getStatus,
    getStagePerfMetrics: native.getNativeOutputStagePerfMetrics,
    getGraphicsDevice: options.getGraphicsDevice,
    // Closes a circle: the publisher is built from the status runtime, whose status in turn
    // contains the publisher's heartbeat. The lookup has to wait until a status is read.
    getStatusHeartbeat: () => publisher.getStatusHeartbeat(),
    getOrchestrationPhase,
    resolveCurrentExternalOutputProfile: options.profile.resolveCurrentExternalOutputProfile,
  });
  const publisher = createOutputStatusPublishRuntime({
    ...status,
    getOrchestrationPhase,
    onStatusChange: options.onStatusChange,
  });

  // The publisher is not handed out. The `emitStatusChange` that others take from the report is
  // thus the lifecycle's, which reaches the publisher through `publishStatus`.
  return { ...lifecycle, getStatus: status.getStatus };
}

export type Report = ReturnType<typeof assembleReport>;
