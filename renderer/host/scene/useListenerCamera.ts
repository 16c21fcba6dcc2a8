/*
 * Joins what is wanted of the listener's camera with what the picture reports about it. Preset,
 * pose and reset go through the camera intent, which yields the desired pose; frames come back
 * through followLivePose and set the live pose. Each of those three operations first forgets the
 * live pose, so readers fall back to the desired one until the next frame reports. Preset recall
 * and the remote orbit use the same reader.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef } from 'react';
import {
  areCameraPosesEqual,
  type CameraIntentStore,
  type CameraPose,
  type CameraViewPreset,
  matchCameraViewPreset,
  resolveCameraPresetMenuState,
} from '#engine';
import { useRemoteOrbit } from '../../automation/useRemoteOrbit';
import { dispatchCameraCommand } from '../../operator/camera/dispatchCameraCommand';
import { dispatchCameraFeedback } from '../../operator/camera/dispatchCameraFeedback';
import { useCameraIntent } from '../../operator/camera/useCameraIntent';
import { usePresetCameraRecall } from '../../operator/camera/usePresetCameraRecall';
import { useDistinctState } from '../../page/useDistinctState';
import type { CameraPoseReader } from '../../visualizer/scene/cameraSync';
import type { CameraPoseChange } from '../../visualizer/scene/useSceneCamera';

declare global {
  /** Moves the camera from tests and from the console; only in development builds. */
  var __tesselCameraControls:
    | { setPreset(preset: CameraViewPreset): void; setPose(pose: CameraPose): void }
    | undefined;
}

/** The camera of the listener's picture: where it is to stand, where it stands, and everything that moves it. */
interface ListenerCamera {
  readonly desiredPose: CameraPose;
  readonly resetNonce: number;
  /** Where the picture has it now; null until a frame has said. */
  readonly livePoseRef: RefObject<CameraPose | null>;
  /** Where a controller is turning it right now; null while none does. */
  readonly streamedPoseRef: RefObject<CameraPose | null>;
  readonly isMenuVisible: boolean;
  readonly highlightedPreset: CameraViewPreset | null;
  readonly poseReader: CameraPoseReader;
  selectPreset(preset: CameraViewPreset): void;
  selectPose(pose: CameraPose): void;
  reset(): void;
  /** Takes the pose that a frame was drawn from. */
  followLivePose(pose: CameraPose): void;
  /** Remembers where the user has turned the view to. */
  followGesture(change: CameraPoseChange): void;
}

export function useListenerCamera({
  intentStore,
  isActive,
  isMenuAvailable,
  activePose,
  distanceScale,
}: {
  intentStore: CameraIntentStore | null;
  /** Whether sound moves the picture. */
  isActive: boolean;
  isMenuAvailable: boolean;
  activePose: CameraPose;
  distanceScale: number;
}): ListenerCamera {
  const intent = useCameraIntent({
    intentStore,
    active: isActive,
    activePose,
    distanceScale,
    onCommand: dispatchCameraCommand,
  });
  const { desiredCameraPose: desiredPose, resetNonce } = intent;
  // A ref, since the pose may change with every frame and must not cause a render each time; only
  // the preset it matches is kept as state.
  const livePoseRef = useRef<CameraPose | null>(null);
  /** Undefined while no frame has said where the camera is. */
  const [livePreset, setLivePreset] = useDistinctState<CameraViewPreset | null | undefined>(undefined);
  const menu = resolveCameraPresetMenuState({ available: isMenuAvailable, appliedCameraPose: desiredPose });

  const followLivePose = useCallback(
    (pose: CameraPose) => {
      // Compares before the ref is overwritten. In the other order the pose would be compared with
      // itself, and no feedback would go out.
      if (!areCameraPosesEqual(livePoseRef.current, pose)) dispatchCameraFeedback(pose);
      livePoseRef.current = pose;
      setLivePreset(matchCameraViewPreset(pose));
    },
    [setLivePreset],
  );

  const { selectPreset, selectPose, resetCamera, recordCameraPose } = intent;
  const operations = useMemo(() => {
    // Without this, the highlight and readPose would go on showing the old view after a new one
    // was chosen.
    const forgetLivePose = () => {
      livePoseRef.current = null;
      setLivePreset(undefined);
    };
    return {
      selectPreset(preset: CameraViewPreset) {
        forgetLivePose();
        selectPreset(preset);
      },
      selectPose(pose: CameraPose, options?: { dispatch?: boolean }) {
        forgetLivePose();
        selectPose(pose, options);
      },
      reset() {
        forgetLivePose();
        resetCamera();
      },
      followGesture({ phase, cameraPose }: CameraPoseChange) {
        // Steps within a gesture are left out; only the pose where it ends is recorded.
        if (phase === 'end') recordCameraPose(cameraPose);
      },
    };
  }, [selectPreset, selectPose, resetCamera, recordCameraPose, setLivePreset]);

  const poseReader = useMemo<CameraPoseReader>(
    () => ({
      // Reads the ref at the time of the call, so the reader needn't be rebuilt for a new live
      // pose, only for a new desired one.
      readPose: () => livePoseRef.current ?? desiredPose,
      applyPose: (pose) => operations.selectPose(pose),
    }),
    [desiredPose, operations],
  );
  usePresetCameraRecall(poseReader);
  const streamedPoseRef = useRemoteOrbit({
    readPose: poseReader.readPose,
    record: recordCameraPose,
    goHome: () => intent.clearIntent({ reapply: true }),
  });

  useEffect(() => {
    if (!DEV_BUILD) return;
    globalThis.__tesselCameraControls = {
      setPreset: operations.selectPreset,
      // Passes dispatch: false, unlike poseReader.applyPose, which gives no options.
      setPose: (pose) => operations.selectPose(pose, { dispatch: false }),
    };
    // Runs on unmount and before the operations are replaced, so the global never keeps outdated
    // functions.
    return () => {
      delete globalThis.__tesselCameraControls;
    };
  }, [operations]);

  // For the highlight, null and undefined differ: null means that the live pose matches no preset,
  // and nothing is highlighted; undefined means that no frame has reported, and the menu's own
  // preset stands in.
  return {
    desiredPose,
    resetNonce,
    livePoseRef,
    streamedPoseRef,
    isMenuVisible: menu.visible,
    highlightedPreset: menu.visible && livePreset !== undefined ? livePreset : menu.activePreset,
    poseReader,
    followLivePose,
    ...operations,
  };
}
