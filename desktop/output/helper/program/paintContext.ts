import type { SharedTextureState } from './sharedTextureHandle';

/** What the native output knows of one paint of the stage window. */
export interface PaintContext {
  /** Monotonic nanoseconds, as decimal text. */
  readonly captureTimeNs: string;
  readonly sinkSessionId: string | null;
  readonly publishTargetId: number | null;
  /** The stage's render that the paint shows. */
  readonly renderCount: number;
  readonly frameSequence: number | null;
  readonly renderRequestReason: string | null;
  readonly textureState: SharedTextureState;
  /** Arrival of a usable texture, on the wall clock. */
  readonly handleAt: number | null;
}
