// What a desktop shell can do for Tessel, and the one way to get one. Everything that knows how it is done (an
// installed browser, its flags, sockets) stays behind this door, so that another shell could take its place.
export { createShell } from './chromium/shell';
export { connectToParent } from './chromium/utility/parentConnection';
export type { MessageBoxOptions } from './messageBoxOptions';

import type { MessageBoxOptions } from './messageBoxOptions';

/** The names the product knows platforms by. Unpackaged runs may set another one in `TESSEL_PLATFORM`. */
export type PlatformName = 'darwin' | 'win32' | 'linux';

/** Raises named events. A listener is removed by handing in the same function again. */
export interface Events<Table extends Record<string, readonly unknown[]>> {
  on<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
  once<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
  off<Name extends keyof Table>(name: Name, listener: (...values: Table[Name]) => void): void;
}

/** An event that announces something which doesn't happen when a listener holds it back in the same turn. */
export interface CancelableEvent {
  preventDefault(): void;
}

/** What a program tells its shell once, before anything starts. */
export interface ShellOptions {
  /**
   * The folder of the built pages. Product code names pages by file addresses inside it; the shell serves them
   * under one secure origin that never changes, and gives every address back as a file address.
   */
  readonly pagesFolder: string;
}

/**
 * One running desktop shell. Making one starts nothing: the program's load code still names the application,
 * moves its data folder and adds switches. "ready" comes once that code has run to its end.
 */
export interface Shell {
  readonly platform: PlatformName;
  readonly app: Application;
  readonly channels: ChannelRegistry;
  readonly sessions: PageSessions;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly powerMonitor: PowerMonitor;
  readonly powerSaveBlocker: PowerSaveBlocker;
  readonly contentTracing: ContentTracing;
  /** Returns at once; the page is loaded by `loadURL`. */
  createWindow(options: WindowOptions): AppWindow;
  /** Every window that isn't destroyed, the oldest first. */
  getAllWindows(): readonly AppWindow[];
  /** The menu people open with Alt or F10, or that the platform shows by itself. Null takes it away. */
  setApplicationMenu(template: readonly MenuItem[] | null): void;
  /** Two connected ports: keep one, send the other to a page or a utility process. */
  createPortPair(): readonly [Port, Port];
  /** Starts another script as a process of its own. A start that fails at once throws. */
  forkUtility(entryPath: string, options: UtilityOptions): UtilityProcess;
  /** Hands an address to the system's own browser. The caller has decided that it may be opened. */
  openExternal(address: string): Promise<void>;
  /** Shows a file in the system's file manager. */
  showItemInFolder(path: string): Promise<void>;
}

// ---------------------------------------------------------------------------------------------------- application

export type AppEvents = {
  /** Once, after the load code has run to its end. Windows can be made from here on. */
  ready: [];
  /** People opened the running application again, from the dock (macOS only). */
  activate: [];
  /** Another launch found the lock taken and ends; its arguments, and what it gave with its request. */
  'second-instance': [argv: readonly string[], data: Readonly<Record<string, unknown>>];
  /** Every `quit()` raises it, and ends nothing when it is held back. */
  'before-quit': [event: CancelableEvent];
  /** The last window has closed. The application goes on until somebody calls `quit()`. */
  'window-all-closed': [];
  /** A page's or a utility's process ended when it should not have. */
  'child-process-gone': [details: ProcessGoneDetails];
  /** A page exists and can't navigate yet: the moment to attach its rules. */
  'page-created': [page: Page];
};

/** Why a process is no more, as far as the system told. */
export interface ProcessGoneDetails {
  readonly type: string;
  readonly reason: 'crashed' | 'killed' | 'oom' | 'abnormal-exit' | 'launch-failed';
  readonly exitCode: number;
  readonly name?: string;
  readonly serviceName?: string;
}

export type AppFolder = 'home' | 'appData' | 'userData' | 'temp';

/** The program itself: its name, folders and switches, and its life from "ready" to the end. */
export interface Application extends Events<AppEvents> {
  readonly isPackaged: boolean;
  getVersion(): string;
  /** The name it runs under; the data folder follows it unless that was set by itself. */
  getName(): string;
  setName(name: string): void;
  /** The folder that holds package.json and `build/`. */
  getAppPath(): string;
  getPath(folder: AppFolder): string;
  /** Before "ready" only; makes the folder when it is missing. */
  setPath(folder: 'userData', path: string): void;
  /** Adds a switch to the browser's command line, or replaces it. Before "ready" only. */
  appendSwitch(name: string, value?: string): void;
  /** The value of a switch as set by `appendSwitch` or given at this launch; empty without one. */
  getSwitchValue(name: string): string;
  /** Windows groups taskbar entries by it; elsewhere it does nothing. */
  setAppUserModelId(id: string): void;
  /**
   * One application per data folder. False: another one runs; it is told of this launch, and this process should
   * quit. The lock is given back by itself, once the browser no longer uses the data folder.
   */
  requestSingleInstanceLock(data?: Readonly<Record<string, unknown>>): boolean;
  /** Asks to end: "before-quit", then every window's "close", then the end with exit code 0. Never inside the call. */
  quit(): void;
  /** Ends now, asking nobody; the browser follows by itself. */
  exit(code?: number): void;
  /** Once this process has ended, the application starts again with exactly these arguments. */
  relaunch(options?: { readonly args?: readonly string[] }): void;
  /** Every process of the application: this one, the browser's, and the utilities. */
  getProcesses(): Promise<readonly ProcessMetrics[]>;
}

/** One process of the application, and the memory it holds in kilobytes as far as the system tells. */
export interface ProcessMetrics {
  readonly pid: number;
  readonly type: string;
  readonly memory: {
    readonly workingSetSize: number;
    readonly peakWorkingSetSize: number;
    readonly privateBytes: number;
  } | null;
}

// --------------------------------------------------------------------------------------------------------- windows

export interface WindowOptions {
  /** Size of the page, without the window's frame. */
  readonly width: number;
  readonly height: number;
  /** Seen until the page paints. */
  readonly backgroundColor: string;
  /** A PNG file for the window and its taskbar entry; without one, what the page names. */
  readonly icon?: string;
  /** False: the window exists and its page runs at full speed, but nobody ever sees either. True by default. */
  readonly show?: boolean;
  readonly bridge?: PageBridge;
}

/**
 * The script that builds what a page may use of the main process. It runs at the start of every document of the
 * window's top frame, before any page script and out of its reach, and talks through `#shell/page`.
 */
export interface PageBridge {
  /** A built classic script: `bridges/main.js` beside the main program. */
  readonly scriptPath: string;
  /** Plain data that the script finds as `page.values`. */
  readonly values?: Readonly<Record<string, unknown>>;
}

export type WindowEvents = {
  /** Somebody wants the window closed: its button, a key, `close()` or `quit()`. */
  close: [event: CancelableEvent];
  /** The page has unloaded and its storage is safe; `isDestroyed()` is true by now. */
  closed: [];
  /** Once for each actual change, whoever caused it. */
  'enter-full-screen': [];
  'leave-full-screen': [];
};

/** One window on the desktop with one page in it. */
export interface AppWindow extends Events<WindowEvents> {
  readonly page: Page;
  /** Loads a page entry; not subject to the page's own navigation rules. Settles when it has loaded, or fails. */
  loadURL(address: string): Promise<void>;
  /** Raises "close", and closes unless that is held back. */
  close(): void;
  isDestroyed(): boolean;
  isMinimized(): boolean;
  isVisible(): boolean;
  restore(): void;
  show(): void;
  focus(): void;
  /** What was asked for last, even while the window is still on its way there. */
  isFullScreen(): boolean;
  setFullScreen(fullscreen: boolean): void;
}

// ----------------------------------------------------------------------------------------------------------- pages

export type PageEvents = {
  /**
   * The page itself wants to go elsewhere: a link, a location change, a reload. Held back, the page stays as it is.
   * Fragment changes and `loadURL` never raise it.
   */
  'will-navigate': [event: CancelableEvent, address: string];
  'did-start-navigation': [details: { readonly isMainFrame: boolean; readonly isSameDocument: boolean }];
  'did-finish-load': [];
  /** The page's process crashed or was killed. The window stays and offers people to reload it. */
  'process-gone': [details: { readonly reason: ProcessGoneDetails['reason']; readonly exitCode: number }];
  destroyed: [];
};

/** What a window shows, the same object for the window's whole life, through reloads and crashes. */
export interface Page extends Events<PageEvents> {
  /** The top frame, the same object for the page's whole life. */
  readonly mainFrame: Frame;
  isDestroyed(): boolean;
  /**
   * One message to the top frame's bridge. Nobody listening, or no live page: it is lost, which is no error.
   * Ports in the list belong to the page from then on.
   */
  send(channel: string, payload?: unknown, ports?: readonly Port[]): void;
  /** Judges each new window that page code asks for. None ever opens; the rule may open the address outside. */
  setWindowOpenHandler(handler: ((address: string) => void) | null): void;
  /** Loads the same address anew. */
  reload(): void;
}

/** A document's place in a page: the top frame, or one embedded in it. */
export interface Frame {
  /** The address it shows now, as the browser reports it. */
  readonly url: string;
}

// -------------------------------------------------------------------------------------------------------- channels

/** Who sent a message, as the browser says, never as the message says. */
export interface PageMessageEvent {
  readonly sender: Page;
  /** `sender.mainFrame` only for the top frame; null once the frame is gone. */
  readonly senderFrame: Frame | null;
  /** The ports that came with the message; they belong to the receiver now. */
  readonly ports: readonly Port[];
}

/**
 * The named channels on which pages reach the main process. Messages of one page arrive in the order they were
 * sent. Arguments arrive as they were given, their number included; records, lists, typed arrays, big integers,
 * missing values, dates, maps and sets keep their kind.
 */
export interface ChannelRegistry {
  /**
   * Answers requests with what the handler returns or resolves to. Its failure reaches the page as an error with the
   * same message and `code`. One handler a channel; a request without one fails with "No handler registered for".
   */
  handle(channel: string, handler: (event: PageMessageEvent, ...args: never[]) => unknown): void;
  /** Hears one-way messages. */
  on(channel: string, listener: (event: PageMessageEvent, ...args: never[]) => void): void;
}

export type PortEvents = {
  message: [event: { readonly data: unknown }];
  /** The other end was closed, or its page or process is gone. */
  close: [];
};

/** One end of a private, ordered line between two places: pages, workers, this process, utilities. */
export interface Port extends Events<PortEvents> {
  /** Copies the message before it returns, so that the caller may reuse its buffers. */
  postMessage(data: unknown): void;
  /** Messages wait until it is called. */
  start(): void;
  close(): void;
}

// --------------------------------------------------------------------------------------------- sessions and services

/** Judges whether pages may use a capability: "media", "midi", "midiSysex", "notifications", "geolocation" and so on. */
export type PermissionRule = (permission: string) => boolean;

/** Pages that share storage and permissions. */
export interface PageSession {
  /** Asked when a page requests a capability. Nothing is ever asked of people. */
  setPermissionRequestRule(rule: PermissionRule): void;
  /** Asked when a page looks whether it has a capability, such as for device labels. */
  setPermissionCheckRule(rule: PermissionRule): void;
}

export interface PageSessions {
  readonly default: PageSession;
  /** The same object for the same name. */
  fromPartition(name: string): PageSession;
}

export interface FileFilter {
  readonly name: string;
  /** Without the dot; "*" is any. */
  readonly extensions: readonly string[];
}

/** Questions to people. They need no other program, and may fail when nothing can be shown. */
export interface Dialogs {
  /** Gives the chosen button's index. Attached to the window when one is given, else a window of its own. */
  showMessageBox(window: AppWindow | null, options: MessageBoxOptions): Promise<number>;
  /** Says what went wrong, also before "ready" and without any window; settles when it has been read. */
  showErrorBox(title: string, text: string): Promise<void>;
  /** One existing file, or null. */
  showOpenDialog(
    window: AppWindow | null,
    options: { readonly filters: readonly FileFilter[] },
  ): Promise<string | null>;
  /** A path to write to, or null. */
  showSaveDialog(
    window: AppWindow | null,
    options: {
      readonly title: string;
      readonly message: string;
      readonly defaultName: string;
      readonly filters: readonly FileFilter[];
    },
  ): Promise<string | null>;
}

export interface Clipboard {
  /** Settles when the text is on the system's clipboard. */
  writeText(text: string): Promise<void>;
}

/** The computer's sleep. "suspend" comes before it, "resume" after. */
export type PowerMonitor = Events<{ suspend: []; resume: [] }>;

/** Keeps the screens awake while at least one blocker is started. */
export interface PowerSaveBlocker {
  /** Gives an id; 0 is one. */
  start(type: 'prevent-display-sleep'): number;
  stop(id: number): void;
  isStarted(id: number): boolean;
}

/** Records what the browser's processes do, as a Perfetto trace. */
export interface ContentTracing {
  /** Settles when it records. */
  start(options: {
    readonly recordingMode: 'record-until-full';
    readonly bufferSizeKb: number;
    readonly categories: readonly string[];
  }): Promise<void>;
  /** Settles when the file is complete. */
  stop(path: string): Promise<void>;
}

// ------------------------------------------------------------------------------------------------------------ menus

/** What an item does by the platform's own custom, with its usual label and shortcut. */
export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'editMenu'
  | 'viewMenu'
  | 'windowMenu'
  | 'help';

/** One entry of a menu. Role "help" together with a submenu marks the Help menu. */
export interface MenuItem {
  readonly type?: 'separator';
  readonly role?: MenuRole;
  readonly label?: string;
  readonly submenu?: readonly MenuItem[];
  readonly click?: () => void;
}

// -------------------------------------------------------------------------------------------------------- utilities

export interface UtilityOptions {
  /** Names the process in "child-process-gone" and in process lists. */
  readonly serviceName: string;
}

/** A script that runs as a process of its own and ends with this one. It answers through `connectToParent`. */
export interface UtilityProcess
  extends Events<{ spawn: []; message: [data: unknown]; exit: [code: number | null] }> {
  /** Undefined until "spawn". */
  readonly pid: number | undefined;
  /** Its output stream, to be read or drained, and its error stream. */
  readonly stdout: NodeJS.ReadableStream;
  readonly stderr: NodeJS.ReadableStream;
  postMessage(data: unknown, ports?: readonly Port[]): void;
  /** Ends it at once, whatever it is doing. */
  kill(): void;
}

/** A utility's own view of the process that started it. */
export interface ParentConnection
  extends Events<{ message: [event: { readonly data: unknown; readonly ports: readonly Port[] }] }> {
  postMessage(data: unknown): void;
}
