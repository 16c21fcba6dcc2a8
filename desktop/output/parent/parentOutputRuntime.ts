import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '#engine';
import {
  AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE,
  createDefaultOutputConfig,
  createNewsLimiter,
  DEFAULT_PROGRAM_OUTPUT_SELECTION,
  type MirrorObserver,
  normalizeProgramOutputSelection,
  normalizeStructureExportConfig,
  notifyMirrorObserver,
  type OutputDisplayRecord,
  type OutputStatus,
  type ProgramOutputSelection,
  resolveProgramOutputSelectionPatch,
  type StructureExportConfig,
  snapshotOutputConfig,
  wrapConfigureError,
} from '#shared';
import type { Displays } from '#shell';
import { publishCompositeOutputStatus } from '../status/compositeStatus';
import { createOutputStatusStore } from '../status/outputStatusStore';
import type { CreateStructureExport, ProducerOwner, StructureExport } from './collaborators';
import { createParentOutputConfigurationRuntime, type ParentOutputConfig } from './configurationPipeline';
import { createDirectDisplayTopologyRuntime, type OperatorWindow } from './displayTopology';
import type { HelperRestart } from './helperSupervisor';
import {
  createOutputHelperProxy,
  type OutputHelperProxy,
  type OutputHelperProxyOptions,
} from './outputHelperProxy';
import { projectDesiredProgramOutputStatus } from './programOutputProjection';
import type { UpdateWorkSafetyListener } from './updateWorkSafety';

interface DesiredOutputConfig extends ParentOutputConfig {
  readonly authorityMode: unknown;
  readonly programOutput: ProgramOutputSelection;
}

export interface ParentOutputRuntimeOptions
  extends Omit<
    OutputHelperProxyOptions,
    'onStatusChange' | 'onStructureExportMessage' | 'getConnectedDisplays'
  > {
  readonly displays: Displays;
  readonly createStructureExport?: CreateStructureExport | null;
  /** Hears each status that says something new. */
  readonly onStatusChange?: MirrorObserver<[status: OutputStatus | null]>;
  /** Hears which displays the program may fill. */
  readonly onDisplaysChange?: MirrorObserver<[displays: readonly OutputDisplayRecord[]]>;
}

/** The main process's program output: what is asked for, where it goes, and how it fares. */
export interface ParentOutputRuntime
  extends Pick<
    OutputHelperProxy,
    'programMonitor' | 'openSourceConnection' | 'closeConnection' | 'runDebugCommand'
  > {
  /** Takes a change of the configuration, and resolves with the newest status. */
  configureOutput(patch: unknown): Promise<OutputStatus | null>;
  /** Replaces what renders the program: a wish of its own, since the configuration stays as it is. */
  restartOutput(): Promise<HelperRestart>;
  getOutputStatus(): OutputStatus | null;
  getAvailableDisplays(): readonly OutputDisplayRecord[];
  setOperatorWindow(window: OperatorWindow | null): readonly OutputDisplayRecord[];
  /** Who may capture sound, and tells of its structure. */
  getAudioCaptureOwner(): ProducerOwner;
  updateRendererDiagnostics(snapshot: unknown): void;
  recoverAfterSystemResume(): Promise<HelperRestart>;
  /** Whether an update may be fetched and installed without disturbing a show. */
  getUpdateWorkSafe(): boolean;
  subscribeUpdateWorkSafe(listener: UpdateWorkSafetyListener): () => void;
  dispose(): Promise<void>;
}

function resolveProducerOwner({
  authorityMode,
  programOutput,
}: Readonly<Record<string, unknown>>): ProducerOwner {
  const hasShow = authorityMode === AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE;
  return hasShow || normalizeProgramOutputSelection(programOutput).destination !== 'off' ? 'stage' : 'local';
}

/** Why the program can't stay on its display, or may not return to the one it had. */
type DisplayLoss = 'display-removed' | 'operator-window';

/**
 * How long a loss has to last. A projector is away for a moment when its cable is touched, or its source changes. And
 * where another screen becomes the main one, the coordinates of all screens and windows change: systems tell of the two
 * one after the other, up to half a second apart, and until then a window seems to be where it isn't.
 */
const LOST_AFTER_MS: Readonly<Record<DisplayLoss, number>> = {
  'display-removed': 3000,
  'operator-window': 1000,
};

/** A controller changes what the window tells hundreds of times a second, and each status goes to every window. */
const DIAGNOSTICS_PERIOD_MS = 250;

/** Stands for an export that isn't there. */
const NO_STRUCTURE_EXPORT: CreateStructureExport = ({ initialConfig, publishStatus }) => {
  let config = initialConfig;
  return {
    async configure(next) {
      if (isDeepStrictEqual(next, config)) return;
      config = next;
      publishStatus();
    },
    refreshExpectedProducer: async () => {},
    handleProducerMessage() {},
    getStatus: () => ({ config, state: 'disabled' }),
    dispose: async () => {},
  };
};

export function createParentOutputRuntime({
  displays,
  createStructureExport,
  onStatusChange,
  onDisplaysChange,
  ...proxyOptions
}: ParentOutputRuntimeOptions): ParentOutputRuntime {
  const { enabledSinks, directDisplay, ...defaults } = createDefaultOutputConfig();
  let desiredConfig: DesiredOutputConfig = snapshotOutputConfig({
    ...defaults,
    authorityMode: null,
    programOutput: DEFAULT_PROGRAM_OUTPUT_SELECTION,
  });
  let lastRevokedDirectDisplay: {
    readonly displayId: number | null;
    readonly wasEnabled: boolean;
    readonly reason: DisplayLoss;
  } | null = null;
  let withdrawal: NodeJS.Timeout | undefined;
  let disposing = false;
  let pendingRecoveries = 0;
  let newestDispatch: object | null = null;
  const safetyListeners = new Set<UpdateWorkSafetyListener>();
  /** What the window last said of the show that it keeps ready for the next stage. No helper knows of it. */
  let rendererDiagnostics: Readonly<Record<string, unknown>> = {
    intentRevision: 0,
    bootstrapRevision: 0,
    lastBootstrapReplaySource: null,
  };

  const store = createOutputStatusStore({
    mapStatus: (status) => ({
      ...projectDesiredProgramOutputStatus(status, desiredConfig.programOutput, desiredConfig.authorityMode),
      structureExport: structureExport.getStatus(),
      diagnostics: {
        ...status.diagnostics,
        runtime: { ...status.diagnostics?.runtime, ...rendererDiagnostics },
      },
    }),
    onStatusChange,
  });
  const diagnosticsNews = createNewsLimiter({
    periodMs: DIAGNOSTICS_PERIOD_MS,
    send: () => void store.republish(),
  });
  const topology = createDirectDisplayTopologyRuntime({ displays, onDisplaysChange: handleDisplaysChange });
  const structureExport: StructureExport = (createStructureExport ?? NO_STRUCTURE_EXPORT)({
    initialConfig: desiredConfig.structureExport,
    resolveExpectedProducerRole: () => resolveProducerOwner(desiredConfig),
    sendSampleRequest: (request) => proxy.postStructureExportSampleRequest(request),
    publishStatus: () => void store.republish(),
  });
  const proxy = createOutputHelperProxy({
    ...proxyOptions,
    onStatusChange: (status) => void publishCompositeOutputStatus(store, status),
    onStructureExportMessage: structureExport.handleProducerMessage,
    getConnectedDisplays: () => topology.getTopology().connectedDisplays,
  });
  const pipeline = createParentOutputConfigurationRuntime({
    initialConfig: desiredConfig,
    configureHelper,
    structureExport,
    resolveProducerOwner,
    onPendingChanged: publishUpdateWorkSafe,
  });
  let lastPublishedSafe = getUpdateWorkSafe();
  const stopHearingSafety = proxy.subscribeUpdateWorkSafe(publishUpdateWorkSafe);
  publishOperatorTopology();
  proxy.getOutputStatus().catch(() => {});

  // --------------------------------------------------------------------------------------------- the configuration

  function resolveEffectiveConfig(patch: unknown): DesiredOutputConfig {
    const given = isRecord(patch) ? patch : {};
    const { enabledSinks, directDisplay, ...fields } = given;
    const programOutput = resolveProgramOutputSelectionPatch(given, desiredConfig.programOutput);
    const structureExport: StructureExportConfig = normalizeStructureExportConfig(
      given.structureExport,
      desiredConfig.structureExport,
    );
    return snapshotOutputConfig({
      ...desiredConfig,
      ...fields,
      programOutput: forgetUnusedCoveredDisplay(programOutput),
      structureExport,
    });
  }

  /** Only for a display that is in use does it matter that the operator's window covers it. */
  function forgetUnusedCoveredDisplay(selection: ProgramOutputSelection): ProgramOutputSelection {
    const isCovered = topology.isDisplayTargetIneligible(selection.displayId);
    return selection.destination !== 'display' && isCovered ? { ...selection, displayId: null } : selection;
  }

  function assertDirectDisplayTargetSafe({ destination, displayId }: ProgramOutputSelection) {
    if (destination !== 'display') return;
    if (!topology.isDisplayConnected(displayId)) throw new Error('Display output target is not connected.');
    if (!topology.isDisplayTargetSafeFromOperator(displayId)) {
      throw new Error('Display output cannot target a display containing the Tessel operator window.');
    }
  }

  /** Makes it so. The answer is the newest status, whoever else has changed it meanwhile. */
  async function reconcile(config: DesiredOutputConfig): Promise<OutputStatus | null> {
    desiredConfig = config;
    const outcome = await pipeline.configure(config);
    // What only the main process knows of doesn't reach the status by itself.
    const shown = store.getStatus()?.programOutput;
    const { destination, displayId } = config.programOutput;
    const isShown = shown?.destination === destination && shown.displayId === displayId;
    if (outcome === 'applied' && config === desiredConfig && !disposing && !isShown) store.republish();
    return getOutputStatus();
  }

  /** The audio of whoever owned it before is taken away first. */
  async function configureHelper(config: Readonly<Record<string, unknown>>) {
    const { audioCapture } = proxyOptions;
    if (audioCapture) {
      const dispatch = {};
      newestDispatch = dispatch;
      await audioCapture.ownerChanged();
      if (disposing || dispatch !== newestDispatch) return;
    }
    await proxy.configureOutput(config);
  }

  // ------------------------------------------------------------------------------------------------- the displays

  function publishOperatorTopology() {
    const { operatorWindowAvailable, ineligibleDisplays } = topology.getTopology();
    const operatorTopology = { operatorWindowAvailable, ineligibleDisplays, lastRevokedDirectDisplay };
    store.publishSlice('operatorTopology', { diagnostics: { operatorTopology } });
  }

  function handleDisplaysChange(displays: readonly OutputDisplayRecord[]) {
    clearTimeout(withdrawal);
    const loss = findDisplayLoss();
    if (loss) withdrawal = setTimeout(withdrawLostDisplay, LOST_AFTER_MS[loss]);
    publishOperatorTopology();
    proxy.postDisplays();
    notifyMirrorObserver(onDisplaysChange, displays);
  }

  function findDisplayLoss(): DisplayLoss | null {
    const { destination, displayId } = desiredConfig.programOutput;
    if (destination !== 'display')
      return topology.isDisplayTargetIneligible(displayId) ? 'operator-window' : null;
    if (!topology.isDisplayConnected(displayId)) return 'display-removed';
    return topology.isDisplayTargetSafeFromOperator(displayId) ? null : 'operator-window';
  }

  function withdrawLostDisplay() {
    const reason = findDisplayLoss();
    if (!reason) return;
    const { destination, displayId } = desiredConfig.programOutput;
    const wasEnabled = destination === 'display';
    // A show that has lost its display misses it still when that comes back beneath the operator's window.
    if (wasEnabled || !lastRevokedDirectDisplay?.wasEnabled)
      lastRevokedDirectDisplay = { displayId, wasEnabled, reason };
    publishOperatorTopology();
    const programOutput = {
      destination: wasEnabled ? 'off' : destination,
      displayId: reason === 'display-removed' ? displayId : null,
    };
    // The choice is withdrawn whatever comes of it; the status must say so.
    reconcile(snapshotOutputConfig({ ...desiredConfig, programOutput })).catch(() => store.republish());
  }

  // ------------------------------------------------------------------------------------- how it fares, how it ends

  function getOutputStatus(): OutputStatus | null {
    const status = store.getStatus();
    if (!status || !proxy.programMonitor) return status;
    const programMonitor = { ...proxy.programMonitor.getState() };
    return { ...status, diagnostics: { ...status.diagnostics, programMonitor } };
  }

  function getUpdateWorkSafe() {
    return !disposing && pendingRecoveries === 0 && !pipeline.isBusy() && proxy.getUpdateWorkSafe();
  }

  async function recoverWith(restartHelper: () => Promise<HelperRestart>) {
    pendingRecoveries++;
    publishUpdateWorkSafe();
    try {
      const restart = await restartHelper();
      // What a new helper has said before it was listened to.
      await proxy.getOutputStatus().catch(() => {});
      return restart;
    } finally {
      pendingRecoveries--;
      publishUpdateWorkSafe();
    }
  }

  function publishUpdateWorkSafe() {
    const safe = getUpdateWorkSafe();
    if (safe === lastPublishedSafe) return;
    lastPublishedSafe = safe;
    for (const listener of safetyListeners) notifyMirrorObserver(listener, safe);
  }

  return {
    programMonitor: proxy.programMonitor,
    openSourceConnection: proxy.openSourceConnection,
    closeConnection: proxy.closeConnection,
    runDebugCommand: proxy.runDebugCommand,
    async configureOutput(patch) {
      if (disposing) throw new Error('Parent output runtime is disposing.');
      try {
        const config = resolveEffectiveConfig(patch);
        // The display that is in use is judged as displays and windows move, not whenever something else changes.
        if (!isDeepStrictEqual(config.programOutput, desiredConfig.programOutput))
          assertDirectDisplayTargetSafe(config.programOutput);
        if (config.programOutput.destination !== 'off' && lastRevokedDirectDisplay) {
          lastRevokedDirectDisplay = null;
          publishOperatorTopology();
        }
        return await reconcile(config);
      } catch (error) {
        throw wrapConfigureError('Parent output runtime configure failed', error);
      }
    },
    getOutputStatus,
    getAvailableDisplays: () => topology.getTopology().availableDisplays,
    setOperatorWindow: topology.setOperatorWindow,
    getAudioCaptureOwner: () => resolveProducerOwner(desiredConfig),
    updateRendererDiagnostics(snapshot) {
      if (!isRecord(snapshot)) return;
      const before = rendererDiagnostics;
      rendererDiagnostics = { ...before, ...snapshot };
      if (!isDeepStrictEqual(rendererDiagnostics, before)) diagnosticsNews.note();
    },
    restartOutput: () => recoverWith(proxy.restart),
    recoverAfterSystemResume: () => recoverWith(proxy.recoverAfterSystemResume),
    getUpdateWorkSafe,
    subscribeUpdateWorkSafe(listener) {
      safetyListeners.add(listener);
      return () => void safetyListeners.delete(listener);
    },
    async dispose() {
      disposing = true;
      topology.dispose();
      clearTimeout(withdrawal);
      diagnosticsNews.dispose();
      publishUpdateWorkSafe();
      stopHearingSafety();
      const [ended] = await Promise.allSettled([proxy.dispose(), pipeline.dispose()]);
      await structureExport.dispose();
      if (ended.status === 'rejected') throw ended.reason;
    },
  };
}
