/**
 * Describes a frame's width and height as two read-only numbers.
 */
export interface FrameSize {
  readonly width: number;
  readonly height: number;
}
