import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ControlKey, PresetRecord } from '#engine';
import type { PageStorage } from '../page/pageStorage';
import { createControlsStore, PRESET_CONTROL_KEYS } from './controlsStore';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  delete globalThis.desktopApi;
});

function createStorage(entries: Record<string, unknown> = {}) {
  const texts = new Map(Object.entries(entries).map(([key, value]) => [key, JSON.stringify(value)]));
  const storage: PageStorage = {
    getItem: (key) => texts.get(key) ?? null,
    setItem: vi.fn((key: string, text: string) => void texts.set(key, text)),
    removeItem: (key) => void texts.delete(key),
  };
  const read = (key: string) => JSON.parse(texts.get(key) ?? 'null');
  return {
    storage,
    controls: () => read('tessel:settings')?.controls,
    presets: (): PresetRecord[] => read('tessel:presets'),
  };
}

test('a change is published at once, and written when it has come to rest', () => {
  const { storage, controls } = createStorage();
  const store = createControlsStore({ storage });
  const listener = vi.fn();
  store.subscribe(listener);
  const first = store.getSnapshot();
  expect(store.updateControl('densityGain', 3.5)).toBe(first);
  store.updateControl('densityGain', 1);
  vi.advanceTimersByTime(400);
  store.updateControl('densityGain', 2);
  vi.advanceTimersByTime(499);
  expect(controls()).toBeUndefined();
  vi.advanceTimersByTime(1);
  expect(controls()).toEqual({ densityGain: 2 });
  expect(listener).toHaveBeenCalledTimes(2);
  expect([first.controlsState.densityGain, store.controlsRef.current.densityGain]).toEqual([3.5, 2]);
  store.updateControl('densityGain', 3.5, { persistMode: 'immediate' });
  expect(controls()).toEqual({});
});

test('an immediate write overtakes a waiting one, and a change that is not to be kept stays out', () => {
  const { storage, controls } = createStorage();
  const store = createControlsStore({ storage });
  store.updateControl('densityGain', 1);
  store.updateControl('bloomRadius', 0.4, { persistMode: 'none' });
  store.updateControl('auditEnabled', true, { persistMode: 'immediate' });
  expect(controls()).toEqual({ densityGain: 1 });
  vi.runAllTimers();
  expect(storage.setItem).toHaveBeenCalledTimes(1);
  expect(store.getSnapshot().controlsState).toMatchObject({ bloomRadius: 0.4, auditEnabled: true });
});

test('what is only meant for the moment never takes the place of what was kept', () => {
  const { storage, controls } = createStorage();
  const store = createControlsStore({ storage });
  store.updateControl('densityGain', 1, { persistMode: 'immediate' });
  store.updateControl('densityGain', 2, { persistMode: 'none' });
  store.updateControl('bloomRadius', 0.4, { persistMode: 'immediate' });
  expect(controls()).toEqual({ densityGain: 1, bloomRadius: 0.4 });
  store.updateControl('densityGain', 2);
  vi.runAllTimers();
  expect(controls()).toEqual({ densityGain: 2, bloomRadius: 0.4 });
});

test('changes that never come to rest are written every few seconds', () => {
  const { storage, controls } = createStorage();
  const store = createControlsStore({ storage });
  for (let change = 1; change <= 100; change++) {
    store.updateControl('densityGain', change / 100);
    vi.advanceTimersByTime(100);
  }
  expect(controls().densityGain).toBeGreaterThan(0.85);
  expect(vi.mocked(storage.setItem).mock.calls.length).toBeLessThan(5);
});

test('closing a store writes what still waits', () => {
  const { storage, controls } = createStorage();
  const store = createControlsStore({ storage });
  store.updateControl('colorMode', 'static');
  store.dispose();
  expect(controls()).toEqual({ colorMode: 'static' });
});

test('a reset forgets every choice but the presets', () => {
  const { storage, controls } = createStorage({
    'tessel:settings': { version: 6, controls: { densityGain: 1 } },
  });
  const store = createControlsStore({ storage });
  store.updateControl('auditEnabled', true);
  expect(store.resetControls().controlsState).toMatchObject({ densityGain: 3.5, auditEnabled: false });
  expect(controls()).toEqual({});
});

test('an unknown control is refused by name', () => {
  const store = createControlsStore({ storage: null });
  expect(() => store.updateControl('toString' as ControlKey, 1)).toThrow(
    '[Tessel controls] Unknown control key: toString',
  );
});

test('a preset is saved, followed by changes of the look, and recalled whole', () => {
  const { storage, controls, presets } = createStorage();
  const store = createControlsStore({ storage });
  store.setPresetName('  ');
  expect(store.savePreset()).toBe(store.getSnapshot());
  store.updateControl('densityGain', 1);
  store.setPresetName(' Dense ');
  const pose = {
    position: { x: 0, y: 0, z: 5 },
    target: { x: 0, y: 0, z: 0 },
    up: { x: 0, y: 1, z: 0 },
    fov: 50,
  };
  expect(store.savePreset({ cameraPose: pose })).toMatchObject({
    selectedPresetName: 'Dense',
    presetName: '',
  });
  expect(presets()).toMatchObject([{ name: 'Dense', slot: 1, camera: pose, controls: { densityGain: 1 } }]);
  expect(store.updateControl('performanceHudEnabled', true).selectedPresetName).toBe('Dense');
  expect(store.updateControl('densityGain', 2).selectedPresetName).toBe('');

  const recalled = vi.fn();
  store.subscribePresetRecall(recalled);
  expect(store.recallPreset({ slot: 1 })).toBe(true);
  store.setRecallCamera(true);
  expect(store.recallPreset({ name: 'Dense' })).toBe(true);
  store.setRecallCamera(false);
  expect(store.recallPreset({ slot: 1 })).toBe(true);
  expect(recalled.mock.calls).toEqual([
    [{ name: 'Dense', slot: 1, camera: null }],
    [{ name: 'Dense', slot: 1, camera: pose }],
    [{ name: 'Dense', slot: 1, camera: null }],
  ]);
  expect(store.getSnapshot().controlsState).toMatchObject({ densityGain: 1, performanceHudEnabled: true });
  expect(Object.keys(controls())).toHaveLength(PRESET_CONTROL_KEYS.size + 1);
  for (const request of [{ slot: 0 }, { slot: 1.5 }, { name: 'dense' }, {}])
    expect(store.recallPreset(request)).toBe(false);
});

test('presets are stepped through, moved, renamed and deleted on the list as it is stored', () => {
  const { storage, presets } = createStorage({
    'tessel:presets': [
      { name: 'c', slot: 7 },
      { name: 'b', slot: 4 },
      { name: 'a', slot: 1 },
    ],
  });
  const store = createControlsStore({ storage });
  const step = (by: 1 | -1) => {
    store.recallPreset({ step: by });
    return store.getSnapshot().selectedPresetName;
  };
  expect([step(1), step(1), step(1), step(1), step(-1)]).toEqual(['a', 'b', 'c', 'a', 'c']);
  expect([store.setPresetSlot('c', 1), store.setPresetSlot('c', 1), store.setPresetSlot('x', 1)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([store.renamePreset('c', ' z '), store.renamePreset('z', 'a')]).toEqual([true, false]);
  expect(store.getSnapshot().selectedPresetName).toBe('z');
  expect(store.deletePresets(['z', 'x']).selectedPresetName).toBe('');
  expect(presets().map(({ name, slot }) => `${name}${slot}`)).toEqual(['b4', 'a7']);
});

test('a preset that cannot be written says so and stays in the form', () => {
  const store = createControlsStore({ storage: null });
  store.setPresetName('Lost');
  expect(store.savePreset()).toMatchObject({ presetsWriteFailed: true, presetName: 'Lost', presets: [] });
});

test('a preset that a full disk will have forgotten at the next start says so as well', async () => {
  const isStored = vi.fn(async () => false);
  globalThis.desktopApi = { isStored } as unknown as typeof desktopApi;
  const store = createControlsStore({ storage: createStorage().storage });
  store.setPresetName('Lost');
  expect(store.savePreset().presetsWriteFailed).toBe(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(store.getSnapshot().presetsWriteFailed).toBe(true);
  isStored.mockResolvedValueOnce(true);
  await vi.advanceTimersByTimeAsync(5000);
  expect(store.getSnapshot().presetsWriteFailed).toBe(false);

  // The answer to an earlier list comes late, when there is room again.
  isStored.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 100, false)));
  isStored.mockResolvedValueOnce(true);
  for (const name of ['First', 'Second']) {
    store.setPresetName(name);
    store.savePreset();
  }
  await vi.advanceTimersByTimeAsync(100);
  expect(store.getSnapshot().presetsWriteFailed).toBe(false);
});
