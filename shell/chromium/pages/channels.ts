import type { ChannelRegistry, PageMessageEvent } from '../../contract';

type Handler = (event: PageMessageEvent, ...args: unknown[]) => unknown;

/** The registry that the product fills, and the side on which pages' messages come in. */
export interface Channels {
  readonly registry: ChannelRegistry;
  /** Calls the handler in this turn, so that a page's messages keep their order. */
  answer(event: PageMessageEvent, channel: string, args: readonly unknown[]): Promise<unknown>;
  hear(event: PageMessageEvent, channel: string, args: readonly unknown[]): void;
}

export function createChannels(): Channels {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Handler[]>();
  return {
    registry: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already.`);
        handlers.set(channel, handler as Handler);
      },
      on(channel, listener) {
        listeners.set(channel, [...(listeners.get(channel) ?? []), listener as Handler]);
      },
    },
    async answer(event, channel, args) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for "${channel}".`);
      return handler(event, ...args);
    },
    hear(event, channel, args) {
      for (const listener of listeners.get(channel) ?? []) listener(event, ...args);
    },
  };
}
