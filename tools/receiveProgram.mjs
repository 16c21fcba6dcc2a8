// Receives the program as another program of this computer would: `node tools/receiveProgram.mjs` prints its size and
// rate once a second. With the name of a PNG file it keeps the newest frame there, too.
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { runnerImport } from 'vite';
import { encodePng, toRedFirst } from './pngFile.mjs';
import { ROOT } from './prepare.mjs';

const [path, serverName = 'Tessel'] = process.argv.slice(2);
const { receiveProgram } = (await runnerImport(join(ROOT, 'native/vexan/index.ts'))).module;

/** @type {{ width: number, height: number, pixels: Uint8Array } | null} */
let newest = null;
let frames = 0;
let isConnected = false;

async function connect() {
  const received = await receiveProgram(serverName, {
    /** @param {NonNullable<typeof newest>} frame */
    onFrame(frame) {
      newest = frame;
      frames += 1;
    },
    onEnd() {
      console.log('The program has ended.');
      isConnected = false;
    },
  });
  isConnected = received !== null;
  if (received) console.log(`Receiving ${received.identity}.`);
}

for (let hasWaited = false; ; hasWaited = true) {
  if (!isConnected) {
    await connect().catch(() => {});
    if (!isConnected && !hasWaited) console.log(`Nobody publishes "${serverName}" yet.`);
  }
  const count = frames;
  await sleep(1000);
  if (!newest || frames === count) continue;
  const { width, height, pixels } = newest;
  console.log(`${width} × ${height}, ${frames - count} frames a second`);
  if (!path) continue;
  // In one step, so that a viewer never opens half a picture.
  writeFileSync(`${path}.part`, encodePng(width, height, toRedFirst(pixels)));
  renameSync(`${path}.part`, path);
}
