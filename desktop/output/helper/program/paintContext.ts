import type { ProgramDeliveryToken } from './programDelivery';

/** What a paint's texture has to offer. Only "ok" can be published. */
export type TextureState = 'ok' | 'missing-handle' | 'missing-texture-info' | 'missing-texture';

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
  readonly textureState: TextureState;
  /** Arrival of a usable texture, on the wall clock. */
  readonly handleAt: number | null;
  /** One for each output that a pending live start waits for; made when the paint is submitted. */
  programDeliveryTokens?: {
    readonly display: ProgramDeliveryToken | null;
    readonly transport: ProgramDeliveryToken | null;
  };
}
