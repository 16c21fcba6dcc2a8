/*
 * Ties the stage sync, the coordinator host and the source messages together and returns the calls
 * that the rest of the output makes on them. A change in the coordinator's diagnostics is put into
 * the facts and then runs the stage sync, whose report comes back through onStageReport and moves
 * the facts, the delivery, the source's live transition and the display. Messages for the source
 * go the other way, through the source messages to the coordinator. A sink connection is opened or
 * closed only for the output backend together with its current stage page.
 */
import type { Page } from '#shell';
import type { OutputNativeRuntime } from './assembleOutputNativeRuntime';
import type { Program } from './assembleProgram';
import type { Report } from './assembleReport';
import { type CoordinatorHostOptions, createCoordinatorHost } from './hosting/coordinatorHost';
import { createStageSync, type StageReport } from './hosting/stageSync';
import type { RunUnsafeOutputWork } from './life/helperUpdateWorkSafety';
import type { OutputBackendRuntime } from './life/outputBackend';
import { createSourceMessages } from './life/sourceMessages';
import { describeStageRendererRouteMismatch } from './life/stageRoute';
import type { OutputFacts } from './outputFacts';

interface StageLeadOptions
  extends Pick<CoordinatorHostOptions, 'createPortPair' | 'onStructureExportMessage'> {
  readonly facts: OutputFacts;
  readonly backend: OutputBackendRuntime;
  readonly program: Program;
  readonly native: OutputNativeRuntime;
  readonly report: Report;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
}

/**
 * Who leads the stage: what the main window says reaches it, and what it answers moves the rest of the output along. The
 * coordinator reports while it is made, so that all it reaches must be there.
 */
export function assembleStageLead(options: StageLeadOptions) {
  const { facts, program, native, report, runUnsafeOutputWork } = options;
  const { outputBackend } = options.backend;
  const { stage } = facts;

  // The report is put into the facts before the other steps run, so that whatever reads the facts
  // during them meets this report and not the one before.
  function onStageReport(said: StageReport) {
    facts.setStageReport(said);
    const reportedRenderer = said.authoritativeStatus?.stageRenderer;
    const mismatch = describeStageRendererRouteMismatch(reportedRenderer);
    // A mismatch that is already the held error is passed over, so a stage that keeps reporting
    // the same wrong renderer doesn't add a trace entry with each report.
    if (mismatch && mismatch !== facts.getNativeOutputError()) {
      facts.setNativeOutputError(mismatch);
      native.pushNativeOutputTrace('stage-renderer-route-mismatch', { reportedRenderer });
    }
    // Its browser's audio process hangs, and only ends with the browser.
    const { phase, uiRuntimeStatus } = said.authoritativeStatus?.canonicalLive ?? {};
    if (phase !== 'error' && uiRuntimeStatus?.errorCode === 'device-unresponsive')
      void native.requestFullNativeSurfaceRecovery({
        reason: "The stage's input doesn't answer.",
        classification: 'stage-lost',
      });
    program.syncDelivery();
    report.settleSourceLiveTransition(said.authoritativeStatus);
    program.display.setSourceBootstrapped(said.sourceBootstrapped);
  }

  // Stands above the coordinator because onDiagnosticsChange calls it: a report during
  // createCoordinatorHost would otherwise touch a const that has no value yet, and throw.
  const followStage = createStageSync({
    ...facts,
    nativeOutputSink: outputBackend,
    native,
    // Looked up at each call, since the window can be replaced or destroyed after the sync is
    // made.
    hasStageWindow: () => stage.window !== null && !stage.window.isDestroyed(),
    getUpdateWorkSafe: report.getUpdateWorkSafe,
    runUnsafeOutputWork,
    onStageReport,
    emitStatusChange: report.emitStatusChange,
  });
  const coordinator = createCoordinatorHost({
    createPortPair: options.createPortPair,
    onDiagnosticsChange(diagnostics) {
      facts.setCoordinatorDiagnostics(diagnostics);
      followStage();
    },
    onStructureExportMessage: options.onStructureExportMessage,
  });
  const source = createSourceMessages({
    deliver: coordinator.postHelperSourceMessage,
    runUnsafeOutputWork,
    beginSourceLiveTransition(requestId, wish) {
      report.beginSourceLiveTransition(requestId, wish);
      // A stage that has frozen while it rested has had nobody watching it.
      native.scheduleSteadyStatePublishWatchdog('live request');
    },
    withdrawSourceLiveTransition: report.withdrawSourceLiveTransition,
  });
  const clearSink = () => coordinator.clearSink(outputBackend);
  // The page is compared with the one that is current at the time of the call, so a page that has
  // been replaced no longer passes.
  const isStagePage = (sink: unknown, page: Page) =>
    sink === outputBackend && page === native.getCurrentStageWebContents();

  return {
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
    /** Only the stage's page has a line to the coordinator. */
    openSinkConnection: (sink: unknown, page: Page) =>
      isStagePage(sink, page) && coordinator.openSinkConnection(outputBackend, page),
    // clearSink names the backend but not the page, so a late close from a replaced page must be
    // stopped here, or it would clear the sink that its successor uses.
    closeSinkConnection(sink: unknown, page: Page) {
      if (isStagePage(sink, page)) clearSink();
    },
    clearSink,
    restart: coordinator.restart,
    dispose: coordinator.dispose,
  };
}
