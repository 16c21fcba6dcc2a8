import type { Readable, Writable } from 'node:stream';
import type Protocol from 'devtools-protocol';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

/** A screen as browsers from version 141 on tell it; an older one tells of none. */
export interface ScreenInfo {
  readonly id: string;
  readonly label: string;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly availLeft: number;
  readonly availTop: number;
  readonly availWidth: number;
  readonly availHeight: number;
  readonly devicePixelRatio: number;
  readonly orientation: Protocol.Emulation.ScreenOrientation;
  readonly isInternal: boolean;
}

/**
 * What a browser of version 138 understands: the package that declares it is as old on purpose. A younger call is named
 * here, and whoever uses it can do without.
 */
type Commands = ProtocolMapping.Commands & {
  'Emulation.getScreenInfos': {
    paramsType: [];
    returnType: { readonly screenInfos: readonly ScreenInfo[] };
  };
};
type BrowserEvents = ProtocolMapping.Events;

/** One line of commands and events: to the browser itself, or to one of its pages. */
export interface DevToolsSession {
  /** Rejects with the browser's own message, or when the session or the browser is gone. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>;
  /** Gives the operation that stops listening. */
  on<Method extends keyof BrowserEvents>(
    method: Method,
    listener: (...params: BrowserEvents[Method]) => void,
  ): () => void;
  /** Rejects what is still unanswered, and everything sent later. */
  end(reason: string): void;
}

/** The browser's control line: messages as JSON text, each ended by a zero byte. */
interface DevToolsConnection {
  readonly browser: DevToolsSession;
  attach(sessionId: string): DevToolsSession;
  end(reason: string): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

type Listener = (params: unknown) => void;

export function createDevToolsConnection(toBrowser: Writable, fromBrowser: Readable): DevToolsConnection {
  const sessions = new Map<string, ReturnType<typeof createSession>>();
  let lastId = 0;

  function createSession(sessionId: string) {
    const unanswered = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
    const listeners = new Map<string, Listener[]>();
    let ended: string | null = null;
    const session: DevToolsSession = {
      send(method, params = {} as never) {
        if (ended !== null) return Promise.reject(new Error(ended));
        const id = ++lastId;
        return new Promise((resolve, reject) => {
          unanswered.set(id, { resolve, reject });
          const target = sessionId === '' ? {} : { sessionId };
          toBrowser.write(`${JSON.stringify({ id, method, params, ...target })}\0`);
        });
      },
      on(method, listener) {
        listeners.set(method, [...(listeners.get(method) ?? []), listener as Listener]);
        return () =>
          listeners.set(
            method,
            (listeners.get(method) ?? []).filter((held) => held !== listener),
          );
      },
      end(reason) {
        ended ??= reason;
        sessions.delete(sessionId);
        for (const { reject } of unanswered.values()) reject(new Error(reason));
        unanswered.clear();
      },
    };
    const receive = ({ id, method, params, result, error }: Message) => {
      if (id !== undefined) {
        const caller = unanswered.get(id);
        unanswered.delete(id);
        if (error) caller?.reject(new Error(error.message));
        else caller?.resolve(result ?? {});
      } else if (method !== undefined) {
        for (const listener of listeners.get(method) ?? []) listener(params ?? {});
      }
    };
    const entry = { session, receive };
    sessions.set(sessionId, entry);
    return entry;
  }

  // Frames of pictures and traces run to megabytes: the pieces are joined once, when the message is whole.
  let pieces: Buffer[] = [];
  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...pieces, chunk.subarray(start, end)]).toString('utf8');
      pieces = [];
      start = end + 1;
      const message = JSON.parse(text) as Message;
      sessions.get(message.sessionId ?? '')?.receive(message);
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start));
  });

  // The browser may die at any moment; its process's "exit" tells of it, not this pipe.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => {});

  return {
    browser: createSession('').session,
    attach: (sessionId) => createSession(sessionId).session,
    end(reason) {
      for (const { session } of [...sessions.values()]) session.end(reason);
    },
  };
}
