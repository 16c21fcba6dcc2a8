/** The size of a program frame in pixels. */
export interface FrameSize {
  readonly width: number;
  readonly height: number;
}
