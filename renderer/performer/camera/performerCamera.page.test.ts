import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  CAMERA_FEEDBACK_EVENT,
  type CameraFeedback,
  type CameraPose,
  cameraPoseToOrbit,
  createCameraIntentStore,
  DEFAULT_CAMERA_POSE,
} from '#engine';
import { dispatchCameraCommand } from '../../operator/camera/dispatchCameraCommand';
import { CAMERA_COMMIT_IDLE_MS, createPerformerCamera, type PerformerCamera } from './performerCamera';

type Sent = { fov: number | null; azimuth: number; cut: boolean; passing: boolean };
let camera: PerformerCamera;
let sent: Sent[];
const intentStore = createCameraIntentStore();

const situation = { isStageAuthoritative: true, isAudioActive: true, appliedCameraPose: null };

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  camera = createPerformerCamera({
    intentStore,
    dispatch({ cameraIntent, cameraCut = true }, { transient = false } = {}) {
      const pose = cameraIntent.mode === 'explicit' ? cameraIntent.pose : null;
      const azimuth = pose ? Math.round(cameraPoseToOrbit(pose).azimuth) : Number.NaN;
      sent.push({ fov: pose?.fov ?? null, azimuth, cut: cameraCut, passing: transient });
    },
  });
  camera.follow(situation);
  vi.advanceTimersByTime(1000);
});
afterEach(() => {
  camera.dispose();
  vi.useRealTimers();
});

const pose = (fov: number): CameraPose => ({ ...DEFAULT_CAMERA_POSE, fov });

test('a drag passes at most 30 views a second, and ends exactly where the hand did', () => {
  for (let step = 0; step < 25; step++) {
    camera.onPreviewCameraPoseChange(pose(40 + step));
    vi.advanceTimersByTime(8);
  }
  expect(sent.length).toBeGreaterThanOrEqual(6);
  expect(sent.length).toBeLessThanOrEqual(7);
  expect(sent.every(({ passing, cut }) => passing && !cut)).toBe(true);

  camera.onPreviewCameraPoseChange(pose(70), { phase: 'end' });
  expect(sent.at(-1)).toMatchObject({ fov: 70, cut: true, passing: true });
  const passed = sent.length;
  vi.advanceTimersByTime(CAMERA_COMMIT_IDLE_MS - 1);
  // The hand takes hold again before the view has come to rest.
  camera.onPreviewCameraPoseChange(pose(71));
  vi.advanceTimersByTime(1000);
  expect(sent.slice(passed)).toMatchObject([
    { fov: 71, cut: false, passing: true },
    { fov: 71, cut: true, passing: false },
  ]);
  expect(camera.getSnapshot().previewCameraPose?.fov).toBe(71);
  expect(camera.displayCameraPoseRef.current?.fov).toBe(71);
});

test('a controller is followed in a glide, by the shorter way', () => {
  const turnTo = (value: number) => dispatchCameraCommand({ cameraOrbit: { axis: 'azimuth', value } });
  const told = new Set<number>();
  const listen = ({ detail }: CustomEventInit<CameraFeedback>) =>
    void told.add(Math.round(detail!.values.cameraOrbitAzimuth));
  window.addEventListener(CAMERA_FEEDBACK_EVENT, listen);
  turnTo(170);
  vi.advanceTimersByTime(100);
  // As a stage does that keeps up.
  camera.follow({ ...situation, appliedCameraPose: structuredClone(camera.displayCameraPoseRef.current) });
  vi.advanceTimersByTime(900);
  window.removeEventListener(CAMERA_FEEDBACK_EVENT, listen);
  expect([...told]).toEqual([170]);
  expect(sent.at(-1)).toMatchObject({ azimuth: 170, cut: false, passing: false });
  sent.length = 0;
  turnTo(-170);
  vi.advanceTimersByTime(1000);
  expect(sent.length).toBeGreaterThan(5);
  expect(sent.every(({ azimuth }) => Math.abs(azimuth) >= 170)).toBe(true);
  expect(sent.at(-1)).toMatchObject({ azimuth: -170, cut: false, passing: false });
  expect(camera.streamedCameraPoseRef.current).toBeNull();
  const settled = sent.length;
  vi.advanceTimersByTime(1000);
  expect(sent).toHaveLength(settled);
});

test('what the stage reports late takes nothing back that was asked for since', () => {
  const turn = (axis: string, value: number) => dispatchCameraCommand({ cameraOrbit: { axis, value } });
  const report = (appliedCameraPose: CameraPose) => camera.follow({ ...situation, appliedCameraPose });
  const readAzimuth = () => Math.round(cameraPoseToOrbit(camera.displayCameraPoseRef.current!).azimuth);
  report(DEFAULT_CAMERA_POSE);
  turn('azimuth', 90);
  vi.advanceTimersByTime(1000);
  report({ ...DEFAULT_CAMERA_POSE });
  expect(readAzimuth()).toBe(90);
  turn('elevation', 30);
  vi.advanceTimersByTime(1000);
  expect(sent.at(-1)).toMatchObject({ azimuth: 90, passing: false });

  // Once it has caught up, it leads.
  report(structuredClone(camera.displayCameraPoseRef.current!));
  report({ ...DEFAULT_CAMERA_POSE, fov: 50 });
  expect(camera.displayCameraPoseRef.current?.fov).toBe(50);
});

test('a chosen view ends what was under way, and a reset gives the camera back', () => {
  camera.onPreviewCameraPoseChange(pose(40));
  camera.selectPreset('top-down');
  vi.advanceTimersByTime(1000);
  expect(sent).toHaveLength(1);
  expect(camera.getSnapshot().selectedPreset).toBe('top-down');
  const { resetNonce } = camera.getSnapshot();
  dispatchCameraCommand({ cameraReset: true });
  expect(sent.at(-1)).toMatchObject({ fov: null, passing: false });
  expect(camera.getSnapshot().resetNonce).toBe(resetNonce + 1);
  camera.selectPose(pose(50));
  camera.follow({ ...situation, isAudioActive: false });
  expect(intentStore.getSnapshot().intent).toEqual({ mode: 'explicit', pose: pose(50) });
});

test('outside of a show the page’s camera is not ours', () => {
  camera.follow({ ...situation, isStageAuthoritative: false });
  dispatchCameraCommand({ cameraReset: true });
  expect(sent).toEqual([]);
  expect(camera.getSnapshot()).toMatchObject({ visible: false, previewCameraPose: null });
});
