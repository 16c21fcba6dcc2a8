import type { OutputHelperMessage } from '#shared';

/** What the two halves of the program say to each other, over Node's own channel. */
export type ToHelper =
  | { readonly ask: number; readonly command: string; readonly payload: unknown }
  | OutputHelperMessage<'programMonitorRelease'>
  | { readonly still: boolean };
export type FromHelper =
  | { readonly answer: number; readonly result: unknown }
  | OutputHelperMessage<
      'programMonitorReady' | 'programMonitorFrame' | 'programMonitorError' | 'programMonitorStopped'
    >;
