// A program with nothing but offscreen windows. It does what its lines of input say, and tells what came of it.
import { closeSync, openSync, readSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { createShell, type OffscreenWindow, type SharedTexture } from '#shell';

const folder = dirname(fileURLToPath(import.meta.url));
const shell = createShell({ pagesFolder: join(folder, '../page'), helper: 'stage' });
shell.app.setPath('userData', process.env.TESSEL_TEST_USER_DATA_DIR!);

const pageAddress = pathToFileURL(join(folder, '../page/index.html')).href;
const open = () =>
  shell.createOffscreenWindow({
    width: 1280,
    height: 720,
    partition: 'test',
    bridge: { scriptPath: join(folder, 'bridge.js') },
  });

let window: OffscreenWindow;
const say = (fact: unknown) => console.log(`@${JSON.stringify(fact)}`);

/** Blue, green and red of the first and of the last pixel, and how large the picture is. */
function look({ textureInfo }: SharedTexture) {
  const { width, height } = textureInfo.codedSize;
  const file = openSync(Buffer.from(textureInfo.handle.ioSurface!).toString(), 'r');
  const pixel = (index: number) => {
    const bytes = Buffer.alloc(4);
    readSync(file, bytes, 0, 4, index * 4);
    return [...bytes];
  };
  const seen = [pixel(0), pixel(width * height - 1)];
  closeSync(file);
  return { width, height, pixels: seen };
}
/** What is done with each paint; every texture that is lent has to be given back. */
let take = (texture: SharedTexture | null) => texture?.release();
const giveBack = take;
async function takeFor(ms: string, taker: typeof take) {
  take = taker;
  await new Promise((resolve) => setTimeout(resolve, Number(ms)));
  take = giveBack;
}

const ORDERS: Record<string, (value: string) => unknown> = {
  async open() {
    window = open();
    window.on('paint', (texture) => take(texture));
    window.on('closed', () => say('closed'));
    window.on('console-message', ({ level, message }) => say({ level, message }));
    window.page.on('process-gone', () => say('process gone'));
    const loaded = window.loadURL(pageAddress);
    window.startPainting();
    await loaded;
  },
  look: () =>
    new Promise((resolve) => {
      take = (texture) => {
        take = giveBack;
        resolve(look(texture!));
        texture!.release();
      };
    }),
  async count(ms) {
    let paints = 0;
    await takeFor(ms, (texture) => {
      paints += 1;
      texture?.release();
    });
    return paints;
  },
  async hoard(ms) {
    const held: (SharedTexture | null)[] = [];
    await takeFor(ms, (texture) => void held.push(texture));
    for (const texture of held) texture?.release();
    return held.length;
  },
  resize(value) {
    const [width, height] = value.split('x').map(Number);
    window.setContentSize(width!, height!);
  },
  still: () => window.page.send('still'),
  again: () => window.page.send('again'),
  invalidate: () => window.invalidate(),
  destroy: () => window.destroy(),
  quit: () => shell.app.quit(),
};

shell.app.once('ready', () => {
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const [order, value = ''] = line.split(' ');
    say({ order, result: (await ORDERS[order!]!(value)) ?? null });
  });
  say('ready');
});
