/*
 * Joins the parts that draw the scene within a canvas: it settles the render profile, builds the
 * post pipeline from it, sets up the camera and hands all of this to the render loop. The loop
 * answers with the object to mount. The pipeline's nodes are shared by reference between the
 * camera and the loop, and frame states pass through here on their way out to receive the live
 * camera pose and the renderer's generation.
 */
import { useThree } from '@react-three/fiber';
import { useEffect, useMemo, useState } from 'react';
import type { Camera, Scene, WebGPURenderer } from 'three/webgpu';
import {
  type CameraPose,
  isRecord,
  normalizeRenderPostProcessOverrides,
  type PerformanceProfile,
  type RenderContext,
  type RenderPostProcessOverrides,
  type RenderQualityProfile,
} from '#engine';
import type { FrameState, Holder, RenderLoopProps } from '../loop/renderLoopProps';
import { useRenderLoop } from '../loop/useRenderLoop';
import { usePostPipeline } from '../post/usePostPipeline';
import { resolveTemporalHistoryPolicy } from '../runtime/temporalHistoryPolicy';
import { CAMERA_CONTROL_MODES, type CameraControlMode } from './cameraControlModes';
import { cameraPoseKey } from './cameraSync';
import { useLogoGeometry } from './logoGeometry';
import { resolveSceneRenderProfile } from './sceneRenderProfile';
import { type CameraPoseChange, useSceneCamera } from './useSceneCamera';

const RENDER_PROFILE_COMMAND_EVENT = '__tessel-render-profile-command';

/**
 * What the scene supplies to the loop itself; a page cannot pass these.
 */
type PassedToLoop = Omit<
  RenderLoopProps,
  | 'camera'
  | 'scene'
  | 'gl'
  | 'ensurePipeline'
  | 'postNodesRef'
  | 'renderProfile'
  | 'cameraRenderKey'
  | 'localCameraRenderSignalRef'
>;

/** Everything that a page tells the scene in its canvas: what to draw, how well, and who moves the camera. */
export interface VisualizerSceneProps extends PassedToLoop {
  readonly setIsEngineReady: (ready: boolean) => void;

  readonly visualizationMethod: string;
  readonly performanceProfile: PerformanceProfile | string;
  readonly customTargetFps?: number | null;
  readonly traaEnabled?: boolean;
  /** The profile that a program output was told to use. */
  readonly resolvedRenderProfile?: RenderQualityProfile | null;
  readonly renderContext?: RenderContext;

  /** Copied into every frame state, to tell the frames of one renderer from those of the next. */
  readonly runtimeGeneration?: number;

  readonly cameraControlMode?: CameraControlMode;
  readonly cameraPose?: CameraPose | null;
  readonly streamedCameraPoseRef?: Holder<CameraPose | null> | null;
  readonly cameraResetNonce?: number;
  readonly cameraCutNonce?: number | null;
  readonly cameraLocked?: boolean;
  readonly onCameraPoseChange?: ((change: CameraPoseChange) => void) | null;
}

/** Post-processing switches that a developer's tool sets over a preview's own. */
function useLocalPostProcessOverrides(isPreview: boolean): RenderPostProcessOverrides | null {
  const [overrides, setOverrides] = useState<RenderPostProcessOverrides | null>(null);
  useEffect(() => {
    // An external output never listens, so a command in its window leaves its picture alone.
    if (!isPreview) return;
    const follow = (event: Event) => {
      const { detail } = event as CustomEvent<unknown>;
      // Commands without a record as detail are ignored, and so are actions other than "clear" and
      // "set".
      if (!isRecord(detail)) return;
      if (detail.action === 'clear') setOverrides(null);
      if (detail.action === 'set') setOverrides(normalizeRenderPostProcessOverrides(detail.overrides));
    };
    window.addEventListener(RENDER_PROFILE_COMMAND_EVENT, follow);
    return () => window.removeEventListener(RENDER_PROFILE_COMMAND_EVENT, follow);
  }, [isPreview]);
  // Overrides that were set earlier stay in the state, but are withheld while this is no preview.
  return isPreview ? overrides : null;
}

/** Turns the canvas that it is mounted in into a cymatic surface. */
export function VisualizerScene({
  visualizationMethod,
  performanceProfile,
  customTargetFps = null,
  traaEnabled: traaRequested = false,
  resolvedRenderProfile = null,
  renderContext = 'preview',
  runtimeGeneration = 0,
  cameraControlMode = CAMERA_CONTROL_MODES.previewLocal,
  cameraPose = null,
  streamedCameraPoseRef = null,
  cameraResetNonce = 0,
  cameraCutNonce = null,
  cameraLocked = false,
  onCameraPoseChange = null,
  onFrameState = null,
  ...loopProps
}: VisualizerSceneProps) {
  // The casts bridge the types that the fiber store declares and those of `three/webgpu`; nothing
  // is converted.
  const camera = useThree((state) => state.camera) as unknown as Camera;
  const scene = useThree((state) => state.scene) as unknown as Scene;
  const gl = useThree((state) => state.gl) as unknown as WebGPURenderer;

  const localPostProcessOverrides = useLocalPostProcessOverrides(renderContext !== 'external-output');
  // Asked without a frame or snapshot, as only `traaEnabled` is read: it is true when the method
  // is "raymarch" and TRAA was requested. It therefore stays steady from frame to frame, and the
  // profile below with it.
  const { traaEnabled } = resolveTemporalHistoryPolicy({ visualizationMethod, traaRequested });
  // Keeps the same profile object until one of its inputs changes, so that rendering this
  // component again does not by itself hand a new profile to the pipeline and the loop.
  const renderProfile = useMemo(
    () =>
      resolveSceneRenderProfile({
        performanceProfile,
        renderContext,
        targetFps: customTargetFps,
        resolvedRenderProfile,
        localPostProcessOverrides,
        traaEnabled,
      }),
    [
      performanceProfile,
      renderContext,
      customTargetFps,
      resolvedRenderProfile,
      localPostProcessOverrides,
      traaEnabled,
    ],
  );
  const { postNodesRef, ensurePipeline, disposePipeline } = usePostPipeline(gl, scene, camera, renderProfile);
  // The effect does nothing but return the cleanup, which runs on unmount and whenever
  // `disposePipeline` itself is replaced.
  useEffect(() => disposePipeline, [disposePipeline]);

  const { cameraRenderSignalRef, readLivePose } = useSceneCamera({
    cameraControlMode,
    cameraPose,
    streamedCameraPoseRef,
    cameraResetNonce,
    cameraCutNonce,
    cameraLocked,
    onCameraPoseChange,
    postNodesRef,
  });

  const tesselGeometry = useLogoGeometry();
  // The page's props are spread first, so the values set here win.
  const { points } = useRenderLoop({
    ...loopProps,
    tesselGeometry,
    camera,
    scene,
    gl,
    ensurePipeline,
    postNodesRef,
    renderProfile,
    cameraRenderKey: cameraPoseKey(cameraPose, cameraResetNonce),
    localCameraRenderSignalRef: cameraRenderSignalRef,
    onFrameState:
      onFrameState &&
      ((state: FrameState) => {
        // Read when the frame is reported and not when the component renders, since the camera can
        // move in between. Without a live pose the state keeps whatever pose it came with.
        const livePose = readLivePose();
        onFrameState({ ...state, ...(livePose ? { cameraPose: livePose } : {}), runtimeGeneration });
      }),
  });
  // Nothing is mounted until the loop has an object. Fiber does not dispose of what a `primitive`
  // holds, so unmounting it here does not free it.
  return points ? <primitive object={points} /> : null;
}
