import { act, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  classifyAudioInputDevice,
  removeDeviceKindOverride,
  writeDeviceKindOverride,
} from '../audio/deviceKinds';
import { ControlsStoreProvider, useControlsActions, useControlsSelector } from './controlsContext';
import { connectControlsEvents } from './controlsEventBridge';
import { dispatchControlsCommand, subscribeControlsChange } from './controlsEvents';
import { type ControlsStoreSnapshot, createControlsStore } from './controlsStore';
import { writeStoredPresets } from './storedSettings';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
const cleanups: (() => void)[] = [];
beforeEach(() => localStorage.clear());
afterEach(() => {
  for (const cleanup of cleanups.splice(0)) cleanup();
});

function openStore() {
  const store = createControlsStore();
  cleanups.push(store.dispose);
  return store;
}

function storedControls() {
  return JSON.parse(localStorage.getItem('tessel:settings') ?? '{}').controls;
}

const renders = vi.fn();
const selectShape = ({ controlsState }: ControlsStoreSnapshot) => [controlsState.volumeShape];
const sameShape = ([previous]: string[], [next]: string[]) => previous === next;
function Shape() {
  const [shape] = useControlsSelector(selectShape, sameShape);
  renders(useControlsActions());
  return shape;
}

test('a component renders again only when its part of the controls changes', async () => {
  const store = openStore();
  const element = document.createElement('div');
  const root = createRoot(element);
  cleanups.push(() => act(() => root.unmount()));
  await act(async () =>
    root.render(
      <ControlsStoreProvider store={store}>
        <Shape />
      </ControlsStoreProvider>,
    ),
  );
  await act(async () => void store.updateControl('densityGain', 1));
  expect(renders).toHaveBeenCalledTimes(1);
  await act(async () => {
    store.updateControl('volumeShape', 'cube');
    // Components hear of a second change within a frame only in the next one.
    await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
  });
  expect([element.textContent, renders.mock.calls.length]).toEqual(['cube', 2]);
  expect(renders.mock.calls[1][0]).toBe(renders.mock.calls[0][0]);
  await expect(act(async () => createRoot(document.createElement('div')).render(<Shape />))).rejects.toThrow(
    'ControlsProvider is required',
  );
});

test('the page hears of every change and sets controls by event, while the provider is mounted', async () => {
  const store = openStore();
  const heard: unknown[] = [];
  cleanups.push(subscribeControlsChange(({ detail }) => heard.push(detail.densityGain)));
  const root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(
      <StrictMode>
        <ControlsStoreProvider store={store} />
      </StrictMode>,
    ),
  );
  heard.length = 0;
  dispatchControlsCommand({ key: 'densityGain', value: 1 });
  expect(storedControls()).toEqual({ densityGain: 1 });
  dispatchControlsCommand({ key: 'densityGain', value: 2, persistMode: 'none' });
  dispatchControlsCommand({ key: 'constructor', value: 3 });
  expect(dispatchControlsCommand({ key: 5 as unknown as string, value: 3 })).toBe(false);
  expect(heard).toEqual([1, 2]);
  expect(globalThis.__tesselControls?.setControl('densityGain', 3).densityGain).toBe(3);
  store.updateControl('bloomRadius', 1, { persistMode: 'immediate' });
  expect(storedControls()).toEqual({ densityGain: 3, bloomRadius: 1 });
  await act(async () => root.unmount());
  dispatchControlsCommand({ key: 'densityGain', value: 4 });
  expect([store.controlsRef.current.densityGain, globalThis.__tesselControls]).toEqual([3, undefined]);
});

test('a follower that answers a change with another lets nobody hear the older one last', () => {
  const store = openStore();
  cleanups.push(
    subscribeControlsChange(({ detail }) => {
      if (detail.densityGain === 1) store.updateControl('densityGain', 2);
    }),
  );
  cleanups.push(connectControlsEvents(store));
  const heard: number[] = [];
  cleanups.push(subscribeControlsChange(({ detail }) => heard.push(detail.densityGain)));
  store.updateControl('densityGain', 1);
  expect(heard).toEqual([1, 2]);
});

test('a change made just before the page goes is kept', () => {
  const store = openStore();
  store.updateControl('densityGain', 1);
  expect(storedControls()).toBeUndefined();
  window.dispatchEvent(new PageTransitionEvent('pagehide'));
  expect(storedControls()).toEqual({ densityGain: 1 });
});

test('presets follow other pages, controls never do', () => {
  const store = openStore();
  store.setPresetName('Mine');
  store.savePreset();
  writeStoredPresets(localStorage, [{ name: 'Theirs', controls: {} }]);
  window.dispatchEvent(new StorageEvent('storage', { key: 'tessel:presets' }));
  expect(store.getSnapshot()).toMatchObject({
    selectedPresetName: '',
    presets: [{ name: 'Theirs', slot: 1 }],
  });
  localStorage.setItem('tessel:presets:recall-camera', 'true');
  window.dispatchEvent(new StorageEvent('storage', { key: 'tessel:presets:recall-camera' }));
  localStorage.setItem('tessel:settings', '{"version":6,"controls":{"densityGain":1}}');
  window.dispatchEvent(new StorageEvent('storage', { key: 'tessel:settings' }));
  expect(store.getSnapshot()).toMatchObject({ recallCamera: true, controlsState: { densityGain: 3.5 } });
});

test('what the user says of a device counts more than its name', () => {
  const device = { deviceId: 'a', label: 'BlackHole 2ch' };
  expect([classifyAudioInputDevice(null), classifyAudioInputDevice(device)]).toEqual(['live', 'system']);
  writeDeviceKindOverride('a', 'microphone');
  expect(classifyAudioInputDevice(device)).toBe('live');
  removeDeviceKindOverride('a');
  expect(classifyAudioInputDevice(device)).toBe('system');
});
