// Draws recorded sounds the way Tessel shows them, in every combination of shape, output, anti-aliasing and backend:
//   node tools/drawPictures.mjs --sounds chord,voice --size 1280x800 --only webgpu,sphere
// The pictures and an overview of them all go to dist/pictures.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { openModulePage } from './pageModule.mjs';
import { ROOT } from './prepare.mjs';

const { values } = parseArgs({
  options: {
    sounds: { type: 'string', default: 'chord,beat,silence' },
    size: { type: 'string', default: '480x480' },
    only: { type: 'string', default: '' },
    steps: { type: 'string', default: '70' },
    folder: { type: 'string', default: join(ROOT, 'dist/pictures') },
  },
});
const [width, height] = values.size.split('x').map(Number);
const wanted = values.only.split(',').filter(Boolean);

const CHOICES = [
  { webgpu: { useWebGL: false }, webgl2: { useWebGL: true } },
  { sphere: { volumeShape: 'sphere' }, cube: { volumeShape: 'cube' } },
  { opaque: { outputMode: 'opaque' }, transparent: { outputMode: 'transparent' } },
  { still: { traaEnabled: false }, temporal: { traaEnabled: true } },
];

/** Every way to pick one of each choice; a picked name in `--only` rules out its neighbours. */
const variants = CHOICES.reduce(
  (picked, choice) => {
    const names = Object.keys(choice).filter((name) => wanted.includes(name));
    return picked.flatMap(({ name, order }) =>
      (names.length > 0 ? names : Object.keys(choice)).map((next) => ({
        name: [...name, next],
        order: { ...order, ...choice[next] },
      })),
    );
  },
  [{ name: [], order: {} }],
  // WebGL2 has no temporal anti-aliasing.
).filter(({ order }) => !(order.useWebGL && order.traaEnabled));

const { page, call, close } = await openModulePage();
mkdirSync(values.folder, { recursive: true });
const drawn = [];
for (const sound of values.sounds.split(',')) {
  for (const { name, order } of variants) {
    const wish = { ...order, sound, width, height, steps: Number(values.steps) };
    const png = await call('tests/pictures/drawModel.ts', 'drawModel', wish);
    const title = [sound, ...name].join('-');
    writeFileSync(join(values.folder, `${title}.png`), Buffer.from(png, 'base64'));
    drawn.push({ title, png });
    console.log(`${title}.png`);
  }
}

const figures = drawn.map(
  ({ title, png }) =>
    `<figure><img src="data:image/png;base64,${png}" width="240"><figcaption>${title}</figcaption></figure>`,
);
await page.setContent(
  `<style>
    html { background: linear-gradient(100deg, #000, #345 60%, #753) }
    body { margin: 8px; font: 11px sans-serif; color: #ccc }
    figure { display: inline-block; margin: 4px } figcaption { text-align: center }
  </style>${figures.join('')}`,
);
await page.screenshot({ path: join(values.folder, 'overview.png'), fullPage: true });
console.log(`All of them side by side: ${join(values.folder, 'overview.png')}`);
await close();
