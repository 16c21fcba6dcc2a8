import {
  acceptConcreteAuthoritativeStatus,
  type CanonicalAuthoritativeStatus,
  computePendingAuthoritativeRequests,
  type LatestAuthoritativeRequests,
  type MirrorObserver,
  notifyMirrorObserver,
  OUTPUT_AUTHORITY_MODES,
  type OutputAuthorityMode,
  readCount,
} from '#shared';
import { BOOTSTRAP_REPLAY_SOURCES, type BootstrapReplaySource } from '../commands/outputAuthoritativeDriver';
import type { OutputMetrics } from '../status/outputMetrics';
import type { BootstrapEntry, BootstrapInput } from './bootstrapEntry';
import type { DesiredAuthoritativeIntentStore, DesiredIntentDiagnostics } from './desiredIntentStore';
import {
  type BootstrapAudioState,
  type LiveInputStartOptions,
  resolveDesiredLiveInputIntent,
} from './liveInputIntent';

type MaybeStatus = CanonicalAuthoritativeStatus | null | undefined;

export interface RecoveredLiveIntentCheck {
  readonly authorityMode: OutputAuthorityMode;
  readonly stageSyncEnabled: boolean;
  readonly authoritativeBootstrapReady: boolean;
  readonly authoritativeStageStatus: MaybeStatus;
  readonly bootstrapAudioState: BootstrapAudioState;
  readonly latestAuthoritativeRequests: LatestAuthoritativeRequests | null;
  readonly startAuthoritativeLiveInput: (options: LiveInputStartOptions) => Promise<unknown>;
}

export interface BootstrapRuntimeOptions {
  readonly desiredAuthoritativeIntentStore: DesiredAuthoritativeIntentStore;
  readonly buildBootstrapEntry: (input: BootstrapInput) => BootstrapEntry;
  readonly publishOutputMetrics?: MirrorObserver<[fields: OutputMetrics]>;
  readonly pushRendererDiagnosticsSnapshot?: MirrorObserver<[diagnostics: DesiredIntentDiagnostics]>;
  readonly onDiagnosticsUpdate?: MirrorObserver<[diagnostics: DesiredIntentDiagnostics]>;
}

/**
 * Keeps the show that the stage should begin with, and when the stage has come back without the microphone that it
 * had, or was to have, starts it again: once for each loss.
 */
export interface DesktopAuthoritativeBootstrapRuntime {
  /** Adds what is known here to the driver's own diagnostics. */
  mergeBootstrapDiagnostics<Diagnostics extends object>(
    diagnostics: Diagnostics | null,
  ): (Diagnostics & DesiredIntentDiagnostics) | null;
  getCurrentBootstrapEntry(): BootstrapEntry | null;
  publishBootstrapSnapshot(input: BootstrapInput): BootstrapEntry | null;
  /** Remembers where the show was last live. */
  recordLiveSinkSession(status: MaybeStatus): void;
  /** Whether a live input was started again. */
  maybeReplayRecoveredLiveIntent(check: RecoveredLiveIntentCheck): Promise<boolean>;
}

export function createDesktopAuthoritativeBootstrapRuntime({
  desiredAuthoritativeIntentStore: store,
  buildBootstrapEntry,
  publishOutputMetrics,
  pushRendererDiagnosticsSnapshot,
  onDiagnosticsUpdate,
}: BootstrapRuntimeOptions): DesktopAuthoritativeBootstrapRuntime {
  let lastReplayKey: string | null = null;
  let lastLiveSession: string | null = null;
  /** Where the show was to go live for the first time. */
  let firstAskedSession: string | null = null;

  function publishDiagnostics(replaySource?: BootstrapReplaySource) {
    const diagnostics = replaySource ? store.recordReplaySource(replaySource) : store.getDiagnostics();
    notifyMirrorObserver(pushRendererDiagnosticsSnapshot, diagnostics);
    notifyMirrorObserver(publishOutputMetrics, { authoritativeBootstrapDiagnostics: { ...diagnostics } });
    notifyMirrorObserver(onDiagnosticsUpdate, diagnostics);
  }

  /** What to start again, under a key that names this loss; null when nothing was lost. */
  function findLostLiveInput({
    authorityMode,
    stageSyncEnabled,
    authoritativeBootstrapReady,
    authoritativeStageStatus,
    bootstrapAudioState,
    latestAuthoritativeRequests,
  }: RecoveredLiveIntentCheck) {
    const status = acceptConcreteAuthoritativeStatus(authoritativeStageStatus);
    const isLeading =
      authorityMode === OUTPUT_AUTHORITY_MODES.outputStageAuthoritative &&
      stageSyncEnabled &&
      authoritativeBootstrapReady;
    if (!status || !isLeading) return null;
    const { desiredActive, requestedLiveInputSelection: selection } = resolveDesiredLiveInputIntent({
      audioState: bootstrapAudioState,
      ...computePendingAuthoritativeRequests({ latestRequests: latestAuthoritativeRequests, status }),
    });
    const { canonicalLive, sinkSessionId, bootstrapApplied, authoritativeReady } = status;
    const bootstrapEpoch = readCount(status.bootstrapEpoch) ?? 0;
    const isIdleAgain =
      bootstrapApplied &&
      authoritativeReady &&
      canonicalLive?.phase === 'idle' &&
      !canonicalLive.requestId &&
      bootstrapEpoch > 0;
    if (!desiredActive || !selection || 'type' in selection || !isIdleAgain) return null;
    return {
      selection,
      sinkSessionId,
      recoveryEpoch: readCount(status.recoveryEpoch) ?? 0,
      key: `${sinkSessionId}:bootstrap-${bootstrapEpoch}`,
    };
  }

  return {
    mergeBootstrapDiagnostics(diagnostics) {
      if (!diagnostics) return null;
      const { lastReplaySource } = diagnostics as { lastReplaySource?: BootstrapReplaySource | null };
      if (lastReplaySource !== undefined) store.recordReplaySource(lastReplaySource);
      const own = store.getDiagnostics();
      notifyMirrorObserver(pushRendererDiagnosticsSnapshot, own);
      notifyMirrorObserver(onDiagnosticsUpdate, own);
      return { ...diagnostics, ...own };
    },
    getCurrentBootstrapEntry: store.getBootstrapEntry,
    publishBootstrapSnapshot(input) {
      const entry = buildBootstrapEntry(input);
      if (entry.key !== store.getBootstrapEntry()?.key) {
        store.publishBootstrapEntry(entry);
        publishDiagnostics();
      }
      return store.getBootstrapEntry();
    },
    recordLiveSinkSession(status) {
      const concrete = acceptConcreteAuthoritativeStatus(status);
      if (concrete?.canonicalLive?.phase === 'live') lastLiveSession = concrete.sinkSessionId;
    },
    async maybeReplayRecoveredLiveIntent(check) {
      const lost = findLostLiveInput(check);
      if (!lost) {
        lastReplayKey = null;
        return false;
      }
      // A stage that has only just been asked may still answer; one that took its place never heard of it.
      firstAskedSession ??= lost.sinkSessionId;
      if (!lastLiveSession && lost.sinkSessionId === firstAskedSession) return false;
      const isSameSession = lost.sinkSessionId === lastLiveSession;
      if (isSameSession && lost.recoveryEpoch === 0) return false;
      const key = isSameSession ? `${lost.key}:recovery-${lost.recoveryEpoch}` : lost.key;
      if (key === lastReplayKey) return false;
      lastReplayKey = key;
      const { sameSessionRecovery, newSessionReconnect } = BOOTSTRAP_REPLAY_SOURCES;
      publishDiagnostics(isSameSession ? sameSessionRecovery : newSessionReconnect);
      try {
        await check.startAuthoritativeLiveInput({ requestedLiveInputSelection: lost.selection });
      } catch (error) {
        if (lastReplayKey === key) lastReplayKey = null;
        throw error;
      }
      return true;
    },
  };
}
