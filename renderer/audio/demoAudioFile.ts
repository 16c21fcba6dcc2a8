/*
 * Asks the desktop bridge for the demo track and builds a `File` from its answer, which counts as
 * unknown until checked. Missing data throws, whereas a missing name, type or date is filled in.
 */
import { isRecord } from '#engine';
import { decodeBase64 } from '../page/decodeBase64';

function decodeDemoAudioBase64(dataBase64: unknown): Uint8Array<ArrayBuffer> {
  if (typeof dataBase64 !== 'string' || !dataBase64) {
    throw new Error('Desktop demo audio payload requires base64 data.');
  }
  return decodeBase64(dataBase64);
}

const nonEmptyText = (value: unknown, fallback: string) =>
  typeof value === 'string' && value ? value : fallback;

/** The demo track that ships with the application, as a file like any other. */
export async function readDesktopDemoAudioFile(): Promise<File> {
  // Where there is no bridge this yields undefined, which ends in the error below.
  const track: unknown = await globalThis.desktopApi?.demoAudio.readFile();
  if (!isRecord(track)) throw new Error('Desktop demo audio bridge did not return a file.');
  return new File([decodeDemoAudioBase64(track.dataBase64)], nonEmptyText(track.name, 'tessel-demo.mp3'), {
    type: nonEmptyText(track.type, 'audio/mpeg'),
    lastModified: typeof track.lastModified === 'number' ? track.lastModified : 0,
  });
}
