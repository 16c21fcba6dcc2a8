import { readErrorMessage } from '#engine';
import { type DisplayRectangle, LAST_PICTURE_MS, SCREEN_PAGE } from '#shared';
import type { AppWindow } from '#shell';
import { pushTo } from '../../../rules/serveContract';
import type { MonitorWindow } from '../../monitor/windowVisibility';

/** A window that shows the program to the hall. Nobody there can mend it, so it says itself when it doesn't any more. */
export interface HallWindow {
  readonly page: AppWindow['page'];
  readonly getBounds: AppWindow['getBounds'];
  /** As the host of its pictures knows it: nobody sees it before its page is there. */
  readonly view: MonitorWindow;
  /** The program has a new picture for it. */
  notePicture(): void;
  /** It has shown one. */
  noteShown(): void;
  /** The hall sees one picture after the other. */
  isMoving(): boolean;
  /** Why pictures don't reach it: the reason for its end if none ever does. */
  noteTrouble(error: string): void;
  /** Its screen lies elsewhere now. */
  follow(screen: DisplayRectangle): void;
  close(): void;
}

interface HallWindowOptions {
  readonly window: AppWindow;
  readonly address: string;
  readonly screen: DisplayRectangle;
  readonly onReady: () => void;
  /** Twice a second: that pictures have stopped coming is no event. */
  readonly onLook: () => void;
  /** Once, and not after `close`. */
  readonly onLost: (reason: string) => void;
}

const LOOK_MS = 500;
/** A crowded processor that draws by itself takes its time for a picture, and yet the program runs. */
const STANDSTILL_MS = 3000;
/** For so many looks a window may be on its way, along with its screen. */
const STRAY_LOOKS = 3;
/**
 * After so many looks at new pictures of which it shows none, whatever the cause, it won't show any more. Its last one
 * stays for as long.
 */
const MOST_DARK_LOOKS = LAST_PICTURE_MS / LOOK_MS;
/** The first one takes its time on a crowded machine, which has to start a browser. */
const MOST_LOOKS_AT_START = 60;

/** Keeps the window on its screen, whoever moves or hides it, and watches whether the hall sees the program there. */
export function createHallWindow({
  window,
  address,
  screen,
  onReady,
  onLook,
  onLost,
}: HallWindowOptions): HallWindow {
  let place = screen;
  let isReady = false;
  let shownAtMs: number | null = null;
  let isDark = false;
  let isOver = false;
  let hasPicture = false;
  let darkLooks = 0;
  let trouble: string | null = null;
  let wasInPlace = false;
  let isStuck = false;
  let strayLooks = 0;

  function end() {
    isOver = true;
    clearInterval(timer);
  }
  function lose(reason: string) {
    if (isOver) return;
    end();
    onLost(reason);
  }

  /** Its screen was gone for a moment when it came up. Systems that tell no window where it is may say so, too. */
  function isAstray() {
    const bounds = window.getBounds();
    if (!bounds) return false;
    const [right, down] = [bounds.x + bounds.width / 2 - place.x, bounds.y + bounds.height / 2 - place.y];
    return right < 0 || right > place.width || down < 0 || down > place.height;
  }

  /** People hide and move it with a key, and systems move it off a screen that is gone for a moment. */
  async function keepInPlace() {
    const isInPlace = await window.isOnScreen(place);
    wasInPlace ||= isInPlace;
    strayLooks = isInPlace ? 0 : strayLooks + 1;
    if (isInPlace || isOver) return;
    if (!wasInPlace && (isStuck || !isAstray())) return;
    if (!window.isMinimized() && strayLooks < STRAY_LOOKS) return;
    if (await window.followScreen(place)) return;
    if (wasInPlace) lose('Display window does not stay on its screen.');
    else isStuck = true;
  }

  const isShownWithin = (ms: number) => shownAtMs !== null && performance.now() - shownAtMs < ms;
  /** Its page hides the last picture when it is told to. Before the first one there is nothing to hide. */
  function followLight() {
    const isOld = shownAtMs !== null && !isShownWithin(LAST_PICTURE_MS);
    if (isDark === isOld) return;
    isDark = isOld;
    pushTo(window.page, SCREEN_PAGE, 'subscribeDark', isDark);
  }

  let isLooking = false;
  async function look() {
    if (hasPicture) darkLooks += 1;
    hasPicture = false;
    if (darkLooks >= (shownAtMs ? MOST_DARK_LOOKS : MOST_LOOKS_AT_START))
      return lose(trouble ?? 'Display shows no picture.');
    followLight();
    onLook();
    if (isLooking) return;
    isLooking = true;
    await keepInPlace();
    isLooking = false;
  }
  const timer = setInterval(look, LOOK_MS);
  timer.unref();

  window.page.on('process-gone', () => lose('Display renderer disconnected.'));
  window.on('closed', () => lose('Display window closed.'));
  window.loadURL(address).then(
    () => {
      if (isOver) return;
      isReady = true;
      onReady();
      // Whoever moves it from now on takes it from its place.
      look();
    },
    (error) => lose(readErrorMessage(error)),
  );

  return {
    page: window.page,
    getBounds: window.getBounds,
    view: {
      page: window.page,
      isDestroyed: window.isDestroyed,
      isMinimized: window.isMinimized,
      isVisible: () => isReady && !isOver && window.isVisible(),
    },
    notePicture: () => (hasPicture = true),
    noteShown() {
      shownAtMs = performance.now();
      followLight();
      darkLooks = 0;
      trouble = null;
    },
    isMoving: () => isShownWithin(STANDSTILL_MS),
    noteTrouble: (error) => (trouble = error),
    follow(next) {
      place = next;
      isStuck = false;
    },
    close() {
      end();
      if (!window.isDestroyed()) window.close();
    },
  };
}
