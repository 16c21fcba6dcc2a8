import { isRecord } from '#engine';

function decodeDemoAudioBase64(dataBase64: unknown): Uint8Array<ArrayBuffer> {
  if (typeof dataBase64 !== 'string' || !dataBase64) {
    throw new Error('Desktop demo audio payload requires base64 data.');
  }
  const text = atob(dataBase64);
  // A plain loop: anything else takes the page a tenth of a second for a whole track.
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = text.charCodeAt(at);
  return bytes;
}

const nonEmptyText = (value: unknown, fallback: string) =>
  typeof value === 'string' && value ? value : fallback;

/** The demo track that ships with the application, as a file like any other. */
export async function readDesktopDemoAudioFile(): Promise<File> {
  const track: unknown = await globalThis.desktopApi?.demoAudio.readFile();
  if (!isRecord(track)) throw new Error('Desktop demo audio bridge did not return a file.');
  return new File([decodeDemoAudioBase64(track.dataBase64)], nonEmptyText(track.name, 'tessel-demo.mp3'), {
    type: nonEmptyText(track.type, 'audio/mpeg'),
    lastModified: typeof track.lastModified === 'number' ? track.lastModified : 0,
  });
}
