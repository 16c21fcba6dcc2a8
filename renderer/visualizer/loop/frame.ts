import type { Camera, Object3D } from 'three/webgpu';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import type { ControlsOutcome, RaymarchInstrument } from '../runtime/raymarchInstrument';
import type { ClockReading, ExternalFrameState } from './frameClocks';
import type { SurfaceSize } from './frameDiagnostics';
import type { Presentation } from './presentationLog';

/** What the draw of a frame needs to know of the frame so far. */
export interface DrawableFrame {
  readonly instrument: RaymarchInstrument;
  readonly diagnostics: RuntimeDiagnostics;
  readonly clock: ClockReading;
  readonly startedAtMs: number;
  readonly presentation: Presentation;
  /** Somebody is waiting for this very frame. */
  readonly isAskedFor: boolean;
}

/** What the canvas tells with each of its callbacks. */
export interface FrameInput {
  readonly scene: Object3D;
  readonly camera: Camera;
  readonly elapsedSeconds: number;
  /** The canvas calls for every display frame, whether or not anybody asked. */
  readonly freeRunning: boolean;
  /** The window is minimised, and whatever is drawn on the canvas is for nobody. */
  readonly isUnseen: boolean;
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
  readonly applied: ControlsOutcome;
  readonly pipeline: PostPipeline | null;
  readonly postNodes: PostNodes | null;
  readonly suppressPlaybackTelemetryActive: boolean;
}
