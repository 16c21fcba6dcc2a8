import { normalizeDuration } from './timingClock';

/** Even strongly compressed, a file up to this size decodes into what every machine has room for. */
const HARMLESS_FILE_BYTES = 2 ** 24;
const CHANNELS = 2;
/** Decoding holds the sound several times over for a moment. */
const MEMORY_SHARE = 1 / 4;
const USUAL_MEMORY_GIB = 8;

/** How long a file plays, told from its head; 0 when it doesn't say. */
function readDuration(address: string): Promise<number> {
  const element = new Audio();
  element.preload = 'metadata';
  return new Promise<number>((resolve) => {
    element.onloadedmetadata = () => resolve(normalizeDuration(element.duration));
    element.onerror = () => resolve(0);
    element.src = address;
  }).finally(() => element.removeAttribute('src'));
}

/** Refuses what would not fit: a page that runs out of memory while it decodes is gone, with all it shows. */
export async function assertDecodable(address: string, fileBytes: number, sampleRate: number): Promise<void> {
  if (fileBytes <= HARMLESS_FILE_BYTES) return;
  const seconds = await readDuration(address);
  const { deviceMemory = USUAL_MEMORY_GIB } = navigator as Navigator & { deviceMemory?: number };
  const decodedBytes = seconds * sampleRate * CHANNELS * Float32Array.BYTES_PER_ELEMENT;
  if (decodedBytes > deviceMemory * 2 ** 30 * MEMORY_SHARE)
    throw new Error(`The file is too long to be decoded (${Math.round(seconds / 60)} minutes)`);
}
