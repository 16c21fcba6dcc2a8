/*
 * Runs isMirrorView on real camera matrices for a camera aimed at the centre, with the volume
 * turned about y, and then once more with the camera aimed off centre.
 */
import { Matrix4, PerspectiveCamera } from 'three/webgpu';
import { expect, test } from 'vitest';
import { isMirrorView } from './mirrorView';

test.each([
  { view: 'the default one', eye: [4.5, 4.5, 4.5], turn: 0, expected: true },
  { view: 'from the side', eye: [0, 0, 7.8], turn: 0, expected: true },
  { view: 'from anywhere else', eye: [4.5, 4.5, 4.4], turn: 0, expected: false },
  { view: 'at a turned volume', eye: [0, 0, 7.8], turn: 0.01, expected: false },
  { view: 'at a volume turned with the camera', eye: [7.8, 0, 0], turn: Math.PI / 2, expected: true },
] as const)('a view is its own mirror image: $view', ({ eye, turn, expected }) => {
  const camera = new PerspectiveCamera(65, 1.6);
  camera.position.set(eye[0], eye[1], eye[2]);
  camera.lookAt(0, 0, 0);
  camera.updateMatrixWorld();
  const volume = new Matrix4().makeRotationY(turn);
  expect(isMirrorView(volume, camera)).toBe(expected);
  // Aiming off centre tilts the camera's right vector out of the symmetric directions, so even the
  // rows that expected true must fail.
  camera.lookAt(0.5, 0.1, 0.2);
  camera.updateMatrixWorld();
  expect(isMirrorView(volume, camera)).toBe(false);
});
