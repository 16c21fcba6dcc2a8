// Runs among the page's own scripts, before all of them, and gives them what the bridge exposes.
import { keepFramesComing } from './hiddenFrames';
import type { PageWorldParts, PlaceStorage } from './isolatedWorld';
import { lend } from './membrane';
import { createPageStorage } from './pageStorage';

function freeze(value: unknown): unknown {
  if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
    Object.values(value).forEach(freeze);
    Object.freeze(value);
  }
  return value;
}

const placeStorage: PlaceStorage = (storage) =>
  void Object.defineProperty(window, 'localStorage', {
    value: createPageStorage(storage),
    configurable: true,
    enumerable: true,
  });

function receive(parts: unknown) {
  const { exposed, openWindow } = parts as PageWorldParts;
  for (const [key, record] of Object.entries(exposed))
    Object.defineProperty(window, key, { value: freeze(record), enumerable: true });
  window.open = (address = 'about:blank') => {
    openWindow(new URL(address, document.baseURI).href);
    return null;
  };
  return placeStorage;
}

if (window === window.top) {
  keepFramesComing();
  window.dispatchEvent(new FocusEvent('shell-page-world', { relatedTarget: lend(receive) }));
}
