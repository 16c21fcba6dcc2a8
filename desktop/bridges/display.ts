// The whole program of the page that fills a screen: it shows the program's pictures, and black whenever there are
// none. The page itself has no script, and none of this is within its reach.
import { DISPLAY_OUTPUT_CHANNELS, SCREEN_PAGE } from '#shared';
import { page } from '#shell/page';
import { connectContract } from './connectContract';
import { createProgramMonitorConsumer } from './monitor/programMonitorConsumer';

const CANVAS = 'program-display';
const monitor = createProgramMonitorConsumer({ page, channels: DISPLAY_OUTPUT_CHANNELS });

const { tookFocus } = connectContract(page, SCREEN_PAGE);

const sendViewport = () =>
  monitor.setViewport({
    width: Math.round(innerWidth * devicePixelRatio),
    height: Math.round(innerHeight * devicePixelRatio),
    visible: document.visibilityState !== 'hidden',
  });

addEventListener('DOMContentLoaded', () => {
  const canvas = document.getElementById(CANVAS)!;
  const unsubscribe = monitor.subscribe(({ phase }) => {
    canvas.style.visibility = phase === 'presenting' || phase === 'stale' ? 'visible' : 'hidden';
  });
  sendViewport();
  monitor.attach(CANVAS);
  if (document.hasFocus()) tookFocus();
  addEventListener('focus', tookFocus);
  addEventListener('resize', sendViewport);
  document.addEventListener('visibilitychange', sendViewport);
  const leave = () => {
    unsubscribe();
    monitor.detach(CANVAS);
  };
  addEventListener('pagehide', leave, { once: true });
});
