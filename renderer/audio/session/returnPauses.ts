/**
 * How long to wait before each try to open a source again. A sound service that has crashed is back within a second, a
 * loose plug soon after somebody has noticed, and a machine that is short of time needs more rest after each break.
 */
export const RETURN_PAUSES_MS: readonly number[] = [200, 800, 2000, 3000, 4000];
