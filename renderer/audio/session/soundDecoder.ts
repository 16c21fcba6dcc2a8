import { convertAiffToWave } from './aiffFile';

/** A file that can be played: decoded whole, or, when it is too long for that, read while it plays. */
type PlayableSound =
  | { readonly buffer: AudioBuffer; readonly element: null }
  | { readonly buffer: null; readonly element: HTMLMediaElement };

/** A file on its way, for as long as somebody wants it. */
interface Reading {
  readonly address: string;
  /** A load that takes what was prepared answers from then on. */
  isWanted: () => boolean;
  readonly abort: AbortController;
  readonly sound: Promise<PlayableSound | null>;
}

/** As many as a film's sound has: how many it really are is known only once they are decoded. */
const MOST_CHANNELS = 6;
/** Decoding holds the sound several times over for a moment. */
const MEMORY_SHARE = 1 / 4;
/** More is of no use: the platform doesn't decode what would fill it. */
const USUAL_MEMORY_GIB = 8;
/** Later than any end. */
const NEVER_SECONDS = 1e9;

function readMemoryBudgetBytes(): number {
  const { deviceMemory = USUAL_MEMORY_GIB } = navigator as Navigator & { deviceMemory?: number };
  return Math.min(deviceMemory, USUAL_MEMORY_GIB) * 2 ** 30 * MEMORY_SHARE;
}

/** Resolves with whether the element could do it; fails once nobody wants to know any more. */
async function ask(
  element: HTMLMediaElement,
  signal: AbortSignal,
  outcomes: readonly ('loadedmetadata' | 'ended' | 'durationchange')[],
  request: () => unknown,
): Promise<boolean> {
  signal.throwIfAborted();
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    for (const outcome of outcomes) element.addEventListener(outcome, () => resolve(true), { once: true });
    element.addEventListener('error', () => resolve(false), { once: true });
    Promise.resolve(request()).catch(() => resolve(false));
  });
}

/**
 * How long the file really is. Some don't say it, and some lie. So it is played at its end: there it ends, or it turns
 * out to be longer than it says, and nobody knows by how much.
 */
async function measureSeconds(element: HTMLMediaElement, signal: AbortSignal): Promise<number> {
  const announced = element.duration;
  element.muted = true;
  await ask(element, signal, announced < NEVER_SECONDS ? ['ended', 'durationchange'] : ['ended'], () => {
    element.currentTime = Math.min(announced, NEVER_SECONDS);
    return element.play();
  });
  element.pause();
  element.muted = false;
  return element.duration > announced ? Number.POSITIVE_INFINITY : element.duration;
}

/** Back to the beginning, also when it could not be read to its end. */
async function rewind(element: HTMLMediaElement, signal: AbortSignal): Promise<void> {
  if (element.error) await ask(element, signal, ['loadedmetadata'], () => element.load());
  else element.currentTime = 0;
}

/** Leaves it nothing to play, whoever may still ask it to. */
export function closeElement(element: HTMLMediaElement): void {
  element.removeAttribute('src');
  element.load();
}

/** The files that were made for an element alone go with it. */
const ownAddresses = new FinalizationRegistry<string>((address) => URL.revokeObjectURL(address));

/**
 * Turns files into sound, one after the other: two that decode at once may need more memory than a page has. The file
 * that comes next can be prepared while another one plays.
 */
export function createSoundDecoder({
  readSampleRate,
  readLoadedBytes,
  decode,
}: {
  readonly readSampleRate: () => number;
  /** What the decoded file takes that is still played while the next one is opened. */
  readonly readLoadedBytes: () => number;
  readonly decode: (bytes: ArrayBuffer) => Promise<AudioBuffer>;
}) {
  let queue: Promise<unknown> = Promise.resolve();
  /** The file whose turn it is. */
  let current: Reading | null = null;
  /** The file that is decoded ahead, until a load takes it or another one is prepared. */
  let prepared: Reading | null = null;

  /** Something else comes next. */
  function dropPrepared(): void {
    prepared?.abort.abort();
    prepared = null;
  }

  async function open(address: string, reading: Reading): Promise<PlayableSound | null> {
    const { signal } = reading.abort;
    const response = await fetch(address, { signal });
    if (!response.ok) throw new Error(`Failed to load audio: ${response.status}`);
    const element = new Audio();
    element.preload = 'metadata';
    signal.addEventListener('abort', () => closeElement(element));
    const isReadable = await ask(element, signal, ['loadedmetadata'], () => {
      element.src = address;
    });
    if (!isReadable) return reading.isWanted() ? openConverted(await response.blob(), reading) : null;

    // Looked at before it is read: a page can't hold a mix of some gigabytes.
    const seconds = await measureSeconds(element, signal);
    const decodedBytes = seconds * readSampleRate() * MOST_CHANNELS * Float32Array.BYTES_PER_ELEMENT;
    const neededBytes = Number(response.headers.get('content-length')) + decodedBytes;
    if (readLoadedBytes() + neededBytes > readMemoryBudgetBytes()) {
      await response.body?.cancel();
      await rewind(element, signal);
      return { buffer: null, element };
    }
    closeElement(element);
    if (!reading.isWanted()) return null;
    const bytes = await response.arrayBuffer();
    return reading.isWanted() ? { buffer: await decode(bytes), element: null } : null;
  }

  /** Opens a file of the one kind that people have and the platform doesn't read. */
  async function openConverted(file: Blob, reading: Reading): Promise<PlayableSound | null> {
    const wave = await convertAiffToWave(file);
    if (!wave) throw new Error('Unable to decode audio data');
    const address = URL.createObjectURL(wave);
    let sound: PlayableSound | null = null;
    try {
      sound = await open(address, reading);
      return sound;
    } finally {
      if (sound?.element) ownAddresses.register(sound.element, address);
      else URL.revokeObjectURL(address);
    }
  }

  function enqueue(address: string, isWanted: () => boolean): Reading {
    // What nobody wants any more may lie on a network drive that never answers.
    if (current?.isWanted() === false) current.abort.abort();
    const reading: Reading = {
      address,
      isWanted,
      abort: new AbortController(),
      sound: queue.then(async () => {
        if (!reading.isWanted()) return null;
        current = reading;
        try {
          return await open(address, reading);
        } catch (error) {
          if (reading.abort.signal.aborted) return null;
          throw error;
        } finally {
          current = null;
        }
      }),
    };
    const done = () => {}; // It keeps no sound from being given back.
    queue = reading.sound.then(done, done);
    return reading;
  }

  return {
    /** Null once nobody wants it any more; fails when the file can't be played. */
    read(address: string, isWanted: () => boolean): Promise<PlayableSound | null> {
      const next = prepared;
      if (next?.address !== address) {
        dropPrepared();
        return enqueue(address, isWanted).sound;
      }
      prepared = null;
      next.isWanted = isWanted;
      return next.sound;
    },
    /** Decodes the file that comes next, in place of any other one that was prepared. Fails as `read` would. */
    async prepare(address: string): Promise<void> {
      if (prepared?.address !== address) {
        dropPrepared();
        const next = enqueue(address, () => prepared === next);
        prepared = next;
      }
      await prepared.sound;
    },
    forget: dropPrepared,
  };
}
