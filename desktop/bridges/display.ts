// The whole program of the page that fills a screen: it shows the program's pictures, and black whenever there are
// none. The page itself has no script, and none of this is within its reach.
import { DISPLAY_OUTPUT_CHANNELS, SCREEN_PAGE } from '#shared';
import { page } from '#shell/page';
import { connectContract } from './connectContract';
import { createProgramMonitorConsumer } from './monitor/programMonitorConsumer';

const CANVAS = 'program-display';
/** Longer than the application takes to send pictures again by itself. */
const RETRY_DELAY_MS = 1000;
/** By so many pixels a screen and its page may seem to differ, since each rounds its size in its own way. */
const ROUNDING_PX = 16;
const monitor = createProgramMonitorConsumer({ page, channels: DISPLAY_OUTPUT_CHANNELS });

const { tookFocus, subscribeDark } = connectContract(page, SCREEN_PAGE);

const readSize = () => ({
  width: Math.round(innerWidth * devicePixelRatio),
  height: Math.round(innerHeight * devicePixelRatio),
});
const sendViewport = () =>
  monitor.setViewport({ ...readSize(), visible: document.visibilityState !== 'hidden' });

/**
 * Each pixel of the picture is one of the screen. Only on a page that is really smaller than its screen, as below a
 * notch, is the picture scaled to fit.
 */
function fitPicture(canvas: HTMLCanvasElement) {
  const { width, height } = readSize();
  const isExact = Math.max(Math.abs(width - canvas.width), Math.abs(height - canvas.height)) <= ROUNDING_PX;
  canvas.classList.toggle('exact', isExact);
  canvas.style.zoom = String(1 / devicePixelRatio);
}

addEventListener('DOMContentLoaded', () => {
  const canvas = document.getElementById(CANVAS) as HTMLCanvasElement;
  let retry: ReturnType<typeof setTimeout> | undefined;
  const unsubscribe = monitor.subscribe(({ phase, error }) => {
    fitPicture(canvas);
    clearTimeout(retry);
    // Nobody is here to be asked: a GPU that was lost, or a picture that couldn't be drawn, is tried anew without end.
    if (phase === 'unavailable' && error) retry = setTimeout(monitor.retry, RETRY_DELAY_MS);
  });
  subscribeDark((isDark) => {
    canvas.style.visibility = isDark ? 'hidden' : 'visible';
  });
  sendViewport();
  monitor.attach(CANVAS);
  if (document.hasFocus()) tookFocus();
  addEventListener('focus', tookFocus);
  addEventListener('resize', () => {
    fitPicture(canvas);
    sendViewport();
  });
  document.addEventListener('visibilitychange', sendViewport);
  const leave = () => {
    unsubscribe();
    clearTimeout(retry);
    monitor.detach(CANVAS);
  };
  addEventListener('pagehide', leave, { once: true });
});
