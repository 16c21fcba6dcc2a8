import { DataUtils, FloatType, type Renderer, type TextureDataType } from 'three/webgpu';
import type { PostNodes } from './postNodes';
import { normalizeCheckpointAovMode } from './postPipeline';
import { CHECKPOINT_ATTACHMENTS } from './scenePass';

/** One of the raymarch's quantities for every pixel, four channels each, as the attachment held it. */
export type CheckpointAov = {
  readonly pixels: Float32Array | Uint16Array;
  readonly textureType: TextureDataType;
};

export type CheckpointAovs = {
  readonly width: number;
  readonly height: number;
  readonly baseRadiance: CheckpointAov;
  readonly transmittance: CheckpointAov;
  /** What the volume hides of its background: 1 minus the transmittance. */
  readonly coverage: CheckpointAov;
  readonly accentRadiance?: CheckpointAov;
};

/** Names the checkpoint data for whoever compares it with a renderer of their own. */
export const CHECKPOINT_AOV_CONTRACT = Object.freeze({
  volumeKernelIdentity: 'safe-volumetric-carrier-emission-extinction/v2',
  stepControllerIdentity: 'adaptive-error-half-step/v1',
  attachmentFormat: 'rgba16float',
  baseAovIdentities: Object.freeze(['baseRadiance', 'transmittance', 'coverage']),
  currentAovIdentities: Object.freeze(['baseRadiance', 'transmittance', 'coverage', 'accentRadiance']),
});

function deriveCoverage({ pixels }: CheckpointAov): CheckpointAov {
  const isHalf = pixels instanceof Uint16Array;
  const coverage = new Float32Array(pixels.length);
  for (let pixel = 0; pixel < pixels.length; pixel += 4) {
    const transmittance = isHalf ? DataUtils.fromHalfFloat(pixels[pixel]!) : pixels[pixel]!;
    // The plasma is far too thin to let nothing through: a plain 0 is a pixel that no ray was marched for.
    const hidden = transmittance === 0 ? 0 : Math.min(1, Math.max(0, 1 - transmittance));
    coverage.fill(hidden, pixel, pixel + 3);
    coverage[pixel + 3] = 1;
  }
  return { pixels: coverage, textureType: FloatType };
}

/** Brings back what the last frame's raymarch worked out; null where the pipeline keeps nothing of it. */
export async function readCheckpointAovs(
  renderer: Renderer,
  postNodes: PostNodes,
  width: number,
  height: number,
): Promise<CheckpointAovs | null> {
  const mode = normalizeCheckpointAovMode(postNodes.checkpointAovMode);
  if (mode === 'off') return null;
  const target = postNodes.scenePass.renderTarget;
  if (!target) throw new Error('Checkpoint AOV render target is unavailable.');
  if (target.width !== width || target.height !== height) {
    throw new Error(
      `Checkpoint AOV render target is ${target.width}x${target.height}, expected ${width}x${height}; refusing a cropped or out-of-range readback.`,
    );
  }
  const read = async (name: string): Promise<[string, CheckpointAov]> => {
    const index = target.textures.findIndex((texture) => texture.name === name);
    if (index < 0) throw new Error(`Checkpoint AOV attachment is unavailable: ${name}`);
    const pixels = await renderer.readRenderTargetPixelsAsync(target, 0, 0, width, height, index);
    return [name, { pixels: pixels as Uint16Array, textureType: target.textures[index]!.type }];
  };
  const aovs = Object.fromEntries(await Promise.all(CHECKPOINT_ATTACHMENTS[mode].map(read)));
  const coverage = deriveCoverage(aovs['transmittance']!);
  return { width, height, ...aovs, coverage } as CheckpointAovs;
}
