// The output inside the helper: what it is made of, in the order in which it is built, and what each part may read.
// Parts that know each other in a circle are looked up when they are called; nothing calls any before the last is made.
import type {
  createMonitorCapabilityTransport,
  ImageConsumerCallbacks,
  MonitorCapabilityTransport,
  ProgramFrame,
} from '@tessel/vexan';
import { resetProgramSessionTimings } from '@tessel/vexan/diagnostics';
import {
  buildOutputStageUrl,
  createDefaultOutputConfig,
  type DisplayOutputStatus,
  isProgramOutputConfigured,
  isTransportOutputConfigured,
  OUTPUT_STAGE_RENDERER_WEBGPU,
  type OutputConfig,
  type OutputDisplayRecord,
  type OutputStatus,
} from '#shared';
import type { GraphicsDevice, Page, Port } from '#shell';
import { choosePatience } from '../../life/patience';
import type { StructureExportMessage } from '../coordinator/sinkSession';
import { assembleOutputNativeRuntime } from './assembleOutputNativeRuntime';
import { assembleProgramSession } from './assembleProgramSession';
import { createOutputDebugRuntime } from './debug/debugCommands';
import { readStagePerfMetrics } from './debug/stageInspection';
import { createCoordinatorHost, type HostedCoordinatorDiagnostics } from './hosting/coordinatorHost';
import { createStageSync, type StageReport } from './hosting/stageSync';
import { createConfigurationApplication } from './life/configurationApplication';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import { createNativeOrchestrationRuntime } from './life/nativeOrchestration';
import { createOutputLifecycleStateRuntime } from './life/orchestrationState';
import { createOutputBackendRuntime } from './life/outputBackend';
import { createOutputConfigRuntime } from './life/outputConfigQueue';
import { createOutputProfileRuntime } from './life/outputProfile';
import { createOutputShutdownGate, runEveryStep } from './life/outputShutdown';
import { createSourceMessages } from './life/sourceMessages';
import { describeStageRendererRouteMismatch } from './life/stageRoute';
import { armProfileHandoffGate } from './program/profileHandoffGate';
import {
  createProgramDeliveryRuntime,
  type ProgramDeliveryToken,
  resolveCurrentAuthoritativeStatus,
} from './program/programDelivery';
import type { SessionImageRouter } from './program/sessionImageRouter';
import { createSinkDeliveryState } from './program/sinkDeliveryState';
import { createOutputStatusRuntime } from './report/outputStatusRuntime';
import { createOutputRuntimeAuthorityRuntime } from './report/runtimeAuthority';
import { createOutputStatusPublishRuntime } from './report/statusPublisher';
import { createNativeSurfaceSyncRuntime } from './surfaces/nativeSurfaceSync';
import { createStageSurfaceState } from './surfaces/stageSurfaceState';
import type { CreateStageWindow } from './surfaces/stageWindow';
import { DEFAULT_NATIVE_OUTPUT_PATIENCE } from './watch/nativeRecovery';

type Consumer = ImageConsumerCallbacks;

/** The screen that the program fills, as far as the rest of the output has to do with it. */
export interface DisplayOutput {
  syncConfig(config: OutputConfig['directDisplay']): DisplayOutputStatus | Promise<DisplayOutputStatus>;
  retireObsoleteSelection(config: OutputConfig['directDisplay']): void;
  setSourceBootstrapped(isBootstrapped: boolean): unknown;
  /** Each frame of the program; one with a token proves, once it is on the screen, that the show is live. */
  noteProgramCompleted(program: ProgramFrame, token: ProgramDeliveryToken | null): void;
  producerReady: Consumer['onReady'];
  receiveFrame: Consumer['onFrame'];
  producerError: Consumer['onError'];
  producerStopped: Consumer['onStopped'];
  getStatus(): DisplayOutputStatus;
  getOutputGeneration(): number;
  dispose(): Promise<void> | void;
}

/** What the output is given by the process that it lives in. */
export interface OutputRuntimeOptions {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly isPackaged: boolean;
  /** What the stage is drawn with; null until that is known. */
  getGraphicsDevice(): GraphicsDevice | null;
  /** The entry of the output-stage page. */
  readonly stageUrl: string;
  readonly createStageWindow: CreateStageWindow;
  createPortPair(): readonly [Port, Port];
  getDisplays(): readonly OutputDisplayRecord[];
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
  /** The main window's preview, which lives in the main process. */
  readonly monitor: Consumer;
  onStatusChange(status: OutputStatus): void;
  onStructureExportMessage(message: StructureExportMessage): void;
  /** Has the live input of the main window switched. */
  requestSourceLiveInputStateChange(enabled: boolean): Promise<unknown>;
  readonly importVexanOutputModule?: Parameters<
    typeof createOutputBackendRuntime
  >[0]['importVexanOutputModule'];
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  readonly debugLog: (...values: readonly unknown[]) => void;
  readonly detailedDiagnosticsEnabled: boolean;
  readonly isTestApiEnabled: boolean;
}

export function assembleOutputRuntime(options: OutputRuntimeOptions) {
  const { runUnsafeOutputWork, debugLog } = options;

  // What the output knows. Each of these has one writer, and readers read it at the moment of use.
  let config: Readonly<OutputConfig> = createDefaultOutputConfig();
  let nativeOutputError: string | null = null;
  let coordinatorDiagnostics: HostedCoordinatorDiagnostics;
  let stageReport: StageReport = {
    authoritativeStatus: null,
    sessionId: null,
    sourceBootstrapped: false,
    isSourceLive: false,
  };
  const stage = createStageSurfaceState();
  const nativeSinkState = createSinkDeliveryState();

  const getConfig = () => config;
  const getProgramSession = () => program.getProgramSession();
  const getNativeOutputError = () => nativeOutputError;
  const setNativeOutputError = (error: string | null) => {
    nativeOutputError = error;
  };
  const isTransportConfigured = () => isTransportOutputConfigured(config);
  const isProgramConfigured = () => isProgramOutputConfigured(config);
  const hasStageWindow = () => stage.window !== null && !stage.window.isDestroyed();
  const getStageStatus = () =>
    resolveCurrentAuthoritativeStatus(stageReport.authoritativeStatus, nativeSinkState.sessionId);
  const isStagePage = (sink: unknown, page: Page) =>
    sink === outputBackend && page === native.getCurrentStageWebContents();
  /** The stage keeps to its profile's rate by itself. */
  const noteFrameRate = () => {
    nativeSinkState.appliedOsrFrameRate = profile.resolveFrameRate();
  };
  const emitStatusChange = () => lifecycle.emitStatusChange();

  // What is possible here, and how the program is to be rendered.
  const backend = createOutputBackendRuntime({ ...options, getConfig });
  const { usingNativeOutput, outputBackend } = backend;
  const authority = createOutputRuntimeAuthorityRuntime({
    backend,
    stage,
    nativeSinkState,
    getConfig,
    getProgramSession,
    getNativeOutputError,
  });
  const patienceScale = () => choosePatience(options.getGraphicsDevice());
  const profile = createOutputProfileRuntime({
    getConfig,
    getRequestedFrameSize: () => nativeSinkState.requestedFrameSize,
    hasSlowStart: usingNativeOutput && options.isPackaged,
    patienceScale,
  });

  // What the output says of itself.
  const lifecycle = createOutputLifecycleStateRuntime({
    readFacts: () => ({
      isDisposed: shutdown.isDisposed(),
      isDisposing: shutdown.isDisposing(),
      isRecovering: nativeSinkState.isRecovering,
      isGoingLive: programDelivery.isPending(),
      isStageWanted: isProgramConfigured() && authority.isAuthoritativeRuntimeRequested(),
      isStageBootstrapped: nativeSinkState.connected && nativeSinkState.ready && nativeSinkState.bootstrapped,
      isSourceLive: stageReport.isSourceLive,
    }),
    isProgramOutputActive: () =>
      (backend.isNativeOutputSinkEnabled() && native.isNativeOutputStageActive()) ||
      display.getStatus().phase === 'presenting',
    publishStatus: () => publisher.emitStatusChange(),
  });
  const status = createOutputStatusRuntime({
    nativeOutputSink: outputBackend,
    authority,
    nativeSinkState,
    getConfig,
    getProgramSession,
    getDisplayStatus: () => display.getStatus(),
    getProgramDeliveryStatus: () => programDelivery.getStatus(),
    getNativePublisherStatus: () => program.frames.getStatus(),
    getCoordinatorDiagnostics: () => coordinatorDiagnostics,
    getStagePerfMetrics: () => native.getNativeOutputStagePerfMetrics(),
    getGraphicsDevice: options.getGraphicsDevice,
    getStatusHeartbeat: () => publisher.getStatusHeartbeat(),
    getOrchestrationPhase: lifecycle.getOrchestrationPhase,
    resolveCurrentExternalOutputProfile: profile.resolveCurrentExternalOutputProfile,
  });
  const publisher = createOutputStatusPublishRuntime({
    ...status,
    getOrchestrationPhase: lifecycle.getOrchestrationPhase,
    onStatusChange: options.onStatusChange,
  });

  // Whether going live has been seen.
  const programDelivery = createProgramDeliveryRuntime({
    getOutputGeneration: (kind) =>
      kind === 'transport' ? (program.getPublishTarget()?.id ?? null) : display.getOutputGeneration(),
    isOutputConfigured: (kind) =>
      kind === 'transport' ? isTransportConfigured() : config.directDisplay.enabled,
    resolveTimeoutBudgetMs: () => profile.resolveTimeoutBudgetMs('liveStart'),
    onDeliveryAccepted: emitStatusChange,
    onDeliveryTimeout: emitStatusChange,
  });
  // From the stage's finished frame to whoever takes the program.
  const program = assembleProgramSession({
    backend,
    stage,
    runUnsafeOutputWork,
    getConsumers: () => ({
      monitor: options.monitor,
      display: {
        onReady: display.producerReady,
        onFrame: display.receiveFrame,
        onError: display.producerError,
        onStopped: display.producerStopped,
      },
    }),
    onProgramCompleted(frame, token) {
      const isProof = token !== null && programDelivery.canCompleteWithToken(token);
      display.noteProgramCompleted(frame, isProof ? token : null);
    },
    onSessionChanged() {
      nativeSinkState.publicationDelivery = null;
      native.presentationDemand.setMonitorRequested(false);
    },
    onPublicationSettled: emitStatusChange,
    debugLog,
  });
  const monitorRouter = program.createImageRouter({
    role: 'monitor',
    onDemandChanged: (isDemanded) => native.presentationDemand.setMonitorRequested(isDemanded),
  });
  const display = options.createDisplayOutput({
    producer: program.createImageRouter({ role: 'display' }),
    openTransport: async (request) =>
      (await backend.importNativeOutputModule()).createMonitorCapabilityTransport(request),
    onPresented: (token) => programDelivery.noteDeliveredFrame(token),
    onStatusChange: emitStatusChange,
    onGeometryChanged: (request) => orchestration.syncNativeOutputState(request),
  });

  const native = assembleOutputNativeRuntime({
    nativeSinkState,
    stage,
    usingNativeOutput,
    nativeOutputSink: outputBackend,
    patience: {
      resolveStageReadyTimeoutBudgetMs: () => profile.resolveTimeoutBudgetMs('stageReady'),
      resolveFirstPublishTimeoutBudgetMs: () => profile.resolveTimeoutBudgetMs('firstPublish'),
      get bootstrapAckTimeoutMs() {
        return DEFAULT_NATIVE_OUTPUT_PATIENCE.bootstrapAckTimeoutMs * patienceScale();
      },
      get profileRenderAckTimeoutMs() {
        return DEFAULT_NATIVE_OUTPUT_PATIENCE.profileRenderAckTimeoutMs * patienceScale();
      },
      // A crowded processor that draws by itself stands still for seconds; a stage built anew would cost it more.
      get steadyStatePublishStallTimeoutMs() {
        return DEFAULT_NATIVE_OUTPUT_PATIENCE.steadyStatePublishStallTimeoutMs * patienceScale() ** 2;
      },
    },
    createWindow: options.createStageWindow,
    getStageUrl: () =>
      buildOutputStageUrl(options.stageUrl, { sink: outputBackend, renderer: OUTPUT_STAGE_RENDERER_WEBGPU }),
    getConfig,
    getDisplays: options.getDisplays,
    isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
    isProgramOutputConfigured: isProgramConfigured,
    shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
    isRuntimeActive: authority.isRuntimeActive,
    getCurrentStageStatus: getStageStatus,
    isGoingLive: lifecycle.isGoingLive,
    hasProgramSession: () => getProgramSession() !== null,
    ensureProgramSession: program.ensureProgramSession,
    disposeProgramSession: program.disposeProgramSession,
    getPublishTarget: program.getPublishTarget,
    ensureActiveNativePublishTarget: program.ensureActiveNativePublishTarget,
    deactivateNativePublishTarget: program.deactivateNativePublishTarget,
    submitFrame: program.frames.submitFrame,
    syncNativePublisher: program.syncNativePublisher,
    clearCoordinatorSink: () => coordinator.clearSink(outputBackend),
    programDelivery,
    syncOsrWindowFrameRate: noteFrameRate,
    syncNativeOutputState: () => orchestration.syncNativeOutputState(),
    runUnsafeOutputWork,
    getNativeOutputError,
    setNativeOutputError,
    emitStatusChange,
    detailedDiagnosticsEnabled: options.detailedDiagnosticsEnabled,
    readStagePerfMetrics: () => native.getCurrentStageWebContents()?.run(readStagePerfMetrics) ?? null,
    debugLog,
  });

  // How a configuration gets there.
  const orchestration = createNativeOrchestrationRuntime({
    getConfig,
    isShuttingDown: () => shutdown.isShuttingDown(),
    runUnsafeOutputWork,
    setNativeOutputError,
    runNativeOutputStateSync: (request) => surfaces.runNativeOutputStateSync(request),
  });
  const surfaces = createNativeSurfaceSyncRuntime({
    getConfig,
    backendAdapter: backend.adapter,
    isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
    isBackendSupported: () => authority.getBackendStatus().supported,
    shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
    createOrUpdateNativeOutputStageWindow: orchestration.demandSurface(
      native.createOrUpdateNativeOutputStageWindow,
    ),
    createOrUpdateAuthoritativeRenderHostWindow: orchestration.demandSurface(
      native.createOrUpdateAuthoritativeRenderHostWindow,
    ),
    isStageLost: native.isStageLost,
    surfaces: native,
    recovery: native,
    setNativeOutputError,
    syncNativeOutputState: orchestration.syncNativeOutputState,
    emitStatusChange,
  });
  const configuration = createOutputConfigRuntime({
    getConfig,
    setConfig(next) {
      config = next;
      surfaces.noteConfiguration(next);
    },
    syncNativePublication: program.syncNativePublication,
    retireObsoleteDirectDisplay: display.retireObsoleteSelection,
    applyConfiguration: createConfigurationApplication({
      initialConfig: config,
      outputSinkNative: outputBackend,
      async configureDirectDisplay(selection, { isCurrent }) {
        await display.setSourceBootstrapped(nativeSinkState.bootstrapped);
        if (!isCurrent()) return;
        await display.syncConfig(selection);
        if (isCurrent()) syncProgramDelivery();
      },
      syncNativeOutputState: orchestration.syncNativeOutputState,
      isNativeOutputStateOwed: () => orchestration.isNativeOutputStateOwed() || native.isStageLost(),
      waitForNativePublication: program.waitForNativePublication,
      syncProgramPresentationDemand: native.presentationDemand.sync,
      syncOsrWindowFrameRate: noteFrameRate,
      isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
      isNativeOutputStageActive: native.isNativeOutputStageActive,
      shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
      pushNativeOutputTrace: native.pushNativeOutputTrace,
      requestNativeOutputRepaint: native.requestNativeOutputRepaint,
      rearmNativeOutputWatchdogs: native.rearmNativeOutputWatchdogs,
      armProfileHandoffGate: (reason) => armProfileHandoffGate(nativeSinkState, reason),
      scheduleProfileRenderAckWatchdog: native.scheduleProfileRenderAckWatchdog,
      clearSteadyStateWatchdog: native.clearSteadyStateWatchdog,
      debugLog,
    }),
    runUnsafeOutputWork,
    emitStatusChange() {
      emitStatusChange();
      return status.getStatus();
    },
    onConfigurationAccepted: lifecycle.beginConfigApply,
    onConfigurationSettled: lifecycle.endConfigApply,
  });
  const shutdown = createOutputShutdownGate({
    closeOutputConfiguration() {
      native.endLoadingStage();
      return configuration.close();
    },
    runUnsafeOutputWork,
    emitStatusChange,
    async disposeRuntime() {
      await orchestration.waitForNativeOutputStateSyncToSettle();
      await native.disposeProgramPaint();
      program.frames.dispose();
      await runEveryStep([
        () => backend.adapter?.dispose(),
        display.dispose,
        coordinator.dispose,
        () => native.destroyAuthoritativeRenderHost({ endAuthority: true }),
        () => native.destroyNativeOutputStageWindow({ disposeServer: true }),
      ]);
    },
  });

  // Who leads the stage. The coordinator reports at once, so that all it reaches must be there.
  function syncProgramDelivery() {
    const { renderCount, latestSeenRenderCount, sessionId, bootstrapped } = nativeSinkState;
    const delivery = programDelivery.sync({
      authoritativeStatus: getStageStatus(),
      sessionId,
      sourceBootstrapped: bootstrapped,
      programOutputConfigured: isProgramConfigured(),
      renderCount,
      latestSeenRenderCount,
    });
    if (delivery.pending && delivery.stageAck === 'rendered-active') {
      programDelivery.scheduleWatchdog('rendered active');
    }
  }

  const followStage = createStageSync({
    nativeOutputSink: outputBackend,
    nativeSinkState,
    native,
    hasStageWindow,
    getUpdateWorkSafe: lifecycle.getUpdateWorkSafe,
    runUnsafeOutputWork,
    getCoordinatorDiagnostics: () => coordinatorDiagnostics,
    onStageReport(report) {
      stageReport = report;
      const reportedRenderer = report.authoritativeStatus?.stageRenderer;
      const mismatch = describeStageRendererRouteMismatch(reportedRenderer);
      if (mismatch && mismatch !== nativeOutputError) {
        nativeOutputError = mismatch;
        native.pushNativeOutputTrace('stage-renderer-route-mismatch', { reportedRenderer });
      }
      // Its browser's audio process hangs, and only ends with the browser.
      const { phase, uiRuntimeStatus } = report.authoritativeStatus?.canonicalLive ?? {};
      if (phase !== 'error' && uiRuntimeStatus?.errorCode === 'device-unresponsive')
        void native.requestFullNativeSurfaceRecovery({
          reason: "The stage's input doesn't answer.",
          classification: 'stage-lost',
        });
      syncProgramDelivery();
      lifecycle.settleSourceLiveTransition(report.authoritativeStatus);
      display.setSourceBootstrapped(report.sourceBootstrapped);
    },
    emitStatusChange,
  });
  const coordinator = createCoordinatorHost({
    createPortPair: options.createPortPair,
    onDiagnosticsChange(diagnostics) {
      coordinatorDiagnostics = diagnostics;
      followStage();
    },
    onStructureExportMessage: options.onStructureExportMessage,
  });
  const source = createSourceMessages({
    deliver: coordinator.postHelperSourceMessage,
    runUnsafeOutputWork,
    beginSourceLiveTransition(requestId, options) {
      lifecycle.beginSourceLiveTransition(requestId, options);
      // A stage that has frozen while it rested has had nobody watching it.
      native.scheduleSteadyStatePublishWatchdog('live request');
    },
    withdrawSourceLiveTransition: lifecycle.withdrawSourceLiveTransition,
  });
  const debug = createOutputDebugRuntime({
    ...options,
    getCurrentStagePage: native.getCurrentStageWebContents,
    getProgramMonitorState: monitorRouter.getState,
    restartCoordinator: coordinator.restart,
    recreateNativeOutputStageWindow: surfaces.recreateNativeOutputStageWindow,
    recreateNativeOutputSurface: surfaces.recreateNativeOutputSurface,
    getNativePublisherStatus: program.frames.getStatus,
    getNativeOutputStageTraceSnapshot: native.getNativeOutputStageTraceSnapshot,
    resetNativeOutputBenchmarkStats() {
      const session = getProgramSession();
      if (session) resetProgramSessionTimings(session);
    },
  });

  if (usingNativeOutput) {
    // Learns early whether the native module works here, so that people hear of it before they need it.
    setTimeout(() => program.prewarmNativeOutputModule().then(emitStatusChange, emitStatusChange));
  }

  return {
    getOutputStatus: status.getStatus,
    getUpdateWorkSafe: lifecycle.getUpdateWorkSafe,
    subscribeUpdateWorkSafe: lifecycle.subscribeUpdateWorkSafe,
    configureOutput: configuration.enqueueOutputConfigUpdate,
    getConfigurationApplication: configuration.getConfigurationApplication,
    attachHelperSourceBridge(send: (message: unknown) => unknown) {
      source.reset();
      coordinator.attachHelperSourceBridge(send);
    },
    detachHelperSourceBridge() {
      source.reset();
      coordinator.detachHelperSourceBridge();
    },
    postHelperSourceMessage: source.post,
    postStructureExportSampleRequest: coordinator.postStructureExportSampleRequest,
    getStagePage: native.getCurrentStageWebContents,
    /** Only that page has a line to the coordinator. */
    openSinkConnection: (sink: unknown, page: Page) =>
      isStagePage(sink, page) && coordinator.openSinkConnection(outputBackend, page),
    closeSinkConnection(sink: unknown, page: Page) {
      if (isStagePage(sink, page)) coordinator.clearSink(outputBackend);
    },
    configureProgramMonitor: monitorRouter.configure,
    activateProgramMonitor: monitorRouter.activate,
    deactivateProgramMonitor: monitorRouter.deactivate,
    releaseProgramMonitor: monitorRouter.release,
    runDebugCommand: debug.runDebugCommand,
    dispose: shutdown.dispose,
  };
}
