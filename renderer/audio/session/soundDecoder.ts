import { convertAiffToWave, isAiffFile } from './aiffFile';
import { normalizeDuration } from './timingClock';

/** A file that can be played: decoded whole, or, when it is too long for that, read while it plays. */
export type PlayableSound =
  | { readonly buffer: AudioBuffer; readonly element: null }
  | { readonly buffer: null; readonly element: HTMLMediaElement };

/** A file up to this size decodes into what every machine has room for, however strongly it is compressed. */
const HARMLESS_FILE_BYTES = 2 ** 20;
const CHANNELS = 2;
/** Decoding holds the sound several times over for a moment. */
const MEMORY_SHARE = 1 / 4;
/** More is of no use: the platform doesn't decode what would fill it. */
const USUAL_MEMORY_GIB = 8;

function readMemoryBudgetBytes(): number {
  const { deviceMemory = USUAL_MEMORY_GIB } = navigator as Navigator & { deviceMemory?: number };
  return Math.min(deviceMemory, USUAL_MEMORY_GIB) * 2 ** 30 * MEMORY_SHARE;
}

/** The file's sound as the platform reads it from its head; null when that can't. */
async function openElement(address: string): Promise<HTMLMediaElement | null> {
  const element = new Audio();
  element.preload = 'metadata';
  return new Promise((resolve) => {
    element.onloadedmetadata = () => resolve(element);
    element.onerror = () => resolve(null);
    element.src = address;
  });
}

/**
 * Turns files into sound, one after the other: two that decode at once may need more memory than a page has. The file
 * that comes next can be prepared while another one plays.
 */
export function createSoundDecoder({
  readSampleRate,
  decode,
}: {
  readonly readSampleRate: () => number;
  readonly decode: (bytes: ArrayBuffer) => Promise<AudioBuffer>;
}) {
  /** The file that is decoded ahead, until a load takes it or another one is prepared. */
  interface Preparation {
    readonly address: string;
    sound: Promise<PlayableSound | null>;
    isTaken: boolean;
  }
  let queue: Promise<unknown> = Promise.resolve();
  let prepared: Preparation | null = null;

  async function open(address: string, isWanted: () => boolean): Promise<PlayableSound | null> {
    const response = await fetch(address);
    if (!response.ok) throw new Error(`Failed to load audio: ${response.status}`);
    // Looked at before it is read: a page can't hold a mix of some gigabytes.
    const fileBytes = Number(response.headers.get('content-length'));
    if (fileBytes > HARMLESS_FILE_BYTES) {
      const element = await openElement(address);
      const seconds = normalizeDuration(element?.duration);
      const decodedBytes = seconds * readSampleRate() * CHANNELS * Float32Array.BYTES_PER_ELEMENT;
      if (element && fileBytes + decodedBytes > readMemoryBudgetBytes()) {
        await response.body?.cancel();
        return { buffer: null, element };
      }
      element?.removeAttribute('src');
    }
    if (!isWanted()) return null;
    const bytes = await response.arrayBuffer();
    if (!isWanted()) return null;
    return { buffer: await decode(isAiffFile(bytes) ? convertAiffToWave(bytes) : bytes), element: null };
  }

  function enqueue(address: string, isWanted: () => boolean): Promise<PlayableSound | null> {
    const sound = queue.then(() => (isWanted() ? open(address, isWanted) : null));
    const done = () => {}; // It keeps no sound from being given back.
    queue = sound.then(done, done);
    return sound;
  }

  return {
    /** Null once nobody wants it any more; fails when the file can't be played. */
    read(address: string, isWanted: () => boolean): Promise<PlayableSound | null> {
      // Whatever else was prepared doesn't come next any more.
      const next = prepared;
      prepared = null;
      if (next?.address !== address) return enqueue(address, isWanted);
      next.isTaken = true;
      return next.sound;
    },
    /** Decodes the file that comes next, in place of any other one that was prepared. Fails as `read` would. */
    async prepare(address: string): Promise<void> {
      if (prepared?.address !== address) {
        const next: Preparation = { address, sound: Promise.resolve(null), isTaken: false };
        prepared = next;
        next.sound = enqueue(address, () => next.isTaken || prepared === next);
      }
      await prepared.sound;
    },
    forget(): void {
      prepared = null;
    },
  };
}

export type SoundDecoder = ReturnType<typeof createSoundDecoder>;
