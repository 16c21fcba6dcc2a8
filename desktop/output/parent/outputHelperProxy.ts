/*
 * Wires the parts that let the main process run a separate helper process for program output, and
 * hands out one object to steer them. Requests go down through the control, request and supervisor
 * parts to the child process; what the child says comes back through one message handler, which
 * passes it on by type. A page in the main window is the source, joined to the helper through a
 * port and a replay cache, so that a replaced helper can be brought up to date. The parts share
 * the lifecycle and the child process runtime, and a single disposal promise marks the end.
 */
import type { ChildProcess } from 'node:child_process';
import { isRecord, readErrorMessage } from '#engine';
import {
  createOutputSourceReplayCache,
  isPerformPlatformSupported,
  type MessageFromOutputHelper,
  type MessageToOutputHelper,
  type MonitorImageFrame,
  OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  OUTPUT_HELPER_COMMANDS,
  OUTPUT_HELPER_MESSAGE_TYPES,
  OUTPUT_HELPER_PARENT_COMMANDS,
  OUTPUT_TRANSPORT_ROLE_SOURCE,
  type OutputDisplayRecord,
  type OutputHelperMessage,
  type OutputStatus,
  type PortMessage,
  projectProgramOutputConfig,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
} from '#shared';
import type { Page, Shell } from '#shell';
import { createPulse } from '../../life/pulse';
import type { CreateProgramMonitor, HelperAudioCapture } from './collaborators';
import { createHelperChildProcessRuntime } from './helperChildProcess';
import { createHelperControlRuntime } from './helperControl';
import { createHelperDebugCommands } from './helperDebugCommands';
import { buildOutputHelperLaunchArgs } from './helperLaunchArgs';
import { createHelperLifecycleRuntime } from './helperLifecycle';
import { createOutputHelperDevLogFilter } from './helperLogFilter';
import { createHelperRequests } from './helperRequests';
import { reseedHelperState } from './helperReseed';
import { createHelperStatusRuntime } from './helperStatus';
import { createHelperSupervisor, type HelperRestart } from './helperSupervisor';
import { createHelperSourceBridgeRuntime } from './sourceBridge';
import { createHelperSourcePortRuntime } from './sourcePort';
import { createUpdateWorkSafety, type UpdateWorkSafety } from './updateWorkSafety';

/** After each request to end, and before each firmer one. */
const HELPER_SHUTDOWN_TIMEOUT_MS = 1000;
const HELPER_FORCE_KILL_TIMEOUT_MS = 1000;
const UNEXPECTED_HELPER_RECOVERY_DELAY_MS = 50;

export interface OutputHelperProxyOptions {
  readonly createPortPair: Shell['createPortPair'];
  readonly platform: string;
  readonly isPackaged: boolean;
  readonly appEntryPath: string | null;
  readonly executablePath: string;
  readonly env: NodeJS.ProcessEnv;
  /** Why there can be no show on this platform, or null. */
  readonly performUnavailableReason: string | null;
  /** Hears every status, repeated ones included. */
  onStatusChange(status: OutputStatus): void;
  /** What the producers of structure data say, wherever they are. */
  onStructureExportMessage?(message: unknown): void;
  /**
   * Asked again for each posting of the displays, so the helper is told of the displays as they
   * are at that moment.
   */
  getConnectedDisplays(): readonly OutputDisplayRecord[];
  readonly audioCapture?: HelperAudioCapture | null;
  readonly createProgramMonitor?: CreateProgramMonitor | null;
  /** Switches live input on or off as a user would, in the main window, for as long as that is current. */
  readonly setSourceLiveInputState?: (enabled: boolean, isCurrent?: () => boolean) => Promise<unknown>;
  /** Brings the keyboard back to the operator's window. */
  readonly takeBackFocus?: () => void;
}

/** The main process's one hand on the output helper. It renders nothing itself. */
export interface OutputHelperProxy
  extends Pick<UpdateWorkSafety, 'getUpdateWorkSafe' | 'subscribeUpdateWorkSafe'> {
  /**
   * Null where no factory for a monitor was given; callers have to allow for that.
   */
  readonly programMonitor: ReturnType<CreateProgramMonitor> | null;
  /** Makes the page the source of the show, and sends it a port. */
  openSourceConnection(page: Page): boolean;
  /**
   * True only if the role is that of the source and the page is the one now registered.
   */
  closeConnection(role: unknown, page: Page): boolean;
  getOutputStatus(): Promise<OutputStatus>;
  runDebugCommand(command: unknown, payload: unknown): Promise<unknown>;
  configureOutput(config: Readonly<Record<string, unknown>>): Promise<OutputStatus | null>;
  /** Asks whoever produces structure data now: the helper, or the main window. */
  postStructureExportSampleRequest(request: unknown): boolean;
  /** Displays have come, gone or changed. */
  postDisplays(): void;
  /** Replaces the helper by one that goes on with the show as it stands. */
  restart(): Promise<HelperRestart>;
  recoverAfterSystemResume(): Promise<HelperRestart>;
  dispose(): Promise<void>;
}

export function createOutputHelperProxy({
  createPortPair,
  platform,
  isPackaged,
  appEntryPath,
  executablePath,
  env,
  performUnavailableReason,
  onStatusChange,
  onStructureExportMessage,
  getConnectedDisplays,
  audioCapture,
  createProgramMonitor,
  setSourceLiveInputState,
  takeBackFocus,
}: OutputHelperProxyOptions): OutputHelperProxy {
  const types = OUTPUT_HELPER_MESSAGE_TYPES;
  // Both a flag and the answer to repeated calls: null until disposal begins, then kept for good.
  // Code that starts or answers something checks it first.
  let disposal: Promise<void> | null = null;

  const lifecycle = createHelperLifecycleRuntime();
  const filterLog = createOutputHelperDevLogFilter({ platform });
  const childProcess = createHelperChildProcessRuntime({
    executablePath,
    buildSpawnArgs: () => buildOutputHelperLaunchArgs({ isPackaged, platform, appEntryPath, env }),
    env,
    structured: platform === 'win32',
    shutdownTimeoutMs: HELPER_SHUTDOWN_TIMEOUT_MS,
    forceKillTimeoutMs: HELPER_FORCE_KILL_TIMEOUT_MS,
    // A packaged program forwards nothing. Otherwise the filter decides, and an empty result
    // writes no line at all.
    onOutput(stream, text) {
      const shown = isPackaged ? '' : filterLog(stream, text);
      if (shown) process.stderr.write(`[output-helper:${stream}] ${shown}`);
    },
  });
  const safety = createUpdateWorkSafety({ lifecycle, childProcess });

  // For messages that expect no answer. It gives false without trying while the lifecycle doesn't
  // allow sending, and nothing is queued here, so whatever a later helper must know has to be sent
  // again once it is ready.
  const notifyHelper = (message: MessageToOutputHelper) =>
    lifecycle.canSend() && childProcess.notify(message);
  // Stricter than being able to send: the output must still be wanted, and this very child must
  // still be the current one. Work that waits for something has to ask again afterwards, since the
  // helper may have been replaced meanwhile.
  const isCurrentWritableHelper = (child: ChildProcess) =>
    !disposal && lifecycle.getSnapshot().desired && lifecycle.canSend() && childProcess.isCurrent(child);

  // The main window's line to the stage, and what a new helper has to hear of it again.
  const replayCache = createOutputSourceReplayCache({
    bootstrapMessageType: OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
    commandMessageType: OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  });
  const sourcePort = createHelperSourcePortRuntime({ createPortPair });
  const sourceBridge = createHelperSourceBridgeRuntime({
    sourcePort,
    lifecycle,
    replayCache,
    notifyHelper,
    // A null message becomes an empty record, so its type is undefined and it is passed over.
    onSourceMessage(message) {
      const { type } = (message ?? {}) as Partial<PortMessage>;
      if (
        type === STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE ||
        type === STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE
      ) {
        // The role and the sink come after the spread and so override whatever the message
        // carried. The handler of helper messages leaves out those marked `local`, which keeps one
        // message from being told twice.
        onStructureExportMessage?.({ ...(message as PortMessage), producerRole: 'local', sink: null });
      }
    },
  });

  // These callbacks name `control`, `requests`, `programMonitor` and `status`, which are declared
  // further down. That works only because they run later: one called while the supervisor is being
  // created would hit an uninitialised constant and throw.
  const supervisor = createHelperSupervisor({
    lifecycle,
    childProcess,
    safety,
    audioCapture,
    recoveryDelayMs: UNEXPECTED_HELPER_RECOVERY_DELAY_MS,
    hasSource: sourcePort.hasRegistration,
    onMessage: handleChildMessage,
    // The displays are posted ahead of the reseeding. The check handed over is bound to this
    // child, so it turns false as soon as another one takes its place, even if that one is ready.
    onReady(child, policy) {
      postDisplays();
      return reseedHelperState(
        {
          hasSource: sourcePort.hasRegistration,
          replayCache,
          sourceBridge,
          replayConfigOnReady: control.replayConfigOnReady,
        },
        policy,
        () => isCurrentWritableHelper(child),
      );
    },
    // Whoever waits for an answer from the lost helper is refused with the reason, instead of
    // waiting on a process that can't reply.
    onLost(child, reason) {
      requests.rejectAll(reason);
      programMonitor?.producerExited(child);
    },
    publishStatus: () => void status.emitStatus(),
  });
  const requests = createHelperRequests({
    ensureChild: supervisor.ensureChild,
    notifyHelper,
    childProcess,
    lifecycle,
    safety,
  });
  const programMonitor =
    createProgramMonitor?.({
      invokeProducer: requests.invokeBoundHelper,
      // `notify` takes no child and so can't tell which one was meant. Without this check, a
      // message for a replaced helper would go to its successor.
      notifyProducer(child, message) {
        if (childProcess.isCurrent(child)) childProcess.notify(message);
      },
    }) ?? null;

  // Watches for a helper that has gone quiet. A word is expected while one can be written to or is
  // being started, but not once disposal has begun. The status request is only a prod: its failure
  // is ignored, because any message from the child counts as a sign of life.
  const pulse = createPulse({
    isExpected: () => !disposal && (lifecycle.canSend() || lifecycle.getStartPromise() !== null),
    ask: () => void requests.invokeHelper(OUTPUT_HELPER_COMMANDS.getStatus).catch(() => {}),
    onChange: () => void status.emitStatus(),
    onLost: () => void supervisor.restart(),
  });
  const status = createHelperStatusRuntime({
    lifecycle,
    getChild: childProcess.getChild,
    isHelperSilent: pulse.isSilent,
    getSourceTransportKind: sourcePort.getTransportKind,
    getIdleStatus,
    // A copy, so that later changes to the monitor's own top-level fields don't alter a status
    // already given out. Without a monitor this is null.
    getProgramMonitorState: () => programMonitor && { ...programMonitor.getState() },
    onStatusChange,
    requestStatus: () => requests.invokeHelper(OUTPUT_HELPER_COMMANDS.getStatus) as Promise<OutputStatus>,
  });
  const control = createHelperControlRuntime({
    isPerformSupported: isPerformPlatformSupported(platform),
    lifecycle,
    status,
    sendConfig: requests.configureHelper,
    // The helper is told to detach before its shutdown begins, while it may still be written to.
    // All of it runs as one piece of control work under `safety`.
    endHelper: () =>
      safety.runControl(() => {
        notifyHelper({ type: types.sourceDetach });
        sourceBridge.detachHelperRelay();
        return supervisor.shutdown();
      }),
  });
  const runDebugCommand = createHelperDebugCommands({
    lifecycle,
    getChild: childProcess.getChild,
    requests,
    restart: supervisor.restart,
    setSourceLiveInputState,
    getSourceState: () => ({
      sourceReplayCache: replayCache.getDebugState(),
      sourcePort: {
        hasRegistration: sourcePort.hasRegistration(),
        generation: sourcePort.getGeneration(),
        transportKind: sourcePort.getTransportKind(),
      },
    }),
  });

  /** Only what the status has a place for: configurations may carry more. */
  function getIdleStatus(): OutputStatus {
    const config = control.getDesiredConfig() as OutputStatus;
    const { previewEnabled, resolutionPreset, qualityPreset, customTargetFps, rendererEligible } = config;
    // The last spread adds something only where there is a reason: null spreads to nothing, so
    // `performSupported` is then absent rather than true.
    return {
      previewEnabled,
      resolutionPreset,
      qualityPreset,
      customTargetFps,
      rendererEligible,
      ...projectProgramOutputConfig(config.programOutput),
      renderMode: 'local-gpu-preview',
      authoritativeSessionMode: 'none',
      externalHelperSessionRequested: false,
      publishActive: false,
      programOutputActive: false,
      error: null,
      failureReason: null,
      ...(performUnavailableReason && { performSupported: false, performUnavailableReason }),
    };
  }

  // Dropped without a word if no helper can be written to; `onReady` posts the displays anew.
  function postDisplays() {
    notifyHelper({ type: types.displays, displays: getConnectedDisplays() });
  }

  function handleChildMessage(message: MessageFromOutputHelper, child: ChildProcess) {
    // Comes before any sorting, so that even a message nobody handles shows that the helper is
    // alive.
    pulse.noteWord();
    // This and the audio messages stand before the check for disposal, so they still reach their
    // receivers while the helper is being ended.
    if (message.type === types.programMonitorStopped) {
      return programMonitor?.producerStopped(child, message.identity);
    }
    if (message.type === types.audioCapture) return audioCapture?.handleHelperMessage(child, message.data);
    // `safety` is on the left, so it sees these messages during disposal too. What it doesn't
    // claim goes on to the switch only if no disposal has begun.
    if (safety.handleHelperMessage(message, child) || disposal) return;
    switch (message.type) {
      case types.programMonitorReady:
        if (lifecycle.canSend()) programMonitor?.producerReady(child, message.program);
        break;
      case types.programMonitorFrame:
        programMonitor?.receiveFrame(child, message.frame as MonitorImageFrame);
        break;
      case types.programMonitorError:
        programMonitor?.producerError(child, message.failure);
        break;
      case types.ready:
        supervisor.handleReady(message, child);
        break;
      case types.response:
        requests.settle(message);
        break;
      case types.status: {
        // A message without a status is passed on as null.
        const told = (message.status ?? null) as OutputStatus | null;
        if (told?.diagnostics?.runtime?.hasCompletedProgram) supervisor.noteProgram();
        status.emitStatus(told);
        break;
      }
      case types.parentInvoke:
        answerHelper(child, message);
        break;
      case types.sourceMessage:
        sourceBridge.handleSourceMessageFromHelper(message.message);
        break;
      case types.structureExportMessage:
        // The main window's own line has told its messages already.
        if (!isRecord(message.message) || message.message.producerRole !== 'local')
          onStructureExportMessage?.(message.message ?? null);
        break;
    }
  }

  // A known command whose collaborator wasn't given leaves the switch and fails like an unknown
  // one. `takeBackFocus` differs: without its callback it succeeds and gives undefined.
  async function runParentCommand(child: ChildProcess, command: string, payload: unknown) {
    switch (command) {
      case OUTPUT_HELPER_PARENT_COMMANDS.audioCapture:
        if (audioCapture) return audioCapture.handleHelperRequest(child, payload);
        break;
      case OUTPUT_HELPER_PARENT_COMMANDS.setLiveInputState: {
        // Anything but a record with a truthy `enabled` means off: null gives false, and `{
        // enabled: 1 }` gives true.
        const enabled = isRecord(payload) && Boolean(payload.enabled);
        if (setSourceLiveInputState)
          return setSourceLiveInputState(enabled, () => isCurrentWritableHelper(child));
        break;
      }
      case OUTPUT_HELPER_PARENT_COMMANDS.takeBackFocus:
        return takeBackFocus?.();
    }
    throw new Error(`Unknown output helper parent command: ${command ?? 'unknown'}`);
  }

  /** A helper that is replaced meanwhile gets no answer. */
  async function answerHelper(
    child: ChildProcess,
    { requestId, command, payload }: OutputHelperMessage<'parentInvoke'>,
  ) {
    if (!isCurrentWritableHelper(child)) return;
    // The command runs in an async function, so even an immediate throw arrives here as a
    // rejection and becomes an error text. This matters because the message handler doesn't wait
    // for this call and would leave a rejection unhandled.
    const outcome = await runParentCommand(child, command, payload).then(
      (result) => ({ result, error: null }),
      (error) => ({ result: null, error: readErrorMessage(error) }),
    );
    if (isCurrentWritableHelper(child)) notifyHelper({ type: types.parentResponse, requestId, ...outcome });
  }

  async function dispose() {
    // The watch ends first; otherwise the silence of a helper that is being shut down could be
    // taken for a loss and start a new one.
    pulse.dispose();
    programMonitor?.dispose();
    sourceBridge.clearSourcePort();
    requests.rejectAll('Output helper proxy disposed.');
    await supervisor.dispose();
  }

  return {
    getUpdateWorkSafe: safety.getUpdateWorkSafe,
    subscribeUpdateWorkSafe: safety.subscribeUpdateWorkSafe,
    programMonitor,
    openSourceConnection(page) {
      if (disposal || page.isDestroyed()) return false;
      // What a lost page had said led its show on until now. This one begins anew.
      if (sourcePort.getPage()?.isDestroyed()) sourceBridge.clearSourcePort();
      sourcePort.setPage(page);
      // The page is registered by now, so a later start can find it, but after a latched failure
      // opening a connection doesn't start a helper by itself. The answer is still true: the page
      // has been accepted.
      if (lifecycle.hasLatchedFailure()) {
        status.emitStatus();
        return true;
      }
      sourceBridge.provisionSourcePort();
      // Starts a helper only if output is wanted and none can be written to yet. Opening a page
      // alone doesn't ask for one.
      if (lifecycle.getSnapshot().desired && !lifecycle.canSend()) supervisor.startDetached();
      return true;
    },
    closeConnection(role, page) {
      // A page that has been superseded can't close the line of the page that followed it.
      if (role !== OUTPUT_TRANSPORT_ROLE_SOURCE || sourcePort.getPage() !== page) return false;
      notifyHelper({ type: types.sourceDetach });
      sourceBridge.clearSourcePort();
      return true;
    },
    getOutputStatus: status.getOutputStatus,
    runDebugCommand,
    configureOutput: control.configureOutput,
    postStructureExportSampleRequest(request) {
      // What is wanted decides, not what is running. While a wanted helper is still starting, the
      // answer is false and the main window isn't asked in its place.
      if (lifecycle.getSnapshot().desired) {
        return notifyHelper({ type: types.structureExportSampleRequest, request });
      }
      // The window gets a new message with the payload alone: `{ payload: p, other: 1 }` arrives
      // as its own type with `p`, and a request that isn't a record arrives with null.
      const payload = (isRecord(request) && request.payload) || null;
      return sourcePort.postMessage({ type: STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE, payload });
    },
    postDisplays,
    // Wrapped so that a caller's arguments can't slip in as the restart policy, which the next
    // method sets on purpose.
    restart: () => supervisor.restart(),
    recoverAfterSystemResume: () => supervisor.restart('interrupt-live-input'),
    dispose() {
      // `dispose` here is the function above, since a shorthand method doesn't bind its own name.
      // Later calls get the same promise, so the steps run once.
      disposal ??= dispose();
      return disposal;
    },
  };
}
