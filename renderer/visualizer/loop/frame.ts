import type { Camera, Object3D } from 'three/webgpu';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import type { AppliedControls } from '../runtime/controlApplication';
import type { ExternalFrameState } from './frameClocks';
import type { SurfaceSize } from './frameDiagnostics';
import type { DrawableFrame } from './framePresentation';

/** What the canvas tells with each of its callbacks. */
export interface FrameInput {
  readonly scene: Object3D;
  readonly camera: Camera;
  readonly elapsedSeconds: number;
  /** The canvas calls for every display frame, whether or not anybody asked. */
  readonly freeRunning: boolean;
  readonly surfaceSize: SurfaceSize;
  /** Device pixels per layout pixel that the canvas wants; absent where nobody scales it. */
  readonly canvasPixelRatio?: number;
}

/** The frame under way: what its first steps found out for the later ones. */
export interface Frame extends DrawableFrame {
  readonly input: FrameInput;
  readonly externalFrame: ExternalFrameState | null;
  readonly isExternalConsumer: boolean;
  readonly isExternalFrameLost: boolean;
  readonly deltaTime: number;
  readonly applied: AppliedControls & { readonly controlsChanged: boolean };
  readonly pipeline: PostPipeline | null;
  readonly postNodes: PostNodes | null;
  readonly suppressPlaybackTelemetryActive: boolean;
}
