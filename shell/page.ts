// The page's half of the shell, as bridge scripts see it. They run out of reach of the page's own scripts, which
// get only what `expose` gives them.

/** What a bridge script can do. */
export interface PageShell {
  /** "darwin", "win32" or "linux": the same value that the main process has. */
  readonly platform: string;
  /** What the main process gave with the window's bridge. */
  readonly values: Readonly<Record<string, unknown>>;
  /** A request. Resolves with the reply, or rejects with the failure's message and `code`. */
  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  /** A one-way message. */
  send(channel: string, ...args: readonly unknown[]): void;
  /** A one-way message that hands over ports, which may be held by a worker of the page on their other end. */
  sendWithPorts(channel: string, args: readonly unknown[], ports: readonly MessagePort[]): void;
  /** Hears the main process's messages on a channel. Each call counts by itself; the result removes exactly it. */
  subscribe(channel: string, listener: (payload: unknown, ports: readonly MessagePort[]) => void): () => void;
  /**
   * Places a record under one key of the page's global object, before any page script runs. It may hold plain data
   * and functions, whose arguments and results may hold functions and promises in turn. Calls are synchronous, a
   * function keeps its identity, and errors keep their message and `code`.
   */
  expose(key: string, record: Readonly<Record<string, unknown>>): void;
}

export const page: PageShell = (globalThis as unknown as { shellPage: PageShell }).shellPage;
