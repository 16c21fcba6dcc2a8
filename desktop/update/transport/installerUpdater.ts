import type { Application, Events } from '#shell';
import type { NativeArtifact, NativeChannelFeed } from '../release/nativeTarget';

/** What an updater may never do by itself, and the one thing that it has to. */
export const UPDATER_SETTINGS = {
  downloadsAfterCheck: false,
  installsOnQuit: false,
  startsAfterInstall: true,
  allowsDowngrade: false,
  allowsWebInstaller: false,
  allowsDifferentialDownload: false,
} as const;

/** An updater's only source: it can name no other installer than the one that was verified. */
interface FixedProvider {
  getLatestVersion(): NativeChannelFeed;
  resolveFiles(feed: unknown): readonly [{ readonly url: string; readonly info: NativeArtifact }];
}

export interface UpdaterOptions {
  readonly app: Pick<Application, 'getVersion' | 'getAppPath' | 'getPath' | 'relaunch' | 'quit'>;
  readonly settings: typeof UPDATER_SETTINGS;
  readonly provider: FixedProvider;
  /** No redirect of a download is followed; it fails with this. */
  readonly createRedirectFailure: () => Error;
}

interface UpdaterCheck {
  readonly isUpdateAvailable: boolean;
  readonly feed: unknown;
  /** Ends the download that it is handed to. */
  readonly cancellation: AbortController;
}

export type UpdaterEvents = {
  error: [error: unknown];
  'download-progress': [
    progress: { readonly percent: number; readonly transferred: number; readonly bytesPerSecond: number },
  ];
};

/** Where an updater has put a downloaded installer. */
interface StagedInstaller {
  readonly path: string;
  /** Some installers come with a second file; none of ours does. */
  readonly packagePath?: string | null;
}

/** Replaces the program, in the way of one kind of installation. */
export interface InstallerUpdater extends Pick<Events<UpdaterEvents>, 'on' | 'off'> {
  getStaged(): StagedInstaller | null;
  check(): Promise<UpdaterCheck>;
  /** Gives the paths of what it has downloaded. */
  download(cancellation: AbortController): Promise<readonly string[]>;
  /** Refuses, before anything has ended for it, when the program is no longer where it would be replaced. */
  requireProgram?(): void;
  /** Lets the new program start for a moment, and says what keeps it from that, in words for people; null: nothing. */
  findObstacle?(signal: AbortSignal): Promise<string | null>;
  /** Either starts the installer, which ends the application, or raises "error". */
  quitAndInstall(isSilent: boolean, startsAfterwards: boolean): void;
}
