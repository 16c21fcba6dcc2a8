/** A place on the desktop, in its pixels. */
export interface DisplayRectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** One connected monitor that the program can fill. */
export interface OutputDisplayRecord {
  readonly id: number;
  /** Never empty. */
  readonly label: string;
  readonly bounds: DisplayRectangle;
  /** Without panels and docks. */
  readonly workArea: DisplayRectangle;
  readonly scaleFactor: number;
  /** In degrees. */
  readonly rotation: number;
  /** Built into the computer. */
  readonly internal: boolean;
}
