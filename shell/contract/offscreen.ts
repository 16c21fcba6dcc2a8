import type { Events } from './events';
import type { Page } from './pages';
import type { GraphicsDevice, PageBridge } from './windows';

/** A finished frame in memory that other processes can read, lent until it is released. */
export interface SharedTexture {
  readonly textureInfo: SharedTextureInfo;
  /** Gives the frame back to be drawn over. There are only a few; a second call does nothing. */
  release(): void;
}

interface SharedTextureInfo {
  /** What came, whatever was asked for. Rows run from the top. */
  readonly pixelFormat: 'bgra' | 'rgba' | 'rgbaf16';
  readonly colorSpace: {
    readonly primaries: string;
    readonly transfer: string;
    readonly matrix: string;
    readonly range: string;
  };
  readonly codedSize: { readonly width: number; readonly height: number };
  readonly visibleRect: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
  /** Names the frame's memory, in the one way that the platform has. */
  readonly handle: { readonly ioSurface?: Uint8Array; readonly ntHandle?: Uint8Array };
}

export interface OffscreenWindowOptions {
  /** Size of the page, whose pixel ratio is always 1. */
  readonly width: number;
  readonly height: number;
  readonly bridge?: PageBridge;
  /** The session whose rules its page is held to. */
  readonly partition: string;
  /** False: paints come without a texture. */
  readonly useSharedTexture?: boolean;
  /** A wish: each texture says what it holds. */
  readonly pixelFormat?: SharedTextureInfo['pixelFormat'];
}

/** A line that a page writes to its console. */
export interface ConsoleMessage {
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly message: string;
  readonly lineNumber: number;
  /** The address of the script. */
  readonly sourceId: string;
}

export type OffscreenWindowEvents = {
  /** A finished frame; null where no textures are wanted. While all of them are lent, frames are skipped. */
  paint: [texture: SharedTexture | null];
  /** Its browser gives no frames out, and so never will. */
  'paint-refused': [];
  /** However it ended; `isDestroyed()` is true by now, and no paint follows. */
  closed: [];
  'console-message': [message: ConsoleMessage];
};

/**
 * A page that nobody ever sees, at full speed, whose finished frames are lent out. It has a process of its own, so
 * that it can be ended and replaced while its page hangs.
 */
export interface OffscreenWindow extends Events<OffscreenWindowEvents> {
  readonly page: Page;
  /** Settles when the page has loaded, or fails. */
  loadURL(address: string): Promise<void>;
  /** Keeps the page; later paints have the new size. */
  setContentSize(width: number, height: number): void;
  /** Has the page's frames painted, as its bridge gives them out. */
  startPainting(): void;
  isPainting(): boolean;
  /** Paints the finished frame once more, also when nothing has changed. It draws nothing. */
  invalidate(): void;
  /** Ends the page at once, asking nobody; "closed" follows. */
  destroy(): void;
  isDestroyed(): boolean;
  /** Null until its browser has told. */
  getGraphicsDevice(): GraphicsDevice | null;
}
