import { float, int, ivec2, storage } from 'three/tsl';
import {
  DataTexture,
  FloatType,
  NearestFilter,
  NoColorSpace,
  type Node,
  RGBAFormat,
  StorageBufferAttribute,
  type Texture,
  TextureNode,
} from 'three/webgpu';

/**
 * A list of vectors on the GPU that shaders read by index: a storage buffer on WebGPU, on WebGL2 a texture. A
 * table may have several planes, which are lists of the same length.
 */
export interface GpuTable {
  readonly bytes: number;
  /** How far apart the planes lie, for a shader that chooses one itself; null where each is a texture of its own. */
  readonly planeStride: number | null;
  read(index: Node<'int'>, plane?: number): Node<'vec4'>;
  dispose(): void;
}

/** A table that the page fills. */
interface UploadTable extends GpuTable {
  /** Four numbers to an entry; call `upload` after changing them. */
  readonly data: Float32Array;
  upload(): void;
}

/**
 * Reads texels exactly as they are stored. The library turns the rows of render targets over on WebGL2; what we
 * draw ourselves is written unturned, so it must be read unturned.
 */
export class StoredTextureNode extends TextureNode {
  setupUV(_builder: unknown, uvNode: Node): Node {
    return uvNode;
  }
}

export function readTexel(texture: StoredTextureNode, texel: Node): Node<'vec4'> {
  return texture.load(texel) as unknown as Node<'vec4'>;
}

/** A filtered read; coordinates count from the first stored row. */
export function filterTexels(texture: StoredTextureNode, uv: Node<'vec2'>): Node<'vec4'> {
  return texture.sample(uv).level(float(0)) as unknown as Node<'vec4'>;
}

export function keepExact(texture: Texture) {
  texture.minFilter = texture.magFilter = NearestFilter;
  texture.generateMipmaps = false;
  texture.colorSpace = NoColorSpace;
}

/**
 * How a list lies in a texture: about as wide as high, because what fills a texture shares out its rows. A row
 * holds a power of two, so that a shift and a mask find an entry.
 */
export function layOutTable(length: number) {
  const rowBits = Math.ceil(Math.log2(length) / 2);
  const width = 1 << rowBits;
  return {
    width,
    height: Math.ceil(length / width),
    texelOfEntry: (index: Node<'int'>) => ivec2(index.bitAnd(width - 1), index.shiftRight(rowBits)),
    entryOfTexel: (texel: Node<'vec2'>) => int(texel.y).shiftLeft(rowBits).add(int(texel.x)),
  };
}

export function createUploadTable({ length, useWebGL }: { length: number; useWebGL: boolean }): UploadTable {
  const bytes = 16 * length;
  if (useWebGL) {
    const { width, height, texelOfEntry } = layOutTable(length);
    const data = new Float32Array(4 * width * height);
    const texture = new DataTexture(data, width, height, RGBAFormat, FloatType);
    keepExact(texture);
    texture.needsUpdate = true;
    const node = new StoredTextureNode(texture);
    return {
      bytes,
      planeStride: null,
      data: data.subarray(0, 4 * length),
      read: (index) => readTexel(node, texelOfEntry(index)),
      upload: () => {
        texture.needsUpdate = true;
      },
      dispose: () => texture.dispose(),
    };
  }
  const attribute = new StorageBufferAttribute(length, 4);
  const node = storage(attribute, 'vec4').toReadOnly();
  return {
    bytes,
    planeStride: length,
    data: attribute.array as Float32Array,
    read: (index) => node.element(index) as unknown as Node<'vec4'>,
    upload: () => {
      attribute.needsUpdate = true;
    },
    dispose: () => attribute.dispose(),
  };
}
