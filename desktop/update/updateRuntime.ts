import type {
  DesktopPublicConfig,
  DesktopUpdateInstallerKind,
  DesktopUpdateRestartResult,
  DesktopUpdateStatus,
  ManualDownloadResult,
  UpdateOperations,
} from '#shared';
import { LINKS, UPDATE_DISK_FULL, UPDATE_MEMORY_LOST } from '#shared';
import type { ExternalUrlDecision } from '../rules/allowedExternalUrl';
import type { UpdateReconciliation } from './attemptRecord';
import { createFailure, readFailureCode } from './codedFailure';
import type { DesktopUpdateInstallCoordinator } from './installCoordinator';
import type { UpdateWorkSafetyOwner } from './outputSafety';
import type { UpdateInstallHooks } from './readyRecord';
import { canonicalDocumentBytes } from './release/metadataDocument';
import { sha256 } from './release/metadataSignatures';
import type { DesktopUpdateCatalog } from './release/releaseCatalog';
import type { DesktopUpdateTransport, UpdateTransportOptions } from './transport/updateTransport';
import { createTransportRetirement } from './transportRetirement';
import {
  isAuthorized,
  NO_UPDATES_KNOWN,
  readDownload,
  readPhase,
  readProgress,
  readReady,
  reduceUpdateLifecycle,
  type UpdateLifecycleEvent,
} from './updateLifecycle';
import { type DesktopUpdateSelection, findManualInstaller, selectDesktopUpdate } from './updateSelection';

/** The one owner of update work. It never installs by itself, and does nothing that could disturb a show. */
export interface DesktopUpdateRuntime
  extends UpdateInstallHooks,
    Pick<UpdateOperations, 'checkNow' | 'restartToUpdate' | 'openManualDownload'> {
  getStatus(): DesktopUpdateStatus;
  subscribe(listener: (status: DesktopUpdateStatus) => void): () => void;
  start(options?: {
    readonly suppressAutomaticNativeWork?: boolean;
    readonly reconciliation?: UpdateReconciliation;
  }): Promise<DesktopUpdateStatus>;
  onResume(): Promise<DesktopUpdateStatus>;
  cancelDownload(): DesktopUpdateStatus;
  /** False when a show has ended the installation: then nothing has failed. */
  reportInstallFailure(): boolean;
  dispose(): Promise<void>;
}

export interface UpdateRuntimeOptions {
  readonly build: Pick<DesktopPublicConfig, 'appVersion' | 'buildId' | 'gitSha' | 'platform'>;
  readonly installerKind: DesktopUpdateInstallerKind;
  /** Null: this build has none, and never asks. */
  readonly catalog: DesktopUpdateCatalog | null;
  createTransport(
    options: Pick<
      UpdateTransportOptions,
      'target' | 'installerKind' | 'isCurrent' | 'onProgress' | 'onError'
    >,
  ): Promise<DesktopUpdateTransport>;
  readonly outputSafety: UpdateWorkSafetyOwner;
  readonly installCoordinator: Pick<DesktopUpdateInstallCoordinator, 'isLocked' | 'restartToUpdate'>;
  openExternal(address: string): Promise<ExternalUrlDecision>;
  readonly downloadPage?: string | null;
  now?(): number;
  readonly setIntervalImpl?: typeof setInterval;
  readonly clearIntervalImpl?: typeof clearInterval;
}

const SIX_HOURS = 21_600_000;
/** What people can do something about. The trust store says in three ways that it can't tell what was accepted last. */
const CHECK_ERRORS: Readonly<Record<string, string>> = {
  'release-trust-store-unavailable': UPDATE_MEMORY_LOST,
  'release-trust-state-missing': UPDATE_MEMORY_LOST,
  'release-trust-state-corrupt': UPDATE_MEMORY_LOST,
  [UPDATE_DISK_FULL]: UPDATE_DISK_FULL,
};
const DOWNLOAD_ERRORS: readonly string[] = ['update-transport-undrained', UPDATE_DISK_FULL];
const CANCELLABLE: readonly string[] = ['waiting-for-safe-output', 'downloading', 'verifying'];

/** What works for one installer, from its download until nobody wants it any more. */
interface Download {
  readonly generation: number;
  transport: DesktopUpdateTransport | null;
}

export function createDesktopUpdateRuntime({
  build,
  installerKind,
  catalog,
  createTransport,
  outputSafety,
  installCoordinator,
  openExternal,
  downloadPage = LINKS.downloadPage || null,
  now = Date.now,
  setIntervalImpl = setInterval,
  clearIntervalImpl = clearInterval,
}: UpdateRuntimeOptions): DesktopUpdateRuntime {
  const currentVersion = build.appVersion || '0.0.0';
  const { buildId, gitSha } = build;
  const { isLocked } = installCoordinator;
  const isSafe = outputSafety.getUpdateWorkSafe;
  const listeners = new Set<(status: DesktopUpdateStatus) => void>();
  const retirement = createTransportRetirement();
  const life = new AbortController();

  let state = NO_UPDATES_KNOWN;
  let checking: Promise<void> | null = null;
  let download: Download | null = null;
  /** What people have begun with "Restart to update". A show ends it, which needs the whole machine. */
  let attempt = new AbortController();
  let starting: Promise<DesktopUpdateStatus> | null = null;
  let disposal: Promise<void> | null = null;

  function getStatus(): DesktopUpdateStatus {
    const { authorization, selection, checkedAtMs, error, installRecoveryRequired, installObstacle } = state;
    const selected = selection?.selected ?? null;
    const phase = catalog ? readPhase(state) : 'unconfigured';
    const isExpired = authorization !== null && now() >= Date.parse(authorization.expiresAt);
    return Object.freeze({
      provider: 'release-catalog',
      phase,
      configured: catalog !== null,
      currentVersion,
      buildId,
      gitSha,
      installerKind,
      deliveryKind: selection?.nativeTarget ? 'native' : 'manual',
      latestVersion: selection?.latest?.version ?? null,
      selectedVersion: selected?.version ?? null,
      update: selected && {
        version: selected.version,
        releaseNotes: selected.releaseNotes,
        publishedAt: selected.publishedAt,
      },
      checkedAt: checkedAtMs === null ? null : new Date(checkedAtMs).toISOString(),
      installRecoveryRequired,
      installObstacle,
      downloadPage,
      blockedReason: error ?? selection?.blockedReason ?? (isSafe() ? null : 'output-active'),
      error,
      stale: isExpired,
      progress: readProgress(state),
      canCancel: CANCELLABLE.includes(phase) && !isLocked(),
      canRestart: readReady(state) !== null && isSafe() && !isExpired && !isLocked(),
    });
  }

  function publish() {
    const status = getStatus();
    for (const listener of [...listeners]) listener(status);
    return status;
  }

  // --------------------------------------------------------------------------------- what happens, and what is done

  /** Nothing changes but here: the lifecycle says what is wanted now, and what is missing of that begins. */
  function happen(event: UpdateLifecycleEvent): DesktopUpdateStatus {
    if (disposal) return getStatus();
    // An installation works with what is there, so that all stays as it is until it has failed.
    if (isLocked() && event.type !== 'install-failed') return publish();
    state = reduceUpdateLifecycle(state, event);
    if (catalog && state.check && !checking) checking = runCheck(catalog);
    const generation = readDownload(state);
    if (generation !== (download?.generation ?? null)) {
      retire();
      if (generation !== null) {
        download = { generation, transport: null };
        runDownload(download, state.selection!);
      }
    }
    return publish();
  }

  function retire() {
    // The installation still reads from it.
    if (isLocked()) return;
    if (download?.transport) retirement.retire(download.transport);
    download = null;
  }

  async function runCheck({ check }: DesktopUpdateCatalog) {
    let answer: UpdateLifecycleEvent;
    try {
      const { releases, authorization } = await check({ signal: life.signal });
      const { disabledNativeTargetIds } = authorization;
      const offer = { releases, currentVersion, installerKind, disabledNativeTargetIds };
      const selection = selectDesktopUpdate(offer);
      answer = { type: 'checked', authorization, selection, atMs: now(), isOutputSafe: isSafe() };
    } catch (failure) {
      const error = CHECK_ERRORS[readFailureCode(failure)] ?? 'update-check-failed';
      answer = { type: 'check-failed', error };
    }
    checking = null;
    happen(answer);
  }

  async function requestCheck(wish: { readonly mayDownload: boolean; readonly byPeople?: boolean }) {
    if (!catalog || disposal || isLocked()) return getStatus();
    happen({ type: 'check-wanted', ...wish });
    await checking;
    return getStatus();
  }

  /** Whatever it has waited for, it may no longer be wanted. Then it fails, and nobody hears of that. */
  async function runDownload(own: Download, { selected, nativeTarget }: DesktopUpdateSelection) {
    const { generation } = own;
    const isWanted = () => download === own && !disposal;
    function requireWanted() {
      if (!isWanted()) throw createFailure('update-transport-obsolete');
    }
    try {
      await retirement.whenDone();
      requireWanted();
      const transport = await createTransport({
        target: nativeTarget!,
        installerKind,
        isCurrent: isWanted,
        onProgress: (progress) => happen({ type: 'progressed', generation, progress }),
        onError: () => happen({ type: 'download-failed', generation, error: 'update-download-failed' }),
      });
      if (!isWanted()) return retirement.retire(transport);
      own.transport = transport;
      await transport.check();
      requireWanted();
      const handle = await transport.download();
      requireWanted();
      happen({ type: 'downloaded', generation });
      // The maker may have taken it back meanwhile. A check that runs already may have been answered before.
      await checking;
      requireWanted();
      await requestCheck({ mayDownload: false });
      requireWanted();
      if (!isAuthorized(state, now()))
        return void happen({ type: 'download-failed', generation, error: null });
      if (transport.captureReady() !== handle || !handle.validateSync())
        throw createFailure('update-stage-changed');
      const { revision, verifiedAt } = state.authorization!;
      const record = Object.freeze({
        generation,
        targetId: nativeTarget!.targetId,
        descriptorHash: sha256(canonicalDocumentBytes(nativeTarget)),
        acceptedIndexRevision: revision,
        verifiedAt,
        source: { version: currentVersion, gitSha, buildId },
        target: { version: selected!.version, ...selected!.provenance! },
        handle,
      });
      happen({ type: 'ready', generation, record });
    } catch (failure) {
      const code = readFailureCode(failure);
      const error = DOWNLOAD_ERRORS.includes(code) ? code : 'update-download-failed';
      happen({ type: 'download-failed', generation, error });
    }
  }

  function followSafety() {
    if (!isSafe() && !isLocked()) attempt.abort();
    happen({ type: isSafe() ? 'output-ended' : 'output-began' });
  }

  // ------------------------------------------------------------------------------------------------ what people do

  async function openManualDownload(): Promise<ManualDownloadResult> {
    const { selection, installRecoveryRequired, error } = state;
    const release = selection?.selected ?? selection?.latest;
    const address =
      findManualInstaller(release?.artifacts, installerKind, build.platform) ??
      (installRecoveryRequired || error === UPDATE_MEMORY_LOST ? downloadPage : null);
    if (!address) return { ok: false, reason: 'download-unavailable' };
    const { ok, reason } = await openExternal(address);
    if (!ok) throw new Error(`External URL blocked: ${reason}`);
    return { ok, reason: null };
  }

  function reportInstallFailure() {
    // Nothing has failed when a show has begun meanwhile: it is as ready as before.
    if (!catalog || attempt.signal.aborted) return false;
    happen({ type: 'install-failed' });
    return true;
  }

  async function restartToUpdate(): Promise<DesktopUpdateRestartResult> {
    const result = await installCoordinator.restartToUpdate();
    if (!result.ok) reportInstallFailure();
    return result;
  }

  // --------------------------------------------------------------------------------------------------------- life

  async function begin({
    suppressAutomaticNativeWork: isSuppressed = false,
    reconciliation,
  }: Parameters<DesktopUpdateRuntime['start']>[0] = {}) {
    if (catalog) {
      const stopFollowing = outputSafety.subscribeUpdateWorkSafe(followSafety);
      const timer = setIntervalImpl(() => requestCheck({ mayDownload: true }), SIX_HOURS);
      timer.unref?.();
      life.signal.addEventListener('abort', () => {
        stopFollowing();
        clearIntervalImpl(timer);
      });
    }
    const installRecoveryRequired = isSuppressed && reconciliation?.outcome !== 'arrived';
    const leftToPeople = isSuppressed ? 'every-version' : 'nothing';
    happen({ type: 'started', after: { installRecoveryRequired, leftToPeople } });
    await checking;
    return getStatus();
  }

  async function end() {
    life.abort();
    listeners.clear();
    retire();
    await checking;
    await retirement.whenDone();
  }

  return {
    getStatus,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    start(options) {
      if (disposal) return Promise.resolve(getStatus());
      starting ??= begin(options);
      return starting;
    },
    checkNow: () => requestCheck({ mayDownload: true, byPeople: true }),
    async onResume() {
      const { checkedAtMs } = state;
      const isDue = checkedAtMs === null || now() - checkedAtMs >= SIX_HOURS;
      return starting && isDue ? requestCheck({ mayDownload: true }) : getStatus();
    },
    cancelDownload: () => happen({ type: 'cancelled' }),
    restartToUpdate,
    reportInstallFailure,
    openManualDownload,
    getReady: () => readReady(state),
    async refreshAuthorization() {
      attempt = new AbortController();
      if (!isSafe()) attempt.abort();
      await requestCheck({ mayDownload: false });
      if (!readReady(state) || !isAuthorized(state, now()))
        throw createFailure('update-authorization-unavailable');
    },
    async requireStart() {
      const { signal } = attempt;
      signal.throwIfAborted();
      happen({ type: 'start-tried', obstacle: null });
      const obstacle = await readReady(state)!.handle.findObstacle(signal);
      happen({ type: 'start-tried', obstacle });
      if (obstacle !== null) throw createFailure('update-ready-invalid');
    },
    validateReady(captured, { final = false } = {}) {
      const isValid =
        captured === readReady(state) &&
        isAuthorized(state, now()) &&
        download?.transport?.captureReady() === captured.handle &&
        (final || isSafe()) &&
        captured.handle.validateSync();
      if (!isValid) throw createFailure('update-ready-invalid');
      return true;
    },
    dispose() {
      disposal ??= Promise.resolve().then(end);
      return disposal;
    },
  };
}
