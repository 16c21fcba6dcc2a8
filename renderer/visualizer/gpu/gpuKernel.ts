import { expression, Fn, instanceIndex, int, mrt, property, storage, uniform } from 'three/tsl';
import {
  FloatType,
  type Node,
  type NodeMaterial,
  RenderTarget,
  StorageBufferAttribute,
  type WebGPURenderer,
} from 'three/webgpu';
import { type GpuTable, keepExact, layOutTable, readTexel, StoredTextureNode } from './gpuTable';
import { createExactMaterial, createOffscreenPass } from './offscreenPass';

/** Hands a finished entry, one vector for each plane, to the table. */
export type StoreEntry = (index: Node<'int'>, planes: readonly Node<'vec4'>[]) => void;

/** A table that a shader fills. */
export interface KernelTable extends GpuTable {
  /** What the table held before it was last filled; only tables with two generations remember it. */
  readPrevious(index: Node<'int'>, plane?: number): Node<'vec4'>;
  /** Makes the newest values the previous ones, so that the next run doesn't overwrite them. */
  advance(): void;
  createKernel(options: GpuKernelOptions): GpuKernel;
}

/** The shader that fills a table. */
export interface GpuKernel {
  run(renderer: WebGPURenderer): void;
  /** Runs only so often from now on. Entries that are then not stored keep what they held. */
  setInvocations(count: number): void;
  /** Makes the shader ready and runs it once, so that the first run that counts is as quick as all others. */
  compile(renderer: WebGPURenderer): Promise<void>;
  dispose(): void;
}

interface GpuKernelOptions {
  readonly name: string;
  /**
   * How often the shader runs on WebGPU, where one run may store several entries and share what it reads for
   * them. On WebGL2 it runs once for each entry, in their order, and stores only that one.
   */
  readonly invocations: number;
  compute(invocation: Node<'int'>, store: StoreEntry): void;
}

interface KernelTableOptions {
  readonly length: number;
  readonly planes: number;
  readonly useWebGL: boolean;
  readonly generations?: 1 | 2;
}

/** Fewer runs than this are dealt out in small groups, so that all processors get some. */
const FEW_RUNS = 4096;

export function createKernelTable(options: KernelTableOptions): KernelTable {
  return options.useWebGL ? createDrawnTable(options) : createComputedTable(options);
}

function createComputedTable({ length, planes, generations = 1 }: KernelTableOptions): KernelTable {
  const size = length * planes;
  const attribute = new StorageBufferAttribute(size * generations, 4);
  const written = storage(attribute, 'vec4');
  const readable = storage(attribute, 'vec4').toReadOnly();
  const newest = uniform(0, 'int');
  const previous = uniform(size, 'int');
  const place = (index: Node<'int'>, plane: number, start: Node<'int'>) => {
    const inGeneration = plane ? index.add(plane * length) : index;
    return generations === 1 ? inGeneration : inGeneration.add(start);
  };
  const read = (index: Node<'int'>, plane: number, start: Node<'int'>) =>
    readable.element(place(index, plane, start)) as unknown as Node<'vec4'>;
  return {
    bytes: 16 * size * generations,
    planeStride: length,
    read: (index, plane = 0) => read(index, plane, newest),
    readPrevious: (index, plane = 0) => read(index, plane, previous),
    advance() {
      [newest.value, previous.value] = [previous.value, newest.value];
    },
    createKernel({ name, invocations, compute }) {
      const kernel = Fn(() => {
        compute(int(instanceIndex), (index, values) => {
          values.forEach((value, plane) => {
            written.element(place(index, plane, newest)).assign(value);
          });
        });
      })()
        .compute(invocations, [invocations < FEW_RUNS ? 16 : 64])
        .setName(name);
      let isDisposed = false;
      const run = (renderer: WebGPURenderer) => {
        renderer.compute(kernel);
      };
      return {
        run,
        setInvocations: (count) => {
          kernel.count = count;
        },
        async compile(renderer) {
          if (isDisposed) return;
          await renderer.compileComputeAsync(kernel);
          // The first run brings the tables to the GPU.
          if (!isDisposed) run(renderer);
        },
        dispose() {
          isDisposed = true;
          kernel.dispose();
        },
      };
    },
    dispose: () => attribute.dispose(),
  };
}

function createDrawnTable({ length, planes, generations = 1 }: KernelTableOptions): KernelTable {
  const { width, height, texelOfEntry, entryOfTexel } = layOutTable(length);
  const names = Array.from({ length: planes }, (_, plane) => `plane${plane}`);
  const targets = Array.from({ length: generations }, () => {
    const target = new RenderTarget(width, height, { count: planes, type: FloatType, depthBuffer: false });
    target.textures.forEach((texture, plane) => {
      texture.name = names[plane]!;
      keepExact(texture);
    });
    return target;
  });
  const createNodes = (target: RenderTarget) =>
    target.textures.map((texture) => new StoredTextureNode(texture));
  const newest = createNodes(targets[0]!);
  const previous = createNodes(targets.at(-1)!);
  return {
    bytes: 16 * width * height * planes * generations,
    planeStride: null,
    read: (index, plane = 0) => readTexel(newest[plane]!, texelOfEntry(index)),
    readPrevious: (index, plane = 0) => readTexel(previous[plane]!, texelOfEntry(index)),
    advance() {
      targets.reverse();
      newest.forEach((node, plane) => {
        node.value = targets[0]!.textures[plane]!;
        previous[plane]!.value = targets.at(-1)!.textures[plane]!;
      });
    },
    createKernel({ name, compute }) {
      const pass = createOffscreenPass(createKernelMaterial(name, names, entryOfTexel, compute));
      return {
        run: (renderer) => pass.draw(renderer, targets[0]!),
        setInvocations() {},
        compile: (renderer) => pass.compile(renderer, targets[0]!),
        dispose: () => pass.dispose(),
      };
    },
    dispose() {
      for (const target of targets) target.dispose();
    },
  };
}

function createKernelMaterial(
  name: string,
  planes: readonly string[],
  entryOfTexel: (texel: Node<'vec2'>) => Node<'int'>,
  compute: GpuKernelOptions['compute'],
): NodeMaterial {
  const outputs = planes.map((plane) => property('vec4', plane));
  const material = createExactMaterial(
    name,
    Fn(() => {
      const texel = expression('gl_FragCoord', 'vec4') as unknown as Node<'vec4'>;
      compute(entryOfTexel(texel.xy), (_index, values) => {
        values.forEach((value, plane) => {
          outputs[plane]!.assign(value);
        });
      });
      return outputs[0]!;
    })(),
  );
  if (planes.length > 1) {
    material.mrtNode = mrt(Object.fromEntries(planes.map((plane, index) => [plane, outputs[index]!])));
  }
  return material;
}
