/*
 * Measures what it costs a producer page to answer a batch of sample requests, and prints the mean
 * instead of failing above a limit.
 */
import { test } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { analyseSound } from '../../tests/sounds/analyseSound';
import { GENERATED_SOUNDS } from '../../tests/sounds/generatedSounds';
import { createStructureExportSampleResponder } from './structureExportResponder';

const ROUNDS = 10;
const STATES = 60;

test('what a state costs the page that hears', async () => {
  const { respond } = createStructureExportSampleResponder();
  const models = analyseSound(GENERATED_SOUNDS.chord);
  for (let round = 1; round <= ROUNDS; round++) {
    // The frames are made before the clock starts, so that analysing the sound isn't counted.
    const frames = Array.from({ length: STATES }, () => createRendererFeatureFrame(models.next().value)!);
    // All at once, so that the page never waits for a digest, which other threads compute.
    const start = performance.now();
    // No request names a known topology, so each answer also carries a copy of it and the measured
    // cost includes that copying. The printed size counts the state alone.
    const answers = await Promise.all(
      frames.map((featureFrame, requestId) =>
        respond(() => ({ featureFrame, materialControls: {} }), { producerSessionId: 'bench', requestId }),
      ),
    );
    const costMs = (performance.now() - start) / STATES;
    const [answer] = answers;
    if (answer?.kind !== 'sample') throw new Error('The page had nothing to tell.');
    const kilobytes = answer.state.payload.length / 1000;
    console.log(`${costMs.toFixed(2)} ms for a state of ${kilobytes.toFixed(0)} kB, of 1 ms at most`);
  }
});
