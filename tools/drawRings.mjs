// Draws controls in liquid metal, every metal on dark and on light ground, at one and at two pixels to a CSS pixel.
// The pictures and an overview of them all go to dist/pictures/rings.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openModulePage } from './pageModule.mjs';
import { ROOT } from './prepare.mjs';

const folder = join(ROOT, 'dist/pictures/rings');
/** The highlight fades in while the metal flows. */
const REST_MS = 2500;

mkdirSync(folder, { recursive: true });
const figures = [];
for (const pixelRatio of [1, 2]) {
  const { page, call, close } = await openModulePage({ pixelRatio });
  for (const preset of ['chromatic', 'silver', 'gold']) {
    for (const theme of ['dark', 'light']) {
      await call('tests/pictures/showRings.tsx', 'showRings', preset, theme);
      await page.waitForTimeout(REST_MS);
      const title = `${preset}-${theme}-${pixelRatio}x`;
      const png = await page.locator('#rings').screenshot({ path: join(folder, `${title}.png`) });
      figures.push(
        `<img src="data:image/png;base64,${png.toString('base64')}" style="zoom:${3 / pixelRatio}">`,
      );
      console.log(`${title}.png`);
    }
  }
  await close();
}

const { page, close } = await openModulePage();
await page.setContent(`<style>body{margin:0;width:max-content;display:grid;grid-template-columns:auto auto}
  img{image-rendering:pixelated}</style>${figures.join('')}`);
writeFileSync(join(folder, 'overview.png'), await page.screenshot({ fullPage: true }));
await close();
