import type { DevToolsSession } from '../browser/devToolsConnection';

/** Knows when a document that was asked for stands: it has loaded, and its bridge can be talked to. */
interface Arrivals {
  follow(session: DevToolsSession, mainFrameId: string): void;
  /** The newest document's bridge can be talked to. */
  linked(): void;
  /** Settles when the document stands that this loader brings; null stands for the page's very first one. */
  of(loaderId: string | null): Promise<void>;
  /** Rejects everybody who waits. */
  fail(error: Error): void;
}

interface Waiting {
  readonly loaderId: string | null;
  resolve(): void;
  reject(error: Error): void;
}

export function createArrivals(): Arrivals {
  const waiting = new Set<Waiting>();
  const left = new Set<string>();
  let current = { loaderId: '', isReal: false, isLinked: false, isLoaded: false };

  function settle() {
    for (const one of waiting) {
      const isHere = one.loaderId === null || one.loaderId === current.loaderId;
      const { isReal, isLinked, isLoaded } = current;
      if (isHere && isReal && isLinked && isLoaded) one.resolve();
      else if (left.has(one.loaderId ?? ''))
        one.reject(new Error('ERR_ABORTED (-3): the page went elsewhere.'));
      else continue;
      waiting.delete(one);
    }
  }
  return {
    follow(session, mainFrameId) {
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id !== mainFrameId) return;
        if (current.loaderId) left.add(current.loaderId);
        // In place of a page that isn't there, the browser shows one of its own.
        const isReal = !frame.unreachableUrl;
        current = { loaderId: frame.loaderId, isReal, isLinked: false, isLoaded: false };
        settle();
      });
      session.on('Page.loadEventFired', () => {
        current.isLoaded = true;
        settle();
      });
    },
    linked() {
      current.isLinked = true;
      settle();
    },
    of: (loaderId) =>
      new Promise((resolve, reject) => {
        waiting.add({ loaderId, resolve, reject });
        settle();
      }),
    fail(error) {
      for (const { reject } of waiting) reject(error);
      waiting.clear();
    },
  };
}
