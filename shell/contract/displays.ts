import type { Events } from './events';

/** A place on the desktop, in the units that windows are measured in. */
export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** One connected screen. */
export interface Display {
  readonly id: number;
  /** Empty where the system has no name for it. */
  readonly label: string;
  readonly bounds: Rectangle;
  /** Without panels and docks. */
  readonly workArea: Rectangle;
  /** Pixels of the screen for each unit of its bounds. */
  readonly scaleFactor: number;
  /** In degrees. */
  readonly rotation: number;
  /** Built into the computer. */
  readonly internal: boolean;
}

/** The connected screens. Only an open window can see them: until there is one, and it was asked, none are known. */
export interface Displays extends Events<{ 'displays-changed': [] }> {
  getDisplays(): readonly Display[];
}
