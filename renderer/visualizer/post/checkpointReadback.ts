import { DataUtils, FloatType, type Renderer, type TextureDataType } from 'three/webgpu';
import { CHECKPOINT_ATTACHMENT_NAMES } from './checkpointAovs';
import type { PostNodes } from './postNodes';

const { fromHalfFloat: decodeHalfFloat } = DataUtils;

/** One of the ray march's quantities for every pixel, four channels each, first row on top. */
interface CheckpointAov {
  /** Half floats come as the bits that they are. */
  readonly pixels: Uint16Array | Float32Array;
  readonly textureType: TextureDataType;
}

export interface CheckpointAovs {
  readonly width: number;
  readonly height: number;
  readonly baseRadiance: CheckpointAov;
  readonly transmittance: CheckpointAov;
  /** How much of what lies behind the volume it hides. */
  readonly coverage: CheckpointAov;
  readonly accentRadiance?: CheckpointAov;
}

function deriveCoverage({ pixels }: CheckpointAov): CheckpointAov {
  const coverage = new Float32Array(pixels.length).fill(1);
  for (let pixel = 0; pixel < pixels.length; pixel += 4) {
    const value = pixels[pixel]!;
    const transmittance = pixels instanceof Uint16Array ? decodeHalfFloat(value) : value;
    coverage.fill(Math.min(1, Math.max(0, 1 - transmittance)), pixel, pixel + 3);
  }
  return { pixels: coverage, textureType: FloatType };
}

/** Brings back what the last frame's ray march has found; null where the pipeline keeps nothing of it. */
export async function readCheckpointAovs(
  renderer: Renderer,
  { checkpointAovMode: mode, scenePass: { renderTarget: target } }: PostNodes,
  width: number,
  height: number,
): Promise<CheckpointAovs | null> {
  if (mode === 'off') return null;
  if (target.width !== width || target.height !== height) {
    throw new Error(
      `Checkpoint AOV render target is ${target.width}x${target.height}, expected ${width}x${height}; refusing a cropped or out-of-range readback.`,
    );
  }
  const read = async (name: string): Promise<[string, CheckpointAov]> => {
    const index = target.textures.findIndex((texture) => texture.name === name);
    const pixels = await renderer.readRenderTargetPixelsAsync(target, 0, 0, width, height, index);
    return [name, { pixels: pixels as Uint16Array, textureType: target.textures[index]!.type }];
  };
  const attachments = Object.fromEntries(await Promise.all(CHECKPOINT_ATTACHMENT_NAMES[mode].map(read)));
  const coverage = deriveCoverage(attachments['transmittance']!);
  return { width, height, ...attachments, coverage } as CheckpointAovs;
}
