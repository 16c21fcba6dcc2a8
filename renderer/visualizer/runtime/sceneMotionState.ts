import type { IdleLogoRotationMode, RotationMode } from '#engine';

/** The turning volume as a small rigid body: angles in radians, velocities in radians a second. */
export interface SceneMotionState {
  yaw: number;
  pitch: number;
  roll: number;
  /** The rate of the yaw. */
  angularVelocity: number;
  targetAngularVelocity: number;
  pitchVelocity: number;
  rollVelocity: number;
  /** The response envelope of the step before; kicks follow from its rise. */
  lastMotionSignal: number;
  /** Follows the loudness of the last seconds, 0 to 1. */
  motionAmountEnvelope: number;
}

export interface IdleLogoMotionState {
  yaw: number;
  angularVelocity: number;
  targetAngularVelocity: number;
}

/** How the scene turned in one frame: told to whoever follows this picture, and applied by those that do. */
export interface SceneMotionSnapshot {
  rotationMode: RotationMode;
  rotationSpeed: number;
  motionAmount: number;
  energySignal: number;
  motionSignal: number;
  angularVelocity: number;
  targetAngularVelocity: number;
  pitchVelocity: number;
  rollVelocity: number;
  rotationX: number;
  rotationY: number;
  rotationZ: number;
  idleLogoRotationMode: IdleLogoRotationMode;
  idleLogoRotationSpeed: number;
  idleLogoAngularVelocity: number;
  idleLogoRotationY: number;
}

export const createSceneMotionState = (yaw = 0): SceneMotionState => ({
  yaw,
  pitch: 0,
  roll: 0,
  angularVelocity: 0,
  targetAngularVelocity: 0,
  pitchVelocity: 0,
  rollVelocity: 0,
  lastMotionSignal: 0,
  motionAmountEnvelope: 0.5,
});

export const createIdleLogoMotionState = (yaw = 0): IdleLogoMotionState => ({
  yaw,
  angularVelocity: 0,
  targetAngularVelocity: 0,
});
