// Runs among the page's own scripts, before all of them, and gives them what the bridge exposes.
import { createMembrane } from './membrane';

function freeze(value: unknown): unknown {
  if (typeof value === 'object' && value !== null) {
    Object.values(value).forEach(freeze);
    Object.freeze(value);
  }
  return value;
}

if (window === window.top) {
  // A port serves as meeting point only because it is an object that an event can carry into the other world.
  const { port1: meetingPoint } = new MessageChannel();
  createMembrane({
    meetingPoint,
    side: 'page',
    receive(exposed) {
      for (const [key, record] of Object.entries(exposed as object))
        Object.defineProperty(window, key, { value: freeze(record), enumerable: true });
    },
  });
  window.dispatchEvent(new MessageEvent('shell-page-world', { ports: [meetingPoint] }));
}
