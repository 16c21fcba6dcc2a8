/** After this long without a change a picture gets the time that it takes to draw it in full. */
const REST_MS = 300;

/** How finely a frame is drawn: as the GPU can follow the sound, or with nothing given up. */
export type PictureDetail = 'fluent' | 'full';

export interface PictureMoment {
  readonly nowMs: number;
  /** The frame would show something else than the one before. */
  readonly hasMoved: boolean;
  /** Something is bright enough to bloom, which is only known after a picture has been drawn. */
  readonly seesLight: boolean;
  /** A picture that moves is drawn with less than it could have. */
  readonly isReduced: boolean;
  /** No sound is running and nobody is at the controls: no change would have to wait for a slow frame. */
  readonly mayRest: boolean;
}

/**
 * Decides which frames are drawn at all, and how finely. A picture that rests is drawn once more in full, and stays so
 * until it moves: how it is drawn is no change of what it shows.
 */
export function createPictureDetail() {
  let shown: { readonly detail: PictureDetail; readonly seesLight: boolean } | null = null;
  let restsSinceMs = 0;

  return {
    /** Null when the picture on the screen may stay; else it counts as drawn. */
    choose({ nowMs, hasMoved, seesLight, isReduced, mayRest }: PictureMoment): PictureDetail | null {
      if (hasMoved || !shown) {
        restsSinceMs = nowMs;
        shown = { detail: 'fluent', seesLight };
        return 'fluent';
      }
      const deservesMore = isReduced && mayRest && nowMs - restsSinceMs >= REST_MS;
      const detail = deservesMore ? 'full' : shown.detail;
      if (detail === shown.detail && seesLight === shown.seesLight) return null;
      shown = { detail, seesLight };
      return detail;
    },
  };
}
