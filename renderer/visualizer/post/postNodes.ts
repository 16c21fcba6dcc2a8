import type { MRTNode, RenderTarget, Texture, UniformNode } from 'three/webgpu';
import type { OutputMode } from '#shared';
import type { CheckpointAovMode } from './checkpointAovs';

/** Draws one surface's picture, from the scene to the canvas, with one call a frame. */
export type PostPipeline = {
  /**
   * Draws a frame into a target of that size, or else into the renderer's output: the canvas, or the output target that
   * is set. Without a size, it is as large as the renderer's drawing buffer.
   */
  readonly render: (
    size?: { readonly width: number; readonly height: number },
    target?: RenderTarget | null,
  ) => void;
  readonly dispose: () => void;
};

/** What the last stages of a pipeline do with the composed light. */
export type OutputTopology = {
  readonly outputMode: OutputMode;
  readonly temporalHistoryEnabled: boolean;
  readonly smaaEnabled: boolean;
};

/** The bloom controls as the shaders read them. */
export type BloomUniforms = {
  /** 1 or 0. */
  readonly enabled: UniformNode<'float'>;
  readonly strength: UniformNode<'float'>;
  readonly radius: UniformNode<'float'>;
  readonly threshold: UniformNode<'float'>;
};

/** A stage that keeps targets of its own and can be switched on and off with the rest of the picture unchanged. */
export type PostStage = { readonly dispose: () => void };

/** The stage that draws the scene itself; whatever is compiled ahead of time compiles for its target. */
export type ScenePass = PostStage & {
  readonly renderTarget: RenderTarget;
  readonly getMRT: () => MRTNode | null;
};

/** Light spilling from what is brighter than the threshold. */
export type BloomPass = PostStage & Omit<BloomUniforms, 'enabled'>;

/**
 * One post pipeline's stages and switches, for whoever steers the picture: the controls, the temporal history, and
 * the diagnostics that tell which stages a frame went through.
 */
export type PostNodes = {
  readonly scenePass: ScenePass;
  readonly sceneColor: Texture;
  /** Temporal anti-aliasing, or null where the profile has none. */
  readonly traaNode: PostStage | null;
  readonly bloomPass: BloomPass | null;
  readonly bloomPasses: readonly BloomPass[];
  readonly bloomUniforms: BloomUniforms;
  /** Whether anything is known to be bright enough to bloom; the answer may change after a frame is drawn. */
  readonly seesLight: () => boolean;
  readonly outputUniforms: { readonly backgroundColor: UniformNode<'color'> };
  /** 1 uses the temporal history, 0 shows the current frame alone. */
  readonly temporalHistoryBlendUniform: UniformNode<'float'>;
  temporalHistoryCutFramesRemaining: number;
  /** The morphological anti-aliasing in use, or null. */
  smaaNode: PostStage | null;
  readonly carrierTruthEnabled: boolean;
  readonly checkpointAovMode: CheckpointAovMode;
  visualIdleFinalized?: boolean;
  /** Rebuilds the last stages for another topology. */
  readonly composeOutput: (topology: OutputTopology) => void;
  readonly fallbackOutputPipeline: boolean;
  __tesselOutputTopologyKey: string;
  __tesselOutputTopologyTemporalEnabled: boolean;
  __tesselOutputTopologySmaaEnabled: boolean;
};
