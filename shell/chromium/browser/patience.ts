// How long a browser is waited for, the shortest first: whoever waits for several of these has to be more patient than
// all of them together.

/** One that was told to end, or asked to close a window, and hasn't answered by then hangs. */
export const END_PATIENCE_MS = 3000;

/** A page that was told to open another window and hasn't by then hangs, or is gone: the next page is asked. */
export const ASK_PATIENCE_MS = 5000;

/** The last browser may still be on its way out of the profile, and a virus scanner or an update hold the program. */
export const ROOM_PATIENCE_MS = 5000;

/** The GPU's first frame, in seconds in which the page was free to draw. */
export const FRAME_PATIENCE_S = 10;
/** After one that never came: people wait for it in the dark. */
export const DOUBTED_FRAME_PATIENCE_S = 3;
/** On a crowded machine those seconds take longer. A page that is never free hangs, and says nothing of the GPU. */
export const FREE_PAGE_PATIENCE_MS = 60_000;

/** Everything else that a window needs. Twenty browsers that start at once on a single core take 14 seconds. */
export const START_PATIENCE_MS = 120_000;
