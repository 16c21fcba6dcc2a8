import { expect, test } from 'vitest';
import { getDefaultControlValues } from '#engine';
import { isBoundedText, type PageStorage, readStoredJson, writeStoredJson } from '../page/pageStorage';
import {
  loadPersistedControls,
  readRecallCameraPreference,
  readStoredAcousticIntent,
  readStoredAnalysisOverrides,
  readStoredPresets,
  savePersistedControls,
  writeStoredAnalysisOverrides,
} from './storedSettings';

function createStorage(entries: Record<string, unknown> = {}): PageStorage {
  const texts = new Map(Object.entries(entries).map(([key, value]) => [key, JSON.stringify(value)]));
  return {
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => void texts.set(key, text),
    removeItem: (key) => void texts.delete(key),
  };
}

const full: PageStorage = {
  getItem: () => '{"version": 6, ',
  setItem: () => {
    throw new DOMException('Full', 'QuotaExceededError');
  },
  removeItem: () => {},
};

test('storage that is missing, damaged or full reads as nothing and says that it kept nothing', () => {
  for (const storage of [null, full]) {
    expect(readStoredJson(storage, 'any')).toBeNull();
    expect(writeStoredJson(storage, 'any', 1)).toBe(false);
    expect(loadPersistedControls(storage)).toEqual({
      controls: getDefaultControlValues(),
      explicitKeys: new Set(),
    });
    expect(savePersistedControls(storage, getDefaultControlValues())).toBe(false);
    expect([readStoredPresets(storage), readRecallCameraPreference(storage)]).toEqual([[], false]);
  }
});

test('the classes of single devices and the controls share a record without losing each other', () => {
  const storage = createStorage({ 'tessel:settings': { densityGain: 1, customFrameBudgetFps: 30 } });
  writeStoredAnalysisOverrides(storage, { mic: 'line-feed', other: 'auto' });
  expect(readStoredJson(storage, 'tessel:settings')).toEqual({
    liveInputAnalysisOverrides: { mic: 'line-feed' },
    version: 6,
    controls: { densityGain: 1, customTargetFps: 30 },
  });
  savePersistedControls(storage, { densityGain: 2 }, new Set(['densityGain']));
  expect(readStoredAnalysisOverrides(storage)).toEqual({ mic: 'line-feed' });
  expect(loadPersistedControls(storage).controls).toEqual({ ...getDefaultControlValues(), densityGain: 2 });
});

test('what a microphone listens for is kept like any control', () => {
  const storage = createStorage({ 'tessel:settings': { liveInputAcousticIntent: 'voice-tone' } });
  expect(readStoredAcousticIntent(storage)).toBe('vocal');
  savePersistedControls(
    storage,
    { liveInputAcousticIntent: 'ambient' },
    new Set(['liveInputAcousticIntent']),
  );
  expect(readStoredAcousticIntent(storage)).toBe('ambient');
});

test('texts from outside are bounded', () => {
  expect([isBoundedText('abc'), isBoundedText('abc', 2), isBoundedText('a\0'), isBoundedText(5)]).toEqual([
    true,
    false,
    false,
    false,
  ]);
});
