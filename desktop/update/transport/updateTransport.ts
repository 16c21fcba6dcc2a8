import type { DesktopUpdateInstallerKind, UpdateDownloadProgress } from '#shared';
import { createFailure, createWriteFailure, readFailureCode } from '../codedFailure';
import { type FetchFailures, fetchBytes } from '../release/fetchBytes';
import { deepFreeze, parseMetadataDocument } from '../release/metadataDocument';
import { sha256 } from '../release/metadataSignatures';
import {
  type NativeChannelFeed,
  type NativeTargetDescriptor,
  validateFeed,
  validateNativeTarget,
} from '../release/nativeTarget';
import { isBoundedDeadline } from '../release/releaseCatalog';
import { NATIVE_INSTALLERS } from '../updateSelection';
import { createAppImageUpdater } from './appImageUpdater';
import {
  type InstallerUpdater,
  UPDATER_SETTINGS,
  type UpdaterEvents,
  type UpdaterOptions,
} from './installerUpdater';
import {
  createDesktopMacUpdaterGuard,
  type MacInstallerUpdater,
  type MacUpdaterGuard,
  type NativeMacUpdater,
} from './macUpdaterGuard';
import { requireSameFile, type StagedFileIdentity, verifyFileBytes } from './stagedFile';

/** A downloaded installer that was verified, and the only way to start it. */
export interface StagedUpdateHandle {
  readonly targetId: string;
  readonly target: NativeTargetDescriptor;
  readonly filePath: string;
  readonly fileIdentity: StagedFileIdentity;
  readonly updater: Pick<InstallerUpdater, 'on' | 'off' | 'quitAndInstall'>;
  /** Reads the whole file again; without this the installer can't be started. */
  verifyBytes(): Promise<true>;
  /** Looks whether it is still the same file. */
  validateSync(): true;
  /** Lets it start for a moment, and says what keeps it from that, in words for people; null when nothing does. */
  findObstacle(signal: AbortSignal): Promise<string | null>;
}

/** Carries one installer from the release service to this disk, for one attempt. */
export interface DesktopUpdateTransport {
  check(): Promise<{ readonly targetId: string }>;
  download(options?: { readonly signal?: AbortSignal }): Promise<StagedUpdateHandle>;
  /** Revokes it for good. */
  cancel(): void;
  captureReady(): StagedUpdateHandle | null;
  /** Settles when nothing of it works any more. */
  dispose(): Promise<void>;
}

type UpdaterConstructors = Readonly<
  Partial<Record<DesktopUpdateInstallerKind, (options: UpdaterOptions) => InstallerUpdater>>
>;

/** Where there is none, people install by hand. */
const INSTALLER_UPDATERS: UpdaterConstructors = { appimage: createAppImageUpdater };

export interface UpdateTransportOptions {
  readonly target: NativeTargetDescriptor;
  readonly installerKind: DesktopUpdateInstallerKind;
  readonly app: UpdaterOptions['app'];
  readonly requestFetch?: typeof fetch;
  readonly updaterConstructors?: UpdaterConstructors;
  readonly nativeUpdater?: NativeMacUpdater;
  isCurrent?(): boolean;
  onProgress?(progress: UpdateDownloadProgress): void;
  onError?(error: Error): void;
  readonly timeoutMs?: number;
  readonly drainTimeoutMs?: number;
}

const FEED_LIMIT = 65_536;
const FEED_FAILURES: FetchFailures = {
  cancelled: 'update-transport-obsolete',
  timedOut: 'update-feed-timeout',
  unreachable: 'update-native-error',
  refused: 'update-feed-mismatch',
  tooLarge: 'update-feed-mismatch',
  wrongSize: 'update-feed-mismatch',
};

function toTransportFailure(error: unknown) {
  const code = readFailureCode(error);
  const isKnown = code === 'release-metadata-invalid' || /^update-[a-z-]{1,80}$/.test(code);
  return isKnown ? createFailure(code) : createWriteFailure(error, 'update-native-error');
}

const clamp = (value: number, highest: number) =>
  Number.isFinite(value) ? Math.min(Math.max(value, 0), highest) : 0;

export function createDesktopUpdateTransport({
  target: givenTarget,
  installerKind,
  app,
  requestFetch = fetch,
  updaterConstructors = INSTALLER_UPDATERS,
  nativeUpdater,
  isCurrent = () => true,
  onProgress = () => {},
  onError = () => {},
  timeoutMs = 8000,
  drainTimeoutMs = 5000,
}: UpdateTransportOptions): DesktopUpdateTransport {
  const installer = NATIVE_INSTALLERS[installerKind];
  const createUpdater = updaterConstructors[installerKind];
  if (!installer || !createUpdater) throw createFailure('update-native-unsupported');
  const target = deepFreeze(structuredClone(validateNativeTarget(givenTarget)));
  if (target.platform !== installer.platform || target.artifact.type !== installer.type)
    throw createFailure('update-native-unsupported');
  if (![timeoutMs, drainTimeoutMs].every(isBoundedDeadline))
    throw new TypeError('Update transport requires bounded deadlines.');

  const work = new AbortController();
  const pending = new Set<Promise<unknown>>();
  let updater: InstallerUpdater | null = null;
  let macGuard: MacUpdaterGuard | null = null;
  let downloadCancellation: AbortController | null = null;
  let handle: StagedUpdateHandle | null = null;
  let isChecked = false;
  let isRevoked = false;
  let isInstallArmed = false;
  let isVerifiedForInstall = false;
  let checking: ReturnType<DesktopUpdateTransport['check']> | null = null;
  let downloading: Promise<StagedUpdateHandle> | null = null;
  let disposal: Promise<void> | null = null;

  const isLive = () => !isRevoked && (isInstallArmed || isCurrent());
  function requireLive() {
    if (!isLive()) throw createFailure('update-transport-obsolete');
  }

  function track<Result>(promise: Promise<Result>): Promise<Result> {
    pending.add(promise);
    const settle = () => pending.delete(promise);
    promise.then(settle, settle);
    return promise;
  }

  async function fetchFeed() {
    const { url, size, sha256: digest } = target.channelFile;
    if (size > FEED_LIMIT) throw createFailure('update-feed-too-large');
    const bytes = await fetchBytes(url, {
      requestFetch,
      signal: work.signal,
      timeoutMs,
      maxBytes: FEED_LIMIT,
      expectedSize: size,
      failures: FEED_FAILURES,
    });
    if (sha256(bytes) !== digest) throw createFailure('update-feed-mismatch');
    return validateFeed(parseMetadataDocument(bytes, { maxBytes: FEED_LIMIT }), target);
  }

  const hearProgress = ({ percent, transferred, bytesPerSecond }: UpdaterEvents['download-progress'][0]) => {
    if (!isLive()) return;
    const total = target.artifact.size;
    onProgress(
      Object.freeze({
        percent: clamp(percent, 100),
        transferred: clamp(transferred, total),
        total,
        bytesPerSecond: clamp(bytesPerSecond, Number.MAX_VALUE),
      }),
    );
  };
  const hearError = () => {
    if (isLive()) onError(createFailure('update-native-error'));
  };

  function construct(feed: NativeChannelFeed): InstallerUpdater {
    const options: UpdaterOptions = {
      app,
      settings: UPDATER_SETTINGS,
      provider: {
        getLatestVersion() {
          requireLive();
          return structuredClone(feed);
        },
        resolveFiles(reported) {
          requireLive();
          validateFeed(reported, target);
          return [{ url: target.artifact.url, info: structuredClone(feed.files[0]) }];
        },
      },
      createRedirectFailure: () => createFailure('update-artifact-redirect'),
    };
    if (installerKind !== 'macos-zip') return createUpdater!(options);
    if (!nativeUpdater) throw createFailure('update-native-unsupported');
    macGuard = createDesktopMacUpdaterGuard({
      createUpdater: () => createUpdater!(options) as MacInstallerUpdater,
      nativeUpdater,
      isCurrent: isLive,
      canInstall() {
        try {
          return isInstallArmed && handle?.validateSync() === true;
        } catch {
          return false;
        }
      },
    });
    return macGuard.updater;
  }

  async function runCheck() {
    requireLive();
    const feed = await fetchFeed();
    requireLive();
    updater = construct(feed);
    updater.on('error', hearError);
    updater.on('download-progress', hearProgress);
    const found = await updater.check();
    requireLive();
    if (!found.isUpdateAvailable) throw createFailure('update-target-unavailable');
    validateFeed(found.feed, target);
    downloadCancellation = found.cancellation;
    isChecked = true;
    return Object.freeze({ targetId: target.targetId });
  }

  async function runDownload(signal?: AbortSignal) {
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel, { once: true });
    requireLive();
    const [filePath, ...others] = await updater!.download(downloadCancellation!);
    requireLive();
    if (!filePath || others.length > 0) throw createFailure('update-staged-file-invalid');
    requireStaged(filePath);
    const fileIdentity = await verifyFileBytes(filePath, target.artifact, work.signal);
    requireLive();
    handle = createHandle(filePath, fileIdentity);
    return handle;
  }

  function requireStaged(filePath: string) {
    const staged = updater?.getStaged();
    if (staged?.path !== filePath || staged.packagePath) throw createFailure('update-staged-file-invalid');
  }

  function createHandle(filePath: string, fileIdentity: StagedFileIdentity): StagedUpdateHandle {
    function validateSync(): true {
      requireLive();
      if (handle !== self) throw createFailure('update-stage-unavailable');
      requireStaged(filePath);
      requireSameFile(filePath, fileIdentity);
      updater!.requireProgram?.();
      return true;
    }

    async function verify(): Promise<true> {
      validateSync();
      await verifyFileBytes(filePath, target.artifact, work.signal, fileIdentity);
      validateSync();
      isVerifiedForInstall = true;
      return true;
    }

    const self: StagedUpdateHandle = Object.freeze({
      targetId: target.targetId,
      target,
      filePath,
      fileIdentity,
      updater: Object.freeze({
        on: updater!.on,
        off: updater!.off,
        quitAndInstall(isSilent: boolean, startsAfterwards: boolean) {
          requireLive();
          if (!handle) throw createFailure('update-stage-unavailable');
          handle.validateSync();
          if (isInstallArmed) throw createFailure('update-install-already-invoked');
          if (!isVerifiedForInstall) throw createFailure('update-install-unverified');
          isInstallArmed = true;
          updater!.quitAndInstall(isSilent, startsAfterwards);
        },
      }),
      validateSync,
      verifyBytes: () => track(verify()),
      async findObstacle(signal: AbortSignal) {
        validateSync();
        const trial = updater!.findObstacle?.(AbortSignal.any([signal, work.signal]));
        return trial ? track(trial) : null;
      },
    });
    return self;
  }

  function cancel() {
    isRevoked = true;
    handle = null;
    isVerifiedForInstall = false;
    macGuard?.revoke();
    work.abort();
    downloadCancellation?.abort();
  }

  async function drain() {
    cancel();
    let timer: NodeJS.Timeout | undefined;
    const settle = async () => {
      await macGuard?.closeServers();
      await Promise.allSettled(pending);
      await macGuard?.closeServers();
    };
    const expire = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(createFailure('update-native-generation-undrained')), drainTimeoutMs);
    });
    await Promise.race([settle(), expire]).finally(() => clearTimeout(timer));
    updater?.off('error', hearError);
    updater?.off('download-progress', hearProgress);
    macGuard?.release();
  }

  const failWithCode = (error: unknown) => {
    throw toTransportFailure(error);
  };

  return {
    check() {
      checking ??= track(runCheck().catch(failWithCode));
      return checking;
    },
    download({ signal } = {}) {
      // Too early is no attempt: the check may still come.
      if (!isChecked && isLive()) return Promise.reject(createFailure('update-check-required'));
      downloading ??= track(runDownload(signal).catch(failWithCode));
      return downloading;
    },
    cancel,
    captureReady: () => (isLive() ? handle : null),
    dispose() {
      disposal ??= drain().catch((error) => {
        disposal = null;
        throw error;
      });
      return disposal;
    },
  };
}
