/*
 * Loads a generated wave file into the page's one session, plays it, and waits for feature models
 * to reach a subscriber before the session is disposed.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { getAudioSession } from './getAudioSession';
import { plugInAudioDevice } from './testing/heardAudio';
import { createNoise, createWaveFile } from './testing/waveFile';

const device = plugInAudioDevice({ sampleRate: 48000 });
afterAll(() => device.unplug());

test('a file that plays becomes feature models', async () => {
  const session = getAudioSession();
  const onModel = vi.fn();
  const unsubscribe = session.featureRuntime.subscribeObservations(onModel);
  // Long enough for a crowded machine to begin its analysis anew.
  await session.loadAudio(URL.createObjectURL(createWaveFile(createNoise(48000 * 20, 1), 48000)));
  expect(await session.playPauseAudio()).toBe(true);
  // At least three models, so that a single early result isn't enough.
  await vi.waitFor(() => expect(onModel.mock.calls.length).toBeGreaterThan(2), { timeout: 40_000 });
  const { observation } = session.featureRuntime.readLatestFeatureModel()!;
  expect(observation.normalizationEnergy).toBeGreaterThan(0);
  unsubscribe();
  await session.dispose();
  // The session object outlives its disposal, so it can still be asked, and then holds no model.
  expect(session.featureRuntime.readLatestFeatureModel()).toBeNull();
});
