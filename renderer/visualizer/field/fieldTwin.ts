// The sound field by the book, in double precision: sample after sample, mode after mode, tap after tap. Far too
// slow to show; it tells tests what the shaders should have found.
import {
  APERTURE_FINE_TAP_OFFSETS,
  APERTURE_TOPOLOGY_TAP_OFFSETS,
  type AudioFeatureBasis,
  type AudioFeatureObservationSpectrum,
  CYMATIC_OBSERVER_REFERENCE,
  clamp,
  TRACER_ENERGY_WEIGHTS,
} from '#engine';
import { createApertureGaussianWeights } from './apertureBasis';
import { FIELD_CACHE_HALF_EXTENT, FIELD_CACHE_RESOLUTION, FIELD_CACHE_VOXEL_SIZE } from './fieldCacheGrid';
import { foldBin, solveBinGains, WINDOW_REACH, WINDOW_TAPS, windowScale } from './responseGains';
import { spectralPhaseHarmonics } from './spectralPhase';

/**
 * Holds a real and an imaginary part, or a shell's pressure and velocity where it carries a state,
 * as in ringShell.
 */
type Complex = readonly [number, number];
type Voxel = readonly [number, number, number];

/**
 * Plain Fourier sum for a single bin, with a negative exponent and no scaling; callers scale the
 * result themselves.
 */
export function transformBin(samples: ArrayLike<number>, bin: number): Complex {
  let re = 0;
  let im = 0;
  for (let n = 0; n < samples.length; n++) {
    // Taking the remainder first keeps the angle within one turn, so large products lose no
    // precision in the cosine. With 4 samples, bin 3 at n = 3 gives 9 % 4 = 1, a quarter turn.
    const angle = (-2 * Math.PI * ((bin * n) % samples.length)) / samples.length;
    re += samples[n]! * Math.cos(angle);
    im += samples[n]! * Math.sin(angle);
  }
  return [re, im];
}

/** How a shell answers one frame of one channel: its pressure and velocity at each sample, and after the last. */
export function ringShell(basis: AudioFeatureBasis, shell: number, input: ArrayLike<number>, start: Complex) {
  // Six numbers per shell: a 2×2 matrix that carries the state one sample on, then what the input
  // adds to pressure and to velocity.
  const [f00, f01, f10, f11, b0, b1] = basis.spectrum.transitions.subarray(6 * shell, 6 * shell + 6);
  let [pressure, velocity] = start;
  const pressures = new Float64Array(input.length);
  const velocities = new Float64Array(input.length);
  for (let n = 0; n < input.length; n++) {
    // The state is stored before this sample's input acts on it, so entry 0 is the start itself
    // and the state after the last sample appears only in `end`.
    pressures[n] = pressure;
    velocities[n] = velocity;
    // Both right-hand sides must see the old pressure and velocity, hence one joint assignment
    // instead of two in a row.
    [pressure, velocity] = [
      f00! * pressure + f01! * velocity + b0! * input[n]!,
      f10! * pressure + f11! * velocity + b1! * input[n]!,
    ];
  }
  return { pressures, velocities, end: [pressure, velocity] as Complex };
}

/** One shell's windowed response on one channel, scaled so that squares add up to power: bins 1, 2, …. */
interface SeenResponse {
  readonly pressure: readonly Complex[];
  readonly velocity: readonly Complex[];
}

/** Window and transform of responses that are known sample by sample, `[channel][shell]`. */
export function seeResponses(
  { channelCount, spectrum: { frameSize } }: AudioFeatureBasis,
  responses: readonly ReturnType<typeof ringShell>[][],
): SeenResponse[][] {
  // A Blackman window, periodic over the frame: it is 0 at n = 0 and 1 at n = frameSize / 2.
  const window = Float64Array.from({ length: frameSize }, (_, n) => {
    const angle = (2 * Math.PI * n) / frameSize;
    return 0.42 - 0.5 * Math.cos(angle) + 0.08 * Math.cos(2 * angle);
  });
  const windowEnergy = window.reduce((sum, weight) => sum + weight ** 2, 0);
  const see = (samples: Float64Array) => {
    const seen = samples.map((sample, n) => sample * window[n]!);
    return Array.from({ length: frameSize / 2 }, (_, at): Complex => {
      const [re, im] = transformBin(seen, at + 1);
      // Each bin below frameSize / 2 also stands for its mirror image and so counts double in
      // power; the last bin is its own mirror and counts once. By Parseval, the squares then add
      // up to the window-weighted mean square averaged over channels, without the constant part,
      // as bin 0 is left out.
      const scale = Math.sqrt((at + 1 === frameSize / 2 ? 1 : 2) / (channelCount * frameSize * windowEnergy));
      return [re * scale, im * scale];
    });
  };
  return responses.map((shells) =>
    shells.map(({ pressures, velocities }) => ({ pressure: see(pressures), velocity: see(velocities) })),
  );
}

/** The same from an observation, which knows the input's spectrum and how far each shell came. */
export function seeObservation(
  { shellCount, channelCount, spectrum }: AudioFeatureBasis,
  { inputSpectrum, boundaryDelta }: AudioFeatureObservationSpectrum,
): SeenResponse[][] {
  const { frameSize, transitions } = spectrum;
  const frame = { shellCount, channelCount, frameSize, transitions };
  const half = frameSize / 2;
  // One buffer serves all shells and bins, so its numbers must be read out before the next
  // solveBinGains call.
  const gains = new Float64Array(12);
  return Array.from({ length: channelCount }, (_, channel) =>
    Array.from({ length: shellCount }, (__, shell) => {
      const from = 2 * (channel * shellCount + shell);
      const [pressureDelta, velocityDelta] = boundaryDelta.subarray(from, from + 2) as unknown as Complex;
      // Unwindowed response at bins 0 to half inclusive. Bin 0 is not handed out, but the window
      // sum below draws on it for the lowest bins.
      const bins = Array.from({ length: half + 1 }, (___, bin) => {
        const angle = (2 * Math.PI * bin) / frameSize;
        // At bin 0 and at half the sine is exactly zero, while Math.sin(Math.PI) would leave a
        // tiny remainder.
        solveBinGains(transitions, shell, Math.cos(angle), bin % half ? Math.sin(angle) : 0, gains, 0);
        const at = 2 * (channel * (half + 1) + bin);
        const [re, im] = inputSpectrum.subarray(at, at + 2) as unknown as Complex;
        // Part 0 picks the gains for pressure, part 2 those for velocity. Each takes three complex
        // gains: for the input, for the pressure delta and for the velocity delta. The deltas are
        // real, so they need no cross terms.
        return [0, 2].map((part): Complex => {
          const [a, b, c, d, e, f] = [0, 1, 4, 5, 8, 9].map((offset) => gains[part + offset]!) as number[];
          return [
            a! * re - b! * im + c! * pressureDelta + e! * velocityDelta,
            a! * im + b! * re + d! * pressureDelta + f! * velocityDelta,
          ];
        });
      });
      const see = (part: number) =>
        Array.from({ length: half }, (___, at): Complex => {
          // Windowing in time is a convolution in frequency, so a few neighbouring bins replace
          // the sample-by-sample product that seeResponses forms.
          const sum: [number, number] = [0, 0];
          WINDOW_TAPS.forEach((tap, offset) => {
            const bin = at + 1 + offset - WINDOW_REACH;
            // Taps near either end reach past the stored bins. A real signal's spectrum is
            // conjugate-symmetric, so a folded bin lends its value with the imaginary part
            // negated: with frameSize 8, bin 5 is the conjugate of bin 3.
            const folded = foldBin(bin, frameSize);
            const [re, im] = bins[folded]![part]!;
            sum[0] += tap * re;
            sum[1] += tap * (folded === bin ? im : -im);
          });
          const scale = windowScale(at + 1, frame);
          return [sum[0] * scale, sum[1] * scale];
        });
      return { pressure: see(0), velocity: see(1) };
    }),
  );
}

/** What every two shells share: power and the four phase moments of pressure, then of velocity. */
type SharedPower = (
  a: number,
  b: number,
) => {
  readonly pressure: number[];
  readonly velocity: number[];
};

export function sharePower(basis: AudioFeatureBasis, seen: readonly SeenResponse[][]): SharedPower {
  const { frameSize } = basis.spectrum;
  // One row per bin, starting at bin 1 like the responses: the 1 yields plain power, the harmonics
  // yield the phase moments.
  const weights = Array.from({ length: frameSize / 2 }, (_, at) => [
    1,
    ...spectralPhaseHarmonics({ frequencyHz: ((at + 1) * basis.sampleRate) / frameSize }),
  ]);
  const add = (part: keyof SeenResponse, a: number, b: number) => {
    const sums = [0, 0, 0, 0, 0];
    for (const shells of seen) {
      const [first, second] = [shells[a]![part], shells[b]![part]];
      for (let at = 0; at < first.length; at++) {
        // Real part of one response times the conjugate of the other. It is the same with a and b
        // swapped, and negative where the two shells oppose each other: (1, 2) with (3, -1) gives
        // 3 - 2 = 1.
        const power = first[at]![0] * second[at]![0] + first[at]![1] * second[at]![1];
        for (let moment = 0; moment < 5; moment++) sums[moment]! += weights[at]![moment]! * power;
      }
    }
    return sums;
  };
  return (a, b) => ({ pressure: add('pressure', a, b), velocity: add('velocity', a, b) });
}

/** Every standing wave of the cavity: all distinct orders of each family's indices. */
function listWaves(basis: AudioFeatureBasis) {
  return Array.from(basis.familyShells, (shell, family) => {
    const [u, v, w] = basis.familyIndices.subarray(3 * family, 3 * family + 3) as unknown as Voxel;
    const orders = [
      [u, v, w],
      [u, w, v],
      [v, u, w],
      [v, w, u],
      [w, u, v],
      [w, v, u],
    ];
    // Equal indices make some orders coincide, and counting those twice would inflate the wave.
    // (2, 1, 0) keeps six orders, (1, 1, 0) three and (1, 1, 1) one.
    const distinct = [...new Map(orders.map((indices) => [indices.join(), indices])).values()];
    const active = orders[0]!.filter((index) => index > 0).length;
    // A squared cosine with a nonzero index averages one half along its axis, which 2 ** active
    // makes up for; dividing by the number of orders shares the power among them. For (1, 1, 0)
    // the factor is √(4 / 3) ≈ 1.155.
    const amplitude = basis.sourceOverlaps[family]! * Math.sqrt(2 ** active / distinct.length);
    return distinct.map((indices) => ({ shell, indices, amplitude, length: Math.hypot(u, v, w) }));
  }).flat();
}

/** Each shell's pattern at one place, and its slopes along the axes over its wavenumber. */
function shapeShells(
  { shellCount, boundaryMode }: AudioFeatureBasis,
  waves: ReturnType<typeof listWaves>,
  place: Voxel,
) {
  const shapes = Array.from({ length: shellCount }, () => [0, 0, 0, 0]);
  for (const { shell, indices, amplitude, length } of waves) {
    const factors = indices.map((index, axis) => {
      // Places run from -1 to 1 across the cavity, so index 1 spans half a period from wall to
      // wall.
      const angle = (index * Math.PI * (place[axis]! + 1)) / 2;
      // The derivative carries index · π / 2 and the wavenumber is length · π / 2, so only index /
      // length remains in the slope.
      return boundaryMode === 'neumann'
        ? { height: Math.cos(angle), slope: (-index * Math.sin(angle)) / length }
        : { height: Math.sin(angle), slope: (index * Math.cos(angle)) / length };
    });
    for (let part = 0; part < 4; part++) {
      // Part 0 is the pattern itself, the others its slope along each axis.
      const product = factors.reduce(
        (sum, { height, slope }, axis) => sum * (axis === part - 1 ? slope : height),
        1,
      );
      // Waves of one shell add up as amplitudes here; squares and products are formed later, in
      // evaluate.
      shapes[shell]![part]! += amplitude * product;
    }
  }
  return shapes;
}

/** The field's values at any voxel: energy, fine and topology potential, support, and the four phase moments. */
export function createFieldTwin({
  basis,
  moments,
  shared,
  energy,
  apertureRadius,
}: {
  readonly basis: AudioFeatureBasis;
  readonly moments: { readonly pressureMoments: Float64Array; readonly velocityMoments: Float64Array };
  readonly shared: SharedPower;
  readonly energy: number;
  readonly apertureRadius: number;
}) {
  const { pressureEnergyWeight, velocityEnergyWeight } = TRACER_ENERGY_WEIGHTS;
  const { shellCount } = basis;
  const waves = listWaves(basis);
  const last = FIELD_CACHE_RESOLUTION - 1;

  // Two matrices over shells for each value: what their pressures add to it, and what their velocities do.
  const values: { pressure: number; velocity: number }[][] = [];
  // The matrices are symmetric, so only pairs with b ≤ a are stored: 3 shells make 6 pairs.
  // evaluate counts its pairs in this same order, and the two loops must stay alike.
  for (let a = 0; a < shellCount; a++) {
    for (let b = 0; b <= a; b++) {
      const { pressure, velocity } = shared(a, b);
      const at = a * shellCount + b;
      // Parts 0 and 1 keep pressure and velocity energy apart and unweighted, because readField
      // needs their difference too. Parts 2 to 6 are support and the phase moments, already
      // weighted and joined.
      const own = [
        { pressure: moments.pressureMoments[at]!, velocity: 0 },
        { pressure: 0, velocity: moments.velocityMoments[at]! },
      ];
      pressure.forEach((value, part) => {
        own.push({
          pressure: value * pressureEnergyWeight,
          velocity: velocity[part]! * velocityEnergyWeight,
        });
      });
      values.push(own);
    }
  }

  // Neighbouring blurs share many voxels, so results are kept for the twin's lifetime. Callers get
  // the stored array itself and must not write to it.
  const cache = new Map<string, number[]>();
  /** Unblurred: energy of pressure and velocity, then support and phase moments. */
  function evaluate(voxel: Voxel): number[] {
    const key = voxel.join();
    const known = cache.get(key);
    if (known) return known;
    // Samples at the voxel's centre, hence the added half.
    const place = voxel.map((index) => (index + 0.5) * FIELD_CACHE_VOXEL_SIZE - FIELD_CACHE_HALF_EXTENT);
    const shapes = shapeShells(basis, waves, place as unknown as Voxel);
    const sums = [0, 0, 0, 0, 0, 0, 0];
    for (let a = 0, pair = 0; a < shellCount; a++) {
      for (let b = 0; b <= a; b++, pair++) {
        // A pair of different shells stands for both (a, b) and (b, a).
        const [first, second, twice] = [shapes[a]!, shapes[b]!, a === b ? 1 : 2];
        const pressure = twice * first[0]! * second[0]!;
        // Velocity follows the slopes, so the two shells meet in the dot product of their slope
        // vectors.
        const velocity = twice * (first[1]! * second[1]! + first[2]! * second[2]! + first[3]! * second[3]!);
        for (let part = 0; part < sums.length; part++) {
          const own = values[pair]![part]!;
          sums[part]! += own.pressure * pressure + own.velocity * velocity;
        }
      }
    }
    cache.set(key, sums);
    return sums;
  }

  // Blurs along three axes at once, with the product of three weights per tap, so n offsets cost
  // n³ lookups.
  function blur(voxel: Voxel, offsets: readonly number[], fwhm: number): number[] {
    const { weights } = createApertureGaussianWeights(apertureRadius * FIELD_CACHE_VOXEL_SIZE, fwhm, offsets);
    const sums = [0, 0, 0, 0, 0, 0, 0];
    // Taps beyond the edge land on the outermost voxel, which then collects their weights as well.
    const at = (axis: number, tap: number) => clamp(voxel[axis]! + offsets[tap]!, 0, last);
    weights.forEach((weightX, x) => {
      weights.forEach((weightY, y) => {
        weights.forEach((weightZ, z) => {
          evaluate([at(0, x), at(1, y), at(2, z)]).forEach((value, part) => {
            sums[part]! += weightX * weightY * weightZ * value;
          });
        });
      });
    });
    return sums;
  }

  /** Voxels beyond the cavity's edge repeat the last one. */
  return function readField(voxel: Voxel) {
    const inside = voxel.map((index) => clamp(index, 0, last)) as unknown as Voxel;
    const { fineApertureFwhmWorld, topologyApertureFwhmWorld } = CYMATIC_OBSERVER_REFERENCE;
    const [pressure, velocity, ...spectral] = blur(
      inside,
      APERTURE_FINE_TAP_OFFSETS,
      fineApertureFwhmWorld,
    ) as [number, number];
    // This wider reading of the field serves the potential alone; its support and moments are
    // dropped.
    const [topologyPressure, topologyVelocity] = blur(
      inside,
      APERTURE_TOPOLOGY_TAP_OFFSETS,
      topologyApertureFwhmWorld,
    ) as [number, number];
    // Positive where weighted pressure outweighs weighted velocity, zero where they balance.
    // `energy` must not be zero.
    const potential = (p: number, v: number) =>
      (pressureEnergyWeight * p - velocityEnergyWeight * v) / energy;
    return {
      fineEnergy: pressure + velocity,
      finePotential: potential(pressure, velocity),
      topologyPotential: potential(topologyPressure, topologyVelocity),
      /** Support, then the four phase moments. */
      spectral: spectral.map((value) => value / energy),
    };
  };
}

/** The slope of any value of the field along each axis, per cavity radius: a sixth-order central difference. */
export function differentiate(read: (voxel: Voxel) => number, voxel: Voxel): [number, number, number] {
  // Reads up to three voxels to either side, so `read` has to accept indices outside the grid;
  // readField does, by clamping.
  return [0, 1, 2].map((axis) => {
    const at = (offset: number) =>
      read(voxel.map((index, own) => index + (own === axis ? offset : 0)) as unknown as Voxel);
    // For a field that rises by 1 per voxel this gives 6 - 36 + 90 = 60, so dividing by 60 yields
    // the slope per voxel, and by the voxel size the slope per unit of length.
    const sum = at(3) - at(-3) - 9 * (at(2) - at(-2)) + 45 * (at(1) - at(-1));
    return sum / (60 * FIELD_CACHE_VOXEL_SIZE);
  }) as [number, number, number];
}
