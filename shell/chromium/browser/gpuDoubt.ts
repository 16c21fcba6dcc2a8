import { statSync, writeFileSync } from 'node:fs';
import { removeSync } from '../removeSync.mjs';

/** A slow GPU may need longer each time than people wait for one in doubt: so often it gets its whole time again. */
const DOUBT_MS = 7 * 24 * 3600 * 1000;

/**
 * Whether this machine's GPU may be unable to draw. Whose fault it was that a browser got no picture nobody can tell: a
 * disk may have been slow, and on Wayland a window that is covered gets none either.
 */
interface GpuDoubt {
  isThere(): boolean;
  /** One browser waits in vain for its first picture. That is nobody else's business yet. */
  raise(): void;
  /** The next one did, too: this spares all others the long wait, also at later starts. */
  spread(): void;
  /** Any of them has got a picture. */
  clear(): void;
}

export function createGpuDoubt(mainProfile: () => string): GpuDoubt {
  const note = () => `${mainProfile()}-gpu-in-doubt`;
  let isOwn = false;
  const write = (work: () => void) => {
    try {
      work();
    } catch {
      // Then others only take longer to find out.
    }
  };
  function isNoted() {
    try {
      return Math.abs(Date.now() - statSync(note()).mtimeMs) < DOUBT_MS;
    } catch {
      return false;
    }
  }
  return {
    isThere: () => isOwn || isNoted(),
    raise() {
      isOwn = true;
    },
    spread: () => isNoted() || write(() => writeFileSync(note(), '')),
    clear() {
      isOwn = false;
      write(() => removeSync(note()));
    },
  };
}
