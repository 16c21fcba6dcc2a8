/*
 * Runs a page without a visible window in a browser of its own and emits its frames as paint
 * events. Opening begins as soon as the window is created, and the calls that need the browser
 * wait for that one promise. Once painting has started, each new document gets its own frame line,
 * and frames from a replaced line are given back unseen. Destroying the window, a failed opening
 * and the browser's own end all lead to `closed`, which takes effect once.
 */
import type {
  OffscreenWindow,
  OffscreenWindowEvents,
  OffscreenWindowOptions,
  PlatformName,
  SharedTexture,
} from '../../contract';
import type { BrowserHost } from '../browser/browserHost';
import { setPageSize } from '../browser/setPageSize';
import { createEvents } from '../events';
import type { FrameLine } from '../frames/frameLine';
import type { PageFrame } from '../frames/givenFrames';
import type { LivePage } from '../pages/page';
import { followConsole } from './consoleMessages';

interface OffscreenWindowContext {
  readonly options: OffscreenWindowOptions;
  readonly platform: PlatformName;
  /** A browser for this window alone: it can be killed with everything in it. */
  readonly host: BrowserHost;
  readonly toServed: (address: string) => string;
  readonly createPage: (linked: () => void) => LivePage;
  /** The way of the present document's frames. */
  readonly openFrameLine: () => Promise<FrameLine>;
  readonly closed: () => void;
}

/**
 * The handle is the picture's path as UTF-8 bytes, not a system handle. `release` is passed on as
 * it is, so whoever receives the texture has to call it to give the frame back.
 */
function lend({ path, width, height, release }: PageFrame, platform: PlatformName): SharedTexture {
  const name = new TextEncoder().encode(path);
  return {
    textureInfo: {
      pixelFormat: 'bgra',
      colorSpace: { primaries: 'bt709', transfer: 'srgb', matrix: 'rgb', range: 'full' },
      codedSize: { width, height },
      visibleRect: { x: 0, y: 0, width, height },
      handle: platform === 'win32' ? { ntHandle: name } : { ioSurface: name },
    },
    release,
  };
}

export function createOffscreenWindow(context: OffscreenWindowContext): {
  readonly window: OffscreenWindow;
  readonly live: LivePage;
} {
  const { options, host, platform, openFrameLine } = context;
  const { events, emit } = createEvents<OffscreenWindowEvents>();
  let size = { width: options.width, height: options.height };
  let firstAddress: string | null = null;
  // Set by `destroy`, while `isDestroyed` waits for `closed`. In between, frames are released at
  // once and a crash isn't passed on to the page.
  let isEnding = false;
  let isDestroyed = false;
  let isPainting = false;
  let line: FrameLine | null = null;

  // The old document's line is dropped first, so that its late frames no longer match `line`.
  const live = context.createPage(() => {
    line = null;
    if (isPainting) listen();
  });

  /** Every document gives out its own frames. */
  async function listen() {
    try {
      const opened = await openFrameLine();
      line = opened;
      opened.receive(
        (frame) => {
          // A frame that isn't emitted must still be released here, as nobody else will do it.
          if (isEnding || line !== opened) return frame.release();
          // Shared textures are the default; with `false` the frame goes straight back and
          // listeners get null.
          if (options.useSharedTexture ?? true) return emit('paint', lend(frame, platform));
          frame.release();
          emit('paint', null);
        },
        () => emit('paint-refused'),
      );
      await opened.closed;
      // Its document may still be there.
      if (line === opened && !isEnding) listen();
    } catch {
      // The document is gone, or there is none yet. The next one is listened to when it comes.
    }
  }

  const unwanted = new AbortController();
  async function open() {
    // The caller names the first address in this turn: the browser then starts with it.
    await new Promise((resolve) => setImmediate(resolve));
    return host.open({
      address: firstAddress === null ? null : context.toServed(firstAddress),
      ...size,
      backgroundColor: '#000000',
      // Whatever the computer's own screens do, one pixel is one pixel here.
      switches: ['--force-device-scale-factor=1'],
      unwanted: unwanted.signal,
      async prepare(session, targetId) {
        followConsole(session, (message) => emit('console-message', message));
        // `size` is read only now, so a change made while the browser was starting counts.
        await Promise.all([live.follow(session, targetId), setPageSize(session, size.width, size.height)]);
      },
      crashed(details) {
        if (!isEnding) live.processGone(details);
      },
      closed,
    });
  }
  const opening = open();
  // An opening that fails ends the window just as a closed browser does.
  opening.catch(closed);

  function closed() {
    if (isDestroyed) return;
    isDestroyed = true;
    live.destroy();
    emit('closed');
    context.closed();
  }

  const window: OffscreenWindow = {
    ...events,
    page: live.page,
    async loadURL(address) {
      // An address named in the turn that created the window is already in `firstAddress` when
      // `open` reads it, so the browser loads it and only the first document is awaited. Named
      // later, it goes through `load`, as every further address does.
      const isFirst = firstAddress === null;
      firstAddress = address;
      const { isLoading } = await opening;
      await (isFirst && isLoading ? live.firstDocument() : live.load(address));
    },
    setContentSize(width, height) {
      size = { width, height };
      opening
        .then(({ session }) => setPageSize(session, width, height))
        .catch(() => {
          // The window closed meanwhile.
        });
    },
    startPainting() {
      // A second call must not listen again, or two lines would be open for the same document.
      if (!isPainting) listen();
      isPainting = true;
    },
    isPainting: () => isPainting,
    invalidate: () => line?.repeat(),
    destroy() {
      isEnding = true;
      // The abort is for a browser that is still opening, the kill below for one that has opened.
      // A failed opening is ignored there because `closed` already hears of it.
      unwanted.abort();
      opening.then(host.kill, () => {});
    },
    isDestroyed: () => isDestroyed,
    getGraphicsDevice: host.graphicsDevice,
  };
  return { window, live };
}
