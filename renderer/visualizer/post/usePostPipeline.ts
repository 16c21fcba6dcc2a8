import { useMemo, useRef } from 'react';
import type { Camera, Renderer, Scene } from 'three/webgpu';
import type { RenderQualityProfile } from '#engine';
import type { PostNodes, PostPipeline } from './postNodes';
import { type BuiltPipeline, createWebGlFallbackPipeline, createWebGpuPostPipeline } from './postPipeline';

type Ref<T> = { current: T };

/** One surface's post pipeline, built when a frame first needs it and again when the profile asks for other stages. */
type PostPipelineRefs = {
  readonly pipelineRef: Ref<PostPipeline | null>;
  readonly postNodesRef: Ref<PostNodes | null>;
  /** Always the latest profile given. */
  readonly renderProfileRef: Ref<RenderQualityProfile>;
  readonly ensurePipeline: () => PostPipeline | null;
  readonly disposePipeline: () => void;
};

/** What the stages are built from. The rest of a profile, such as its rate, steers frames and changes while they run. */
const buildStagesKey = ({ traaEnabled, bloomAllowed, carrierTruthEnabled }: RenderQualityProfile) =>
  [traaEnabled, bloomAllowed, carrierTruthEnabled].join();

export function createPostPipelineRefs(
  renderer: Renderer,
  scene: Scene,
  camera: Camera,
  renderProfileRef: Ref<RenderQualityProfile>,
): PostPipelineRefs {
  const pipelineRef: Ref<PostPipeline | null> = { current: null };
  const postNodesRef: Ref<PostNodes | null> = { current: null };
  let builtFor: string | null = null;

  function adopt(built: BuiltPipeline | null, key: string | null): void {
    const previous = pipelineRef.current;
    pipelineRef.current = built?.pipeline ?? null;
    postNodesRef.current = built?.postNodes ?? null;
    builtFor = built ? key : null;
    previous?.dispose();
  }

  return {
    pipelineRef,
    postNodesRef,
    renderProfileRef,
    ensurePipeline() {
      const renderProfile = renderProfileRef.current;
      const key = buildStagesKey(renderProfile);
      if (!pipelineRef.current || key !== builtFor) {
        const options = { renderProfile };
        // The new pipeline stands before the old one goes, so that the shaders both use are kept.
        adopt(
          createWebGpuPostPipeline(renderer, scene, camera, options) ??
            createWebGlFallbackPipeline(renderer, scene, camera, options),
          key,
        );
      }
      return pipelineRef.current;
    },
    disposePipeline: () => adopt(null, null),
  };
}

export function usePostPipeline(
  renderer: Renderer,
  scene: Scene,
  camera: Camera,
  renderProfile: RenderQualityProfile,
): PostPipelineRefs {
  const renderProfileRef = useRef(renderProfile);
  renderProfileRef.current = renderProfile;
  return useMemo(
    () => createPostPipelineRefs(renderer, scene, camera, renderProfileRef),
    [renderer, scene, camera],
  );
}
