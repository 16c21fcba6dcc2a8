import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { createCameraIntentStore, DEFAULT_SIDE_CAMERA_POSE, resolvePresetCameraPose } from '#engine';
import { mount, remount } from '../../mount.fixture';
import { ControlsStoreProvider } from '../../state/controlsContext';
import { createControlsStore } from '../../state/controlsStore';
import { dispatchCameraCommand } from './dispatchCameraCommand';
import { type CameraIntentHandle, useCameraIntent } from './useCameraIntent';
import { usePresetCameraRecall } from './usePresetCameraRecall';

let camera: CameraIntentHandle;
function Surface(options: Parameters<typeof useCameraIntent>[0]) {
  camera = useCameraIntent(options);
  return null;
}
const top = resolvePresetCameraPose('top-down');
afterEach(() => localStorage.clear());

test('a chosen view stays until the sound stops; a surface without the camera keeps its hands off', async () => {
  const intentStore = createCameraIntentStore();
  const page = await mount(<Surface active intentStore={intentStore} />);
  await act(async () => camera.selectPreset('top-down'));
  expect([camera.selectedPreset, camera.resetNonce]).toEqual(['top-down', 1]);
  await remount(page, <Surface active={false} enabled={false} intentStore={intentStore} />);
  expect(camera.selectedPreset).toBe('top-down');
  await remount(page, <Surface active intentStore={intentStore} />);
  await remount(page, <Surface intentStore={intentStore} />);
  expect([camera.intent.mode, camera.desiredCameraPose, camera.resetNonce]).toEqual([
    'automatic',
    DEFAULT_SIDE_CAMERA_POSE,
    1,
  ]);
});

test('what the user turned is remembered without a command; a reset always moves the camera', async () => {
  const onCommand = vi.fn();
  await mount(<Surface distanceScale={2} onCommand={onCommand} />);
  const turned = { ...top, fov: 50 };
  await act(async () => camera.recordCameraPose(turned));
  expect([camera.desiredCameraPose, camera.resetNonce, onCommand.mock.calls]).toEqual([turned, 0, []]);
  expect(camera.selectPose({ ...top, fov: Number.NaN })).toBeNull();
  await act(async () => {
    camera.resetCamera();
    camera.resetCamera();
  });
  expect([camera.resetNonce, onCommand.mock.calls.length]).toEqual([2, 2]);
  await act(async () => camera.selectPreset('top-down'));
  expect(camera.desiredCameraPose.position.y).toBe(2 * top.position.y);
});

test('camera commands take every form they are sent in, and drop the rest', () => {
  const heard: unknown[] = [];
  const listen = (event: Event) => heard.push((event as CustomEvent).detail);
  window.addEventListener('__tessel-camera-command', listen);
  const cases = [
    [{ cameraIntent: { mode: 'automatic' } }, { cameraReset: true }],
    [{ cameraIntent: { mode: 'explicit', pose: top } }, { cameraPose: top }],
    [{ cameraViewPreset: 'top-down' }, { cameraPose: top }],
    [
      { cameraOrbit: { axis: 'azimuth', value: 500, transport: 'osc' } },
      { cameraOrbit: { axis: 'azimuth', value: 180, transport: 'osc' } },
    ],
    [{ cameraPose: 5 }, null],
    [{}, null],
  ];
  for (const [record, detail] of cases) expect(dispatchCameraCommand(record)).toEqual(detail);
  window.removeEventListener('__tessel-camera-command', listen);
  expect(heard).toEqual(cases.map(([, detail]) => detail).filter(Boolean));
});

function Follower({ reader }: { reader: Parameters<typeof usePresetCameraRecall>[0] }) {
  usePresetCameraRecall(reader);
  return null;
}

test("a recalled preset's camera is applied, where the user wants that", async () => {
  const store = createControlsStore();
  const applyPose = vi.fn();
  await mount(
    <ControlsStoreProvider store={store}>
      <Follower reader={{ applyPose }} />
    </ControlsStoreProvider>,
  );
  store.setPresetName('Top');
  store.savePreset({ cameraPose: top });
  store.recallPreset({ name: 'Top' });
  store.setRecallCamera(!store.getSnapshot().recallCamera);
  store.recallPreset({ name: 'Top' });
  expect(applyPose).toHaveBeenCalledTimes(1);
  expect(applyPose.mock.calls[0]![0].position.y).toBeCloseTo(top.position.y, 3);
  store.dispose();
});
