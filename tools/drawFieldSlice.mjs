// Draws a cut through the sounding cavity:
// `node tools/drawFieldSlice.mjs [chord|beat|voice|silence] [seconds] [height] [webgl] [file.png]`
import { writeFileSync } from 'node:fs';
import { openModulePage } from './pageModule.mjs';

const given = process.argv.slice(2);
const [seconds = 1, height = 0] = given.filter((word) => Number.isFinite(Number(word))).map(Number);
const file = given.find((word) => word.endsWith('.png')) ?? 'field-slice.png';
const sound = given.find((word) => /^[a-z]+$/.test(word) && word !== 'webgl') ?? 'chord';
const page = await openModulePage();
try {
  const options = { sound, seconds, height, useWebGL: given.includes('webgl') };
  const picture = await page.call('tests/pictures/drawFieldSlice.ts', 'drawFieldSlice', options);
  writeFileSync(file, Buffer.from(picture.split(',')[1], 'base64'));
  console.log(`${sound} after ${seconds} s: ${file}`);
} finally {
  await page.close();
}
