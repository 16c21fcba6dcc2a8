import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createDeferred } from '#engine';
import { type DesktopUpdateInstallerKind, type DesktopUpdateStatus, UPDATE_MEMORY_LOST } from '#shared';
import { createDesktopUpdateOutputSafety } from './outputSafety';
import type { CatalogRelease, VerifiedReleaseCatalog } from './release/releaseCatalog';
import { createRelease } from './release/signedCatalog.fixture';
import type { StagedUpdateHandle, UpdateTransportOptions } from './transport/updateTransport';
import { createDesktopUpdateRuntime, type UpdateRuntimeOptions } from './updateRuntime';

const HOUR_MS = 3_600_000;
const settle = () => new Promise((resolve) => setTimeout(resolve, 5));

/** The real runtime and safety record; the output, the server and the installer follow the test. */
function open(options: Partial<UpdateRuntimeOptions> = {}) {
  let timeMs = Date.parse('2026-05-01T12:00:00.000Z');
  let releases: readonly unknown[] = [createRelease({ version: '1.7.0', buildId: '52.1' }).release];
  let disabled: readonly string[] = [];
  let revision = 0;
  let isLive = false;
  let safetyChanged = () => {};
  const locks = { isLocked: false };

  function createTransport({ target, isCurrent, onProgress }: Partial<UpdateTransportOptions>) {
    let arrive = (_: StagedUpdateHandle) => {};
    const arrival = new Promise<StagedUpdateHandle>((resolve) => (arrive = resolve));
    const findObstacle = vi.fn<StagedUpdateHandle['findObstacle']>(async () => null);
    const handle = { validateSync: () => true, findObstacle } as Partial<StagedUpdateHandle>;
    let isStaged = false;
    const transport = {
      findObstacle,
      onProgress: onProgress!,
      cancel: vi.fn(),
      dispose: vi.fn(async () => {}),
      check: async () => ({ targetId: target!.targetId }),
      download: () => arrival,
      captureReady: () => (isStaged && isCurrent!() ? handle : null),
      async finish() {
        isStaged = true;
        arrive(handle as StagedUpdateHandle);
        await settle();
      },
    };
    return transport;
  }
  const transports: ReturnType<typeof createTransport>[] = [];

  const check = vi.fn(async (): Promise<VerifiedReleaseCatalog> => {
    revision++;
    const issuedAt = new Date(timeMs).toISOString();
    const authorization = {
      revision,
      issuedAt,
      expiresAt: new Date(timeMs + 24 * HOUR_MS).toISOString(),
      verifiedAt: issuedAt,
      disabledNativeTargetIds: disabled,
    };
    return { releases: releases as readonly CatalogRelease[], authorization } as VerifiedReleaseCatalog;
  });
  const outputSafety = createDesktopUpdateOutputSafety();
  const setOwner = () =>
    outputSafety.setOwner({
      getUpdateWorkSafe: () => !isLive,
      subscribeUpdateWorkSafe(listener) {
        safetyChanged = () => listener(!isLive);
        return () => {};
      },
    });
  setOwner();
  const openExternal = vi.fn(async (url: string) => ({ ok: true as const, reason: null, url }));
  const runtime = createDesktopUpdateRuntime({
    build: { appVersion: '1.6.1', buildId: '51.1', gitSha: 'a'.repeat(40), platform: 'linux' },
    installerKind: 'appimage',
    catalog: { check, getCached: () => null },
    async createTransport(wish) {
      transports.push(createTransport(wish));
      return transports.at(-1) as never;
    },
    outputSafety,
    installCoordinator: {
      isLocked: () => locks.isLocked,
      restartToUpdate: async () => ({ ok: false, reason: 'update-ready-invalid' }),
    },
    openExternal,
    now: () => timeMs,
    ...options,
  });
  return {
    ...runtime,
    check,
    transports,
    locks,
    openExternal,
    outputSafety,
    setOwner,
    phase: () => runtime.getStatus().phase,
    pass: (ms: number) => (timeMs += ms),
    offer: (next: readonly unknown[], withdrawn: readonly string[] = []) => {
      releases = next;
      disabled = withdrawn;
    },
    async goLive(live: boolean) {
      isLive = live;
      safetyChanged();
      await settle();
    },
  };
}
let updates: ReturnType<typeof open>;
beforeEach(() => {
  updates = open();
});

describe('updates', () => {
  test('are found, fetched and made ready without anybody asking', async () => {
    const phases: string[] = [];
    updates.subscribe(({ phase }) => phases.at(-1) !== phase && phases.push(phase));
    await updates.start();
    await settle();
    updates.transports[0]!.onProgress({ percent: 50, transferred: 1, total: 2, bytesPerSecond: 1 });
    expect(updates.getStatus()).toMatchObject({
      phase: 'downloading',
      progress: { percent: 50 },
      canCancel: true,
      canRestart: false,
      update: { version: '1.7.0', releaseNotes: ['Brighter caustics.'] },
    });
    await updates.transports[0]!.finish();
    expect(phases).toEqual(['checking', 'downloading', 'verifying', 'ready-to-install']);
    expect(updates.getStatus()).toMatchObject({
      canRestart: true,
      canCancel: false,
      progress: null,
      error: null,
    });
    const ready = updates.getReady()!;
    expect(ready).toMatchObject({ acceptedIndexRevision: 2, target: { version: '1.7.0', buildId: '52.1' } });
    expect(updates.validateReady(ready)).toBe(true);
    expect(() => updates.validateReady({ ...ready })).toThrow('update-ready-invalid');
    updates.pass(300_001);
    expect(() => updates.validateReady(ready)).toThrow('update-ready-invalid');
    await updates.refreshAuthorization();
    expect(updates.validateReady(updates.getReady()!)).toBe(true);
    await updates.dispose();
    expect(updates.transports[0]!.dispose).toHaveBeenCalledOnce();
  });

  test('wait while an output is live, begin when it ends, and stop when it goes live again', async () => {
    await updates.goLive(true);
    await updates.start();
    await settle();
    expect(updates.transports).toHaveLength(0);
    expect(updates.getStatus()).toMatchObject({
      phase: 'waiting-for-safe-output',
      blockedReason: 'output-active',
      canCancel: true,
    });
    await updates.goLive(false);
    expect(updates.phase()).toBe('downloading');
    await updates.goLive(true);
    expect(updates.transports[0]!.cancel).toHaveBeenCalled();
    expect(updates.transports[0]!.dispose).toHaveBeenCalled();
    expect(updates.phase()).toBe('waiting-for-safe-output');
    await updates.transports[0]!.finish();
    expect(updates.phase()).toBe('waiting-for-safe-output');

    await updates.goLive(false);
    await updates.transports[1]!.finish();
    await updates.goLive(true);
    expect(updates.getStatus()).toMatchObject({ phase: 'ready-to-install', canRestart: false });
    expect(() => updates.validateReady(updates.getReady()!)).toThrow('update-ready-invalid');
    expect(updates.validateReady(updates.getReady()!, { final: true })).toBe(true);
    await updates.goLive(false);
    expect(updates.getStatus()).toMatchObject({ phase: 'ready-to-install', canRestart: true });
    updates.outputSafety.setOwner(null);
    expect(updates.getStatus().canRestart).toBe(false);
    updates.setOwner();
    expect(updates.getStatus().canRestart).toBe(true);
  });

  test('come also when an output was live for a moment, just as the installer was being verified', async () => {
    await updates.start();
    await settle();
    const answer = updates.check.getMockImplementation()!;
    const { promise, resolve } = createDeferred<void>();
    updates.check.mockImplementationOnce(() => promise.then(answer));
    await updates.transports[0]!.finish();
    expect(updates.phase()).toBe('verifying');
    await updates.goLive(true);
    await updates.goLive(false);
    resolve();
    await settle();
    expect(updates.phase()).toBe('downloading');
    await updates.transports[1]!.finish();
    expect(updates.phase()).toBe('ready-to-install');
  });

  test('say what keeps a new version from starting, and leave a show the whole machine', async () => {
    await updates.start();
    await settle();
    await updates.transports[0]!.finish();
    const { findObstacle } = updates.transports[0]!;
    await updates.requireStart();
    findObstacle.mockResolvedValueOnce('It needs more.');
    await expect(updates.requireStart()).rejects.toThrow('update-ready-invalid');
    expect(updates.getStatus().installObstacle).toBe('It needs more.');

    let isWanted = true;
    findObstacle.mockImplementationOnce(async (signal) => {
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      isWanted = false;
      throw signal.reason;
    });
    const trial = expect(updates.requireStart()).rejects.toThrow('aborted');
    expect(isWanted).toBe(true);
    await updates.goLive(true);
    await trial;
    expect(updates.reportInstallFailure()).toBe(false);
    const untouched = { phase: 'ready-to-install', installObstacle: null, installRecoveryRequired: false };
    expect(updates.getStatus()).toMatchObject({ ...untouched, canRestart: false });
    await updates.goLive(false);
    expect(updates.getStatus().canRestart).toBe(true);

    findObstacle.mockClear();
    const answered = updates.refreshAuthorization();
    await updates.goLive(true);
    await updates.goLive(false);
    await answered;
    await expect(updates.requireStart()).rejects.toThrow('aborted');
    expect(findObstacle).not.toHaveBeenCalled();
    expect(updates.reportInstallFailure()).toBe(false);
    await updates.refreshAuthorization();
    await updates.requireStart();
    updates.locks.isLocked = true;
    await updates.goLive(true);
    expect(updates.reportInstallFailure()).toBe(true);
  });

  test('that people cancel come back only when people ask', async () => {
    await updates.start();
    await settle();
    expect(updates.cancelDownload().phase).toBe('available');
    await updates.goLive(true);
    await updates.goLive(false);
    updates.pass(7 * HOUR_MS);
    await updates.onResume();
    await settle();
    expect(updates.transports).toHaveLength(1);
    await Promise.all([updates.checkNow(), updates.checkNow()]);
    await settle();
    expect(updates.check).toHaveBeenCalledTimes(3);
    expect(updates.transports).toHaveLength(2);
  });

  test('are dropped by a failed check, a withdrawal or a newer release', async () => {
    await updates.start();
    await settle();
    await updates.transports[0]!.finish();
    updates.check.mockRejectedValueOnce(new Error('offline'));
    expect(await updates.checkNow()).toMatchObject({
      phase: 'error',
      error: 'update-check-failed',
      canRestart: false,
      update: { version: '1.7.0' },
    });
    const lost = Object.assign(new Error('no keyring'), { code: 'release-trust-store-unavailable' });
    updates.check.mockRejectedValueOnce(lost);
    expect(await updates.checkNow()).toMatchObject({ phase: 'error', error: UPDATE_MEMORY_LOST });
    await updates.checkNow();
    await settle();
    const newer = createRelease({ version: '1.8.0', buildId: '53.1' });
    updates.offer([newer.release]);
    await updates.checkNow();
    await settle();
    expect(updates.transports[1]!.cancel).toHaveBeenCalled();
    updates.offer([newer.release], [newer.target.targetId]);
    expect(await updates.checkNow()).toMatchObject({
      phase: 'manual-only',
      blockedReason: 'target-withdrawn',
    });
    expect(updates.transports[2]!.cancel).toHaveBeenCalled();
    updates.pass(24 * HOUR_MS);
    expect(updates.getStatus().stale).toBe(true);
  });

  test('are looked for after a sleep only when a check is due', async () => {
    await updates.onResume();
    expect(updates.check).not.toHaveBeenCalled();
    await updates.start();
    updates.pass(5 * HOUR_MS);
    await updates.onResume();
    expect(updates.check).toHaveBeenCalledTimes(1);
    updates.pass(HOUR_MS);
    await updates.onResume();
    expect(updates.check).toHaveBeenCalledTimes(2);
  });

  test('never touch a transport that doesn’t end', async () => {
    await updates.start();
    await settle();
    updates.transports[0]!.dispose.mockRejectedValue(new Error('stuck'));
    updates.cancelDownload();
    await updates.checkNow();
    await settle();
    expect(updates.getStatus()).toMatchObject({ phase: 'error', error: 'update-transport-undrained' });
    expect(updates.transports).toHaveLength(1);
    await expect(updates.dispose()).rejects.toMatchObject({ code: 'update-transport-undrained' });
  });

  test('stand still while one is installed, and tell when that failed', async () => {
    await updates.start();
    await settle();
    await updates.transports[0]!.finish();
    const ready = updates.getReady();
    updates.locks.isLocked = true;
    await updates.checkNow();
    updates.cancelDownload();
    await updates.goLive(true);
    expect(updates.check).toHaveBeenCalledTimes(2);
    expect(updates.getReady()).toBe(ready);
    expect(updates.getStatus()).toMatchObject({ phase: 'ready-to-install', canRestart: false });

    updates.locks.isLocked = false;
    await updates.goLive(false);
    expect(await updates.restartToUpdate()).toMatchObject({ ok: false });
    expect(updates.getStatus()).toMatchObject({
      phase: 'error',
      error: 'update-install-failed',
      installRecoveryRequired: true,
    });
    expect(updates.transports[0]!.dispose).toHaveBeenCalled();
    // From then on, newer ones come only when people ask, too.
    updates.offer([createRelease({ version: '1.8.0', buildId: '53.1' }).release]);
    updates.pass(7 * HOUR_MS);
    await updates.onResume();
    await settle();
    expect(updates.getStatus()).toMatchObject({ phase: 'available', selectedVersion: '1.8.0' });
    expect(updates.transports).toHaveLength(1);
  });

  test('don’t come by themselves after an installation that never arrived', async () => {
    const reconciliation = { outcome: 'failed', reason: null, suppressAutomaticNativeWork: true } as const;
    await updates.start({ suppressAutomaticNativeWork: true, reconciliation });
    await settle();
    expect(updates.getStatus()).toMatchObject({ phase: 'available', installRecoveryRequired: true });
    expect(updates.transports).toHaveLength(0);
    await updates.checkNow();
    await settle();
    await updates.transports[0]!.finish();
    expect(updates.getStatus()).toMatchObject({ phase: 'ready-to-install', installRecoveryRequired: false });
  });

  test.each<[DesktopUpdateInstallerKind, string, string | null]>([
    ['appimage', 'linux', 'Tessel.AppImage'],
    ['unsupported', 'linux', 'Tessel.AppImage'],
    ['deb', 'linux', null],
    ['unsupported', 'win32', null],
  ])('lead people on %s, %s to %s', async (installerKind, platform, file) => {
    const build = { appVersion: '1.6.1', buildId: '51.1', gitSha: 'a'.repeat(40), platform };
    updates = open({ installerKind, build, downloadPage: 'https://tessel.example/download' });
    await updates.start();
    expect(await updates.openManualDownload()).toEqual(
      file ? { ok: true, reason: null } : { ok: false, reason: 'download-unavailable' },
    );
    if (file) expect(updates.openExternal.mock.calls[0]![0]).toContain(file);
    updates.reportInstallFailure();
    expect(await updates.openManualDownload()).toMatchObject({ ok: true });
  });

  test('don’t exist for a build without a catalog', async () => {
    const setIntervalImpl = vi.fn() as never;
    updates = open({ catalog: null, setIntervalImpl });
    const statuses: DesktopUpdateStatus[] = [
      await updates.start(),
      await updates.checkNow(),
      updates.cancelDownload(),
    ];
    for (const status of statuses) expect(status).toMatchObject({ phase: 'unconfigured', configured: false });
    expect(setIntervalImpl).not.toHaveBeenCalled();
  });
});
