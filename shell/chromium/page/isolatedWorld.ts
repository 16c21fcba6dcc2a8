// The shell's own half in every document, in an isolated world that page scripts can't reach. It runs first, then
// the window's bridge script, then `pageWorld`, and only then the page's own scripts.
import type { PageShell } from '../../page';
import type { DocumentSettings } from '../documentMessages';
import { createDocumentLink } from './documentLink';
import { createMembrane } from './membrane';
import { createPortRelay } from './portRelay';

declare global {
  var shellSettings: DocumentSettings;
  var shellPage: PageShell;
}

// Embedded documents get the guards alone: they have no way to the main process.
if (window === window.top) {
  const settings = globalThis.shellSettings;
  const relay = createPortRelay('/.shell/portRelayWorker.js');
  const link = createDocumentLink({ settings, relay, obey: ({ port }) => relay.connect(port) });
  const exposed: Record<string, unknown> = {};

  globalThis.shellPage = {
    platform: settings.platform,
    values: settings.values,
    invoke: (channel, ...args) => link.request(channel, args),
    send: (channel, ...args) => link.message(channel, args, []),
    sendWithPorts: link.message,
    subscribe: link.subscribe,
    expose(key, record) {
      exposed[key] = record;
    },
  };

  window.addEventListener(
    'shell-page-world',
    (event) => {
      event.stopImmediatePropagation();
      const meetingPoint = (event as MessageEvent).ports[0]!;
      createMembrane({ meetingPoint, side: 'bridge', receive: () => {} }).deliver(exposed);
    },
    { once: true },
  );
}
