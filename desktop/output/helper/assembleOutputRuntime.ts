// The output inside the helper: what it is made of, in the order in which it is built. Each part is given what exists
// already; what is built later is looked up when it is called, and nothing calls any before the last is made.
import { resetProgramSessionTimings } from '@tessel/vexan/diagnostics';
import {
  buildOutputStageUrl,
  OUTPUT_STAGE_RENDERER_WEBGPU,
  type OutputDisplayRecord,
  type OutputStatus,
} from '#shared';
import type { GraphicsDevice } from '#shell';
import { choosePatience } from '../../life/patience';
import { assembleConfiguration } from './assembleConfiguration';
import { assembleOutputNativeRuntime } from './assembleOutputNativeRuntime';
import { assembleProgram, type ProgramOptions } from './assembleProgram';
import { assembleReport } from './assembleReport';
import { assembleStageLead } from './assembleStageLead';
import { createOutputDebugRuntime } from './debug/debugCommands';
import { readStagePerfMetrics } from './debug/stageInspection';
import type { CoordinatorHostOptions } from './hosting/coordinatorHost';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import { createOutputBackendRuntime } from './life/outputBackend';
import { createOutputProfileRuntime } from './life/outputProfile';
import { createOutputShutdownGate, runEveryStep } from './life/outputShutdown';
import { createOutputFacts } from './outputFacts';
import { createOutputRuntimeAuthorityRuntime } from './report/runtimeAuthority';
import type { CreateStageWindow } from './surfaces/stageWindow';
import { scaleNativeOutputPatience } from './watch/nativeRecovery';

/** What the output is given by the process that it lives in. */
export interface OutputRuntimeOptions
  extends Pick<ProgramOptions, 'monitor' | 'createDisplayOutput'>,
    Pick<CoordinatorHostOptions, 'createPortPair' | 'onStructureExportMessage'> {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly isPackaged: boolean;
  /** What the stage is drawn with; null until that is known. */
  getGraphicsDevice(): GraphicsDevice | null;
  /** The entry of the output-stage page. */
  readonly stageUrl: string;
  readonly createStageWindow: CreateStageWindow;
  getDisplays(): readonly OutputDisplayRecord[];
  onStatusChange(status: OutputStatus): void;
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
  const facts = createOutputFacts();
  const { nativeSinkState } = facts;
  // Wanted from the first on, and built last.
  const emitStatusChange = () => report.emitStatusChange();
  const syncNativeOutputState = (request?: { isCurrent(): boolean }) =>
    configuration.syncNativeOutputState(request);

  // What is possible here, and how the program is to be rendered.
  const backend = createOutputBackendRuntime({ ...options, ...facts });
  const { usingNativeOutput, outputBackend } = backend;
  const patienceScale = () => choosePatience(options.getGraphicsDevice());
  const profile = createOutputProfileRuntime({
    getConfig: facts.getConfig,
    getRequestedFrameSize: () => nativeSinkState.requestedFrameSize,
    hasSlowStart: usingNativeOutput && options.isPackaged,
    patienceScale,
  });
  /** The stage keeps to its profile's rate by itself. */
  const syncOsrWindowFrameRate = () => {
    nativeSinkState.appliedOsrFrameRate = profile.resolveFrameRate();
  };

  // The program on its way to whoever takes it, and the stage that it comes from.
  const program = assembleProgram({
    ...options,
    facts,
    backend,
    profile,
    onMonitorDemanded: (isDemanded) => native.presentationDemand.setMonitorRequested(isDemanded),
    syncNativeOutputState,
    emitStatusChange,
  });
  const authority = createOutputRuntimeAuthorityRuntime({
    ...facts,
    backend,
    getProgramSession: program.getProgramSession,
  });
  const native = assembleOutputNativeRuntime({
    ...facts,
    ...program,
    usingNativeOutput,
    nativeOutputSink: outputBackend,
    patience: scaleNativeOutputPatience(patienceScale, profile.resolveTimeoutBudgetMs),
    createWindow: options.createStageWindow,
    getStageUrl: () =>
      buildOutputStageUrl(options.stageUrl, { sink: outputBackend, renderer: OUTPUT_STAGE_RENDERER_WEBGPU }),
    getDisplays: options.getDisplays,
    isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled,
    shouldUseAuthoritativeRenderHost: authority.shouldUseAuthoritativeRenderHost,
    isRuntimeActive: authority.isRuntimeActive,
    isGoingLive: () => report.isGoingLive(),
    hasProgramSession: () => program.getProgramSession() !== null,
    submitFrame: program.frames.submitFrame,
    clearCoordinatorSink: () => lead.clearSink(),
    programDelivery: program.delivery,
    syncOsrWindowFrameRate,
    syncNativeOutputState,
    runUnsafeOutputWork,
    emitStatusChange,
    detailedDiagnosticsEnabled: options.detailedDiagnosticsEnabled,
    readStagePerfMetrics: () => native.getCurrentStageWebContents()?.run(readStagePerfMetrics) ?? null,
    debugLog,
  });

  // How it ends.
  const shutdown = createOutputShutdownGate({
    closeOutputConfiguration() {
      native.endLoadingStage();
      return configuration.close();
    },
    runUnsafeOutputWork,
    emitStatusChange,
    async disposeRuntime() {
      await configuration.waitForNativeOutputStateSyncToSettle();
      await native.disposeProgramPaint();
      program.frames.dispose();
      await runEveryStep([
        () => backend.adapter?.dispose(),
        program.display.dispose,
        lead.dispose,
        () => native.destroyAuthoritativeRenderHost({ endAuthority: true }),
        () => native.destroyNativeOutputStageWindow({ disposeServer: true }),
      ]);
    },
  });

  // What is said of all that, and who changes it: configurations, the main window, and developers.
  const parts = { ...options, facts, backend, authority, profile, program, native, shutdown };
  const report = assembleReport(parts);
  const configuration = assembleConfiguration({ ...parts, report, syncOsrWindowFrameRate });
  const lead = assembleStageLead({ ...parts, report });
  const debug = createOutputDebugRuntime({
    ...options,
    getCurrentStagePage: native.getCurrentStageWebContents,
    getProgramMonitorState: program.monitor.getState,
    restartCoordinator: lead.restart,
    recreateNativeOutputStageWindow: configuration.recreateNativeOutputStageWindow,
    recreateNativeOutputSurface: configuration.recreateNativeOutputSurface,
    getNativePublisherStatus: program.frames.getStatus,
    getNativeOutputStageTraceSnapshot: native.getNativeOutputStageTraceSnapshot,
    resetNativeOutputBenchmarkStats() {
      const session = program.getProgramSession();
      if (session) resetProgramSessionTimings(session);
    },
  });

  if (usingNativeOutput) {
    // Learns early whether the native module works here, so that people hear of it before they need it.
    setTimeout(() => program.prewarmNativeOutputModule().then(emitStatusChange, emitStatusChange));
  }

  return {
    getOutputStatus: report.getStatus,
    getUpdateWorkSafe: report.getUpdateWorkSafe,
    subscribeUpdateWorkSafe: report.subscribeUpdateWorkSafe,
    configureOutput: configuration.enqueueOutputConfigUpdate,
    getConfigurationApplication: configuration.getConfigurationApplication,
    attachHelperSourceBridge: lead.attachHelperSourceBridge,
    detachHelperSourceBridge: lead.detachHelperSourceBridge,
    postHelperSourceMessage: lead.postHelperSourceMessage,
    postStructureExportSampleRequest: lead.postStructureExportSampleRequest,
    getStagePage: native.getCurrentStageWebContents,
    openSinkConnection: lead.openSinkConnection,
    closeSinkConnection: lead.closeSinkConnection,
    configureProgramMonitor: program.monitor.configure,
    activateProgramMonitor: program.monitor.activate,
    deactivateProgramMonitor: program.monitor.deactivate,
    releaseProgramMonitor: program.monitor.release,
    runDebugCommand: debug.runDebugCommand,
    dispose: shutdown.dispose,
  };
}
