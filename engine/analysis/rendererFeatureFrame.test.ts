/*
 * Checks how models become frames, using one recorded model and altered copies of it. The
 * recording takes the quick path, where frames are remembered by the identity of their packets;
 * the spread copies are not frozen and take the slow path, where everything is tested again. The
 * last test covers the comparison of two topologies by content.
 */
import { expect, test } from 'vitest';
import {
  areAudioFeatureBasesEqual,
  type CompleteAudioFeatureModel,
  createRendererFeatureFrame,
  hasFeatureFrameAudioMotionAuthority,
  hasFeatureFrameRenderAuthority,
  isRendererFeatureFrame,
} from '#engine';
import { readRecordedModel } from '../../tests/sounds/recordedModel';

const model = readRecordedModel('chord');
const { topology, observation } = model;

test('a model gives one frame, however often it is drawn', () => {
  const frame = createRendererFeatureFrame(model);
  // Holds only because the recorded packets are frozen; the frame is then found again under its
  // observation.
  expect(createRendererFeatureFrame(model)).toBe(frame);
  expect(createRendererFeatureFrame(frame)).toBe(frame);
  expect(isRendererFeatureFrame(frame, topology)).toBe(true);
  // An equal copy of the topology isn't enough, since frames are matched to topologies by
  // identity.
  expect(isRendererFeatureFrame(frame, { ...topology })).toBe(false);
  expect(createRendererFeatureFrame(null)).toBeNull();
});

test('a copy is tested in full, and gives a frame of its own', () => {
  const copy = { topology: { ...topology }, observation: { ...observation } };
  // Spreading leaves the copies unfrozen, so no frame is remembered and each call builds another.
  expect(createRendererFeatureFrame(copy)).not.toBe(createRendererFeatureFrame(copy));
  const broken = { ...copy, observation: { ...observation, normalizationEnergy: 3 } };
  for (const value of [5, {}, broken])
    expect(() => createRendererFeatureFrame(value as CompleteAudioFeatureModel)).toThrow(
      'Invalid complete v3 audio feature model',
    );
});

test('a paused source is drawn but moves nothing', () => {
  const paused = { topology, observation: { ...observation, sourcePhase: 'paused' as const } };
  const frame = createRendererFeatureFrame(paused);
  expect([hasFeatureFrameRenderAuthority(frame), hasFeatureFrameAudioMotionAuthority(frame)]).toEqual([
    true,
    false,
  ]);
  // Motion authority is worked out again from sourcePhase, so a frame can't claim more than its
  // observation allows.
  expect(isRendererFeatureFrame({ ...frame, audioMotionAuthority: true })).toBe(false);
});

test('bases are equal to the last bit, or not at all', () => {
  // The revision differs and the spectrum is another object, yet neither counts as a different
  // basis.
  const next = { ...topology, topologyRevision: 9, spectrum: { ...topology.spectrum } };
  expect(areAudioFeatureBasesEqual(topology, next)).toBe(true);
  const qualityFactors = topology.qualityFactors.slice();
  // The smallest relative step above 1, far below what a comparison with a tolerance would notice.
  qualityFactors[7]! *= 1 + Number.EPSILON;
  expect(areAudioFeatureBasesEqual(topology, { ...next, qualityFactors })).toBe(false);
  const transitions = topology.spectrum.transitions.map((element) => -element);
  expect(areAudioFeatureBasesEqual(topology, { ...next, spectrum: { ...next.spectrum, transitions } })).toBe(
    false,
  );
  expect([areAudioFeatureBasesEqual(null, undefined), areAudioFeatureBasesEqual(null, topology)]).toEqual([
    true,
    false,
  ]);
});
