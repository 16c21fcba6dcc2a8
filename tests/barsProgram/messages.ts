import type { OutputHelperMessage } from '#shared';

/** Asked like the commands for the program's pictures: how many frames have come how far. */
export const COUNT_FRAMES = 'count-frames';

/** What the two halves of the program say to each other, over Node's own channel. */
export type ToHelper =
  | { readonly ask: number; readonly command: string; readonly payload: unknown }
  | OutputHelperMessage<'programMonitorRelease'>
  | { readonly still: boolean };
export type FromHelper =
  | { readonly answer: number; readonly result?: unknown; readonly error?: string }
  | OutputHelperMessage<
      'programMonitorReady' | 'programMonitorFrame' | 'programMonitorError' | 'programMonitorStopped'
    >;
