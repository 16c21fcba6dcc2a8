import { If, int, Loop, uniform, vec2, vec3, vec4 } from 'three/tsl';
import type { Node, WebGPURenderer } from 'three/webgpu';
import { TRACER_ENERGY_WEIGHTS, type VolumeShape } from '#engine';
import { createKernelTable } from '../gpu/gpuKernel';
import { createUploadTable } from '../gpu/gpuTable';
import { fillApertureCosineBasis } from './apertureBasis';
import type { CosineProjection } from './cosineProjection';
import { BALL_KEPT_VOXELS, OCTANT_VOXELS } from './fieldCacheGrid';
import { type ShellPairMatrix, shellPairEntry } from './shellPairMatrix';
import { pairPlaceNode, triangle, triplePlace, triplePlaceNode } from './sortedPlaces';

/** The sound field at one voxel, as the two apertures see it. All but the energy are relative to the sound's own. */
export interface ApertureField {
  readonly fineEnergy: Node<'float'>;
  readonly finePotential: Node<'float'>;
  /** Slopes are per cavity radius. */
  readonly finePotentialGradient: Node<'vec3'>;
  readonly topologyPotential: Node<'float'>;
  readonly topologyPotentialGradient: Node<'vec3'>;
  readonly fineSupport: Node<'float'>;
  readonly fineSpectralFirstMoment: Node<'vec2'>;
  readonly fineSpectralSecondMoment: Node<'vec2'>;
}

/**
 * Asks for the field from within a kernel that runs as often as `countApertureRuns` says. Each run covers some voxels of the
 * sorted octant and visits them with their places in it (see `triplePlace`).
 */
export interface ApertureRequest {
  readonly invocation: Node<'int'>;
  visit(voxel: Node<'int'>, field: ApertureField): void;
}

/**
 * A sound that fades away passes through numbers that 32-bit floats hold badly or not at all. Long before, at an
 * energy that nobody sees, it counts as silence.
 */
const FAINTEST_ENERGY = 1e-30;
export const isSilence = (energy: number): boolean => energy < FAINTEST_ENERGY;

/** Neighbours along an axis that one run computes on WebGPU, where they share most of what they read. */
const VOXELS_TOGETHER = 4;
const countTogether = (useWebGL: boolean) => (useWebGL ? 1 : VOXELS_TOGETHER);

/** Where runs over all columns x ≤ y of the octant begin; singly, in the order of their places. */
function listColumns(together: number) {
  const columns: [number, number][] = [];
  for (let y = 0; y < OCTANT_VOXELS; y += together) {
    for (let x = 0; x < y + together; x++) columns.push([x, y]);
  }
  return columns;
}

/**
 * Where runs over all voxels x ≤ y ≤ z of the octant begin. Singly they come in the order of their places, together
 * those that a ball needs come first.
 */
function listVoxels(together: number) {
  const voxels: [number, number, number][] = [];
  for (let z = 0; z < OCTANT_VOXELS; z += together) {
    for (let y = 0; y < z + together; y++) {
      for (let x = 0; x <= y; x++) voxels.push([x, y, z]);
    }
  }
  if (together === 1) return { voxels, inBall: voxels.length };
  const isInBall = ([x, y, z]: (typeof voxels)[number]) =>
    Math.hypot(x + 0.5, y + 0.5, Math.max(y, z) + 0.5) <= BALL_KEPT_VOXELS;
  const ball = voxels.filter(isInBall);
  return { voxels: [...ball, ...voxels.filter((voxel) => !isInBall(voxel))], inBall: ball.length };
}

export function countApertureRuns(useWebGL: boolean): Readonly<Record<VolumeShape, number>> {
  const { voxels, inBall } = listVoxels(countTogether(useWebGL));
  return { sphere: inBall, cube: voxels.length };
}

function createListTable(entries: readonly (readonly number[])[], useWebGL: boolean) {
  const table = createUploadTable({ length: Math.max(1, entries.length), useWebGL });
  entries.forEach((entry, at) => {
    table.data.set(entry, 4 * at);
  });
  return table;
}

/**
 * Turns the energies of shell pairs into a field over the octant, one axis after the other. What travels along is
 * (energy, fine potential, topology potential, support), the four spectral moments, and slopes of the potentials.
 */
export function createFieldSynthesis({
  projection,
  matrix,
  apertureRadius,
  useWebGL,
}: {
  readonly projection: CosineProjection;
  readonly matrix: ShellPairMatrix;
  readonly apertureRadius: number;
  readonly useWebGL: boolean;
}) {
  const { width, offsets } = projection;
  const { pressureEnergyWeight, velocityEnergyWeight } = TRACER_ENERGY_WEIGHTS;
  const frequencyPairs = triangle(width);
  const together = countTogether(useWebGL);
  const columnCount = triangle(OCTANT_VOXELS);
  const loop = (body: (frequency: Node<'int'>) => void) =>
    Loop({ start: int(0), end: int(width), type: 'int' }, ({ i }) => body(i as Node<'int'>));

  let radius = apertureRadius;
  const basis = createUploadTable({ length: width * OCTANT_VOXELS, useWebGL });
  fillApertureCosineBasis(basis.data, width, radius);
  /** (fine, topology, slope of fine, slope of topology) */
  const readBasis = (voxel: Node<'int'>, frequency: Node<'int'>) =>
    basis.read(voxel.mul(width).add(frequency)).toVar();

  // Triples with equally many entries stand together, so that neighbouring runs take equally long.
  const order = Array.from({ length: offsets.length - 1 }, (_, triple) => triple).sort(
    (a, b) => offsets[b + 1]! - offsets[b]! - (offsets[a + 1]! - offsets[a]!),
  );
  const placeOfTriple = new Uint32Array(order.length);
  order.forEach((triple, place) => {
    placeOfTriple[triple] = place;
  });
  const entries = createUploadTable({ length: Math.max(1, projection.entries.length / 4), useWebGL });
  for (let at = 0; at < projection.entries.length; at += 4) {
    entries.data[at] = shellPairEntry(projection.entries[at]!, projection.entries[at + 1]!);
    entries.data[at + 1] = projection.entries[at + 2]!;
    entries.data[at + 2] = projection.entries[at + 3]!;
  }
  const triples = createListTable(
    order.map((triple) => [offsets[triple]!, offsets[triple + 1]! - offsets[triple]!]),
    useWebGL,
  );
  /** For each pair of frequencies along y and z, and each along x: where their coefficients are. */
  const coefficientPlaces = createListTable(
    Array.from({ length: width }, (_, kz) => Array.from({ length: kz + 1 }, (_, ky) => [ky, kz] as const))
      .flat()
      .flatMap((pair) =>
        Array.from({ length: width }, (_, kx) => {
          const [low, middle, high] = [kx, ...pair].sort((a, b) => a - b) as [number, number, number];
          return [placeOfTriple[triplePlace(low, middle, high)]!];
        }),
      ),
    useWebGL,
  );

  const energy = uniform(0);
  const coefficients = createKernelTable({ length: order.length, planes: 2, useWebGL });
  const projecting = coefficients.createKernel({
    name: 'TesselCosineCoefficients',
    invocations: order.length,
    compute(place, store) {
      const triple = triples.read(place).toVar();
      const first = int(triple.x).toVar();
      const energies = vec4(0).toVar();
      const phases = vec4(0).toVar();
      Loop({ start: int(0), end: int(triple.y), type: 'int' }, ({ i }) => {
        const entry = entries.read(first.add(i as Node<'int'>)).toVar();
        const pair = int(entry.x).toVar();
        energies.addAssign(matrix.table.read(pair, 0).mul(entry.yzyz));
        phases.addAssign(matrix.table.read(pair, 1).mul(entry.y.mul(pressureEnergyWeight)));
        phases.addAssign(matrix.table.read(pair, 2).mul(entry.z.mul(velocityEnergyWeight)));
      });
      const share = energy.greaterThan(0).select(energy.reciprocal(), 0).toVar();
      const potential = energies.x.mul(pressureEnergyWeight).sub(energies.y.mul(velocityEnergyWeight));
      const support = energies.z.mul(pressureEnergyWeight).add(energies.w.mul(velocityEnergyWeight));
      store(place, [
        vec4(energies.x.add(energies.y), potential.mul(share), potential.mul(share), support.mul(share)),
        phases.mul(share),
      ]);
    },
  });

  /** Plane 0: (energy, fine potential, topology potential, support); 1: phase moments; 2: slopes along x, then y. */
  const rows = createKernelTable({ length: frequencyPairs * OCTANT_VOXELS, planes: 3, useWebGL });
  const synthesizingX = rows.createKernel({
    name: 'TesselSynthesisX',
    invocations: (frequencyPairs * OCTANT_VOXELS) / together,
    compute(invocation, store) {
      const pair = invocation.div(OCTANT_VOXELS / together).toVar();
      const first = invocation
        .bitAnd(OCTANT_VOXELS / together - 1)
        .mul(together)
        .toVar();
      const sums = Array.from({ length: together }, createSums);
      loop((frequency) => {
        const place = int(coefficientPlaces.read(pair.mul(width).add(frequency)).x).toVar();
        const energies = coefficients.read(place, 0).toVar();
        const phases = coefficients.read(place, 1).toVar();
        sums.forEach((sum, offset) => {
          const cosine = readBasis(first.add(offset), frequency);
          sum.energies.addAssign(energies.mul(cosine.xxyx));
          sum.phases.addAssign(phases.mul(cosine.x));
          sum.slopes.addAssign(vec4(energies.yz.mul(cosine.zw), 0, 0));
        });
      });
      sums.forEach((sum, offset) => {
        store(pair.mul(OCTANT_VOXELS).add(first).add(offset), [sum.energies, sum.phases, sum.slopes]);
      });
    },
  });

  const columns = createKernelTable({ length: width * columnCount, planes: 3, useWebGL });
  const columnList = listColumns(together);
  const columnRuns = createListTable(columnList, useWebGL);
  const synthesizingY = columns.createKernel({
    name: 'TesselSynthesisY',
    invocations: width * columnList.length,
    compute(invocation, store) {
      const depth = invocation.div(columnList.length).toVar();
      const run = columnRuns.read(invocation.sub(depth.mul(columnList.length))).toVar();
      const [x, first] = [int(run.x).toVar(), int(run.y).toVar()];
      const sums = Array.from({ length: together }, createSums);
      loop((frequency) => {
        const row = pairPlaceNode(frequency, depth).mul(OCTANT_VOXELS).add(x).toVar();
        const energies = rows.read(row, 0).toVar();
        const phases = rows.read(row, 1).toVar();
        const slopes = rows.read(row, 2).toVar();
        sums.forEach((sum, offset) => {
          const cosine = readBasis(first.add(offset), frequency);
          sum.energies.addAssign(energies.mul(cosine.xxyx));
          sum.phases.addAssign(phases.mul(cosine.x));
          sum.slopes.addAssign(vec4(slopes.xy, energies.yz).mul(cosine));
        });
      });
      sums.forEach((sum, offset) => {
        const y = first.add(offset).toVar();
        If(x.lessThanEqual(y), () => {
          store(depth.mul(columnCount).add(pairPlaceNode(x, y)), [sum.energies, sum.phases, sum.slopes]);
        });
      });
    },
  });

  const voxelRuns = createListTable(listVoxels(together).voxels, useWebGL);

  /** The last axis, built into a kernel that goes on with the field. */
  function evaluateAperture({ invocation, visit }: ApertureRequest) {
    const run = voxelRuns.read(invocation).toVar();
    const [x, y, first] = [int(run.x).toVar(), int(run.y).toVar(), int(run.z).toVar()];
    const column = pairPlaceNode(x, y).toVar();
    const sums = Array.from({ length: together }, () => ({ ...createSums(), depthSlopes: vec2(0).toVar() }));
    loop((frequency) => {
      const entry = frequency.mul(columnCount).add(column).toVar();
      const energies = columns.read(entry, 0).toVar();
      const phases = columns.read(entry, 1).toVar();
      const slopes = columns.read(entry, 2).toVar();
      sums.forEach((sum, offset) => {
        const cosine = readBasis(first.add(offset), frequency);
        sum.energies.addAssign(energies.mul(cosine.xxyx));
        sum.phases.addAssign(phases.mul(cosine.x));
        sum.slopes.addAssign(slopes.mul(cosine.xyxy));
        sum.depthSlopes.addAssign(energies.yz.mul(cosine.zw));
      });
    });
    sums.forEach(({ energies, phases, slopes, depthSlopes }, offset) => {
      const z = first.add(offset).toVar();
      If(y.lessThanEqual(z), () => {
        visit(triplePlaceNode(x, y, z).toVar(), {
          fineEnergy: energies.x,
          finePotential: energies.y,
          finePotentialGradient: vec3(slopes.x, slopes.z, depthSlopes.x),
          topologyPotential: energies.z,
          topologyPotentialGradient: vec3(slopes.y, slopes.w, depthSlopes.y),
          fineSupport: energies.w,
          fineSpectralFirstMoment: phases.xy,
          fineSpectralSecondMoment: phases.zw,
        });
      });
    });
  }

  const kernels = [projecting, synthesizingX, synthesizingY];
  const tables = [
    basis,
    entries,
    triples,
    coefficientPlaces,
    coefficients,
    rows,
    columnRuns,
    columns,
    voxelRuns,
  ];
  return {
    evaluateAperture,
    textureBytes: tables.reduce((sum, { bytes }) => sum + bytes, 0),
    /** Tells how much energy the sound has, by which the field is then divided. */
    setEnergy(value: number) {
      energy.value = isSilence(value) ? 0 : value;
    },
    /** Blurs anew when the cavity changed its size; says whether it did. */
    setApertureRadius(value: number): boolean {
      if (!(Number.isFinite(value) && value > 0))
        throw new RangeError('aperture radius must be finite and positive');
      if (value === radius) return false;
      fillApertureCosineBasis(basis.data, width, value);
      basis.upload();
      radius = value;
      return true;
    },
    render(renderer: WebGPURenderer) {
      for (const kernel of kernels) kernel.run(renderer);
    },
    kernels,
    dispose() {
      for (const resource of [...kernels, ...tables]) resource.dispose();
    },
  };
}

/** Sums over one axis' frequencies, as they travel to the next. */
const createSums = () => ({ energies: vec4(0).toVar(), phases: vec4(0).toVar(), slopes: vec4(0).toVar() });
