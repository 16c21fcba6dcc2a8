// Whether somebody runs a program that lies in a folder. Only a living process can hold a port, and any number can hold
// the same one if all allow it. Nothing is written, since the folder may be somebody else's; nothing is sent.
import { createHash } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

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
 * Holds a folder alone.
 * @param {string} folder
 * @returns {Promise<(() => void) | null>} gives it back; null where somebody holds it
 */
const seizeFolder = (folder) =>
  new Promise((resolve) => {
    const socket = createSocket('udp4');
    socket.on('error', () => resolve(null));
    socket.bind(address(folder), () => resolve(() => socket.close()));
  });

/** @param {string} folder */
export async function isFolderHeld(folder) {
  const release = await seizeFolder(folder);
  release?.();
  return !release;
}

/**
 * Waits for whoever has the same to do in a folder, and gives what lets the next one begin. It may also be a program that
 * has nothing to do with it, and stays: so nobody waits for ever.
 * @param {string} folder
 */
export async function takeTurn(folder, patienceMs = 5 * 60_000) {
  for (const start = performance.now(); performance.now() - start < patienceMs; await sleep(200)) {
    const release = await seizeFolder(folder);
    if (release) return release;
  }
  return () => {};
}
