import { writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import {
  createPicture,
  createPictureFolder,
  hasPicture,
  removePictureFolder,
  writePicture,
} from '@tessel/pictures';
import type { ProgramFrame } from './contract';
import { type AnnouncedFrame, FRAME_HEADER_BYTES, programAddress } from './programReceiver';

/** The program under a name that other programs of this user can find. Their number and speed cost it nothing. */
export interface PublicationServer {
  readonly identity: string;
  hasClients(): boolean;
  /** False once something has removed the files by which others find it. */
  isFound(): boolean;
  publish(program: ProgramFrame, pixels: Uint8Array): Promise<void>;
  close(): Promise<void>;
}

/** While one file is written, others are still being read. */
const FILES = 3;
let lastServer = 0;

/** `onClientsChanged`: the first has come, or the last has gone. */
export async function openPublicationServer(
  serverName: string,
  onClientsChanged: () => void,
): Promise<PublicationServer> {
  const identity = `${serverName}.${process.pid}.${++lastServer}`;
  const clients = new Set<Socket>();
  let newest: string | null = null;
  const server = createServer((client) => {
    clients.add(client);
    if (clients.size === 1) onClientsChanged();
    client.on('error', () => {});
    client.on('close', () => {
      clients.delete(client);
      if (clients.size === 0) onClientsChanged();
    });
    client.resume();
    if (newest) client.write(newest);
  });
  const folder = createPictureFolder();
  // Beside its frames, where nobody else can have taken the name.
  const place = join(folder, identity);
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(programAddress(place), resolve);
  });
  if (programAddress(place) !== place) writeFileSync(place, '');

  const paths = Array.from({ length: FILES }, (_, index) => join(folder, `program-${index}`));
  const files = await Promise.all(paths.map((path) => createPicture(path, 0)));
  const header = Buffer.alloc(FRAME_HEADER_BYTES);
  let turn = 0;
  let writing = Promise.resolve();

  async function write({ width, height, frameSequence }: ProgramFrame, pixels: Uint8Array) {
    turn = (turn + 1) % FILES;
    const file = files[turn]!;
    // Readers look at the number before and after they read: 0 while the picture is half written.
    header.writeBigUInt64LE(0n);
    await writePicture(file, header);
    await writePicture(file, pixels, header.length);
    header.writeBigUInt64LE(BigInt(frameSequence));
    await writePicture(file, header);
    const frame: AnnouncedFrame = { path: paths[turn]!, width, height, frameSequence };
    newest = `${JSON.stringify(frame)}\n`;
    // Whoever hasn't read the last line hears of a later frame.
    for (const client of clients) if (client.writableLength === 0) client.write(newest);
  }

  return {
    identity,
    hasClients: () => clients.size > 0,
    isFound: () => [place, ...paths].every((path) => hasPicture(path)),
    publish: (program, pixels) => (writing = write(program, pixels)),
    async close() {
      await writing.catch(() => {});
      for (const client of clients) client.destroy();
      await new Promise((resolve) => server.close(resolve));
      await Promise.all(files.map((file) => file.close()));
      removePictureFolder(folder);
    },
  };
}
