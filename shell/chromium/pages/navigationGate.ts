import type { DevToolsSession } from '../browser/devToolsConnection';

/** Judges where a page goes: navigations that this process starts pass, all others are asked about. */
export interface NavigationGate {
  follow(session: DevToolsSession, mainFrameId: string): Promise<void>;
  /** Loads an address without asking. Rejects when the browser can't begin to. */
  navigate(session: DevToolsSession, address: string): Promise<void>;
}

export function createNavigationGate(mayNavigate: (address: string) => boolean): NavigationGate {
  let own: string | null = null;
  return {
    async follow(session, mainFrameId) {
      session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
        const passes = frameId !== mainFrameId || request.url === own || mayNavigate(request.url);
        const answer = passes
          ? session.send('Fetch.continueRequest', { requestId })
          : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        // The page may have gone elsewhere, or be gone.
        answer.catch(() => {});
      });
      // Addresses that no request is made for, such as mail links, pass the gate by.
      session.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
        if (frameId !== mainFrameId || /^(https?|file|about|blob):/.test(url) || mayNavigate(url)) return;
        session.send('Page.stopLoading').catch(() => {});
      });
      await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
    },
    async navigate(session, address) {
      own = address.split('#', 1)[0]!;
      try {
        const { errorText } = await session.send('Page.navigate', { url: address });
        if (errorText) throw new Error(`${errorText} loading "${address}"`);
      } finally {
        own = null;
      }
    },
  };
}
