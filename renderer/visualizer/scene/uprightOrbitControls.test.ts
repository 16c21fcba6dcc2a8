import { PerspectiveCamera, Vector3 } from 'three/webgpu';
import { expect, test } from 'vitest';
import { resolvePresetCameraPose } from '#engine';
import { applyCameraPose } from './cameraSync';
import { createUprightOrbitControls } from './uprightOrbitControls';

/** What a drag calls. */
interface Turning {
  state: number;
  _rotateLeft(angle: number): void;
  _rotateUp(angle: number): void;
}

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

    drag.state = 0;
    controls.dispatchEvent({ type: 'start' });
    controls.update();
    expect(camera.quaternion.angleTo(seen)).toBeLessThan(1e-3);
    controls.dispatchEvent({ type: 'end' });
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
