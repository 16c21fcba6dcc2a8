/** No sound reaches this far down; below it, processors slow to a crawl over numbers that mean nothing. */
const NEGLIGIBLE_ENERGY = 1e-290;

/**
 * Every shell of the cavity as a damped resonator, on every channel. Besides their state they keep what the
 * moments need of the past: means of input × pressure, input × velocity and input², fading with the exposure and
 * summed over the channels.
 */
export interface ShellResonators {
  /** Channel after channel, one number a shell. */
  readonly pressure: Float64Array;
  readonly velocity: Float64Array;
  readonly inputPressure: Float64Array;
  readonly inputVelocity: Float64Array;
  readInputEnergy(): number;
  /** Steps every shell through the first `count` samples of each channel, held constant one by one. */
  advance(inputs: readonly Float64Array[], count: number): void;
}

export function createShellResonators({
  transitions,
  channelCount,
  decay,
  longestRun,
}: {
  /** Six numbers a shell, for a step of one sample. */
  readonly transitions: Float64Array;
  readonly channelCount: number;
  /** What is left of the past after one sample. */
  readonly decay: number;
  readonly longestRun: number;
}): ShellResonators {
  const shellCount = transitions.length / 6;
  const pressure = new Float64Array(shellCount * channelCount);
  const velocity = new Float64Array(shellCount * channelCount);
  const inputPressure = new Float64Array(shellCount);
  const inputVelocity = new Float64Array(shellCount);
  // One loop serves both layouts: a mono source leaves the second lane silent.
  const silence = new Float64Array(longestRun);
  const secondLane = channelCount === 2 ? shellCount : 0;
  let inputEnergy = 0;

  /** Shell by shell, so that a shell's numbers stay in registers for the whole run. */
  function advanceShell(shell: number, first: Float64Array, second: Float64Array, count: number): void {
    const base = 6 * shell;
    const f00 = transitions[base]!;
    const f01 = transitions[base + 1]!;
    const f10 = transitions[base + 2]!;
    const f11 = transitions[base + 3]!;
    const b0 = transitions[base + 4]!;
    const b1 = transitions[base + 5]!;
    let p0 = pressure[shell]!;
    let r0 = velocity[shell]!;
    let p1 = channelCount === 2 ? pressure[shell + secondLane]! : 0;
    let r1 = channelCount === 2 ? velocity[shell + secondLane]! : 0;
    let xp = inputPressure[shell]!;
    let xr = inputVelocity[shell]!;
    for (let index = 0; index < count; index++) {
      const x0 = first[index]!;
      const x1 = second[index]!;
      xp = xp * decay + (x0 * p0 + x1 * p1);
      xr = xr * decay + (x0 * r0 + x1 * r1);
      const nextP0 = f00 * p0 + f01 * r0 + b0 * x0;
      const nextP1 = f00 * p1 + f01 * r1 + b0 * x1;
      r0 = f10 * p0 + f11 * r0 + b1 * x0;
      r1 = f10 * p1 + f11 * r1 + b1 * x1;
      p0 = nextP0;
      p1 = nextP1;
    }
    const isAudible0 = p0 * p0 + r0 * r0 > NEGLIGIBLE_ENERGY;
    const isAudible1 = p1 * p1 + r1 * r1 > NEGLIGIBLE_ENERGY;
    pressure[shell] = isAudible0 ? p0 : 0;
    velocity[shell] = isAudible0 ? r0 : 0;
    if (channelCount === 2) {
      pressure[shell + secondLane] = isAudible1 ? p1 : 0;
      velocity[shell + secondLane] = isAudible1 ? r1 : 0;
    }
    inputPressure[shell] = Math.abs(xp) > NEGLIGIBLE_ENERGY ? xp : 0;
    inputVelocity[shell] = Math.abs(xr) > NEGLIGIBLE_ENERGY ? xr : 0;
  }

  return {
    pressure,
    velocity,
    inputPressure,
    inputVelocity,
    readInputEnergy: () => inputEnergy,
    advance(inputs, count) {
      const first = inputs[0]!;
      const second = channelCount === 2 ? inputs[1]! : silence;
      for (let shell = 0; shell < shellCount; shell++) advanceShell(shell, first, second, count);
      for (let index = 0; index < count; index++)
        inputEnergy = inputEnergy * decay + (first[index]! ** 2 + second[index]! ** 2);
      if (inputEnergy < NEGLIGIBLE_ENERGY) inputEnergy = 0;
    },
  };
}
