/*
 * Links the program session to the screen and to the main window's preview, and follows whether
 * going live has been seen. A completed frame comes out of the session, has its token checked by
 * the delivery runtime and goes on to the display; once presented, the token returns to delivery
 * as proof. Delivery is built first, the session next and the display last, because the display
 * needs an image router from the session. The earlier ones reach the later ones through functions
 * that must not run during assembly.
 */
import type {
  createMonitorCapabilityTransport,
  ImageConsumerCallbacks,
  MonitorCapabilityTransport,
  ProgramFrame,
} from '@tessel/vexan';
import type { DisplayOutputStatus, OutputConfig } from '#shared';
import { assembleProgramSession } from './assembleProgramSession';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import type { OutputBackendRuntime } from './life/outputBackend';
import type { OutputProfileRuntime } from './life/outputProfile';
import type { OutputFacts } from './outputFacts';
import { createProgramDeliveryRuntime, type ProgramDeliveryToken } from './program/programDelivery';
import type { SessionImageRouter } from './program/sessionImageRouter';

type Consumer = ImageConsumerCallbacks;

/** The screen that the program fills, as far as the rest of the output has to do with it. */
export interface DisplayOutput {
  /**
   * May answer at once or through a promise, so callers have to await it before they rely on the
   * screen having been set.
   */
  syncConfig(config: OutputConfig['directDisplay']): DisplayOutputStatus | Promise<DisplayOutputStatus>;
  retireObsoleteSelection(config: OutputConfig['directDisplay']): void;
  setSourceBootstrapped(isBootstrapped: boolean): unknown;
  /** Each frame of the program; one with a token proves, once it is on the screen, that the show is live. */
  noteProgramCompleted(program: ProgramFrame, token: ProgramDeliveryToken | null): void;
  /**
   * The four producer callbacks are taken off this object and handed to the session as plain
   * functions, as `getStatus` and `dispose` are elsewhere. An implementation must therefore not
   * depend on `this`.
   */
  producerReady: Consumer['onReady'];
  receiveFrame: Consumer['onFrame'];
  producerError: Consumer['onError'];
  producerStopped: Consumer['onStopped'];
  getStatus(): DisplayOutputStatus;
  getOutputGeneration(): number;
  dispose(): Promise<void> | void;
}

export interface ProgramOptions {
  readonly facts: OutputFacts;
  readonly backend: OutputBackendRuntime;
  readonly profile: OutputProfileRuntime;
  /** The main window's preview, which lives in the main process. */
  readonly monitor: Consumer;
  /**
   * Called once per assembly, after the session exists. The callbacks in `connections` lead back
   * into delivery, status and the stage sync.
   */
  createDisplayOutput(connections: {
    readonly producer: SessionImageRouter;
    openTransport(
      request: Parameters<typeof createMonitorCapabilityTransport>[0],
    ): Promise<MonitorCapabilityTransport>;
    onPresented(token: ProgramDeliveryToken): void;
    onStatusChange(): void;
    /** The stage must follow the screen's new measures. */
    onGeometryChanged(request: { isCurrent(): boolean }): Promise<void>;
  }): DisplayOutput;
  /** Whether the preview wants pictures now. */
  onMonitorDemanded(isDemanded: boolean): void;
  syncNativeOutputState(request: { isCurrent(): boolean }): Promise<void>;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  emitStatusChange(): void;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

/** The program from the stage's finished frame to whoever takes it, and whether going live has been seen there. */
export function assembleProgram(options: ProgramOptions) {
  const { facts, backend, profile, emitStatusChange } = options;
  const { nativeSinkState } = facts;

  const delivery = createProgramDeliveryRuntime({
    // Tells one output from its successor. For 'transport' it is the publish target's id, so a
    // target with id 3 gives 3 and no target gives null; for the other kind it is the display's
    // own generation.
    getOutputGeneration: (kind) =>
      kind === 'transport' ? (session.getPublishTarget()?.id ?? null) : display.getOutputGeneration(),
    // Must split the kinds just as the generation above does, or one output's setting would be
    // judged with the other's generation.
    isOutputConfigured: (kind) =>
      kind === 'transport' ? facts.isTransportConfigured() : facts.getConfig().directDisplay.enabled,
    // Resolved on each call, so that a changed profile or patience takes effect without building
    // delivery anew.
    resolveTimeoutBudgetMs: () => profile.resolveTimeoutBudgetMs('liveStart'),
    onDeliveryAccepted: emitStatusChange,
    onDeliveryTimeout: emitStatusChange,
  });
  const session = assembleProgramSession({
    backend,
    stage: facts.stage,
    runUnsafeOutputWork: options.runUnsafeOutputWork,
    // A function, because `display` is created after the session. By the time session options are
    // asked for, its callbacks can be read.
    getConsumers: () => ({
      monitor: options.monitor,
      display: {
        onReady: display.producerReady,
        onFrame: display.receiveFrame,
        onError: display.producerError,
        onStopped: display.producerStopped,
      },
    }),
    // The frame is passed on in either case, but its token only if delivery can still complete
    // with it. A null token, or one that delivery refuses, reaches the display as null, so that
    // showing that frame proves nothing about going live.
    onProgramCompleted(frame, token) {
      const isProof = token !== null && delivery.canCompleteWithToken(token);
      display.noteProgramCompleted(frame, isProof ? token : null);
    },
    // What was published through the last session says nothing about the next, and neither does
    // the preview's demand. Without this reset an old demand would go on asking the stage for
    // pictures.
    onSessionChanged() {
      nativeSinkState.publicationDelivery = null;
      options.onMonitorDemanded(false);
    },
    onPublicationSettled: emitStatusChange,
    debugLog: options.debugLog,
  });
  const display = options.createDisplayOutput({
    producer: session.createImageRouter({ role: 'display' }),
    // The native module is imported when a transport is asked for, not during assembly. A failed
    // import rejects this request.
    openTransport: async (request) =>
      (await backend.importNativeOutputModule()).createMonitorCapabilityTransport(request),
    onPresented: (token) => delivery.noteDeliveredFrame(token),
    onStatusChange: emitStatusChange,
    onGeometryChanged: options.syncNativeOutputState,
  });

  return {
    ...session,
    delivery,
    display,
    monitor: session.createImageRouter({ role: 'monitor', onDemandChanged: options.onMonitorDemanded }),
    /** Compares what the stage says now with what has been seen of it. */
    syncDelivery() {
      // Reads the counters together, before the sync, so that the stage's status is compared with
      // one consistent set of them.
      const { renderCount, latestSeenRenderCount, sessionId, bootstrapped } = nativeSinkState;
      const { pending, stageAck } = delivery.sync({
        authoritativeStatus: facts.getCurrentStageStatus(),
        sessionId,
        sourceBootstrapped: bootstrapped,
        programOutputConfigured: facts.isProgramOutputConfigured(),
        renderCount,
        latestSeenRenderCount,
      });
      // The watchdog is for a stage that has acknowledged while proof is still missing. If nothing
      // is pending, or the acknowledgement is a different one, none is scheduled here.
      if (pending && stageAck === 'rendered-active') delivery.scheduleWatchdog('rendered active');
    },
  };
}

export type Program = ReturnType<typeof assembleProgram>;
