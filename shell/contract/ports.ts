import type { Events } from './events';

export type PortEvents = {
  message: [event: { readonly data: unknown }];
  /** The other end was closed, or its page or process is gone. */
  close: [];
};

/** One end of a private, ordered line between two places: pages, workers, this process, utilities. */
export interface Port extends Events<PortEvents> {
  /** Copies the message before it returns, so that the caller may reuse its buffers. */
  postMessage(data: unknown): void;
  /** Messages wait until it is called. */
  start(): void;
  close(): void;
}
