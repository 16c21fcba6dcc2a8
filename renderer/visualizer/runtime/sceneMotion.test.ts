/*
 * Checks how the scene turns: at a manual speed, with the beats of a sound, or as another producer
 * dictates. Each test steps a plain object through `updateSceneMotion` or `applySceneSnapshot` and
 * reads the rotation that is written into it. The motion state lives in that object, so
 * consecutive calls build on one another.
 */
import { describe, expect, test } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { createModelFixture } from './featureModel.fixture';
import { applySceneSnapshot, type SceneMotionControls, updateSceneMotion } from './sceneMotion';
import { createIdleLogoMotionState, createSceneMotionState } from './sceneMotionState';

const playing = createRendererFeatureFrame(createModelFixture());
const paused = createRendererFeatureFrame(createModelFixture({ sourcePhase: 'paused' }));

const createScene = () => ({
  cymaticRoot: { rotation: { x: 0, y: 0, z: 0 } },
  idleOverlay: { rotation: { x: 0, y: 0, z: 0 } },
  sceneMotion: createSceneMotionState(),
  idleLogoMotion: createIdleLogoMotionState(),
  responseEnvelope: 0,
});

describe('scene motion', () => {
  test.each([
    [4.78, -2.39],
    [-12, 6],
  ])('a manual speed of %d turns at %d radians a second', (rotationSpeed, velocity) => {
    // The expected velocity is minus half the speed: 4.78 gives -2.39 radians a second, and one
    // frame turns a sixtieth of that.
    const scene = createScene();
    const controls: SceneMotionControls = { rotationMode: 'manual', rotationSpeed };
    const snapshot = updateSceneMotion(scene, controls, 1 / 60, null)!;
    expect(snapshot.angularVelocity).toBeCloseTo(velocity);
    expect(scene.cymaticRoot.rotation.y).toBeCloseTo(velocity / 60);
  });

  test('a stall moves the scene by one step only, unless its time is to be preserved', () => {
    const manual: SceneMotionControls = { rotationMode: 'manual', rotationSpeed: -2 };
    const resumed = updateSceneMotion(createScene(), manual, 0.5, null)!;
    // Speed -2 turns at 1 radian a second, so half a second would give 0.5; the step is capped at
    // 1/30 of a second.
    expect(resumed.rotationY).toBeCloseTo(1 / 30);
    const caughtUp = updateSceneMotion(createScene(), manual, 0.5, null, { preserveElapsedTime: true })!;
    expect(caughtUp.rotationY).toBeCloseTo(0.5);
  });

  test('beats spin and tilt it within bounds; a pause freezes it; without sound it comes home', () => {
    const scene = createScene();
    const { rotation } = scene.cymaticRoot;
    const frame = (featureFrame: typeof playing, envelope: number) => {
      scene.responseEnvelope = envelope;
      return updateSceneMotion(scene, { rotationMode: 'audio', motionAmount: 2 }, 1 / 60, featureFrame)!;
    };
    let fastest = 0;
    let steepest = 0;
    for (let index = 0; index < 1200; index++) {
      // Three loud frames in every thirty make two beats a second at 60 frames a second, for 20
      // seconds in all.
      const { angularVelocity } = frame(playing, index % 30 < 3 ? 1 : 0.1);
      // Audio spin runs in the negative direction, hence the sign.
      fastest = Math.max(fastest, -angularVelocity);
      steepest = Math.max(steepest, Math.abs(rotation.x));
      expect(Math.abs(rotation.y)).toBeLessThanOrEqual(Math.PI);
      expect(Math.abs(rotation.x)).toBeLessThanOrEqual(0.075);
      expect(Math.abs(rotation.z)).toBeLessThanOrEqual(0.06);
    }
    expect(fastest).toBeGreaterThan(1);
    expect(fastest).toBeLessThanOrEqual(4.8);
    expect(steepest).toBeGreaterThan(0.001);

    // A loud frame sets the scene moving, so the pause has something to stop even though the
    // envelope stays at 1.
    frame(playing, 1);
    const before = { ...rotation };
    expect(frame(paused, 1)).toMatchObject({ angularVelocity: 0, pitchVelocity: 0 });
    expect(rotation).toEqual(before);
    // Five seconds without sound bring the rotation to exactly 0, not merely close to it.
    for (let index = 0; index < 300; index++) frame(null, 0);
    expect(rotation).toEqual({ x: 0, y: 0, z: 0 });
  });

  test("another producer's motion replaces the scene's own, as far as it is given", () => {
    const scene = createScene();
    scene.cymaticRoot.rotation.x = 0.01;
    // A numeric string is converted, while null leaves that axis as it was.
    const snapshot = { rotationY: '0.5', rotationZ: null, angularVelocity: -1, idleLogoRotationY: 2 };
    expect(applySceneSnapshot(scene, snapshot)).toBe(snapshot);
    expect(scene.cymaticRoot.rotation).toEqual({ x: 0.01, y: 0.5, z: 0 });
    expect(scene.idleOverlay.rotation.y).toBe(2);
    expect(scene.sceneMotion).toMatchObject({ yaw: 0.5, angularVelocity: -1 });
  });
});
