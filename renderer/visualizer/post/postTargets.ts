import {
  FloatType,
  HalfFloatType,
  LinearFilter,
  NearestFilter,
  type PixelFormat,
  type Renderer,
  RenderTarget,
  RGBAFormat,
  type TextureDataType,
  UnsignedByteType,
} from 'three/webgpu';
import { isSoftwareRenderer } from '../gpu/softwareAdapter';

/** The formats in which a renderer passes its pictures from stage to stage fastest. */
export type PostFormats = {
  /** For light, which may be brighter than any display. */
  readonly light: TextureDataType;
  /** For edges and blending weights, from 0 to 1. */
  readonly weights: TextureDataType;
};

/** A processor moves 32-bit floats several times faster than half floats; a GPU has half as many bytes to move. */
export function resolvePostFormats(renderer: Renderer): PostFormats {
  return isSoftwareRenderer(renderer)
    ? { light: FloatType, weights: UnsignedByteType }
    : { light: HalfFloatType, weights: HalfFloatType };
}

export function createPostTarget(
  name: string,
  type: TextureDataType,
  { nearest = false, format = RGBAFormat }: { nearest?: boolean; format?: PixelFormat } = {},
): RenderTarget {
  const filter = nearest ? NearestFilter : LinearFilter;
  const target = new RenderTarget(1, 1, {
    type,
    format,
    minFilter: filter,
    magFilter: filter,
    depthBuffer: false,
  });
  target.texture.name = name;
  return target;
}
