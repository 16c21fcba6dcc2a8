import {
  type Camera,
  OrthographicCamera,
  PerspectiveCamera,
  type Renderer,
  RenderTarget,
  type Scene,
  UnsignedByteType,
} from 'three/webgpu';
import { type CheckpointAovs, readCheckpointAovs } from './checkpointReadback';
import type { PostNodes, PostPipeline } from './postNodes';
import { createWebGpuPostPipeline, type PipelineOptions } from './postPipeline';

/** Pictures of the live scene at a size of their own, whatever the canvas shows. */
export type OffscreenCaptureSession = {
  readonly width: number;
  readonly height: number;
  readonly pipeline: PostPipeline;
  readonly postNodes: PostNodes;
  readonly renderFrame: () => void;
  /** Red, green, blue and alpha of the last frame, a byte each, first row on top. */
  readonly readPixelsAsync: () => Promise<Uint8Array>;
  readonly readCheckpointAovsAsync: () => Promise<CheckpointAovs | null>;
  readonly dispose: () => void;
};

export function syncCaptureCamera(target: Camera | null, source: Camera | null, aspect: number): void {
  if (!(target && source)) return;
  if (target instanceof PerspectiveCamera && source instanceof PerspectiveCamera) {
    const { fov, near, far, zoom, focus, filmGauge, filmOffset } = source;
    Object.assign(target, { fov, near, far, zoom, focus, filmGauge, filmOffset, aspect });
  } else if (target instanceof OrthographicCamera && source instanceof OrthographicCamera) {
    const { left, right, top, bottom, near, far, zoom } = source;
    const [middle, centre, halfHeight] = [(left + right) / 2, (top + bottom) / 2, (top - bottom) / 2];
    Object.assign(target, {
      left: middle - halfHeight * aspect,
      right: middle + halfHeight * aspect,
      top: centre + halfHeight,
      bottom: centre - halfHeight,
      near,
      far,
      zoom,
    });
  }
  target.layers.mask = source.layers.mask;
  target.position.copy(source.position);
  target.quaternion.copy(source.quaternion);
  target.scale.copy(source.scale);
  target.up.copy(source.up);
  target.matrixAutoUpdate = true;
  (target as PerspectiveCamera).updateProjectionMatrix?.();
  target.updateMatrix();
  target.updateMatrixWorld(true);
}

export function createCaptureCamera(camera: Camera | null, aspect: number): Camera {
  let capture: Camera;
  if (camera instanceof OrthographicCamera) capture = new OrthographicCamera();
  else if (camera instanceof PerspectiveCamera || !camera)
    capture = new PerspectiveCamera(65, aspect, 0.1, 100);
  else capture = camera.clone();
  syncCaptureCamera(capture, camera, aspect);
  return capture;
}

/** Null on WebGL2, where the pipeline keeps no checkpoints. */
export function createOffscreenCaptureSession(
  renderer: Renderer,
  scene: Scene,
  camera: Camera | null,
  width: number,
  height: number,
  options: PipelineOptions = {},
): OffscreenCaptureSession | null {
  const aspect = width / height;
  const captureCamera = createCaptureCamera(camera, aspect);
  const built = createWebGpuPostPipeline(renderer, scene, captureCamera, { ...options, drawsStills: true });
  if (!built) return null;
  const { pipeline, postNodes } = built;
  const output = new RenderTarget(width, height, { type: UnsignedByteType, depthBuffer: false });
  return {
    width,
    height,
    pipeline,
    postNodes,
    renderFrame() {
      syncCaptureCamera(captureCamera, camera, aspect);
      const screen = renderer.getOutputRenderTarget();
      renderer.setOutputRenderTarget(output);
      try {
        pipeline.render({ width, height });
      } finally {
        renderer.setOutputRenderTarget(screen);
      }
    },
    async readPixelsAsync() {
      const pixels = await renderer.readRenderTargetPixelsAsync(output, 0, 0, width, height);
      return pixels as Uint8Array;
    },
    readCheckpointAovsAsync: () => readCheckpointAovs(renderer, postNodes, width, height),
    dispose() {
      pipeline.dispose();
      output.dispose();
    },
  };
}
