import type { Camera, MRTNode, RenderTarget, Scene } from 'three/webgpu';
import type { AudioFeatureBasis, CompleteAudioFeatureModel } from '#engine';
import type { CompilingRenderer } from '../gpu/passCompilation';

/** One round of compiling everything that a picture needs, for one basis, shape and output. */
export interface PresentationPreparation {
  readonly key: string;
  /** The compilation has ended, either way. */
  settled: boolean;
  compiled: boolean;
  /** The field's first draw, which is the dearest, is behind it. */
  derivedPrepared: boolean;
  error: string | null;
  promise: Promise<void> | null;
}

/** Whether the volume may be shown, and if not, whether it is worth asking again at the next frame. */
export interface PresentationPrepareResult {
  readonly ready: boolean;
  readonly pending: boolean;
  readonly resourcesReady?: boolean;
  /** This very call made the volume presentable, so the frame must be drawn. */
  readonly activated?: boolean;
  readonly reason?: 'stale-topology' | 'renderer-unavailable';
  readonly error?: string;
}

export interface PresentationRequest {
  readonly renderer: CompilingRenderer | null;
  readonly scene: Scene | null;
  readonly camera: Camera | null;
  readonly featureFrame: CompleteAudioFeatureModel | null;
  readonly outputTarget?: RenderTarget | null;
  readonly outputMrt?: MRTNode | null;
  /** The apparatus to compile for while nothing has sounded yet. */
  readonly basis?: AudioFeatureBasis | null;
}
