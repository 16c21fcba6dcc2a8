import { type CompleteAudioFeatureModel, createAdmittedAudioFeatureModel } from '#engine';
import type { GeneratedSoundName } from './generatedSounds';
import { unpackRecord } from './packedRecord';
import beat from './recordings/beat.json';
import chord from './recordings/chord.json';
import silence from './recordings/silence.json';
import topology from './recordings/topology.json';
import voice from './recordings/voice.json';

const RECORDINGS = { beat, chord, silence, voice };
const recordedTopology = unpackRecord<CompleteAudioFeatureModel['topology']>(topology);

/**
 * What the analysis once made of a generated sound, some way into it. Loads in Node and in pages, in no time, and
 * stays the same when the analysis changes. All recordings share one topology, so a basis is compiled only once.
 */
export function readRecordedModel(name: GeneratedSoundName): CompleteAudioFeatureModel {
  const observation = unpackRecord<CompleteAudioFeatureModel['observation']>(RECORDINGS[name]);
  const model = createAdmittedAudioFeatureModel(observation, recordedTopology);
  if (!model) throw new Error(`The recording "${name}" is no valid model; run tools/recordModels.mjs`);
  return model;
}
