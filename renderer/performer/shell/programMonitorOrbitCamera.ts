/*
 * Runs orbit controls on a camera of its own and reports the poses that gestures give it. Poses
 * also come in from outside, through applyPose and through the streamed pose, which is read when a
 * gesture begins and on damping frames. Those go through apply, which mutes reporting while it
 * writes, so they aren't sent back as if a hand had made them.
 */
import { PerspectiveCamera } from 'three/webgpu';
import { areCameraPosesEqual, type CameraPose, DEFAULT_CAMERA_FOV, normalizeCameraPose } from '#engine';
import { applyCameraPose, readCameraPose } from '../../visualizer/scene/cameraSync';
import { createUprightOrbitControls } from '../../visualizer/scene/uprightOrbitControls';
import type { CameraPoseChange } from '../../visualizer/scene/useSceneCamera';

/** Turns drags and wheel turns over the program's picture into poses for the stage, which draws it. */
export interface ProgramMonitorOrbitCamera {
  /** Whether the camera has moved; without force, only for a pose that is news. */
  applyPose(pose: unknown, force?: boolean): boolean;
  getPose(): CameraPose;
  setLocked(isLocked: boolean): void;
  dispose(): void;
}

export function createProgramMonitorOrbitCamera({
  element,
  initialPose,
  onPoseChange,
  readStreamedPose = () => null,
}: {
  readonly element: HTMLElement;
  readonly initialPose: CameraPose;
  readonly onPoseChange: (change: CameraPoseChange) => void;
  /** Where a controller's glide has the camera now. */
  readonly readStreamedPose?: () => CameraPose | null;
}): ProgramMonitorOrbitCamera {
  const camera = new PerspectiveCamera(DEFAULT_CAMERA_FOV, 1, 0.1, 100);
  const controls = createUprightOrbitControls(camera, element);
  controls.enableDamping = true;
  // Set only while apply writes a pose; change events raised meanwhile are neither reported nor
  // damped.
  let isApplying = false;
  let isLocked = false;
  let isDisposed = false;
  let hasMoved = false;
  let frame = 0;
  // The three remembered poses answer different questions: what was last reported, what applyPose
  // last took in, and what a gesture last took from the stream.
  let lastEmitted: CameraPose | null = null;
  let lastRequested: CameraPose | null = null;
  let lastStreamed: CameraPose | null = null;

  const getPose = () => readCameraPose({ camera, orbitControls: controls });

  function apply(pose: CameraPose) {
    // A damping frame still waiting would carry the camera on from the new pose.
    cancelAnimationFrame(frame);
    frame = 0;
    isApplying = true;
    lastEmitted = null;
    applyCameraPose(pose, camera, controls);
    isApplying = false;
  }

  function emit(phase: CameraPoseChange['phase']) {
    if (isApplying || isLocked || isDisposed) return;
    lastEmitted = getPose();
    onPoseChange({ phase, cameraPose: lastEmitted });
  }

  /** Lets the camera run out softly after the hand is gone, unless a controller takes over. */
  function scheduleDamping() {
    // At most one frame waits. If its update raises another change, that schedules the next;
    // without one, the chain ends.
    if (frame || isLocked || isDisposed) return;
    frame = requestAnimationFrame(() => {
      frame = 0;
      const streamed = readStreamedPose();
      if (streamed) apply(streamed);
      else controls.update();
    });
  }

  function followAspect() {
    const { clientWidth, clientHeight } = element;
    if (clientWidth === 0 || clientHeight === 0) return;
    camera.aspect = clientWidth / clientHeight;
    camera.updateProjectionMatrix();
  }

  /** A gesture begins where the picture is, not where this camera was left. */
  function prepareGesture() {
    if (isLocked) return;
    followAspect();
    const pose = normalizeCameraPose(readStreamedPose());
    // A streamed pose that an earlier gesture already took is skipped, so the next gesture goes on
    // from where that one left the camera.
    if (!pose || areCameraPosesEqual(pose, lastStreamed)) return;
    lastStreamed = pose;
    if (!areCameraPosesEqual(pose, getPose())) apply(pose);
  }

  controls.addEventListener('start', () => {
    hasMoved = false;
  });
  controls.addEventListener('change', () => {
    if (isApplying) return;
    hasMoved = true;
    emit('change');
    scheduleDamping();
  });
  controls.addEventListener('end', () => {
    // A click without movement ends without a report.
    if (hasMoved) emit('end');
  });
  // Capturing lets the pose be set before the element's bubbling listeners see the same event.
  element.addEventListener('pointerdown', prepareGesture, true);
  element.addEventListener('wheel', prepareGesture, { capture: true, passive: true });

  const orbit: ProgramMonitorOrbitCamera = {
    applyPose(value, force = false) {
      const pose = normalizeCameraPose(value);
      if (!pose || (!force && areCameraPosesEqual(pose, lastRequested))) return false;
      lastRequested = pose;
      // The caller may be handing back a pose that was just reported; applying it would cut the
      // damping short.
      const isShown = areCameraPosesEqual(pose, lastEmitted) || areCameraPosesEqual(pose, getPose());
      if (!force && isShown) return false;
      apply(pose);
      return true;
    },
    getPose,
    setLocked(next) {
      // Applying the current pose cancels the waiting damping frame, so the camera stops right
      // where it is.
      if (next && !isLocked) apply(getPose());
      isLocked = next;
      controls.enabled = !next;
    },
    dispose() {
      isDisposed = true;
      cancelAnimationFrame(frame);
      element.removeEventListener('pointerdown', prepareGesture, true);
      element.removeEventListener('wheel', prepareGesture, { capture: true });
      controls.dispose();
    },
  };
  followAspect();
  orbit.applyPose(initialPose, true);
  return orbit;
}
