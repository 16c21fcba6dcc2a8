/*
 * Analyses each generated sound again and holds the result against its stored recording, to nine
 * decimals, so a change in the analysis shows up here. The recording itself says how far the sound
 * has to be analysed.
 */
import { expect, test } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { analyseSoundUntil } from '../../tests/sounds/analyseSound';
import { GENERATED_SOUNDS, type GeneratedSoundName } from '../../tests/sounds/generatedSounds';
import { readRecordedModel } from '../../tests/sounds/recordedModel';

test.each(Object.keys(GENERATED_SOUNDS) as GeneratedSoundName[])(
  'the recording of %s is what the analysis still makes of it',
  (name) => {
    const model = readRecordedModel(name);
    const { observation, topology } = model;
    expect(createRendererFeatureFrame(model)?.renderAuthority).toBe(true);
    // toBe compares identity, so the recordings have to share one topology object, not merely
    // equal ones.
    expect(topology).toBe(readRecordedModel('chord').topology);
    // Samples divided by samples per second give seconds: an end sample of 96000 at 48000 would be
    // 2.
    const again = analyseSoundUntil(GENERATED_SOUNDS[name], observation.inputEndSample / topology.sampleRate);
    for (const [index, pressure] of observation.pressure.entries())
      expect(again.observation.pressure[index]).toBeCloseTo(pressure, 9);
    expect(again.observation.normalizationEnergy).toBeCloseTo(observation.normalizationEnergy, 9);
  },
);
