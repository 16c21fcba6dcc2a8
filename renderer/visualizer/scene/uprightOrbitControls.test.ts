/*
 * Drives the orbit controls without a canvas, by setting their state and calling the library's
 * internal turning and zooming methods, as pointer and wheel handlers would. One test follows a
 * press and then a drag from the top-down view, the other zooms to both limits.
 */
import { PerspectiveCamera, Vector3 } from 'three/webgpu';
import { expect, test } from 'vitest';
import {
  cameraPoseToOrbit,
  DEFAULT_ACTIVE_CAMERA_POSE,
  normalizeStoredCameraPose,
  resolvePresetCameraPose,
} from '#engine';
import { applyCameraPose, readCameraPose } from './cameraSync';
import { createUprightOrbitControls } from './uprightOrbitControls';

/** What a drag and the wheel call. */
interface Turning {
  state: number;
  _dollyIn(scale: number): void;
  _rotateLeft(angle: number): void;
  _rotateUp(angle: number): void;
}

/**
 * The camera's own x axis in world space; while the horizon is level its y stays 0.
 */
const readSide = (camera: PerspectiveCamera) => new Vector3(1, 0, 0).applyQuaternion(camera.quaternion);

test.each(['side', 'top-down'])(
  'a drag from above keeps the horizon level, begun at the %s view',
  (first) => {
    const camera = new PerspectiveCamera();
    applyCameraPose(resolvePresetCameraPose(first), camera);
    const controls = createUprightOrbitControls(camera, null);
    applyCameraPose(resolvePresetCameraPose('top-down'), camera, controls);
    const seen = camera.quaternion.clone();
    const drag = controls as unknown as Turning;

    // State 0 is among the turning states, so the start event below swaps in the world's up.
    drag.state = 0;
    controls.dispatchEvent({ type: 'start' });
    controls.update();
    expect(camera.quaternion.angleTo(seen)).toBeLessThan(1e-3);
    controls.dispatchEvent({ type: 'end' });
    // The press caused no change event, so its end puts back the flat up of the top-down view.
    expect(camera.up.z).toBe(-1);

    controls.dispatchEvent({ type: 'start' });
    drag._rotateLeft(Math.PI / 2);
    controls.update();
    expect(Math.abs(readSide(camera).z)).toBeCloseTo(1);
    drag._rotateUp(-Math.PI / 3);
    controls.update();
    expect(readSide(camera).y).toBeCloseTo(0);
    expect(camera.position.y).toBeGreaterThan(1);
  },
);

test('the wheel never takes the view away, however long it is turned', () => {
  const camera = new PerspectiveCamera();
  const controls = createUprightOrbitControls(camera, null);
  applyCameraPose(DEFAULT_ACTIVE_CAMERA_POSE, camera, controls);
  const turnWheel = (scale: number) => {
    (controls as unknown as Turning)._dollyIn(scale);
    controls.update();
    return readCameraPose({ orbitControls: controls, camera });
  };
  // However large the factor, maxDistance holds the camera at 32; the tiny factor next is held by
  // minDistance, which keeps position and target apart.
  expect(cameraPoseToOrbit(turnWheel(1e12)).distance).toBeCloseTo(32);
  expect(normalizeStoredCameraPose(turnWheel(1e-12))).not.toBeNull();
});
