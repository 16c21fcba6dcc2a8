import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { accessSync, constants } from 'node:fs';
import { mkdir, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createFailure } from '../codedFailure';
import { readUnpackedName } from '../packedProgram';
import { compareDesktopUpdateVersions } from '../updateVersions';
import type { InstallerUpdater, UpdaterEvents, UpdaterOptions } from './installerUpdater';
import { createNextProgram, type StagedProgram } from './nextProgram';

/** People see a bar that moves; more often would only cost. */
const PROGRESS_EVERY_MS = 200;

/** Whether what runs unpacked in `appPath` still lies where it was started, in a folder that this user may change. */
export function canReplaceProgram(appPath: string, programPath = process.env.APPIMAGE ?? ''): boolean {
  try {
    accessSync(dirname(programPath), constants.W_OK);
    return readUnpackedName(programPath) === basename(appPath);
  } catch {
    return false;
  }
}

/** Replaces a program that is one executable file, which says in `APPIMAGE` where it lies. */
export function createAppImageUpdater(
  { app, provider, createRedirectFailure }: UpdaterOptions,
  { requestFetch = fetch, programPath = process.env.APPIMAGE ?? '' } = {},
): InstallerUpdater {
  const events = new EventEmitter<UpdaterEvents>();
  const stagingFolder = join(app.getPath('userData'), 'update');
  const clearStaging = () => rm(stagingFolder, { recursive: true, force: true, maxRetries: 10 });
  const next = createNextProgram(programPath, app.getPath('userData'));
  let staged: StagedProgram | null = null;

  async function download(cancellation: AbortController) {
    const [{ url, info }] = provider.resolveFiles(provider.getLatestVersion());
    const { signal } = cancellation;
    const response = await requestFetch(url, {
      headers: { 'accept-encoding': 'identity' },
      redirect: 'manual',
      signal,
    });
    if (response.status >= 300 && response.status < 400) throw createRedirectFailure();
    if (response.status !== 200 || !response.body) throw createFailure('update-native-error');

    // One download at a time, and none is worth keeping once there is another.
    await clearStaging();
    await next.remove();
    await mkdir(stagingFolder, { recursive: true, mode: 0o700 });
    const path = join(stagingFolder, `${randomUUID()}.AppImage`);
    const file = await open(path, 'wx', 0o600);
    const begunAt = performance.now();
    let reportedAt = begunAt;
    let transferred = 0;
    try {
      for await (const chunk of response.body) {
        transferred += chunk.length;
        if (transferred > info.size) throw createFailure('update-staged-file-invalid');
        await file.writeFile(chunk);
        const now = performance.now();
        if (now - reportedAt < PROGRESS_EVERY_MS && transferred < info.size) continue;
        reportedAt = now;
        events.emit('download-progress', {
          percent: (transferred / info.size) * 100,
          transferred,
          bytesPerSecond: (transferred / (now - begunAt)) * 1000,
        });
      }
      await file.sync();
    } catch (error) {
      await file.close();
      await rm(path, { force: true });
      throw error;
    }
    await file.close();
    staged = { path, sha512: info.sha512, size: info.size };
    return [path];
  }

  return {
    on: (name, listener) => void events.on(name, listener as never),
    off: (name, listener) => void events.off(name, listener as never),
    getStaged: () => staged,
    async check() {
      const feed = provider.getLatestVersion();
      return {
        isUpdateAvailable: compareDesktopUpdateVersions(feed.version, app.getVersion()) > 0,
        feed,
        cancellation: new AbortController(),
      };
    },
    download,
    requireProgram() {
      if (!canReplaceProgram(app.getAppPath(), programPath)) throw createFailure('update-program-moved');
    },
    findObstacle: (signal) => next.findObstacle(staged!, signal),
    quitAndInstall(_isSilent, startsAfterwards) {
      if (!staged) throw createFailure('update-stage-unavailable');
      next
        .takePlace(staged)
        // What stays there goes with the next download.
        .then(() => clearStaging().catch(() => {}))
        .then(() => {
          if (startsAfterwards) app.relaunch({ program: programPath, args: [] });
          app.quit();
        })
        .catch((error) => events.emit('error', error));
    },
  };
}
