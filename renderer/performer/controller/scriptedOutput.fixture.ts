import {
  createCanonicalAuthoritativeStatus,
  normalizeProgramOutputSelection,
  type OutputAuthoritativeCommand,
  type OutputBridge,
  type OutputConfigPatch,
  type OutputPortTransport,
  type OutputStatus,
  type PortConnection,
  type PortMessage,
  projectProgramOutputConfig,
} from '#shared';

type LiveRecord = Parameters<typeof createCanonicalAuthoritativeStatus>[0]['canonicalLive'];

/**
 * The main process, the output helper and its stage, as the main window's bridge shows them. The stage does at once
 * what it is told, and says so; a test may have it die.
 */
export function createScriptedOutput() {
  const configs: OutputConfigPatch[] = [];
  const messages: PortMessage<Record<string, unknown>>[] = [];
  const statusListeners = new Set<(status: OutputStatus | null) => void>();
  const messageListeners = new Set<(message: unknown) => void>();
  const connectionListeners = new Set<(connection: PortConnection) => void>();
  let programOutput = normalizeProgramOutputSelection();
  let isShowRequested = false;
  let quality: Pick<OutputConfigPatch, 'qualityPreset' | 'customTargetFps'> = {};
  let session = 0;
  let epoch = 0;
  let live: LiveRecord = {};
  const applied: Record<string, number> = {};

  const readSession = () => (session > 0 ? `syphon:${session}` : null);
  const readStatus = (): OutputStatus => ({
    ...quality,
    ...projectProgramOutputConfig(programOutput),
    programOutput,
    supported: true,
    performSupported: true,
    transport: 'syphon',
    externalHelperSessionRequested: isShowRequested,
    authoritativeSessionMode: isShowRequested ? 'external-helper' : 'none',
    runtimeBootstrapped: isShowRequested && epoch > 0,
    diagnostics: {
      sinks: { syphon: { connected: session > 0, sinkSessionId: readSession() } },
      coordinator: {
        configuredAuthorityMode: isShowRequested ? 'output-stage-authoritative' : 'local-presented',
      },
    },
  });
  const publish = () => {
    for (const listener of statusListeners) listener(readStatus());
  };
  const say = (type: string, payload: unknown) => {
    for (const listener of messageListeners) listener({ type, payload });
  };
  const reportStage = (fields: object = {}) =>
    say(
      'output-authoritative-status',
      createCanonicalAuthoritativeStatus({
        sinkSessionId: readSession(),
        bootstrapEpoch: epoch,
        bootstrapApplied: epoch > 0,
        authoritativeReady: epoch > 0,
        appliedRequestIds: applied,
        cameraActive: live.phase === 'live',
        canonicalLive: live,
        ...fields,
      }),
    );

  function obey({ commandType, domain, requestId, payload }: OutputAuthoritativeCommand) {
    if (domain && requestId) applied[domain] = requestId;
    if (commandType === 'live-input:start') {
      const selection = payload.requestedLiveInputSelection;
      live = {
        phase: 'live',
        settled: true,
        requestId,
        desiredActive: true,
        requestedSelection: selection,
        settledSelection: selection,
      };
    }
    if (commandType === 'live-input:stop') {
      live = { ...live, phase: 'idle', settled: true, requestId, desiredActive: false };
    }
    reportStage();
  }

  const transport = {
    isConnected: () => true,
    postMessage(message: PortMessage<Record<string, unknown>>) {
      messages.push(message);
      if (session === 0) return;
      if (message.type === 'output-authoritative-bootstrap') {
        epoch += 1;
        publish();
        reportStage({ authoritativeReady: false });
        // The frame that shows it.
        setTimeout(reportStage);
      }
      if (message.type === 'output-authoritative-command')
        obey(message.payload as unknown as OutputAuthoritativeCommand);
    },
    onMessage(listener: (message: unknown) => void) {
      messageListeners.add(listener);
      return () => messageListeners.delete(listener);
    },
    onConnected(listener: (connection: PortConnection) => void) {
      connectionListeners.add(listener);
      listener({ generation: 0, reconnected: false });
      return () => connectionListeners.delete(listener);
    },
    close() {},
  } as unknown as OutputPortTransport;

  const api = {
    async configureOutput(config: OutputConfigPatch) {
      configs.push(config);
      programOutput = normalizeProgramOutputSelection(config.programOutput, programOutput);
      quality = { qualityPreset: config.qualityPreset, customTargetFps: config.customTargetFps };
      const wasRequested = isShowRequested;
      isShowRequested = config.authorityMode === 'output-stage-authoritative';
      if (!wasRequested && isShowRequested) setTimeout(startStage);
      return readStatus();
    },
    getAvailableDisplays: async () => [],
    subscribeAvailableDisplays: () => () => {},
    subscribeStatus(listener: (status: OutputStatus | null) => void) {
      statusListeners.add(listener);
      return () => statusListeners.delete(listener);
    },
    createSourceTransport: () => transport,
    pushRendererDiagnostics: async () => null,
  } as unknown as OutputBridge;

  /** A new helper with a stage that has heard of nothing yet. */
  function startStage() {
    session += 1;
    epoch = 0;
    live = {};
    for (const domain of Object.keys(applied)) delete applied[domain];
    publish();
  }

  return {
    api,
    /** Everything that was asked of the main process, and told to the stage. */
    configs,
    readCommands: () =>
      messages
        .filter(({ type }) => type === 'output-authoritative-command')
        .map(({ payload }) => payload as unknown as OutputAuthoritativeCommand),
    messages,
    /** The stage has died, and another one takes its place. */
    replaceStage: startStage,
    reportStage,
  };
}
