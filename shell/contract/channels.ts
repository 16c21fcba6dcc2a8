import type { Frame, Page } from './pages';
import type { Port } from './ports';

/** Who sent a message, as the browser says, never as the message says. */
export interface PageMessageEvent {
  readonly sender: Page;
  /** `sender.mainFrame` only for the top frame; null once the frame is gone. */
  readonly senderFrame: Frame | null;
  /** The ports that came with the message; they belong to the receiver now. */
  readonly ports: readonly Port[];
}

/**
 * The named channels on which pages reach the main process. Messages of one page arrive in the order they were
 * sent. Arguments arrive as they were given, their number included; records, lists, typed arrays, big integers,
 * missing values, dates, maps and sets keep their kind.
 */
export interface ChannelRegistry {
  /**
   * Answers requests with what the handler returns or resolves to. Its failure reaches the page as an error with the
   * same message and `code`. One handler a channel; a request without one fails with "No handler registered for".
   */
  handle(channel: string, handler: (event: PageMessageEvent, ...args: never[]) => unknown): void;
  /** Hears one-way messages. */
  on(channel: string, listener: (event: PageMessageEvent, ...args: never[]) => void): void;
}
