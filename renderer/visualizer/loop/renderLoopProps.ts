import type { Camera, Scene, WebGPURenderer } from 'three/webgpu';
import type {
  AudioFeatureAuthorityRole,
  CameraPose,
  LiveInputErrorCode,
  LiveInputUiState,
  PerformanceProfile,
  RendererFeatureFrame,
  RenderQualityProfile,
} from '#engine';
import type { OutputMode } from '#shared';
import type { AuditNotifier } from '../diagnostics/auditSnapshot';
import type { PostNodes, PostPipeline } from '../post/postNodes';
import type { SurfaceControls } from '../runtime/controlApplication';
import type { FeatureSource } from '../runtime/featureSource';
import type { SceneMotionSnapshot } from '../runtime/sceneMotionState';
import type { ExternalFrameState, SourceStatus } from './frameClocks';
import type { FrameReceipt, OutputCompositorFrame } from './frameReceipt';
import type { TakenFrame } from './frameRepetition';
import type { LiveInputRuntimeStatusUpdater } from './liveInputStatusSync';
import type { PerformanceHudSnapshot } from './performanceHudSnapshot';

/** A value that somebody else keeps current. */
export interface Holder<T> {
  readonly current: T;
}

/** Counts the steps of the user's camera gestures; each growth asks for a frame. */
export interface CameraRenderSignal {
  version: number;
  phase: 'change' | 'end' | null;
}

/** Nothing sounds: the frame shows the idle logo, or nothing. */
interface IdleFeatureFrame {
  readonly fieldState: 'idle';
}

/** What one frame was made of, told to the page once for every frame that advanced the picture. */
export interface FrameState {
  readonly controls: SurfaceControls;
  readonly controlsVersion: number;
  readonly visualizationMethod: string;
  readonly qualityPreset: PerformanceProfile | null;
  readonly resolvedRenderProfile: RenderQualityProfile | null;
  readonly status: SourceStatus | null;
  readonly time: number;
  readonly deltaTime: number;
  readonly clockMode: string;
  readonly frameSequence: number | null;
  readonly featureFrame: RendererFeatureFrame | IdleFeatureFrame;
  readonly sceneSnapshot: SceneMotionSnapshot | null;
  readonly backgroundColor: string | undefined;
  /** The live orbit camera, where the user moves one. */
  readonly cameraPose?: CameraPose;
  readonly runtimeGeneration?: number;
}

/** What the scene component hands its render loop, anew after every render of the component. */
export interface RenderLoopProps {
  readonly audioFeatureAuthorityRole: AudioFeatureAuthorityRole;
  readonly camera: Camera;
  readonly scene: Scene;
  readonly gl: WebGPURenderer;
  readonly controlsRef: Holder<SurfaceControls | null | undefined>;
  /** Gives the post pipeline for the current profile; without one, the bare scene is drawn. */
  readonly ensurePipeline: () => PostPipeline | null;
  readonly postNodesRef: Holder<PostNodes | null>;
  readonly renderProfile: RenderQualityProfile | null;
  readonly externalFrameRef?: Holder<ExternalFrameState | null> | null;
  readonly externalFeatureSource?: FeatureSource | null;
  /** Holds a local producer to this rate; null for every callback. */
  readonly framePacingFps?: number | null;
  /** Each growth applies the current controls as a whole. */
  readonly structuralControlVersion?: number;
  readonly liveControlSignalRef?: Holder<{ readonly version: number }> | null;
  readonly localCameraRenderSignalRef?: Holder<CameraRenderSignal> | null;
  readonly cameraRenderKey?: string | null;
  readonly adaptiveResetNonce?: number;
  /** False draws only when something has changed. */
  readonly presentationEnabled?: boolean;
  /** True moves the picture on without ever drawing it. */
  readonly suppressRender?: boolean;
  readonly outputMode?: OutputMode | null;
  readonly outputCompositorFrameTransfer?: boolean;
  readonly onOutputCompositorFrame?: ((frame: OutputCompositorFrame) => void) | null;
  /** Called in the one task in which the canvas can be read. What it gives is for whoever sees finished frames elsewhere. */
  readonly takeFrame?: (() => TakenFrame | null) | null;
  readonly onStageRender?: ((receipt: FrameReceipt) => void) | null;
  readonly onFrameState?: ((state: FrameState) => void) | null;
  readonly onPerformanceHudSnapshotChange?: ((snapshot: PerformanceHudSnapshot | null) => void) | null;
  readonly onAuditSnapshotChange?: AuditNotifier | null;
  readonly setLiveInputRuntimeStatus?: LiveInputRuntimeStatusUpdater | null;
  readonly liveInputUiState?: LiveInputUiState | null;
  readonly liveInputErrorCode?: LiveInputErrorCode | null;
  readonly enableControlEventSync?: boolean;
}
