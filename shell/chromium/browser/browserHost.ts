import type { ProcessGoneDetails } from '../../contract';
import { EMPTY_PAGE } from '../pages/pageAddresses';
import type { PageServer } from '../pages/pageServer';
import { browserArguments } from './browserArguments';
import { BROWSER_ENDED, type BrowserProcess, startBrowser } from './browserProcess';
import { prepareBrowserProfile, whenProfileIsFree } from './browserProfile';
import type { DevToolsSession } from './devToolsConnection';

/** A browser page in a window of its own. */
export interface BrowserPage {
  readonly session: DevToolsSession;
  /** Also names the page's top frame. */
  readonly targetId: string;
  readonly windowId: number;
  /** Whether the asked address is on its way already; else the page is empty. */
  readonly isLoading: boolean;
}

/** A window that somebody wants, and what they want to hear of it. */
export interface PageRequest {
  /** Null: an empty page. */
  readonly address: string | null;
  readonly width: number;
  readonly height: number;
  readonly backgroundColor: string;
  readonly show: boolean;
  /** Runs before the page's first document may start. */
  prepare(session: DevToolsSession, targetId: string): Promise<void>;
  crashed(details: { reason: ProcessGoneDetails['reason']; exitCode: number }): void;
  /** The window is gone, whoever closed it, and what its page stored is on the disk. */
  closed(): void;
}

/**
 * The browser that draws every window: started with the first one, and ended with the last. Only one lives at a
 * time, since a second one on the same data folder would hand its window over to the first and vanish.
 */
export interface BrowserHost {
  open(request: PageRequest): Promise<BrowserPage>;
  /** Unloads the page without asking it; its `closed` follows. */
  close(page: BrowserPage): void;
  /** The browser's own control line; null while none runs. */
  devTools(): DevToolsSession | null;
  /** Settles when no browser uses the data folder. */
  idle(): Promise<void>;
}

export interface BrowserHostOptions {
  readonly executable: () => string;
  readonly dataFolder: () => string;
  readonly server: () => Promise<PageServer>;
  readonly switches: () => readonly string[];
  /** Runs before any page may start. */
  readonly started: (browser: DevToolsSession) => Promise<void>;
  readonly hasDisplay: boolean;
  readonly asRoot: boolean;
}

interface Running {
  readonly browser: BrowserProcess;
  readonly pages: Map<string, { readonly request: PageRequest; readonly session: DevToolsSession }>;
}

interface Awaited {
  readonly request: PageRequest;
  readonly isFirst: boolean;
  prepared(): void;
  resolve(page: BrowserPage): void;
  reject(error: Error): void;
}

/** A browser that was told to end and hasn't by then hangs. */
const PATIENCE_MS = 3000;

export function createBrowserHost(options: BrowserHostOptions): BrowserHost {
  let running: Promise<Running> | null = null;
  let live: Running | null = null;
  let lastExit: Promise<unknown> = Promise.resolve();
  /** Windows that were asked for and whose pages haven't appeared yet, in order. */
  const awaited: Awaited[] = [];

  async function adopt(held: Running, sessionId: string, targetId: string, isPaused: boolean) {
    const session = held.browser.attach(sessionId);
    const opening = awaited.shift();
    if (!opening) {
      // Nobody asked for this window. It must run before it can close, else it holds up the page that opened it.
      await session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
      await held.browser.devTools.send('Target.closeTarget', { targetId }).catch(() => {});
      return;
    }
    const { request, isFirst, resolve, reject } = opening;
    const window = session.send('Browser.getWindowForTarget', { targetId });
    held.pages.set(targetId, { request, session });
    try {
      await request.prepare(session, targetId);
      opening.prepared();
      if (isPaused) await session.send('Runtime.runIfWaitingForDebugger');
      const { windowId } = await window;
      resolve({ session, targetId, windowId, isLoading: isFirst });
    } catch (error) {
      reject(error as Error);
    }
  }

  /** Ended in order, the browser writes down everything that pages have stored. */
  async function endBrowser({ browser }: Running) {
    browser.devTools.send('Browser.close').catch(() => {});
    const timer = setTimeout(browser.kill, PATIENCE_MS);
    await browser.exited;
    clearTimeout(timer);
  }

  function forget(held: Running) {
    if (live === held) live = running = null;
  }

  function follow(held: Running) {
    const { browser, pages } = held;
    browser.devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (targetInfo.type === 'page') adopt(held, sessionId, targetInfo.targetId, waitingForDebugger);
      else if (waitingForDebugger)
        browser
          .attach(sessionId)
          .send('Runtime.runIfWaitingForDebugger')
          .catch(() => {});
    });
    browser.devTools.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const reason = status === 'killed' || status === 'oom' ? status : 'crashed';
      pages.get(targetId)?.request.crashed({ reason, exitCode: errorCode });
    });
    browser.devTools.on('Target.targetDestroyed', async ({ targetId }) => {
      const page = pages.get(targetId);
      if (!page) return;
      pages.delete(targetId);
      page.session.end('The page is gone.');
      if (pages.size === 0) {
        forget(held);
        await endBrowser(held);
      }
      page.request.closed();
    });
    browser.exited.then((code) => {
      forget(held);
      for (const { reject } of awaited.splice(0)) reject(new Error(BROWSER_ENDED));
      for (const { request } of pages.values()) {
        if (code !== 0)
          request.crashed({ reason: code === null ? 'killed' : 'crashed', exitCode: code ?? -1 });
        request.closed();
      }
      pages.clear();
    });
  }

  async function start(request: PageRequest, prepared: Promise<unknown>): Promise<Running> {
    await lastExit;
    await whenProfileIsFree(options.dataFolder());
    const server = await options.server();
    // The first document is asked for at once, and waits until its bridge is in place.
    server.holdDocumentsUntil(prepared);
    const address = request.address ?? EMPTY_PAGE;
    const { width, height } = request;
    const path = new URL(address).pathname;
    const browser = await startBrowser(
      options.executable(),
      browserArguments({
        ...prepareBrowserProfile(options.dataFolder(), { ...request, path }),
        address,
        serverPort: server.port,
        headless: options.hasDisplay && request.show ? null : { width, height },
        asRoot: options.asRoot,
        switches: options.switches(),
      }),
    );
    const held: Running = { browser, pages: new Map() };
    live = held;
    lastExit = browser.exited;
    follow(held);
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
    await Promise.all([
      options.started(browser.devTools),
      browser.devTools.send('Target.setDiscoverTargets', { discover: true }),
      browser.devTools.send('Target.setAutoAttach', attach),
    ]);
    return held;
  }

  async function openAnother({ pages }: Running, { width, height }: PageRequest) {
    const [first] = pages;
    if (!first) throw new Error('The browser has no page that could open another.');
    const [frameId, { session: opener }] = first;
    // In a world of its own, where page scripts can't have replaced what opens windows.
    const { executionContextId } = await opener.send('Page.createIsolatedWorld', { frameId });
    // With an opener, the bridge script wouldn't run in the new page.
    const features = `popup,noopener,left=80,top=60,width=${width},height=${height}`;
    await opener.send('Runtime.evaluate', {
      contextId: executionContextId,
      expression: `window.open('about:blank', '_blank', '${features}'), undefined`,
      userGesture: true,
    });
  }

  return {
    devTools: () => live?.browser.devTools ?? null,
    idle: async () => void (await lastExit),
    async open(request) {
      const isFirst = running === null;
      let prepared = () => {};
      const whenPrepared = new Promise<void>((resolve) => (prepared = resolve));
      const opened = new Promise<BrowserPage>((resolve, reject) =>
        awaited.push({ request, isFirst, prepared, resolve, reject }),
      );
      opened.catch(() => {});
      try {
        if (isFirst) await (running = start(request, whenPrepared));
        else await openAnother(await running!, request);
      } catch (error) {
        if (isFirst) running = null;
        throw error;
      }
      return opened;
    },
    close({ targetId }) {
      live?.browser.devTools.send('Target.closeTarget', { targetId }).catch(() => {});
    },
  };
}
