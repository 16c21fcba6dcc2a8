import { readdirSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { connect } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { listPictureFolders } from '@tessel/pictures';

/** The frame's number precedes its pixels. */
export const FRAME_HEADER_BYTES = 8;

/** One published frame, as a line of JSON tells receivers of it. */
export interface AnnouncedFrame {
  readonly path: string;
  readonly width: number;
  readonly height: number;
  readonly frameSequence: string;
}

/** A published frame that has been received whole: rows of BGRA from the top. */
interface ReceivedFrame {
  readonly width: number;
  readonly height: number;
  readonly frameSequence: bigint;
  readonly pixels: Uint8Array;
}

/** Whether the process still lives that a published program is named after. */
function isAlive(identity: string): boolean {
  try {
    process.kill(Number(identity.split('.').at(-2)), 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** Where the program listens that has its place in the folder of its frames: Windows knows no sockets in folders. */
export const programAddress = (place: string): string =>
  process.platform === 'win32' ? `\\\\.\\pipe\\${basename(dirname(place))}-${basename(place)}` : place;

function findProgram(serverName: string): string | undefined {
  return listPictureFolders()
    .flatMap(({ path }) => readdirSync(path).map((name) => join(path, name)))
    .findLast((path) => basename(path).startsWith(`${serverName}.`) && isAlive(path));
}

async function readFrame({
  path,
  width,
  height,
  frameSequence,
}: AnnouncedFrame): Promise<ReceivedFrame | null> {
  const file = await open(path).catch(() => null);
  if (!file) return null;
  try {
    const number = Buffer.alloc(FRAME_HEADER_BYTES);
    const isStillThere = async () => {
      await file.read(number, 0, number.length, 0);
      return number.readBigUInt64LE() === BigInt(frameSequence);
    };
    const pixels = new Uint8Array(width * height * 4);
    if (!(await isStillThere())) return null;
    const { bytesRead } = await file.read(pixels, 0, pixels.length, FRAME_HEADER_BYTES);
    if (bytesRead < pixels.length || !(await isStillThere())) return null;
    return { width, height, frameSequence: BigInt(frameSequence), pixels };
  } finally {
    await file.close();
  }
}

/**
 * Receives a program as another program of this user would. Frames that were drawn over while they were read are left
 * out, and so are those that come while `onFrame` is busy. Gives null when nothing is published under that name.
 */
export async function receiveProgram(
  serverName: string,
  options: { readonly onFrame: (frame: ReceivedFrame) => unknown; readonly onEnd?: () => void },
): Promise<{ readonly identity: string; close(): void } | null> {
  const place = findProgram(serverName);
  if (!place) return null;

  const socket = connect(programAddress(place));
  await new Promise<void>((resolve, reject) => socket.once('connect', resolve).once('error', reject));
  socket.on('error', () => {});
  let next: AnnouncedFrame | null = null;
  let isReading = false;
  async function readNewest() {
    if (isReading) return;
    isReading = true;
    while (next) {
      const announced = next;
      next = null;
      const frame = await readFrame(announced);
      if (frame) await options.onFrame(frame);
    }
    isReading = false;
  }
  createInterface({ input: socket }).on('line', (line) => {
    next = JSON.parse(line) as AnnouncedFrame;
    readNewest();
  });
  socket.on('close', () => options.onEnd?.());
  return { identity: basename(place), close: () => socket.destroy() };
}
