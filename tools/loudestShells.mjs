// Prints which shells of the cavity a sound moves most: `node tools/loudestShells.mjs song.wav`, or the frequency of
// a tone, `node tools/loudestShells.mjs 440`.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { ROOT } from './prepare.mjs';
import { readWavFile } from './wavFile.mjs';

const SHOWN = 12;
const TONE_SECONDS = 1;

const [argument] = process.argv.slice(2);
if (!argument) {
  console.error('Say what to listen to: a WAV file, or the frequency of a tone in Hz.');
  process.exit(1);
}

/** @param {string} file */
const load = async (file) => (await runnerImport(join(ROOT, 'tests/sounds', file))).module;
const { analyseSound } = await load('analyseSound.ts');
const { tone } = await load('generatedSounds.ts');

function openSound() {
  const frequencyHz = Number(argument);
  if (Number.isFinite(frequencyHz))
    return { sampleRate: 48000, seconds: TONE_SECONDS, sound: tone(frequencyHz) };
  const { sampleRate, channels } = readWavFile(readFileSync(argument));
  const [left, right = left] = channels;
  /** @param {number} timeSeconds @param {number} channel */
  const sound = (timeSeconds, channel) =>
    (channel === 0 ? left : right)?.[Math.round(timeSeconds * sampleRate)] ?? 0;
  return { sampleRate, seconds: (left?.length ?? 0) / sampleRate, sound };
}

const { sampleRate, seconds, sound } = openSound();
const startedAt = performance.now();
/** @type {Float64Array | undefined} */
let energies;
let topology;
let moments = 0;
for (const model of analyseSound(sound, { sampleRate })) {
  const { shellCount } = (topology = model.topology);
  energies ??= new Float64Array(shellCount);
  const { pressureMoments, velocityMoments, endSample } = model.observation;
  for (let shell = 0; shell < shellCount; shell++) {
    const diagonal = shell * (shellCount + 1);
    energies[shell] += (pressureMoments[diagonal] ?? 0) + (velocityMoments[diagonal] ?? 0);
  }
  moments += 1;
  if (endSample >= seconds * sampleRate) break;
}
if (!topology || !energies) throw new Error('There was nothing to listen to.');

const { familyIndices, familyShells, naturalFrequenciesHz } = topology;
/** @param {number} shell */
const familiesOf = (shell) =>
  [...familyShells]
    .flatMap((owner, family) =>
      owner === shell ? [`(${familyIndices.slice(3 * family, 3 * family + 3).join(' ')})`] : [],
    )
    .join(' ');
const loudestFirst = [...energies.keys()].sort((left, right) => energies[right] - energies[left]);
const loudest = energies[loudestFirst[0]];
console.log(
  `${seconds.toFixed(1)} s of sound, ${moments} observations in ${((performance.now() - startedAt) / 1000).toFixed(1)} s`,
);
if (loudest === 0) console.log('Nothing moves.');
else
  for (const shell of loudestFirst.slice(0, SHOWN)) {
    const level = 10 * Math.log10(energies[shell] / loudest);
    const frequency = naturalFrequenciesHz[shell].toFixed(1);
    console.log(`${frequency.padStart(8)} Hz ${level.toFixed(1).padStart(7)} dB  ${familiesOf(shell)}`);
  }
