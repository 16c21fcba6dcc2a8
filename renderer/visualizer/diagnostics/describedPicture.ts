import {
  Camera,
  FloatType,
  HalfFloatType,
  Scene,
  WebGPUCoordinateSystem,
  type WebGPURenderer,
} from 'three/webgpu';
import { createOctantTextures } from '../field/observerOctant';
import { withPreviousRenderTarget } from '../gpu/passCompilation';
import type { CheckpointAovs } from '../post/checkpointReadback';
import { createOffscreenCaptureSession } from '../post/offscreenCaptureSession';
import { setPostBloomUniforms } from '../post/outputTopology';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { buildField } from './fieldModes';
import type { FrozenDescriptor } from './frozenDescriptor';

/** A picture that follows from its description alone. Nothing of the live one goes into it or is changed by it. */
export interface DescribedPicture {
  /** Its pixels, and what the ray march has found for them. */
  export(): Promise<{ readonly displayRgba: Uint8Array; readonly checkpointAovs: CheckpointAovs | null }>;
  dispose(): void;
}

/** Where a description looks from, beside a cavity that hasn't turned. */
export function createDescribedCamera({ viewMatrix, projectionMatrix }: FrozenDescriptor['camera']): Camera {
  const camera = new Camera();
  camera.coordinateSystem = WebGPUCoordinateSystem;
  camera.matrix
    .fromArray([...viewMatrix])
    .invert()
    .decompose(camera.position, camera.quaternion, camera.scale);
  camera.projectionMatrix.fromArray([...projectionMatrix]);
  camera.projectionMatrixInverse.copy(camera.projectionMatrix).invert();
  camera.updateMatrixWorld();
  return camera;
}

function createDescribedScene(
  renderer: WebGPURenderer,
  { modal, domain, material, spectral, output }: FrozenDescriptor,
) {
  const uniforms = createRaymarchUniforms(domain.radius);
  uniforms.uColor.value.set(material.volumeColor ?? uniforms.uColor.value);
  uniforms.uCausticColor.value.set(material.surfaceColor ?? uniforms.uCausticColor.value);
  const values = {
    uDensityGain: material.densityGain,
    uLaserDeflectionGain: material.laserDeflectionGain,
    uCausticStrength: material.causticStrength,
    uLaserFocus: material.laserFocus,
    uSpectralPresentationEnabled: spectral.colorMode === 'spectral' ? 1 : 0,
    uSpectralChroma: spectral.spectralChroma,
    uRaymarchSteps: output.raymarchSteps,
  };
  for (const [name, value] of Object.entries(values)) {
    if (value !== undefined) uniforms[name as keyof typeof values].value = value;
  }
  const type = renderer.hasFeature('float32-filterable') ? FloatType : HalfFloatType;
  const fieldCache = createOctantTextures(buildField(modal), type);
  const volume = createRaymarchVolumeMesh({ ...domain, fieldCache, uniforms });
  return {
    scene: new Scene().add(volume),
    dispose() {
      volume.geometry.dispose();
      volume.material.dispose();
      fieldCache.dispose();
    },
  };
}

/** Draws a description; only on WebGPU. */
export function drawDescribedPicture(
  renderer: WebGPURenderer,
  descriptor: FrozenDescriptor,
): DescribedPicture {
  const { output, post, checkpoint } = descriptor;
  const described = createDescribedScene(renderer, descriptor);
  const camera = createDescribedCamera(descriptor.camera);
  const session = createOffscreenCaptureSession(
    renderer,
    described.scene,
    camera,
    output.width,
    output.height,
    {
      renderProfile: { carrierTruthEnabled: !post.opticalPsfEnabled },
      checkpointAovMode: checkpoint.mode === 'current' ? 'current' : 'base',
    },
  )!;
  const { backgroundColor } = session.postNodes.outputUniforms;
  backgroundColor.value.set(post.backgroundColor ?? backgroundColor.value);
  setPostBloomUniforms(session.postNodes, {
    enabled: post.bloomEnabled,
    strength: post.bloomStrength,
    radius: post.bloomRadius,
    threshold: post.bloomThreshold,
  });

  function draw(render: () => void) {
    const { toneMappingExposure } = renderer;
    renderer.toneMappingExposure = post.exposure;
    try {
      withPreviousRenderTarget(renderer, render);
    } finally {
      renderer.toneMappingExposure = toneMappingExposure;
    }
  }
  // The canvas shows it, too, stretched where it has another shape.
  draw(session.pipeline.render);
  return {
    async export() {
      draw(session.renderFrame);
      const [displayRgba, checkpointAovs] = await Promise.all([
        session.readPixelsAsync(),
        session.readCheckpointAovsAsync(),
      ]);
      return { displayRgba, checkpointAovs };
    },
    dispose() {
      session.dispose();
      described.dispose();
    },
  };
}
