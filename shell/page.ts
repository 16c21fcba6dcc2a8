// The page's half of the shell, as bridge scripts see it. They run out of reach of the page's own scripts, which
// get only what `expose` gives them.

/** A received picture, ready to be drawn. */
export interface TexturePicture {
  /** A video frame where there is a GPU; else pixels, which reach the screen sooner. */
  readonly image: VideoFrame | ImageData;
  /** The picture must not be touched any more. */
  close(): void;
}

/** A picture that the main process lends to this document. Its memory goes back once everything taken is closed. */
export interface ReceivedTexture {
  /** Holds the memory by itself until it is closed. */
  getPicture(): TexturePicture;
  release(): void;
}

export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** What a canvas showed when it had just been drawn, to be given out or dropped once that is known. */
export interface TakenFrame {
  /**
   * Gives it out, with plain data beside it, if the main process takes this page's frames. What was given last may be
   * given again.
   */
  give(note?: unknown): void;
  drop(): void;
}

/** What a bridge script can do. */
export interface PageShell {
  /** "darwin", "win32" or "linux": the same value that the main process has. */
  readonly platform: string;
  /** False: everything is drawn in software, and pictures from elsewhere are best shown on 2d canvases. */
  readonly hasGpu: boolean;
  /** What the main process gave with the window's bridge. */
  readonly values: Readonly<Record<string, unknown>>;
  /** The window's own start-up arguments, such as `--name=value`. */
  readonly arguments: readonly string[];
  /** A request. Resolves with the reply, or rejects with the failure's message and `code`. */
  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  /** A one-way message. */
  send(channel: string, ...args: readonly unknown[]): void;
  /** A one-way message that hands over ports, which may be held by a worker of the page on their other end. */
  sendWithPorts(channel: string, args: readonly unknown[], ports: readonly MessagePort[]): void;
  /** Hears the main process's messages on a channel. Each call counts by itself; the result removes exactly it. */
  subscribe(channel: string, listener: (payload: unknown, ports: readonly MessagePort[]) => void): () => void;
  /** Gets every picture that the main process sends to this document. There is one receiver: the last one. */
  receiveTextures(receiver: (texture: ReceivedTexture, metadata: unknown) => void): void;
  /** Reads a canvas in the very task in which it was drawn: in a later one most are empty. Gives it any size. */
  takeFrame(canvas: HTMLCanvasElement, size?: PictureSize): TakenFrame;
  /**
   * Hears that the line to the main process was lost and stands again. Requests that were under way have failed; a
   * one-way message may have been lost, so what the main process must know is to be said once more.
   */
  onReconnect(listener: () => void): void;
  /**
   * Places a record under one key of the page's global object, before any page script runs. It may hold plain data
   * and functions, whose arguments and results may hold functions and promises in turn. Calls are synchronous, a
   * function keeps its identity, and errors keep their message and `code`.
   */
  expose(key: string, record: Readonly<Record<string, unknown>>): void;
}

export const page: PageShell = (globalThis as unknown as { shellPage: PageShell }).shellPage;
