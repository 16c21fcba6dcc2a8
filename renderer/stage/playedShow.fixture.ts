/*
 * Joins the controller, the coordinator and the stage session in one process, with played lines in
 * place of ports. Configuration goes from the controller to outputApi, which keeps it and starts
 * or ends the helper; the helper holds a coordinator and, a little later, a stage that asks it for
 * a port. Source messages pass through sourceBridge to the helper, and status returns through
 * publishSoon to the window and hearStatus to the stage. Parts find each other through variables
 * such as helper, audio and deliverToWindow, so whatever replaces one must assign it there.
 */
import { createCameraIntentStore, normalizeLiveInputRuntimeStatus } from '#engine';
import {
  createOutputSourceReplayCache,
  createPortTransportManager,
  normalizeProgramOutputSelection,
  OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  OUTPUT_HELPER_MESSAGE_TYPES,
  OUTPUT_PORT_CLOSE_CHANNEL,
  type OutputBridge,
  type OutputConfigPatch,
  type OutputPortRequest,
  type OutputPortTransfer,
  type OutputStatus,
  projectProgramOutputConfig,
} from '#shared';
import { createCoordinatorRuntime } from '../../desktop/output/coordinator/coordinatorRuntime';
import { reseedHelperState } from '../../desktop/output/parent/helperReseed';
import { createHelperSourceBridgeRuntime } from '../../desktop/output/parent/sourceBridge';
import { createHelperSourcePortRuntime } from '../../desktop/output/parent/sourcePort';
import type { AudioRuntime } from '../audio/runtime/audioRuntimeContexts';
import type { AudioRuntimeCore } from '../audio/runtime/audioRuntimeCore';
import { createNativeSources } from '../audio/runtime/nativeSources';
import { createDesktopOutputController } from '../performer/controller/desktopOutputController';
import { createShowLiveAction } from '../performer/liveInput/showLiveAction';
import { describeShowAudio } from '../performer/liveInput/showLiveInput';
import { buildPerformerInput } from '../performer/showBar/usePerformerInput';
import { createControlsStore } from '../state/controlsStore';
import type { FrameReceipt } from '../visualizer/loop/frameReceipt';
import type { FrameState } from '../visualizer/loop/renderLoopProps';
import { createPlayedLine, type PlayedLine } from './playedLine.fixture';
import { createPlayedSound, type PlayedDevices, type PlayedSource } from './playedSound.fixture';
import { createStageSession } from './stageSession';

/**
 * A whole show without a window: the real controller, coordinator and stage, with the main process's real memory of the
 * show between them. Sources, lines and processes are played, and fail whenever a test wants them to.
 */
export function openPlayedShow(random: () => number) {
  // Takes random() to be at least 0 and below 1: pickMs(20) then gives 0 to 19, never 20 itself.
  const pickMs = (longestMs: number) => Math.floor(random() * longestMs);
  const wait = (longestMs: number) => new Promise<void>((resolve) => setTimeout(resolve, pickMs(longestMs)));
  /** When a stage has opened a source, and whether somebody heard it already. */
  const openings: { readonly source: PlayedSource; readonly at: number; readonly isTwice: boolean }[] = [];
  const devices: PlayedDevices = {
    isFailing: false,
    slownessMs: 20,
    onFailure() {},
    onOpening(source, isTwice) {
      // A source also counts as heard twice if the window's own input is active while the show's
      // performer audio is enabled. Both are read at the moment of opening, since hear replaces
      // audio.
      const isHeardHere = audio.isLiveInputActive && readShow().authoritativePerformerAudio.enabled;
      openings.push({ source, at: Date.now(), isTwice: isTwice || isHeardHere });
    },
  };

  /** A page that draws the program, in one helper. */
  function openStage(coordinator: ReturnType<typeof createCoordinatorRuntime>) {
    const sound = createPlayedSound(devices, wait);
    let deliver: (transfer: OutputPortTransfer, ports: readonly MessagePort[]) => void = () => {};
    let tellStatus = (_status: OutputStatus) => {};
    // Picked once for each stage, so that statuses keep their order. A new lag for each would let
    // an older status arrive after a newer one.
    const statusLagMs = pickMs(200);
    let line: PlayedLine | null = null;
    // Set once the page has ended. Timers already under way look at it when they fire, so a dead
    // page neither connects, draws nor hears a status.
    let isGone = false;
    const transports = createPortTransportManager({
      subscribeToTransfers: (_channel, listener) => (deliver = listener),
      send(channel, { role, sink }) {
        if (isGone) return;
        if (channel === OUTPUT_PORT_CLOSE_CHANNEL) return coordinator.disconnectPort(role, sink);
        const next = createPlayedLine(pickMs);
        // Taken when the port is asked for, not when it is connected: of two requests the later
        // one has the higher generation, even if its delay is shorter.
        const generation = ++generations;
        setTimeout(() => {
          if (isGone) return;
          // Holds the line connected last, which is the one that breakLine breaks; before the
          // first connection there is nothing to break.
          line = next;
          coordinator.connectPort({ role, sink, port: next.ends[1] as never, generation });
          deliver({ key: `sink:${sink}`, role, sink, generation }, [next.ends[0] as never]);
        }, pickMs(20));
      },
    });
    const stage = createStageSession({
      api: {
        platform: 'darwin',
        outputFramebufferPixelRatio: 1,
        output: {
          createSinkTransport: transports.createSinkTransport,
          takeFrame: () => null,
          subscribeStatus(listener) {
            tellStatus = listener;
            return () => {};
          },
          subscribePresentationDemand(listener) {
            // The picture is wanted from the start, and this is never taken back.
            listener(true);
            return () => {};
          },
        },
      },
      sink: 'syphon',
      renderer: 'webgpu',
      audioSession: sound.session,
    });
    let isDrawing = false;
    // Plays the renderer: a frame takes 10 ms, and requests that come while one is being drawn are
    // dropped.
    stage.registerRenderRequester(() => {
      if (isDrawing || isGone) return;
      isDrawing = true;
      const { structuralControlsVersion: controlsVersion } = stage.view.read();
      // Both versions are read when the frame begins and reported when it ends. If the live
      // version rises from 3 to 4 in between, this frame still reports 3, as it can't have shown
      // the change.
      const liveControlVersion = stage.liveControlSignalRef.current.version;
      setTimeout(() => {
        // Cleared before the frame is reported, so that a request made by those handlers starts
        // the next frame instead of being dropped.
        isDrawing = false;
        if (isGone) return;
        stage.handleStageFrameState({
          featureFrame: sound.readOpen() ? {} : { fieldState: 'idle' },
        } as FrameState);
        stage.reportStageRender({
          liveControlVersion,
          preparation: { ready: true, failure: null, controlsVersion },
        } as FrameReceipt);
      }, 10);
    });
    return {
      sound,
      stage,
      breakLine: (afterMs: number) => line?.break(afterMs),
      /** The helper's word reaches a busy page late. */
      hearStatus: (status: OutputStatus) => void setTimeout(() => !isGone && tellStatus(status), statusLagMs),
      end() {
        // Comes first, so that a port close asked for during dispose isn't passed on: the page
        // goes like a process that dies, and the coordinator learns of it from the broken line.
        isGone = true;
        sound.end();
        stage.dispose();
        void line?.break(0);
      },
    };
  }

  // One count for the source and sink ports of all helpers, so a new helper goes on counting where
  // the last one stopped.
  let generations = 0;
  /** The process that holds the coordinator and the stage. */
  function openHelper(tellParent: (message: unknown) => void) {
    let stage: ReturnType<typeof openStage> | null = null;
    const coordinator = createCoordinatorRuntime({
      onDiagnosticsChange() {
        publishSoon();
        // The stage gets the status as it was at this change, only later; the window gets it as it
        // is when publishSoon's timer fires.
        stage?.hearStatus(readStatus());
      },
    });
    let source: PlayedLine | null = null;
    let starting: ReturnType<typeof setTimeout> | undefined;
    function endStage() {
      // The stage may not have been opened yet. Without this its timer would still open one for a
      // helper that has ended.
      clearTimeout(starting);
      stage?.end();
      stage = null;
    }
    function startStage(longestMs: number) {
      endStage();
      // The old stage is gone at once, the new one comes after a gap: 20 to 119 ms when the helper
      // starts, 20 to 269 ms when a stage is replaced.
      starting = setTimeout(() => (stage = openStage(coordinator)), 20 + pickMs(longestMs));
    }
    startStage(100);
    return {
      coordinator,
      readStage: () => stage,
      attachSource() {
        // This line has a fixed delay of 1 ms, so random delays on the source's way come from the
        // window's line.
        source = createPlayedLine(() => 1);
        const [near, far] = source.ends;
        near.on('message', (event) => tellParent((event as { data: unknown }).data));
        coordinator.connectPort({
          role: 'source',
          sink: null,
          port: far as never,
          generation: ++generations,
        });
      },
      // Before attachSource has made a line, a message is lost without a word.
      hear: (message: unknown) => source?.ends[0].postMessage(message),
      replaceStage: () => startStage(250),
      end() {
        endStage();
        coordinator.dispose();
      },
    };
  }

  // The main process.
  let config: OutputConfigPatch = {};
  let programOutput = normalizeProgramOutputSelection();
  let helper: ReturnType<typeof openHelper> | null = null;
  const isHelperWanted = () => config.authorityMode === 'output-stage-authoritative';
  // Belongs to the main process and not to a helper, so it outlives each of them and can fill the
  // next one.
  const replayCache = createOutputSourceReplayCache({
    bootstrapMessageType: OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
    commandMessageType: OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  });
  let windowLine: PlayedLine | null = null;
  const sourcePort = createHelperSourcePortRuntime({
    createPortPair() {
      windowLine = createPlayedLine(pickMs);
      return windowLine.ends as never;
    },
  });
  const sourceBridge = createHelperSourceBridgeRuntime({
    sourcePort,
    lifecycle: {
      getSnapshot: () => ({ desired: isHelperWanted() }),
      setSourceBootstrapped() {},
    } as never,
    replayCache,
    notifyHelper(message) {
      const current = helper;
      // False tells the bridge that there is no helper to take the message.
      if (!current) return false;
      // An attach message makes the line; anything else is unwrapped and sent over it, so the
      // attach has to come first.
      if (message.type === OUTPUT_HELPER_MESSAGE_TYPES.sourceAttach) current.attachSource();
      else current.hear((message as { message: unknown }).message);
      return true;
    },
  });
  const page = {
    isDestroyed: () => false,
    send(_channel: string, transfer: OutputPortTransfer, ports: readonly MessagePort[]) {
      // Looks up deliverToWindow when the timer fires, so the transfer goes to the listener
      // registered by then.
      setTimeout(() => deliverToWindow(transfer, ports), pickMs(20));
    },
  };
  function startHelper() {
    // Asked again here because timers call this: in the meantime the helper may no longer be
    // wanted, or another one may be running.
    if (!isHelperWanted() || helper) return;
    // A message still on its way from an earlier helper is ignored, as that one is no longer the
    // current helper.
    const own = openHelper(
      (message) => helper === own && sourceBridge.handleSourceMessageFromHelper(message),
    );
    // Has to be set before the reseed: notifyHelper sends to this variable, and the reseed's own
    // check compares against it.
    helper = own;
    void reseedHelperState(
      {
        hasSource: sourcePort.hasRegistration,
        replayCache,
        sourceBridge,
        replayConfigOnReady: () => wait(10),
      },
      'restore-cached-source-state',
      () => helper === own,
    );
  }
  function endHelper() {
    helper?.end();
    helper = null;
  }
  function killHelper() {
    if (!helper) return;
    endHelper();
    publishSoon();
    // The next helper comes 100 to 299 ms later, if one is still wanted then.
    setTimeout(startHelper, 100 + pickMs(200));
  }
  const readStatus = (): OutputStatus => {
    // Without a helper there is no sink: the status then reads as not bootstrapped and not
    // connected, with a null session id.
    const sink = helper?.coordinator.getDiagnostics().sinks.syphon;
    return {
      qualityPreset: config.qualityPreset,
      customTargetFps: config.customTargetFps,
      ...projectProgramOutputConfig(programOutput),
      programOutput,
      supported: true,
      performSupported: true,
      rendererEligible: true,
      runtimeAuthorityHost: 'helper-process',
      transport: 'syphon',
      externalHelperSessionRequested: isHelperWanted(),
      authoritativeSessionMode: isHelperWanted() ? 'external-helper' : 'none',
      runtimeBootstrapped: sink?.bootstrapped === true,
      diagnostics: {
        sinks: {
          syphon: { connected: sink?.connected === true, sinkSessionId: sink?.sinkSessionId ?? null },
        },
      },
    };
  };
  const statusListeners = new Set<(status: OutputStatus | null) => void>();
  let isPublishing = false;
  function publishSoon() {
    // Joins changes that come close together. Three of them before the timer fires make one
    // publication, and it carries the state at that moment.
    if (isPublishing) return;
    isPublishing = true;
    setTimeout(() => {
      isPublishing = false;
      for (const listener of statusListeners) listener(readStatus());
    }, pickMs(80));
  }

  // The window.
  let deliverToWindow: (transfer: OutputPortTransfer, ports: readonly MessagePort[]) => void = () => {};
  const { createSourceTransport } = createPortTransportManager({
    subscribeToTransfers: (_channel, listener) => (deliverToWindow = listener),
    send(channel: string, _request: OutputPortRequest) {
      if (channel === OUTPUT_PORT_CLOSE_CHANNEL) return;
      setTimeout(() => {
        // The page is set first, as it is the one to which the new port is sent.
        sourcePort.setPage(page as never);
        sourceBridge.provisionSourcePort();
      }, pickMs(10));
    },
  });
  const outputApi = {
    async configureOutput(patch: OutputConfigPatch) {
      // Each call draws its own delay, so of two made together the later may take effect first,
      // and the patch of the earlier then lies on top.
      await wait(20);
      config = { ...config, ...patch };
      // The former selection goes in as well, for a patch that names no program output.
      programOutput = normalizeProgramOutputSelection(patch.programOutput, programOutput);
      if (isHelperWanted()) setTimeout(startHelper, 20);
      else endHelper();
      publishSoon();
      await wait(60);
      // Read after another wait, so the answer may already show what happened since the patch,
      // such as a helper that has started.
      return readStatus();
    },
    async restartOutput() {
      killHelper();
      // At most 99 ms, while the next helper takes at least 100: the call resolves before the new
      // helper is there.
      await wait(100);
    },
    getAvailableDisplays: async () => [],
    subscribeAvailableDisplays: () => () => {},
    subscribeStatus(listener: (status: OutputStatus | null) => void) {
      statusListeners.add(listener);
      return () => statusListeners.delete(listener);
    },
    createSourceTransport,
    pushRendererDiagnostics: async () => null,
  } as unknown as OutputBridge;

  const controlsStore = createControlsStore({ storage: null });
  const cameraIntentStore = createCameraIntentStore();
  const controller = createDesktopOutputController({
    controlsStore,
    cameraIntentStore,
    outputApi,
    platform: 'darwin',
  });
  const stop = controller.start();

  // Plays the window's audio. The object is replaced and never changed in place, so its methods go
  // through the variable to reach the latest one.
  let audio = {
    nativeSources: { available: true, applications: [] },
    nativeSelectionIssue: null,
    liveInputSelection: null,
    liveInputWaiting: false,
    audioDevices: ['mic', 'line'].map((deviceId) => ({ deviceId, label: deviceId, kind: 'audioinput' })),
    selectedSystemDevice: 'mic',
    selectedDevice: null,
    selectedLiveDeviceId: 'mic',
    selectedLiveDeviceLabel: 'mic',
    selectedLiveInputDeviceKind: 'live',
    liveInputAnalysisClass: 'auto',
    liveInputAcousticIntent: 'ambient',
    isLiveInputActive: false,
    isPlaying: false,
    liveInputUiState: 'idle',
    liveInputPermissionState: 'granted',
    liveInputRuntimeStatus: normalizeLiveInputRuntimeStatus(),
    sourceSession: { sessionId: 1 },
    requestLiveInputPermission: async () => true,
    async stopLiveInput() {
      await wait(30);
      hear({ isLiveInputActive: false, liveInputUiState: 'idle' });
      return { isLiveInputActive: false };
    },
    async handleSystemToggle() {
      await audio.stopLiveInput();
    },
    async setSelectedSystemDevice(deviceId: string) {
      // Choosing a device drops the native selection and its issue, so that the two kinds of
      // source aren't chosen together.
      hear({
        nativeSelectionIssue: null,
        liveInputSelection: null,
        selectedSystemDevice: deviceId,
        selectedLiveDeviceId: deviceId,
      });
    },
  } as unknown as AudioRuntime;
  // The way to change audio: assigning the variable alone would leave the controller with the old
  // state.
  function hear(change: Partial<AudioRuntime>) {
    audio = { ...audio, ...change };
    controller.followAudio(audio);
  }
  let isSoundServed = true;
  const { refreshNativeSources, selectNativeInput } = createNativeSources({
    core: { read: () => audio, update: hear, storage: null } as unknown as AudioRuntimeCore,
    nativeAudioCapture: {
      list: async () => ({ available: isSoundServed, applications: [], reason: null }),
    },
  });
  // Added afterwards because createNativeSources itself needs audio and hear to be there.
  hear({ refreshNativeSources, selectNativeInput });

  let isStarting = false;
  const readShow = () => {
    const { authoritativePerformerAudio, liveInputHandoffPending, outputTransitionPending } =
      controller.getSnapshot();
    return { authoritativePerformerAudio, liveInputHandoffPending, outputTransitionPending };
  };
  const pressLive = createShowLiveAction({
    // Passed as functions, so that a press acts on the state at that moment and not on the one
    // from setup.
    readAudio: () => audio,
    readShow,
    restartOutput: controller.restartOutput,
    setStarting: (value) => (isStarting = value),
  });
  /** What the show bar says, and lets hands do. */
  const readBar = () =>
    buildPerformerInput({
      ...audio,
      ...describeShowAudio({ audio, show: readShow(), isStarting }),
      handleLiveInputAction: pressLive,
    });

  return {
    controller,
    controlsStore,
    cameraIntentStore,
    devices,
    openings,
    hear,
    readAudio: () => audio,
    readBar,
    readStage: () => helper?.readStage() ?? null,
    /** The sound service goes, or comes back, and the operator looks what there is. */
    serveSound(isServed: boolean) {
      isSoundServed = isServed;
      // Not awaited: when this returns, audio may still hold the former list.
      void refreshNativeSources();
    },
    readProgram: () => programOutput.destination,
    killHelper,
    // Replaces the page alone; the helper keeps its coordinator.
    replaceStage: () => helper?.replaceStage(),
    breakStageLine: (afterMs: number) => helper?.readStage()?.breakLine(afterMs),
    breakWindowLine: (afterMs: number) => windowLine?.break(afterMs),
    close() {
      // The controller stops before its helper is taken away, and the store that it was given is
      // disposed of last.
      stop();
      endHelper();
      controlsStore.dispose();
    },
  };
}
