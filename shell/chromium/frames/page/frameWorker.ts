// The worker behind `createPageFrames`: reads pictures for the page, and writes the page's own, without the page's
// thread. Named files are those of its origin; what lies in them is shared memory.
import { decodeMessage, encodeMessage } from '../../wire';
import type { FromFrameWorker, ToFrameWorker } from '../frameMessages';
import type { FromPage, ToPage } from './pageFrames';

/** What this worker uses of a file; the libraries' own declarations don't know the modes yet. */
interface FileAccess {
  read(bytes: Uint8Array, options: { at: number }): number;
  write(bytes: Uint8Array, options: { at: number }): number;
  close(): void;
}
type AccessMode = 'readwrite' | 'readwrite-unsafe' | 'read-only';

const files = new Map<string, Promise<FileAccess>>();
/** Memory that pictures came in, to be used again. */
const spares: ArrayBuffer[] = [];
const free: string[] = [];
/** Where the document's newest picture lies, until the main process has given that memory back. */
let newest: string | null = null;
let socket: WebSocket | null = null;
let wantsRedFirst = false;
let writing: Promise<void> = Promise.resolve();
let pixels = new Uint8Array();

const tell = (message: FromFrameWorker) => socket?.send(encodeMessage(message));
const toPage = (message: ToPage, transfer: Transferable[] = []) => self.postMessage(message, { transfer });

async function access(name: string, mode: AccessMode): Promise<FileAccess> {
  const folder = await navigator.storage.getDirectory();
  const file = (await folder.getFileHandle(name, { create: true })) as unknown as {
    createSyncAccessHandle(options: { mode: AccessMode }): Promise<FileAccess>;
  };
  return file.createSyncAccessHandle({ mode });
}

/** Stays open: the main process has put a picture in the place of this file. */
function opened(name: string, mode: AccessMode): Promise<FileAccess> {
  let file = files.get(name);
  if (!file) files.set(name, (file = access(name, mode)));
  return file;
}

async function forget(name: string, isFileThere: boolean) {
  const file = files.get(name);
  files.delete(name);
  if (name === newest) newest = null;
  // To close it would take for ever.
  if (!isFileThere) return;
  (await file)?.close();
  const folder = await navigator.storage.getDirectory();
  await folder.removeEntry(name);
}

async function place(name: string) {
  try {
    const file = await access(name, 'readwrite');
    file.write(new TextEncoder().encode(name), { at: 0 });
    file.close();
    tell(['placed', name]);
  } catch (error) {
    tell(['refused', name, (error as Error).message]);
  }
}

function swapRedAndBlue(bytes: ArrayBuffer) {
  const texels = new Uint32Array(bytes);
  for (let index = 0; index < texels.length; index++) {
    const texel = texels[index]!;
    texels[index] = (texel & 0xff00ff00) | ((texel & 0xff) << 16) | ((texel >>> 16) & 0xff);
  }
}

async function show(id: number, name: string, width: number, height: number, metadata: unknown) {
  try {
    const file = await opened(name, 'read-only');
    const size = width * height * 4;
    const spare = spares.pop();
    const bytes = spare?.byteLength === size ? spare : new ArrayBuffer(size);
    if (file.read(new Uint8Array(bytes), { at: 0 }) < size) throw new Error('The picture is gone.');
    if (wantsRedFirst) swapRedAndBlue(bytes);
    toPage({ kind: 'show', id, bytes, width, height, metadata }, [bytes]);
    tell(['shown', id]);
  } catch (error) {
    tell(['failed', id, (error as Error).message]);
  }
}

async function write(frame: VideoFrame, note: unknown) {
  const name = free.shift();
  // While all memory is in use, frames are dropped here.
  if (name === undefined) return;
  const { displayWidth: width, displayHeight: height } = frame;
  try {
    if (pixels.length !== width * height * 4) pixels = new Uint8Array(width * height * 4);
    await frame.copyTo(pixels, { format: 'BGRA', colorSpace: 'srgb' });
    const file = await opened(name, 'readwrite-unsafe');
    if (file.write(pixels, { at: 0 }) < pixels.length) throw new Error('There is no room left for pictures.');
    newest = name;
    tell(['frame', name, width, height, note]);
  } catch (error) {
    tell(['unwritten', name]);
    console.warn('A frame could not be given out.', error);
  }
}

function obey(message: ToFrameWorker) {
  switch (message[0]) {
    case 'place':
      return place(message[1]);
    case 'show':
      return show(message[1], message[2], message[3], message[4], message[5]);
    case 'forget':
      return forget(message[1], message[2]);
    case 'offer':
      free.push(message[1]);
      if (message[1] === newest) newest = null;
      return;
    case 'repeat':
      // What the main process has, or is about to get, needs no second time.
      if (newest === null) toPage({ kind: 'repeat' });
  }
}

self.addEventListener('message', ({ data }: MessageEvent<FromPage>) => {
  if (data.kind === 'connect') {
    wantsRedFirst = data.wantsRedFirst;
    socket = new WebSocket(data.address);
    socket.binaryType = 'arraybuffer';
    socket.addEventListener('message', (event) => obey(decodeMessage(event.data) as ToFrameWorker));
  } else if (data.kind === 'return') {
    if (spares.length < 3) spares.push(data.bytes);
    tell(['returned', data.id]);
  } else {
    writing = writing
      .then(() => write(data.frame, data.note))
      .finally(() => {
        data.frame.close();
        toPage({ kind: 'given' });
      });
  }
});
