/*
 * Turns the volume and the idle logo from frame to frame, by music, by a fixed speed or back to
 * rest. `updateSceneMotion` cuts the frame's time into short steps, and each step reads the
 * object's rotation, picks one way of moving, and writes the new angles back. Velocities and the
 * loudness memory live in state objects on the runtime, created on first use and changed in place.
 * `applySceneSnapshot` is the other way in: it writes given angles and velocities to the same
 * state, so that later steps go on from them.
 */
import {
  approachExponentially,
  type ControlValues,
  clamp,
  clamp01,
  hasFeatureFrameAudioMotionAuthority,
  REACTIVITY_DEFAULTS,
  RENDER_DEFAULTS,
  type RendererFeatureFrame,
} from '#engine';
import {
  createIdleLogoMotionState,
  createSceneMotionState,
  type IdleLogoMotionState,
  type SceneMotionSnapshot,
  type SceneMotionState,
} from './sceneMotionState';

/** Positive control speeds turn the scene in the negative direction. */
const SPIN_SCALE = -0.5;
/**
 * Upper bound of one step. A frame of 0.05 s is cut into two steps of 0.025 s, so the easing sees
 * similar step lengths at any frame rate.
 */
const LONGEST_STEP_SECONDS = 1 / 30;
/** Frames that are no further apart than this are a slow rhythm and no stall: the scene turns as fast as in a quick one. */
const LONGEST_RHYTHM_SECONDS = 0.1;
/**
 * Serves angles in radians and velocities alike: an exponential approach comes ever closer to 0
 * without a clean end, so smaller values are cut to 0.
 */
const AT_REST = 0.0001;

/**
 * Speeds are in radians a second before the direction is applied. With an amount of 1, full drive
 * and no impulse the sum is 0.03 + 5.4 = 5.43, which `maxSpeed` holds at 4.8.
 */
const SPIN = {
  baseDrive: 0.03,
  driveGain: 5.4,
  impulseGain: 0.55,
  maxSpeed: 4.8,
  speedUpRate: 14,
  slowDownRate: 4.8,
  impulseThreshold: 0.04,
  kickGain: 2.35,
  tiltGain: 0.055,
  deadZone: 0.055,
};
/**
 * Scales the motion amount by 0.6 + 1.4 × envelope: 0.6 after long quiet, 1.3 at the starting
 * envelope of 0.5, 2 at full loudness. The envelope rises much faster than it falls, so a short
 * pause hardly calms the scene.
 */
const ENVELOPE = { attackRate: 3, releaseRate: 0.22, quietAmount: 0.6, loudExtra: 1.4 };
const COAST = { decayRate: 5.5, returnRate: 4.5 };
const ATTITUDE = { dampingRate: 9.5, springRate: 8, maxPitch: 0.075, maxRoll: 0.06 };

/**
 * The rotation is changed in place: x is the pitch, y the yaw and z the roll.
 */
interface Turning {
  readonly rotation: { x: number; y: number; z: number };
}

/** What scene motion turns, and what it reads of the runtime while it does. */
interface SceneMotionRuntime {
  readonly cymaticRoot?: Turning | null;
  readonly volumeMesh?: Turning | null;
  readonly idleOverlay?: Turning | null;
  sceneMotion?: SceneMotionState;
  idleLogoMotion?: IdleLogoMotionState;
  readonly responseEnvelope: number;
  readonly reactivityTuning?: { readonly motionAmount: number };
}

/**
 * Any setting may be absent; the step then falls back to a default, and an absent mode counts as
 * audio.
 */
export type SceneMotionControls = Partial<
  Pick<
    ControlValues,
    'rotationMode' | 'rotationSpeed' | 'motionAmount' | 'idleLogoRotationMode' | 'idleLogoRotationSpeed'
  >
>;

/** The same direction as an angle above -π and up to π. */
const wrapAngle = (angle: number) => angle - 2 * Math.PI * Math.ceil((angle - Math.PI) / (2 * Math.PI));

const snapToRest = (value: number) => (Math.abs(value) < AT_REST ? 0 : value);

/** Lets the tilt swing back to upright, without swinging further out on the other side than it came from. */
function settleSceneAttitude(state: SceneMotionState, step: number): void {
  // An angle of 0.01 that would land at -0.02 stops at 0, while one that would land at -0.005 may
  // go there. What is left is held within the limit on both sides.
  const settle = (angle: number, velocity: number, limit: number) => {
    const next = approachExponentially(angle + velocity * step, 0, ATTITUDE.springRate, step);
    const overshoots =
      angle !== 0 && Math.sign(next) === -Math.sign(angle) && Math.abs(next) > Math.abs(angle);
    return snapToRest(overshoots ? 0 : clamp(next, -limit, limit));
  };
  // Velocities are damped before they move the angles, and cut to 0 only after that use.
  const damp = (velocity: number) => approachExponentially(velocity, 0, ATTITUDE.dampingRate, step);
  const pitchVelocity = damp(state.pitchVelocity);
  const rollVelocity = damp(state.rollVelocity);
  state.pitch = settle(state.pitch, pitchVelocity, ATTITUDE.maxPitch);
  state.roll = settle(state.roll, rollVelocity, ATTITUDE.maxRoll);
  state.pitchVelocity = snapToRest(pitchVelocity);
  state.rollVelocity = snapToRest(rollVelocity);
}

/** Music turns the volume: energy sets the pace, and every sudden rise gives a kick and a tilt. */
function applyAudioSceneMotion(
  state: SceneMotionState,
  { amount, drive, impulse, step }: { amount: number; drive: number; impulse: number; step: number },
): void {
  // The clamp works on the positive pace and the sign comes last, so the target lies between -4.8
  // and 0.
  const target = -clamp(
    amount * (SPIN.baseDrive + SPIN.driveGain * drive + SPIN.impulseGain * impulse),
    0,
    SPIN.maxSpeed,
  );
  const limit = (speed: number) => clamp(speed, -SPIN.maxSpeed, SPIN.maxSpeed);
  const kick = clamp01(impulse);
  // Rises of 0.04 or less count as ripple and give no kick.
  if (kick > SPIN.impulseThreshold) {
    // A kick is a jump in speed and not scaled by the step: a rise of 0.2 at an amount of 1 adds
    // 2.35 × 0.2 = 0.47 in the negative direction.
    state.angularVelocity = limit(state.angularVelocity - SPIN.kickGain * kick * amount);
    const tilt = SPIN.tiltGain * kick * amount;
    // The tilt is shared out by the current yaw, so kicks push in changing directions: at yaw 0
    // the pitch gets all of it and the roll about 0.71 of it.
    state.pitchVelocity += Math.cos(state.yaw) * tilt;
    state.rollVelocity += Math.sin(state.yaw + Math.PI / 4) * tilt;
  }
  // Kicks may carry the scene to twice its pace at most: with a target of -0.5, a speed of -1.5
  // becomes -1. At a target of 0 this bound would stop the scene dead, so there it is left to slow
  // down gradually.
  if (target < 0) state.angularVelocity = Math.max(state.angularVelocity, 2 * target);
  const isSpeedingUp = Math.abs(target) > Math.abs(state.angularVelocity);
  const rate = isSpeedingUp ? SPIN.speedUpRate : SPIN.slowDownRate;
  state.targetAngularVelocity = target;
  state.angularVelocity = limit(approachExponentially(state.angularVelocity, target, rate, step));
  state.yaw = wrapAngle(state.yaw + state.angularVelocity * step);
  settleSceneAttitude(state, step);
}

/** Comes to rest facing forward. */
function coast(state: SceneMotionState, step: number): void {
  state.targetAngularVelocity = 0;
  state.angularVelocity = approachExponentially(state.angularVelocity, 0, COAST.decayRate, step);
  // Wrapped before the pull to 0, so that the scene returns by the shorter way: from 3.5 it goes
  // on as -2.78.
  const drifted = wrapAngle(state.yaw + state.angularVelocity * step);
  state.yaw = snapToRest(approachExponentially(drifted, 0, COAST.returnRate, step));
  state.angularVelocity = snapToRest(state.angularVelocity);
  settleSceneAttitude(state, step);
}

/**
 * Stops all movement but leaves the angles, so the scene stands where it was instead of turning to
 * the front.
 */
function hold(state: SceneMotionState): void {
  state.targetAngularVelocity = 0;
  state.angularVelocity = 0;
  state.pitchVelocity = 0;
  state.rollVelocity = 0;
}

function spinIdleLogo(runtime: SceneMotionRuntime, isTurning: boolean, speed: number, step: number) {
  const rotation = runtime.idleOverlay?.rotation;
  const logo = (runtime.idleLogoMotion ??= createIdleLogoMotionState(rotation?.y));
  // Without an overlay the state is still answered, because the snapshot reports its speed and
  // angle.
  if (!rotation) return logo;
  if (Number.isFinite(rotation.y)) logo.yaw = rotation.y;
  // The logo has no easing: it takes its speed at once, and when switched off it stops at its
  // present angle.
  logo.targetAngularVelocity = logo.angularVelocity = isTurning ? speed : 0;
  if (isTurning) logo.yaw = wrapAngle(logo.yaw + speed * step);
  rotation.y = logo.yaw;
  return logo;
}

/** Moves the scene on by one step; null when there is nothing to turn. */
function advanceSceneMotion(
  runtime: SceneMotionRuntime,
  controls: SceneMotionControls,
  step: number,
  featureFrame: RendererFeatureFrame | null,
): SceneMotionSnapshot | null {
  const rotation = (runtime.cymaticRoot ?? runtime.volumeMesh)?.rotation;
  // Leaves before any state is made or the logo is moved.
  if (!rotation) return null;
  const state = (runtime.sceneMotion ??= createSceneMotionState(rotation.y));
  const { rotationMode } = controls;
  const mode = rotationMode === 'manual' || rotationMode === 'off' ? rotationMode : 'audio';
  const rotationSpeed = controls.rotationSpeed ?? RENDER_DEFAULTS.rotationSpeed;
  const baseAmount = Math.max(
    0,
    controls.motionAmount ?? runtime.reactivityTuning?.motionAmount ?? REACTIVITY_DEFAULTS.motionAmount,
  );
  const mayMove = hasFeatureFrameAudioMotionAuthority(featureFrame);

  const energy = clamp01(runtime.responseEnvelope);
  // Only a rise counts; a fall gives 0. When a frame is cut into several steps, the first one
  // stores the new energy, so one rise kicks once and not once a step.
  const impulse = clamp01(energy - state.lastMotionSignal);
  const rotationDrive = clamp01(0.8 * energy + 0.2 * impulse);
  // Stretches what lies above the dead zone back to 0 to 1. Steady energy counts for 0.8 of
  // itself, so up to about 0.068 it gives no drive.
  const drive =
    rotationDrive <= SPIN.deadZone ? 0 : ((rotationDrive - SPIN.deadZone) / (1 - SPIN.deadZone)) ** 1.15;

  // Whatever else turned the object since the last step stays as it is.
  if (Number.isFinite(rotation.x)) state.pitch = rotation.x;
  state.yaw = rotation.y;
  if (Number.isFinite(rotation.z)) state.roll = rotation.z;

  let amount = baseAmount;
  if (mode === 'audio' && mayMove) {
    const rate = energy > state.motionAmountEnvelope ? ENVELOPE.attackRate : ENVELOPE.releaseRate;
    state.motionAmountEnvelope = clamp01(
      approachExponentially(state.motionAmountEnvelope, energy, rate, step),
    );
    amount *= ENVELOPE.quietAmount + ENVELOPE.loudExtra * state.motionAmountEnvelope;
    applyAudioSceneMotion(state, { amount, drive, impulse, step });
  } else if (mode === 'manual') {
    // Manual speed applies without easing: a control value of 1 gives -0.5 radians a second.
    state.targetAngularVelocity = state.angularVelocity = rotationSpeed * SPIN_SCALE;
    state.yaw = wrapAngle(state.yaw + state.angularVelocity * step);
    settleSceneAttitude(state, step);
  } else if (mode === 'audio' && featureFrame) {
    // Audio mode with a feature frame that grants no motion: stand still and wait.
    hold(state);
  } else {
    // Reached when turning is off, or in audio mode without a feature frame.
    coast(state, step);
  }
  // Stored in every mode, so that a return to audio does not take an old level for a sudden rise.
  state.lastMotionSignal = energy;
  rotation.x = state.pitch;
  rotation.y = state.yaw;
  rotation.z = state.roll;

  const idleLogoRotationMode = controls.idleLogoRotationMode === 'off' ? 'off' : 'manual';
  const idleLogoRotationSpeed = controls.idleLogoRotationSpeed ?? RENDER_DEFAULTS.idleLogoRotationSpeed;
  const logo = spinIdleLogo(
    runtime,
    idleLogoRotationMode === 'manual',
    idleLogoRotationSpeed * SPIN_SCALE,
    step,
  );
  // In audio mode `motionAmount` is the amount after the loudness scaling, in the others the plain
  // setting.
  return {
    rotationMode: mode,
    rotationSpeed,
    motionAmount: amount,
    energySignal: energy,
    motionSignal: energy,
    angularVelocity: state.angularVelocity,
    targetAngularVelocity: state.targetAngularVelocity,
    pitchVelocity: state.pitchVelocity,
    rollVelocity: state.rollVelocity,
    rotationX: rotation.x,
    rotationY: rotation.y,
    rotationZ: rotation.z,
    idleLogoRotationMode,
    idleLogoRotationSpeed,
    idleLogoAngularVelocity: logo.angularVelocity,
    idleLogoRotationY: logo.yaw,
  };
}

/**
 * Moves the scene on by a frame. After a stall the scene goes on from where it was, unless the elapsed time is
 * to be preserved: then it catches up in equal short steps.
 */
export function updateSceneMotion(
  runtime: SceneMotionRuntime,
  controls: SceneMotionControls,
  deltaTime: number,
  featureFrame: RendererFeatureFrame | null,
  { preserveElapsedTime = deltaTime <= LONGEST_RHYTHM_SECONDS } = {},
): SceneMotionSnapshot | null {
  // A negative or non-finite time becomes 0; one step of length 0 still runs, so the caller gets a
  // snapshot.
  const elapsed = Number.isFinite(deltaTime) ? Math.max(0, deltaTime) : 0;
  // The tiny subtraction keeps a quotient a hair above 3 from asking for a fourth step. With time
  // preserved, 0.25 s gives 8 steps of 0.03125 s; otherwise it gives one.
  const steps = preserveElapsedTime ? Math.max(1, Math.ceil(elapsed / LONGEST_STEP_SECONDS - 1e-9)) : 1;
  // The cap drops the rest of a stall: without preserved time, 0.25 s moves the scene by 1/30 s.
  const step = Math.min(elapsed / steps, LONGEST_STEP_SECONDS);
  let snapshot: SceneMotionSnapshot | null = null;
  for (let index = 0; index < steps; index++) {
    snapshot = advanceSceneMotion(runtime, controls, step, featureFrame);
    if (!snapshot) return null;
  }
  return snapshot;
}

/** Takes over another producer's motion in place of the scene's own. */
export function applySceneSnapshot<T extends { readonly [K in keyof SceneMotionSnapshot]?: unknown }>(
  runtime: SceneMotionRuntime,
  snapshot: T,
): T {
  // `Number(null)` is 0 and would turn the scene to the front, so absent values become NaN and are
  // skipped.
  const read = (value: unknown) =>
    value === null || value === undefined || value === '' ? Number.NaN : Number(value);
  const rotation = (runtime.cymaticRoot ?? runtime.volumeMesh)?.rotation;
  const state = (runtime.sceneMotion ??= createSceneMotionState());
  for (const [field, axis, angle] of [
    ['rotationX', 'x', 'pitch'],
    ['rotationY', 'y', 'yaw'],
    ['rotationZ', 'z', 'roll'],
  ] as const) {
    const value = read(snapshot[field]);
    if (!Number.isFinite(value)) continue;
    // The state takes the angle even when there is no object to turn yet.
    state[angle] = value;
    if (rotation) rotation[axis] = value;
  }
  for (const field of [
    'angularVelocity',
    'targetAngularVelocity',
    'pitchVelocity',
    'rollVelocity',
  ] as const) {
    // Velocities must be real numbers; unlike the angles, numeric strings are not converted.
    const value = snapshot[field];
    if (Number.isFinite(value)) state[field] = value as number;
  }
  const logo = (runtime.idleLogoMotion ??= createIdleLogoMotionState());
  const { idleLogoRotationY, idleLogoAngularVelocity } = snapshot;
  if (Number.isFinite(idleLogoRotationY)) {
    logo.yaw = idleLogoRotationY as number;
    if (runtime.idleOverlay) runtime.idleOverlay.rotation.y = logo.yaw;
  }
  if (Number.isFinite(idleLogoAngularVelocity)) {
    // The snapshot carries one logo speed, which stands for both the current and the target speed.
    logo.angularVelocity = logo.targetAngularVelocity = idleLogoAngularVelocity as number;
  }
  return snapshot;
}
