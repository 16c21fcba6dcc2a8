import { createFailure, readFailureCode } from '../codedFailure';
import type { InstallerUpdater } from './installerUpdater';

type Listener = (...values: unknown[]) => void;
const EVENTS = ['error', 'update-downloaded'] as const;
type NativeUpdaterEvent = (typeof EVENTS)[number];

/** The shell's own updater on macOS: one for the whole process, and older than any attempt. */
export interface NativeMacUpdater {
  on(event: NativeUpdaterEvent, listener: Listener): unknown;
  once(event: NativeUpdaterEvent, listener: Listener): unknown;
  removeListener(event: NativeUpdaterEvent, listener: Listener): unknown;
  listeners(event: NativeUpdaterEvent): readonly Listener[];
  setFeedURL(feed: unknown): void;
  checkForUpdates(): unknown;
  quitAndInstall(): unknown;
}

/** Hands a downloaded installer to the native updater. */
export interface LocalServer {
  close(closed: (error?: Error) => void): unknown;
  closeAllConnections?(): void;
}

export interface MacInstallerUpdater extends InstallerUpdater {
  nativeUpdater: NativeMacUpdater;
  server?: LocalServer | null;
}

/** One attempt's hold on the native updater, which ends with the attempt whatever the updater still does. */
export interface MacUpdaterGuard {
  readonly updater: MacInstallerUpdater;
  revoke(): void;
  closeServers(): Promise<void>;
  release(): void;
}

let owner: object | null = null;

const closeServer = (server: LocalServer) =>
  new Promise<void>((resolve, reject) => {
    server.close((error) => {
      if (error && readFailureCode(error) !== 'ERR_SERVER_NOT_RUNNING')
        reject(createFailure('update-native-proxy-undrained'));
      else resolve();
    });
    server.closeAllConnections?.();
  });

export function createDesktopMacUpdaterGuard({
  createUpdater,
  nativeUpdater,
  isCurrent,
  canInstall,
}: {
  createUpdater(): MacInstallerUpdater;
  readonly nativeUpdater: NativeMacUpdater;
  isCurrent(): boolean;
  canInstall(): boolean;
}): MacUpdaterGuard {
  if (owner) throw createFailure('update-native-generation-undrained');
  const self = {};
  owner = self;
  let isRevoked = false;
  const before = EVENTS.map((event) => [...nativeUpdater.listeners(event)]);
  const wrapped: { event: NativeUpdaterEvent; listener: Listener; wrapper: Listener }[] = [];
  const servers = new Set<LocalServer>();
  const permits = () => !isRevoked && isCurrent();

  function add(event: NativeUpdaterEvent, listener: Listener, isOnce: boolean) {
    const wrapper: Listener = (...values) => {
      if (isOnce) remove(event, listener);
      if (permits() && (event !== 'update-downloaded' || canInstall())) listener(...values);
    };
    wrapped.push({ event, listener, wrapper });
    nativeUpdater.on(event, wrapper);
    return facade;
  }

  function remove(event: NativeUpdaterEvent, listener: Listener) {
    const index = wrapped.findLastIndex((entry) => entry.event === event && entry.listener === listener);
    if (index !== -1) nativeUpdater.removeListener(event, wrapped.splice(index, 1)[0]!.wrapper);
    return facade;
  }

  const facade: NativeMacUpdater = {
    on: (event, listener) => add(event, listener, false),
    once: (event, listener) => add(event, listener, true),
    removeListener: remove,
    listeners: (event) => wrapped.filter((entry) => entry.event === event).map(({ listener }) => listener),
    setFeedURL(feed) {
      if (permits()) nativeUpdater.setFeedURL(feed);
    },
    checkForUpdates: () => (permits() && canInstall() ? nativeUpdater.checkForUpdates() : undefined),
    quitAndInstall: () => (permits() && canInstall() ? nativeUpdater.quitAndInstall() : undefined),
  };

  /** Takes off whatever has come since this guard began; gives it as it was. */
  function takeNewListeners() {
    return EVENTS.flatMap((event, index) => {
      const known = [...before[index]!];
      const added = nativeUpdater.listeners(event).filter((listener) => {
        const at = known.indexOf(listener);
        if (at !== -1) known.splice(at, 1);
        return at === -1;
      });
      for (const listener of added) nativeUpdater.removeListener(event, listener);
      return added.map((listener) => ({ event, listener }));
    });
  }

  function release() {
    isRevoked = true;
    for (const { event, wrapper } of wrapped.splice(0)) nativeUpdater.removeListener(event, wrapper);
    if (owner === self) owner = null;
  }

  try {
    const updater = createUpdater();
    if (updater.nativeUpdater !== nativeUpdater) throw createFailure('update-native-owner-mismatch');
    for (const { event, listener } of takeNewListeners()) facade.on(event, listener);
    updater.nativeUpdater = facade;
    let server = updater.server;
    if (server) servers.add(server);
    Object.defineProperty(updater, 'server', {
      configurable: false,
      enumerable: true,
      get: () => server,
      set(next: LocalServer | null | undefined) {
        server = next;
        if (next) servers.add(next);
      },
    });
    return Object.freeze({
      updater,
      revoke() {
        isRevoked = true;
      },
      async closeServers() {
        await Promise.all([...servers].map(closeServer));
      },
      release,
    });
  } catch (error) {
    takeNewListeners();
    release();
    throw error;
  }
}
