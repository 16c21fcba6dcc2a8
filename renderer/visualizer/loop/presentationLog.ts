import type { PresentationPreparation } from '../runtime/presentationRecords';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';

/** What decides how a surface looks beside its sound and its camera: what it is drawn with, and which controls. */
export interface Presentation {
  readonly runtimeState: RaymarchRuntimeState;
  readonly preparation: PresentationPreparation | null;
  readonly resourcesReady: boolean;
  readonly controlsVersion: number;
  readonly liveControlVersion: number;
}

/** Remembers what was shown last, who is waiting for a frame, and whether any were left out meanwhile. */
export function createPresentationLog() {
  let last: Presentation | null = null;
  let isRequested = false;
  let hasSkipped = false;
  let hasRested = false;

  return {
    /** The next frame is to be drawn and reported, whatever it shows. */
    request() {
      isRequested = true;
    },
    get isRequested() {
      return isRequested;
    },
    /** A frame that whoever was waiting will see is under way. */
    serveRequest() {
      isRequested = false;
    },

    complete(presentation: Presentation) {
      last = presentation;
    },
    hasShown: (runtimeState: RaymarchRuntimeState) => last?.runtimeState === runtimeState,
    isShown: (next: Presentation) =>
      last !== null && (Object.keys(next) as (keyof Presentation)[]).every((key) => last![key] === next[key]),

    /** A frame advances without being drawn, because nobody is presenting it. */
    skip() {
      hasSkipped = true;
    },
    /** Whether frames were skipped before the one that is drawn now. */
    endSkip(): boolean {
      const skipped = hasSkipped;
      hasSkipped = false;
      return skipped;
    },

    /** Frames are left out: nothing has changed, or nobody can see them. */
    rest() {
      hasRested = true;
    },
    get hasRested() {
      return hasRested;
    },
    endRest() {
      hasRested = false;
    },
  };
}
