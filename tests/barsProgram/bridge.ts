import { page } from '#shell/page';
import { createProgramMonitorConsumer } from '../../desktop/bridges/monitor/programMonitorConsumer';
import { COUNT_FRAMES } from './messages';

/** How many frames have come how far. */
interface FrameCounts {
  readonly painted: number;
  /** The program's: those that were not dropped on their way to its session. */
  readonly frames: number;
  readonly onScreen: number;
}

// One bridge for both pages: the preview, and the stage that draws the bars.
const bars = {
  programMonitor: createProgramMonitorConsumer({ page }),
  countFrames: () => page.invoke(COUNT_FRAMES) as Promise<FrameCounts>,
  frameDrawn: () => page.takeFrame(document.querySelector('canvas')!).give(),
};
export type BarsBridge = typeof bars;
page.expose('bars', bars);
