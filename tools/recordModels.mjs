// Records what the analysis makes of the generated sounds, for tests that only need some real model:
// `node tools/recordModels.mjs`. Run it again when the feature protocol changes.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { ROOT } from './prepare.mjs';

const FOLDER = join(ROOT, 'tests/sounds');

/** How far into each sound a recording looks: the beat just after a drum, the voice in its glide. */
const MOMENTS = { chord: 0.5, beat: 0.6, voice: 0.8, silence: 0.1 };

/** @param {string} file */
const load = async (file) => (await runnerImport(join(FOLDER, file))).module;
const [{ GENERATED_SOUNDS }, { analyseSoundUntil }, { packRecord }] = await Promise.all(
  ['generatedSounds.ts', 'analyseSound.ts', 'packedRecord.ts'].map(load),
);

/** @param {string} name @param {object} record */
function write(name, record) {
  const file = join(FOLDER, 'recordings', `${name}.json`);
  const text = JSON.stringify(packRecord(record), null, 1);
  writeFileSync(file, `${text}\n`);
  console.log(`${name}: ${Math.round(text.length / 1024)} KB`);
}

mkdirSync(join(FOLDER, 'recordings'), { recursive: true });
for (const [name, seconds] of Object.entries(MOMENTS)) {
  const { observation, topology } = analyseSoundUntil(GENERATED_SOUNDS[name], seconds);
  write(name, observation);
  if (name === 'chord') write('topology', topology);
}
