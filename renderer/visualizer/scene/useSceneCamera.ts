import { useFrame, useThree } from '@react-three/fiber';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import type { Camera } from 'three/webgpu';
import type { CameraPose } from '#engine';
import type { CameraRenderSignal, Holder } from '../loop/renderLoopProps';
import type { PostNodes } from '../post/postNodes';
import { cutTemporalHistoryForCamera } from '../post/temporalHistory';
import type { CameraControlMode } from './cameraControlModes';
import { applyCameraPose, cameraPoseKey, createOrbitGestureTracker, readCameraPose } from './cameraSync';
import { createUprightOrbitControls } from './uprightOrbitControls';

/** What an orbit gesture has made of the view. */
export interface CameraPoseChange {
  readonly phase: 'change' | 'end';
  readonly cameraPose: CameraPose;
}

interface SceneCameraOptions {
  readonly cameraControlMode: CameraControlMode;
  readonly cameraPose: CameraPose | null;
  /** A pose that may change with every frame, without the component hearing of it. */
  readonly streamedCameraPoseRef: Holder<CameraPose | null> | null;
  readonly cameraResetNonce: number;
  readonly cameraCutNonce: number | null;
  readonly cameraLocked: boolean;
  readonly onCameraPoseChange: ((change: CameraPoseChange) => void) | null;
  readonly postNodesRef: Holder<PostNodes | null>;
}

/** Moves the scene's camera as its mode says, and tells the render loop of every step the user makes. */
export function useSceneCamera(options: SceneCameraOptions): {
  readonly cameraRenderSignalRef: Holder<CameraRenderSignal>;
  /** The pose on the screen; null where nobody here moves the camera. */
  readonly readLivePose: () => CameraPose | null;
} {
  const camera = useThree((state) => state.camera) as unknown as Camera;
  const requestFrame = useThree((state) => state.invalidate);
  const cameraRenderSignalRef = useRef<CameraRenderSignal>({ version: 0, phase: null });
  const orbit = useOrbitControls(camera, options, cameraRenderSignalRef.current, requestFrame);
  useSyncedPose(camera, options, requestFrame);
  const isLocal = options.cameraControlMode === 'preview-local';
  return {
    cameraRenderSignalRef,
    readLivePose: () => (isLocal ? readCameraPose({ orbitControls: orbit.controls, camera }) : null),
  };
}

/** What the orbit camera remembers, so that it can tell the user's moves from everybody else's. */
interface OrbitMemory {
  controls: OrbitControls | null;
  /** The scene itself is moving the camera. */
  isPosing: boolean;
  appliedResetNonce: number | null;
  /** Poses that the host may send back as an echo: the newest, and the one that ended the last gesture. */
  reportedKeys: { change: string | null; end: string | null };
  streamedKey: string | null;
}

function useOrbitControls(
  camera: Camera,
  options: SceneCameraOptions,
  signal: CameraRenderSignal,
  requestFrame: () => void,
): OrbitMemory {
  const canvas = useThree((state) => state.gl.domElement);
  const { cameraControlMode, cameraPose, cameraResetNonce, cameraLocked } = options;
  const isLocal = cameraControlMode === 'preview-local';
  const newest = useRef(options);
  useLayoutEffect(() => {
    newest.current = options;
  });
  const [memory] = useState<OrbitMemory>(() => ({
    controls: null,
    isPosing: false,
    appliedResetNonce: null,
    reportedKeys: { change: null, end: null },
    streamedKey: null,
  }));

  function bump(phase: 'change' | 'end') {
    signal.version += 1;
    signal.phase = phase;
  }

  function pose(next: CameraPose) {
    memory.isPosing = true;
    try {
      return applyCameraPose(next, camera, memory.controls);
    } finally {
      memory.isPosing = false;
    }
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the gestures read the newest options by themselves
  useEffect(() => {
    if (!isLocal) return;
    const controls = createUprightOrbitControls(camera, canvas);
    controls.enableDamping = true;
    memory.controls = controls;
    const gesture = createOrbitGestureTracker();
    const report = (phase: 'change' | 'end') => {
      const { onCameraPoseChange } = newest.current;
      if (!onCameraPoseChange) return;
      const livePose = readCameraPose({ orbitControls: controls, camera });
      memory.reportedKeys[phase] = cameraPoseKey(livePose);
      onCameraPoseChange({ phase, cameraPose: livePose });
    };
    controls.addEventListener('start', () => gesture.start());
    controls.addEventListener('change', () => {
      if (memory.isPosing) return;
      gesture.change();
      bump('change');
      requestFrame();
      report('change');
    });
    controls.addEventListener('end', () => {
      bump('end');
      requestFrame();
      if (gesture.end()) report('end');
    });
    return () => {
      memory.controls = null;
      controls.dispose();
    };
  }, [isLocal, camera, canvas, requestFrame]);

  useEffect(() => {
    if (isLocal && memory.controls) memory.controls.enabled = !cameraLocked;
  }, [isLocal, cameraLocked, memory]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new pose, nonce or camera moves the view
  useEffect(() => {
    if (!isLocal || !cameraPose) return;
    const key = cameraPoseKey(cameraPose);
    const isEcho = Object.values(memory.reportedKeys).includes(key);
    if (isEcho && cameraResetNonce === memory.appliedResetNonce) return;
    if (!pose(cameraPose)) return;
    memory.appliedResetNonce = cameraResetNonce;
    memory.reportedKeys = { change: null, end: null };
    cutTemporalHistoryForCamera(newest.current.postNodesRef.current);
    requestFrame();
  }, [isLocal, cameraPose, cameraResetNonce, camera]);

  useFrame(() => {
    const { controls } = memory;
    if (!isLocal || !controls) return;
    const streamed = options.streamedCameraPoseRef?.current;
    const key = streamed ? cameraPoseKey(streamed) : null;
    if (key === null) memory.streamedKey = null;
    else if (key !== memory.streamedKey && pose(streamed!)) {
      memory.streamedKey = key;
      bump('change');
    }
    // Lets a released drag run out.
    controls.update();
  });
  return memory;
}

/** Follows poses that are sent from elsewhere; a new cut nonce marks a jump, everything else a movement. */
function useSyncedPose(
  camera: Camera,
  { cameraControlMode, cameraPose, cameraCutNonce, postNodesRef }: SceneCameraOptions,
  requestFrame: () => void,
): void {
  const appliedCutNonce = useRef<number | null>(null);
  const isSynced = cameraControlMode === 'external-synced';
  useEffect(() => {
    if (!isSynced || !applyCameraPose(cameraPose, camera)) return;
    const isCut = cameraCutNonce === null || cameraCutNonce !== appliedCutNonce.current;
    if (isCut) cutTemporalHistoryForCamera(postNodesRef.current);
    appliedCutNonce.current = cameraCutNonce;
    requestFrame();
  }, [isSynced, cameraPose, cameraCutNonce, camera, postNodesRef, requestFrame]);
}
