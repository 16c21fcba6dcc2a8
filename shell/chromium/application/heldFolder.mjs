// Whether somebody runs a program that lies in a folder. Only a living process can hold a port, and any number can hold
// the same one if all allow it. Nothing is written, since the folder may be somebody else's; nothing is sent.
import { createHash } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { basename } from 'node:path';

/** Below those that systems give away. Two folders with one port only stay a little longer. */
const FIRST_PORT = 20_000;
const PORTS = 10_000;

/** By its last name: of the rest there may be several spellings. */
const address = (folder) => ({
  address: '127.0.0.1',
  port: FIRST_PORT + (createHash('sha256').update(basename(folder)).digest().readUInt32BE() % PORTS),
});

/**
 * Holds a folder until this process ends.
 * @param {string} folder
 */
export function holdFolder(folder) {
  const socket = createSocket({ type: 'udp4', reuseAddr: true });
  socket.once('error', () => {
    // Somebody looks just now whether it is held.
    socket.close();
    setTimeout(holdFolder, 1000, folder).unref();
  });
  socket.bind(address(folder)).unref();
}

/**
 * @param {string} folder
 * @returns {Promise<boolean>}
 */
export const isFolderHeld = (folder) =>
  new Promise((resolve) => {
    const socket = createSocket('udp4');
    socket.on('error', () => resolve(true));
    socket.bind(address(folder), () => socket.close(() => resolve(false)));
  });
