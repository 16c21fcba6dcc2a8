import { expect, test } from 'vitest';
import { readAudioInputPreference, writeAudioInputPreference } from './audioInputPreference';

const [CURRENT, FORMER] = ['tessel.audio.inputPreference.v2', 'tessel.audio.inputPreference.v1'];

function createStorage(entries: Record<string, unknown> = {}) {
  const items = new Map(Object.entries(entries).map(([key, value]) => [key, JSON.stringify(value)]));
  return {
    items,
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  };
}

test('a device of the former kind is carried over once', () => {
  const storage = createStorage({ [FORMER!]: { deviceId: ' a ', label: ' Mic ' } });
  const preference = { version: 2, type: 'device', deviceId: ' a ', label: 'Mic' };
  expect(readAudioInputPreference(storage)).toEqual(preference);
  expect([...storage.items.keys()]).toEqual([CURRENT]);
  expect(readAudioInputPreference(storage)).toEqual(preference);
});

test.each([
  ['a former device without an id', { [FORMER!]: { deviceId: ' ' } }],
  ['a broken preference, whatever stood before it', { [CURRENT!]: 'broken', [FORMER!]: { deviceId: 'a' } }],
])('%s reads as none and stays', (_, entries) => {
  const storage = createStorage(entries);
  expect(readAudioInputPreference(storage)).toBeNull();
  expect(storage.items.size).toBe(Object.keys(entries).length);
});

test('an application is stored by its identity, never by its token', () => {
  const storage = createStorage();
  const identity = { platform: 'darwin', executablePath: '/Applications/Player', bundleId: null };
  const record = { version: 2, type: 'application', label: 'Player', identity };
  expect(writeAudioInputPreference(storage, { ...record, applicationToken: 'secret' })).toEqual(record);
  expect(JSON.parse(storage.items.get(CURRENT!)!)).toEqual(record);

  expect(writeAudioInputPreference(storage, { version: 2, type: 'device' })).toBeNull();
  expect(storage.items.size).toBe(1);
  writeAudioInputPreference(storage, null);
  expect(storage.items.size).toBe(0);
});
