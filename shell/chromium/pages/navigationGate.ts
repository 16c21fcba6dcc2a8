import type { DevToolsSession } from '../browser/devToolsConnection';

/**
 * Judges the requests for a page's documents: those of this process pass, all others are asked about. Where no request
 * is made, the page's own half of the shell stands guard.
 */
interface NavigationGate {
  follow(session: DevToolsSession, mainFrameId: string): Promise<void>;
  /**
   * Loads an address without asking, and gives the loader that brings its document; none when only the place in the
   * document changes. Rejects when the browser can't begin to, or begins with another address instead.
   */
  navigate(session: DevToolsSession, address: string): Promise<string | undefined>;
}

/** By their numbers callers tell a load that was given up from one that failed. */
const NUMBERS: Record<string, string> = {
  'net::ERR_FAILED': 'ERR_FAILED (-2)',
  'net::ERR_ABORTED': 'ERR_ABORTED (-3)',
};

export function createNavigationGate(mayNavigate: (address: string) => boolean): NavigationGate {
  const own: string[] = [];
  return {
    async follow(session, mainFrameId) {
      session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
        const passes = frameId !== mainFrameId || own.includes(request.url) || mayNavigate(request.url);
        const answer = passes
          ? session.send('Fetch.continueRequest', { requestId })
          : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        // The page may have gone elsewhere, or be gone.
        answer.catch(() => {});
      });
      await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    },
    async navigate(session, address) {
      const request = address.split('#', 1)[0]!;
      own.push(request);
      try {
        const { errorText, loaderId } = await session.send('Page.navigate', { url: address });
        if (errorText) throw new Error(`${NUMBERS[errorText] ?? errorText} loading "${address}"`);
        return loaderId;
      } finally {
        own.splice(own.indexOf(request), 1);
      }
    },
  };
}
