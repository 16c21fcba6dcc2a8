import { dot, If, int, Loop, uniform, vec4 } from 'three/tsl';
import type { Node, WebGPURenderer } from 'three/webgpu';
import { type AudioFeatureObservationPacket, clamp } from '#engine';
import { createKernelTable } from '../gpu/gpuKernel';
import { createUploadTable, type GpuTable } from '../gpu/gpuTable';
import { triangle } from './sortedPlaces';
import { spectralPhaseHarmonics } from './spectralPhase';
import type { ResponseSpectrum } from './spectralResolvent';

/** Shells are paired in blocks of 4 × 4: what one run reads of a shell serves four pairs. */
const BLOCK = 4;
/** Each pair's bins are shared out among some runs, neighbours taking neighbouring bins. */
const MOST_SLICES = 16;
/** A run must find this many bins to be worth starting. */
const FEWEST_BINS = 32;

/**
 * Where a pair of shells, `low` ≤ `high`, is found in the matrix: blocks on and below the diagonal, each with its
 * rows one after the other.
 */
export function shellPairEntry(low: number, high: number): number {
  const block = triangle(Math.floor(high / BLOCK)) + Math.floor(low / BLOCK);
  return BLOCK * (BLOCK * block + (high % BLOCK)) + (low % BLOCK);
}

/** The field of one observation, as far as shells and bins say it. */
export interface ShellPairMatrix {
  /**
   * Three planes: (moment of pressure, moment of velocity, shared power of the pressure, of the velocity), the four
   * phase moments of the pressure's power, those of the velocity's.
   */
  readonly table: GpuTable;
}

/** How much response every two shells share, and where on the pitch circle it lies. */
export function createShellPairMatrix({
  shellCount,
  frameSize,
  sampleRate,
  spectrum,
  useWebGL,
}: {
  readonly shellCount: number;
  readonly frameSize: number;
  readonly sampleRate: number;
  readonly spectrum: ResponseSpectrum;
  readonly useWebGL: boolean;
}) {
  const half = frameSize / 2;
  const { planeStride } = spectrum.table;
  const blockCount = triangle(Math.ceil(shellCount / BLOCK));
  const rowCount = BLOCK * blockCount;
  const mostSlices = Math.min(MOST_SLICES, half);
  const slices = uniform(mostSlices, 'int');
  const rowsTogether = useWebGL ? 1 : BLOCK;

  const phases = createUploadTable({ length: half, useWebGL });
  for (let bin = 1; bin <= half; bin++) {
    phases.data.set(spectralPhaseHarmonics({ frequencyHz: (bin * sampleRate) / frameSize }), 4 * (bin - 1));
  }
  const moments = createUploadTable({ length: BLOCK * rowCount, useWebGL });
  /** For each block the first shell of its rows and of its columns. */
  const blocks = createUploadTable({ length: blockCount, useWebGL });
  for (let row = 0, block = 0; block < blockCount; row++) {
    for (let column = 0; column <= row; column++) blocks.data.set([BLOCK * row, BLOCK * column], 4 * block++);
  }

  // A row's entry: its power with the block's four columns, then the phase moments with each.
  const partialSums = createKernelTable({ length: 2 * mostSlices * rowCount, planes: 1 + BLOCK, useWebGL });
  const pairing = partialSums.createKernel({
    name: 'TesselShellPairs',
    invocations: (2 * mostSlices * rowCount) / rowsTogether,
    compute(invocation, store) {
      const task = invocation.div(slices).toVar();
      const slice = invocation.sub(task.mul(slices)).toVar();
      const part = task.bitAnd(1).toVar();
      const firstRow = task.div(2).mul(rowsTogether).toVar();
      const block = blocks.read(firstRow.div(BLOCK)).toVar();
      // A last block may reach beyond the shells; its surplus pairs are never asked for.
      const start = (shell: Node<'int'>) => {
        const existing = shell.lessThan(shellCount).select(shell, int(shellCount - 1)) as Node<'int'>;
        const firstBin = existing.mul(half).add(slice);
        return (planeStride === null ? firstBin : firstBin.add(part.mul(planeStride))).toVar();
      };
      const rowStarts = Array.from({ length: rowsTogether }, (_, row) =>
        start(
          int(block.x)
            .add(firstRow.bitAnd(BLOCK - 1))
            .add(row),
        ),
      );
      const columnStarts = Array.from({ length: BLOCK }, (_, column) => start(int(block.y).add(column)));
      const powers = rowStarts.map(() => vec4(0).toVar());
      const phaseMoments = rowStarts.map(() => columnStarts.map(() => vec4(0).toVar()));
      const addBins = (plane: number) =>
        Loop({ start: int(0), end: spectrum.binCount.div(slices), type: 'int' }, ({ i }) => {
          const offset = (i as Node<'int'>).mul(slices).toVar();
          const phase = phases.read(offset.add(slice)).toVar();
          const columns = columnStarts.map((from) => spectrum.table.read(from.add(offset), plane).toVar());
          rowStarts.forEach((from, row) => {
            const response = spectrum.table.read(from.add(offset), plane).toVar();
            const shared = vec4(...(columns.map((column) => dot(response, column)) as FourFloats)).toVar();
            powers[row]!.addAssign(shared);
            phaseMoments[row]!.forEach((sum, column) => {
              sum.addAssign(phase.mul(component(shared, column)));
            });
          });
        });
      if (planeStride === null) If(part.equal(0), () => addBins(0)).Else(() => addBins(1));
      else addBins(0);
      rowStarts.forEach((_, row) => {
        const entry = firstRow.add(row).mul(2).add(part).mul(mostSlices).add(slice);
        store(entry, [powers[row]!, ...phaseMoments[row]!]);
      });
    },
  });

  const table = createKernelTable({ length: BLOCK * rowCount, planes: 3, useWebGL });
  const summing = table.createKernel({
    name: 'TesselShellPairSums',
    invocations: rowCount,
    compute(invocation, store) {
      const row = (useWebGL ? invocation.div(BLOCK) : invocation).toVar();
      const [pressure, velocity] = [0, 1].map((part) => {
        const sums = Array.from({ length: 1 + BLOCK }, () => vec4(0).toVar());
        Loop({ start: int(0), end: slices, type: 'int' }, ({ i }) => {
          const entry = row
            .mul(2)
            .add(part)
            .mul(mostSlices)
            .add(i as Node<'int'>)
            .toVar();
          sums.forEach((sum, plane) => {
            sum.addAssign(partialSums.read(entry, plane));
          });
        });
        return sums;
      }) as Node<'vec4'>[][] as [Node<'vec4'>[], Node<'vec4'>[]];
      for (let column = 0; column < BLOCK; column++) {
        const entry = row.mul(BLOCK).add(column).toVar();
        const storePair = () => {
          const moment = moments.read(entry).toVar();
          store(entry, [
            vec4(moment.xy, component(pressure[0]!, column), component(velocity[0]!, column)),
            pressure[1 + column]!,
            velocity[1 + column]!,
          ]);
        };
        if (useWebGL) If(invocation.equal(entry), storePair);
        else storePair();
      }
    },
  });

  return {
    matrix: { table } satisfies ShellPairMatrix,
    textureBytes: [phases, moments, blocks, partialSums, table].reduce((sum, { bytes }) => sum + bytes, 0),
    /** Takes in an observation's own moments between shells, which need no spectrum. */
    update({
      pressureMoments,
      velocityMoments,
    }: Pick<AudioFeatureObservationPacket, 'pressureMoments' | 'velocityMoments'>) {
      for (let high = 0; high < shellCount; high++) {
        for (let low = 0; low <= high; low++) {
          const from = high * shellCount + low;
          const entry = 4 * shellPairEntry(low, high);
          moments.data[entry] = pressureMoments[from]!;
          moments.data[entry + 1] = velocityMoments[from]!;
        }
      }
      moments.upload();
    },
    /** Adds up the spectra; needed only when they changed. */
    pair(renderer: WebGPURenderer) {
      if (!useWebGL) {
        const wanted = 2 ** Math.floor(Math.log2(spectrum.binCount.value / FEWEST_BINS));
        slices.value = clamp(wanted, 1, mostSlices);
        pairing.setInvocations((2 * slices.value * rowCount) / rowsTogether);
      }
      pairing.run(renderer);
    },
    render: (renderer: WebGPURenderer) => summing.run(renderer),
    kernels: [pairing, summing],
    dispose() {
      for (const resource of [pairing, summing, phases, moments, blocks, partialSums, table])
        resource.dispose();
    },
  };
}

type FourFloats = [Node<'float'>, Node<'float'>, Node<'float'>, Node<'float'>];
const component = (vector: Node<'vec4'>, index: number): Node<'float'> =>
  [vector.x, vector.y, vector.z, vector.w][index]!;
