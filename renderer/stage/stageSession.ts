import {
  type ControlValues,
  classifyLiveInputError,
  getDefaultControlValues,
  type LiveInputRuntimeStatus,
  normalizeCameraIntent,
  normalizeLiveInputRuntimeStatus,
  readErrorMessage,
} from '#engine';
import {
  ACOUSTIC_MODEL_ACK_MESSAGE_TYPE,
  ACOUSTIC_MODEL_SUBSCRIPTION_MESSAGE_TYPE,
  type AcousticModelAck,
  type AcousticModelSubscription,
  createCanonicalAuthoritativeStatus,
  createStructureExportSampleResponder,
  normalizeAuthoritativeError,
  normalizeCanonicalLiveSelection,
  OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_STATUS_MESSAGE_TYPE,
  type OutputAuthoritativeBootstrap,
  type OutputAuthoritativeCommand,
  type OutputSink,
  type OutputStageRenderer,
  type OutputStatus,
  readOutputSinkStatuses,
  STAGE_BOOTSTRAP_ACK_MESSAGE_TYPE,
  STAGE_BOOTSTRAP_MESSAGE_TYPE,
  STAGE_RENDERED_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE,
  type StageBootstrap,
  type StagePageApi,
  type StageRenderedReport,
} from '#shared';
import { getAudioSession } from '../audio/getAudioSession';
import type { AudioSession } from '../audio/session/audioSession';
import type { StructureExportResponder } from '../performer/controller/structureExportProducer';
import { dispatchControlsChange } from '../state/controlsEvents';
import type { FrameReceipt } from '../visualizer/loop/frameReceipt';
import type { LiveInputRuntimeStatusUpdater } from '../visualizer/loop/liveInputStatusSync';
import type { FrameState } from '../visualizer/loop/renderLoopProps';
import { createAcousticPublisher } from './acousticPublisher';
import { createDesktopAudioRuntimeController } from './desktopAudioRuntimeController';
import { createLiveInputRecord } from './liveInputRecord';
import { createProgramPacing } from './programPacing';
import { createRenderedStage } from './renderedStage';
import {
  createStageRenderRequestQueue,
  type RequestFrame,
  type StageRenderReason,
} from './renderRequestQueue';
import { createRequestLedger } from './requestLedger';
import { createStageCommands } from './stageCommands';
import { createStageLine } from './stageLine';
import { createStructureExportProducer } from './stageStructureExportProducer';
import { createStageTelemetry } from './stageTelemetry';
import { createStageView } from './stageView';

declare global {
  /** How the stage's session stands, for whoever looks into the page from outside. */
  var __tesselStageOutput:
    | {
        readonly connected: boolean;
        readonly bootstrapped: boolean;
        readonly sinkSessionId: string | null;
        readonly bootstrapEpoch: number;
        readonly recoveryEpoch: number;
      }
    | undefined;
}

/** How far the page has come with the session that the coordinator has given it. */
interface SessionProgress {
  readonly sinkSessionId: string | null;
  /** A bootstrap has taken effect in it. */
  readonly bootstrapApplied: boolean;
  /** A frame has shown that bootstrap, and the coordinator knows. */
  readonly authoritativeReady: boolean;
}

const NO_SESSION: SessionProgress = {
  sinkSessionId: null,
  bootstrapApplied: false,
  authoritativeReady: false,
};

interface StageSessionOptions {
  readonly api: StagePageApi;
  readonly sink: OutputSink;
  readonly renderer: OutputStageRenderer;
  readonly audioSession?: AudioSession;
  readonly respondStructureExportSample?: StructureExportResponder;
}

/**
 * The stage's end of the show: it obeys the main window, hears the music itself, and proves with finished frames what
 * the hall has seen. It lives as long as its page, through any number of lines to the coordinator.
 */
export type StageSession = ReturnType<typeof createStageSession>;

export function createStageSession({
  api: { output, platform },
  sink,
  renderer,
  audioSession = getAudioSession(),
  respondStructureExportSample = createStructureExportSampleResponder().respond,
}: StageSessionOptions) {
  const controlsRef: { current: ControlValues } = { current: getDefaultControlValues() };
  const liveControlSignalRef = { current: { version: 0 } };
  const view = createStageView();
  const live = createLiveInputRecord();
  const requests = createRequestLedger();
  const rendered = createRenderedStage();
  const controller = createDesktopAudioRuntimeController({ audioSession });

  let session = NO_SESSION;
  let bootstrapEpoch = 0;
  let recoveryEpoch = 0;
  /** The coordinator waits for a frame that shows the present bootstrap. */
  let isAckDue = false;
  let runtimeStatus = normalizeLiveInputRuntimeStatus();
  let renderFailure: string | null = null;
  let sourcePhase = audioSession.getStatus().sourceSession.phase;

  let requester: RequestFrame | null = null;
  const requestFrame: RequestFrame = (isLate) => requester?.(isLate);
  const renders = createStageRenderRequestQueue({ requestRender: requestFrame });
  const requestRender = (reason: StageRenderReason) => void renders.requestStageRender(reason);

  function nextLiveControlVersion() {
    const version = liveControlSignalRef.current.version + 1;
    liveControlSignalRef.current = { version };
    return version;
  }

  const line = createStageLine({
    sink,
    createSinkTransport: output.createSinkTransport,
    reset(reason) {
      acoustics.reset(reason);
      isAckDue = false;
      requests.forgetApplied();
      progress(NO_SESSION);
    },
    hear: ({ type, payload }) => HANDLERS[type]?.(payload as never),
  });
  const acoustics = createAcousticPublisher({
    audioSession,
    post: line.post,
    readEpoch: () => (session.bootstrapApplied ? { bootstrapEpoch } : null),
  });
  const telemetry = createStageTelemetry({
    post: line.post,
    readSession: () => (bootstrapEpoch > 0 ? { sinkSessionId: session.sinkSessionId } : null),
  });
  const structureExport = createStructureExportProducer({
    line,
    respond: respondStructureExportSample,
    readSession: () =>
      session.sinkSessionId
        ? { sinkSessionId: session.sinkSessionId, bootstrapEpoch, isReady: session.authoritativeReady }
        : null,
  });

  function progress(change: Partial<SessionProgress>) {
    session = { ...session, ...change };
    const { sinkSessionId, authoritativeReady } = session;
    const connected = sinkSessionId !== null;
    view.change({ connected });
    globalThis.__tesselStageOutput = {
      connected,
      bootstrapped: authoritativeReady,
      sinkSessionId,
      bootstrapEpoch,
      recoveryEpoch,
    };
  }

  const isOfSession = (payload: { readonly sinkSessionId?: string | null } | null) =>
    session.sinkSessionId !== null && payload?.sinkSessionId === session.sinkSessionId;

  let isStatusDue = false;
  /** Whatever else changes in this turn is told together. */
  function postStatus() {
    if (isStatusDue) return;
    isStatusDue = true;
    queueMicrotask(() => {
      isStatusDue = false;
      const appliedRequestIds = requests.readApplied();
      const picture = rendered.read();
      if (picture.lastRenderedFieldState === 'idle') live.settleStop(appliedRequestIds.liveInputToggle);
      const status = createCanonicalAuthoritativeStatus({
        ...session,
        ...picture,
        bootstrapEpoch,
        recoveryEpoch,
        transportReady: session.sinkSessionId !== null,
        cameraActive: view.read().cameraActive,
        canonicalLive: {
          ...live.read(),
          uiRuntimeStatus: live.describeRuntime({ ...runtimeStatus, waiting: isInputAwaited() }),
        },
        appliedRequestIds,
        error: requests.readError() ?? { domain: 'bootstrap', message: renderFailure },
      });
      line.post(OUTPUT_AUTHORITATIVE_STATUS_MESSAGE_TYPE, { ...status, stageRenderer: renderer });
    });
  }

  const commands = createStageCommands({
    controlsRef,
    view,
    live,
    requests,
    controller,
    requestRender,
    nextLiveControlVersion,
    postStatus,
  });

  const setError = (domain: string, message: string, requestId: number | null = null) =>
    requests.setError(normalizeAuthoritativeError({ domain, requestId, message }));

  /** The whole show as it stands, in place of whatever the page showed. */
  function adopt(payload: OutputAuthoritativeBootstrap) {
    telemetry.reset();
    controlsRef.current = { ...controlsRef.current, ...payload.controls };
    dispatchControlsChange(controlsRef.current);
    view.applyBootstrap(payload);
    const intent = normalizeCameraIntent(payload.cameraIntent);
    const isActive =
      live.readPending()?.desiredActive ?? (live.isWanted() || payload.liveInput?.desiredActive === true);
    if (intent) view.cutCamera(intent, isActive);
  }

  async function applyBootstrap(payload: OutputAuthoritativeBootstrap) {
    if (!isOfSession(payload)) return;
    const isSamePort = line.watchPort();
    const isFirst = bootstrapEpoch === 0;
    commands.flushStructuralControls();
    acoustics.close('bootstrap-replaced');
    bootstrapEpoch += 1;
    if (!isFirst) recoveryEpoch += 1;
    progress({ bootstrapApplied: false, authoritativeReady: false });
    structureExport.announce();

    const selection = normalizeCanonicalLiveSelection(payload.liveInput?.requestedLiveInputSelection);
    if (isFirst) {
      live.reset(selection);
      requests.setError(null);
    } else {
      // The operator may have chosen another source before anybody could be told. One that runs goes on.
      if (payload.replay !== true && live.read().phase === 'idle')
        live.changeSelections({ requestedSelection: selection, settledSelection: selection });
      live.renewProof(nextLiveControlVersion);
      commands.renewProof();
    }
    if (isFirst || payload.replay !== true) adopt(payload);
    view.applyStructuralControls();
    view.change({ authoritativeRuntimeActive: true });
    if (isFirst) {
      const { analysisClass, acousticIntent } = selection;
      try {
        controller.setLiveInputAnalysisSettings({ analysisClass, acousticIntent } as never);
        await controller.stopLiveInput();
      } catch (error) {
        setError('bootstrap', readErrorMessage(error));
        live.fail();
      }
      if (!isSamePort()) return;
    }
    progress({ bootstrapApplied: true });
    acoustics.open();
    isAckDue = true;
    telemetry.reportAll();
    requestRender('authoritative-bootstrap');
    postStatus();
  }

  /** A frame is finished: once it shows the present bootstrap, the coordinator learns of it. */
  function acknowledge({ ready, controlsVersion }: FrameReceipt['preparation']) {
    const isShown = ready && controlsVersion === view.read().structuralControlsVersion;
    if (!isAckDue || (bootstrapEpoch > 0 && !isShown)) return;
    isAckDue = false;
    progress({ authoritativeReady: true });
    const { sinkSessionId } = session;
    line.post(STAGE_BOOTSTRAP_ACK_MESSAGE_TYPE, { sink, sinkSessionId, bootstrapEpoch });
    structureExport.announce();
    postStatus();
  }

  /** A picture that can't be drawn is no silence: the operator must read why the hall sees nothing. */
  function noteRenderFailure(failure: string | null) {
    if (failure === renderFailure) return;
    renderFailure = failure;
    postStatus();
  }

  const isInputAwaited = () => audioSession.getStatus().liveInputWaiting || commands.isReopening();

  function setRuntimeStatus(status: LiveInputRuntimeStatus) {
    runtimeStatus = { ...status, waiting: isInputAwaited() };
    controller.setLiveInputRuntimeStatus(runtimeStatus);
    if (bootstrapEpoch > 0) postStatus();
  }

  /** An input that ends by itself, unplugged or taken away, and stays away, must not pass for live. */
  function followSource() {
    const { sourceSession } = audioSession.getStatus();
    if (isInputAwaited() !== runtimeStatus.waiting) setRuntimeStatus(runtimeStatus);
    const hasFailed = sourceSession.phase === 'error' && sourcePhase !== 'error';
    sourcePhase = sourceSession.phase;
    if (!hasFailed || commands.isOpeningSource() || !live.isWanted()) return;
    const message = sourceSession.terminalReason ?? 'Audio capture stopped';
    const { requestId, requestedSelection } = live.read();
    if (!('type' in requestedSelection)) return commands.reopen(message);
    live.fail(classifyLiveInputError({ message }, 'processing-failed'));
    setError('liveInputToggle', message, requestId);
    requestRender('native-capture-fault');
    postStatus();
  }

  /** The coordinator has lost the session that this page believes in: its line is dead without having closed. */
  function followOutputStatus(status: OutputStatus | null) {
    const told = readOutputSinkStatuses(status)?.[sink];
    const isLost =
      status?.authoritativeSessionMode === 'external-helper' &&
      status.runtimeAuthorityHost === 'helper-process' &&
      status.rendererEligible === true &&
      told?.connected === false &&
      // It may still speak of the line before this one, or of the page before this one.
      isOfSession(told);
    if (isLost) line.open();
  }

  const HANDLERS: Readonly<Record<string, (payload: never) => void>> = {
    [STAGE_BOOTSTRAP_MESSAGE_TYPE](payload: StageBootstrap | null) {
      if (!payload?.sinkSessionId) return;
      progress({ sinkSessionId: payload.sinkSessionId });
      isAckDue = true;
      requestRender('bootstrap');
    },
    [OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE]: (payload: OutputAuthoritativeBootstrap) =>
      line.enqueue(() => applyBootstrap(payload)),
    [OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE]: (payload: OutputAuthoritativeCommand) =>
      line.enqueue(() => isOfSession(payload) && commands.apply(payload)),
    [ACOUSTIC_MODEL_SUBSCRIPTION_MESSAGE_TYPE]: (payload: AcousticModelSubscription) =>
      line.enqueue(() => isOfSession(payload) && acoustics.follow(payload)),
    [ACOUSTIC_MODEL_ACK_MESSAGE_TYPE]: (payload: AcousticModelAck) =>
      isOfSession(payload) && acoustics.acknowledge(payload),
    [STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE]: (payload: object | null) =>
      payload && void structureExport.answer(payload).catch(() => {}),
  };

  const pacing = createProgramPacing({ view, renders, requestFrame, usesTimers: platform === 'win32' });
  const subscriptions = [
    audioSession.featureRuntime.subscribeObservations(telemetry.noteFeatureModel),
    audioSession.subscribeSource(followSource),
    output.subscribeStatus(followOutputStatus),
    output.subscribePresentationDemand((presentationEnabled) => view.change({ presentationEnabled })),
  ];
  line.open();

  return {
    view,
    controlsRef,
    liveControlSignalRef,
    registerRenderRequester(next: RequestFrame | null) {
      requester = next;
      next?.();
    },
    registerStructureExportSampleReader: structureExport.register,
    reportStageRender(receipt: FrameReceipt) {
      telemetry.noteRender();
      const { renderMetadata } = renders.consumeRenderedMetadata();
      const { liveControlVersion = 0, ...report } = receipt;
      const renderedControlsRequestId = commands.proveLiveControls(liveControlVersion);
      const toggle = live.prove(liveControlVersion);
      const message: StageRenderedReport = {
        ...report,
        ...renderMetadata,
        sinkSessionId: session.sinkSessionId,
        liveToggleRequestId: toggle?.requestId ?? null,
        liveToggleDesiredActive: toggle?.desiredActive ?? null,
        renderedControlsRequestId,
      };
      line.post(STAGE_RENDERED_MESSAGE_TYPE, message);
      noteRenderFailure(receipt.preparation.failure ?? null);
      acknowledge(receipt.preparation);
      if (toggle || renderedControlsRequestId !== null) postStatus();
    },
    handleStageFrameState(frame: FrameState) {
      if (rendered.follow(frame, view.read().canonicalCameraPose) && bootstrapEpoch > 0) postStatus();
    },
    handleLiveInputRuntimeStatusChange: ((update) =>
      setRuntimeStatus(
        normalizeLiveInputRuntimeStatus(typeof update === 'function' ? update(runtimeStatus) : update),
      )) as LiveInputRuntimeStatusUpdater,
    handlePerformanceHudSnapshotChange: telemetry.setHudSnapshot,
    handleAuditSnapshotChange: telemetry.setAudit,
    dispose() {
      for (const unsubscribe of subscriptions) unsubscribe();
      pacing.dispose();
      line.close();
      acoustics.dispose();
      commands.dispose();
      controller.dispose();
    },
  };
}
