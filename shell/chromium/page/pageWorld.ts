// Runs among the page's own scripts, before all of them, and gives them what the bridge exposes.
import { keepFramesComing } from './hiddenFrames';
import type { PageWorldParts } from './isolatedWorld';
import { createMembrane } from './membrane';

function freeze(value: unknown): unknown {
  if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
    Object.values(value).forEach(freeze);
    Object.freeze(value);
  }
  return value;
}

function receive(parts: unknown) {
  const { exposed, openWindow } = parts as PageWorldParts;
  for (const [key, record] of Object.entries(exposed))
    Object.defineProperty(window, key, { value: freeze(record), enumerable: true });
  window.open = (address = 'about:blank') => {
    openWindow(new URL(address, document.baseURI).href);
    return null;
  };
}

if (window === window.top) {
  keepFramesComing();
  // A port serves as meeting point only because it is an object that an event can carry into the other world.
  const { port1: meetingPoint } = new MessageChannel();
  createMembrane({ meetingPoint, side: 'page', receive });
  window.dispatchEvent(new MessageEvent('shell-page-world', { ports: [meetingPoint] }));
}
