/*
 * Checks how a pose gets onto a bare camera and back, when two poses share a key, and which
 * presses count as gestures. A small object stands in for orbit controls, so each update can be
 * recorded and can disturb the camera as leftover momentum would.
 */
import { PerspectiveCamera, Vector3 } from 'three/webgpu';
import { expect, test } from 'vitest';
import { applyCameraPose, cameraPoseKey, createOrbitGestureTracker, readCameraPose } from './cameraSync';

const pose = {
  position: { x: 1, y: 2, z: 3 },
  target: { x: 0, y: 1, z: 0 },
  up: { x: 0, y: 1, z: 0 },
  fov: 40,
};

test('a pose put on a camera is read back as it was, and drops the momentum of an earlier drag', () => {
  const camera = new PerspectiveCamera();
  const dampings: boolean[] = [];
  const orbitControls = {
    target: new Vector3(),
    enableDamping: true,
    update() {
      dampings.push(this.enableDamping);
      // What is left of a gesture.
      if (dampings.length === 1) camera.position.x += 5;
    },
  };
  expect(applyCameraPose(pose, camera, orbitControls)).toBe(true);
  // The first update pushes x from 1 to 6, and placing the pose again before the second update
  // brings it back to 1.
  expect(readCameraPose({ orbitControls, camera })).toEqual(pose);
  expect(dampings).toEqual([false, true]);
  // Element 5 is 1 / tan of half the vertical fov, so a fov of 40 shows here only if the
  // projection matrix was rebuilt.
  expect(camera.projectionMatrix.elements[5]).toBeCloseTo(1 / Math.tan((20 * Math.PI) / 180));
});

test('without controls the camera turns to what it is to look at', () => {
  const camera = new PerspectiveCamera();
  applyCameraPose({ position: { x: 0, y: 0, z: -4 } }, camera);
  expect(camera.getWorldDirection(new Vector3()).z).toBeCloseTo(1);
  expect(applyCameraPose(null, camera)).toBe(false);
  expect(applyCameraPose(pose, null)).toBe(false);
});

test('poses are told apart by what they show', () => {
  expect(cameraPoseKey({ ...pose })).toBe(cameraPoseKey(pose));
  expect(cameraPoseKey({ ...pose, fov: 41 })).not.toBe(cameraPoseKey(pose));
  expect(cameraPoseKey({})).toBe('0:0:0:0:0:0:0:0:1:0:65');
  expect(cameraPoseKey(null, 3)).toBe('none:3');
});

test('a press without movement is no gesture', () => {
  const gesture = createOrbitGestureTracker();
  gesture.start();
  expect(gesture.end()).toBe(false);
  gesture.start();
  gesture.change();
  // The first end clears the flag, so a second one without a new change reports nothing.
  expect([gesture.end(), gesture.end()]).toEqual([true, false]);
});
