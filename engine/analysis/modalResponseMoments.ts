import type { ModalTransition } from '../acoustics/modalTransition';
import { pairInverse } from './pairInverse';
import { repairMoments } from './repairMoments';
import type { ShellResonators } from './shellResonators';

/** A moment within the time of one sample: every shell's step up to it, and its weight in the mean. */
interface HoldNode {
  readonly transitions: readonly ModalTransition[];
  readonly weight: number;
}

interface ObservedShell {
  readonly angular: number;
  readonly damping: number;
}

export interface ModalMoments {
  readonly pressureMoments: Float64Array;
  readonly velocityMoments: Float64Array;
  readonly observationDiagnostics: { readonly reconstructedPairs: number; readonly directPairs: number };
}

/**
 * The second moments of pressure and velocity between all shells, fading with the exposure. For nearly every pair
 * they follow from the present state and each shell's input alone, so that pairs cost nothing until they are read;
 * only pairs for which that would be too inexact are watched sample by sample.
 */
interface ModalResponseMoments {
  /** Sees the samples that the resonators are about to take, with the state they start from. */
  advance(resonators: ShellResonators, inputs: readonly Float64Array[], count: number): void;
  read(resonators: ShellResonators): ModalMoments;
}

/** A pair of shells that must be watched: the means of their states' products, and how those make up a moment. */
interface DirectPair {
  readonly i: number;
  readonly j: number;
  readonly pressureKernel: Float64Array;
  readonly velocityKernel: Float64Array;
  /** PᵢPⱼ, PᵢRⱼ, RᵢPⱼ, RᵢRⱼ at the starts of samples, fading, summed over the channels. */
  readonly products: Float64Array;
}

interface StateTrace {
  readonly pressure: Float64Array;
  readonly velocity: Float64Array;
}

export function createModalResponseMoments({
  shells,
  transitions,
  channelCount,
  sampleRate,
  exposureSeconds,
  nodes,
  longestRun,
}: {
  readonly shells: readonly ObservedShell[];
  /** Six numbers a shell, for a step of one sample. */
  readonly transitions: Float64Array;
  readonly channelCount: number;
  readonly sampleRate: number;
  readonly exposureSeconds: number;
  readonly nodes: readonly HoldNode[];
  readonly longestRun: number;
}): ModalResponseMoments {
  const shellCount = shells.length;
  const fading = 1 / exposureSeconds;
  const decay = Math.exp(-fading / sampleRate);
  const dampings = Float64Array.from(shells, ({ damping }) => damping);
  // How a shell's input observations follow from its state at the starts of samples.
  const inputKernels = shells.map((_, shell) =>
    [0, 1, 2, 3, 4, 5].map((element) =>
      nodes.reduce((sum, { transitions: steps, weight }) => sum + weight * steps[shell]![element]!, 0),
    ),
  );

  const directPairs: DirectPair[] = [];
  const pairCount = (shellCount * (shellCount + 1)) / 2;
  const reconstructedPairs = new Uint16Array(2 * pairCount);
  // Of each inverse only the rows for PᵢPⱼ and RᵢRⱼ are ever asked for.
  const inverseRows = new Float64Array(8 * pairCount);
  let reconstructedCount = 0;
  for (let i = 0; i < shellCount; i++) {
    for (let j = i; j < shellCount; j++) {
      const first = shells[i]!;
      const second = shells[j]!;
      const inverse = pairInverse(first.angular, first.damping, second.angular, second.damping, fading);
      if (inverse) {
        reconstructedPairs[2 * reconstructedCount] = i;
        reconstructedPairs[2 * reconstructedCount + 1] = j;
        inverseRows.set(inverse.subarray(0, 4), 8 * reconstructedCount);
        inverseRows.set(inverse.subarray(12), 8 * reconstructedCount + 4);
        reconstructedCount += 1;
      } else {
        directPairs.push({
          i,
          j,
          pressureKernel: directKernel(nodes, i, j, 0),
          velocityKernel: directKernel(nodes, i, j, 1),
          products: new Float64Array(4),
        });
      }
    }
  }
  const observationDiagnostics = {
    reconstructedPairs: reconstructedCount,
    directPairs: directPairs.length,
  };

  const traces = new Map<number, StateTrace>();
  for (const { i, j } of directPairs)
    for (const shell of [i, j])
      if (!traces.has(shell))
        traces.set(shell, { pressure: new Float64Array(longestRun), velocity: new Float64Array(longestRun) });

  /** Writes down where a shell stands before each sample. */
  function trace(
    shell: number,
    { pressure, velocity }: StateTrace,
    start: readonly [number, number],
    input: Float64Array,
    count: number,
  ): void {
    const [f00, f01, f10, f11, b0, b1] = transitions.subarray(6 * shell, 6 * shell + 6);
    let [p, r] = start;
    for (let index = 0; index < count; index++) {
      pressure[index] = p;
      velocity[index] = r;
      const x = input[index]!;
      [p, r] = [f00! * p + f01! * r + b0! * x, f10! * p + f11! * r + b1! * x];
    }
  }

  const inputPressureMeans = new Float64Array(shellCount);
  const inputVelocityMeans = new Float64Array(shellCount);

  function observeInputs({ inputPressure, inputVelocity, readInputEnergy }: ShellResonators): void {
    const inputEnergy = readInputEnergy();
    for (let shell = 0; shell < shellCount; shell++) {
      const [k0, k1, k2, k3, k4, k5] = inputKernels[shell]!;
      const xp = inputPressure[shell]!;
      const xr = inputVelocity[shell]!;
      inputPressureMeans[shell] = k0! * xp + k1! * xr + k4! * inputEnergy;
      inputVelocityMeans[shell] = k2! * xp + k3! * xr + k5! * inputEnergy;
    }
  }

  return {
    advance(resonators, inputs, count) {
      if (directPairs.length === 0) return;
      const faded = decay ** count;
      for (const { products } of directPairs)
        for (let index = 0; index < 4; index++) products[index]! *= faded;
      for (let channel = 0; channel < channelCount; channel++) {
        for (const [shell, states] of traces) {
          const place = channel * shellCount + shell;
          const start = [resonators.pressure[place]!, resonators.velocity[place]!] as const;
          trace(shell, states, start, inputs[channel]!, count);
        }
        for (const { i, j, products } of directPairs)
          accumulateProducts(products, traces.get(i)!, traces.get(j)!, count, decay);
      }
    },

    read(resonators) {
      observeInputs(resonators);
      const { pressure, velocity } = resonators;
      const pressureMoments = new Float64Array(shellCount * shellCount);
      const velocityMoments = new Float64Array(shellCount * shellCount);
      const share = fading / channelCount;
      for (let pair = 0; pair < reconstructedCount; pair++) {
        const i = reconstructedPairs[2 * pair]!;
        const j = reconstructedPairs[2 * pair + 1]!;
        let pp = 0;
        let pr = 0;
        let rp = 0;
        let rr = 0;
        for (let offset = 0; offset < pressure.length; offset += shellCount) {
          const pi = pressure[offset + i]!;
          const ri = velocity[offset + i]!;
          const pj = pressure[offset + j]!;
          const rj = velocity[offset + j]!;
          pp += pi * pj;
          pr += pi * rj;
          rp += ri * pj;
          rr += ri * rj;
        }
        const dampingI = dampings[i]!;
        const dampingJ = dampings[j]!;
        const row0 = share * pp - dampingI * inputPressureMeans[j]! - dampingJ * inputPressureMeans[i]!;
        const row1 = share * pr - dampingI * inputVelocityMeans[j]!;
        const row2 = share * rp - dampingJ * inputVelocityMeans[i]!;
        const row3 = share * rr;
        const k = 8 * pair;
        const place = i * shellCount + j;
        const mirror = j * shellCount + i;
        pressureMoments[place] = pressureMoments[mirror] =
          inverseRows[k]! * row0 +
          inverseRows[k + 1]! * row1 +
          inverseRows[k + 2]! * row2 +
          inverseRows[k + 3]! * row3;
        velocityMoments[place] = velocityMoments[mirror] =
          inverseRows[k + 4]! * row0 +
          inverseRows[k + 5]! * row1 +
          inverseRows[k + 6]! * row2 +
          inverseRows[k + 7]! * row3;
      }
      const inputEnergy = resonators.readInputEnergy();
      for (const { i, j, pressureKernel, velocityKernel, products } of directPairs) {
        const { inputPressure, inputVelocity } = resonators;
        const [pp, pr, rp, rr] = products;
        const means = [
          pp!,
          pr!,
          inputPressure[i]!,
          rp!,
          rr!,
          inputVelocity[i]!,
          inputPressure[j]!,
          inputVelocity[j]!,
          inputEnergy,
        ];
        const contract = (kernel: Float64Array) =>
          means.reduce((sum, mean, index) => sum + kernel[index]! * mean, 0);
        pressureMoments[i * shellCount + j] = pressureMoments[j * shellCount + i] = contract(pressureKernel);
        velocityMoments[i * shellCount + j] = velocityMoments[j * shellCount + i] = contract(velocityKernel);
      }
      repairMoments(pressureMoments, shellCount);
      repairMoments(velocityMoments, shellCount);
      return { pressureMoments, velocityMoments, observationDiagnostics };
    },
  };
}

/** How the moment of a pair within a sample follows from the products of (P, R, x) of both shells at its start. */
function directKernel(nodes: readonly HoldNode[], i: number, j: number, component: 0 | 1): Float64Array {
  const kernel = new Float64Array(9);
  const read = ([f00, f01, f10, f11, b0, b1]: ModalTransition) =>
    component === 0 ? [f00, f01, b0] : [f10, f11, b1];
  for (const { transitions, weight } of nodes) {
    const [first, second] = [read(transitions[i]!), read(transitions[j]!)];
    for (let row = 0; row < 3; row++)
      for (let column = 0; column < 3; column++)
        kernel[3 * row + column]! += weight * first[row]! * second[column]!;
  }
  return kernel;
}

function accumulateProducts(
  products: Float64Array,
  first: StateTrace,
  second: StateTrace,
  count: number,
  decay: number,
): void {
  let [pp, pr, rp, rr] = [0, 0, 0, 0];
  for (let index = 0; index < count; index++) {
    const pi = first.pressure[index]!;
    const ri = first.velocity[index]!;
    const pj = second.pressure[index]!;
    const rj = second.velocity[index]!;
    pp = pp * decay + pi * pj;
    pr = pr * decay + pi * rj;
    rp = rp * decay + ri * pj;
    rr = rr * decay + ri * rj;
  }
  products[0]! += pp;
  products[1]! += pr;
  products[2]! += rp;
  products[3]! += rr;
}
