/*
 * Turns audio observations into a sound field through three stages made for one basis: a spectral
 * resolvent, a shell pair matrix that reads its spectrum, and a synthesis that reads the matrix.
 * Building them is one generator, run in slices ahead of time or finished on the spot once a stage
 * is needed. After that, update hands numbers to the stages and prepare runs them in the same
 * order. Aperture calls go to the synthesis alone.
 */
import type { WebGPURenderer } from 'three/webgpu';
import type { AudioFeatureBasis, AudioFeatureObservationPacket } from '#engine';
import { finishWork, finishWorkInSlices, type SlicedWork, startInTurn } from '../gpu/slicedWork';
import { buildCosineProjection } from './cosineProjection';
import { type ApertureRequest, createFieldSynthesis } from './fieldSynthesis';
import { buildResponseGains } from './responseGains';
import { createShellPairMatrix } from './shellPairMatrix';
import { createSpectralResolvent } from './spectralResolvent';

type Observation = Pick<
  AudioFeatureObservationPacket,
  'spectrum' | 'pressureMoments' | 'velocityMoments' | 'normalizationEnergy'
>;

/** Everything between an observation and the field over the octant, made for one feature basis. */
export interface BroadbandFieldChain {
  /** Takes in an observation; a restarted timeline may go back in time. */
  update(observation: Observation, options?: { readonly restartTimeline?: boolean }): void;
  /** Builds the basis' tables in slices, so that no frame waits for them. */
  buildTables(): Promise<void>;
  /** Builds the tables if need be, then the shaders. */
  compile(renderer: WebGPURenderer): Promise<void>;
  /** Computes the field up to its last axis. */
  prepare(renderer: WebGPURenderer): void;
  evaluateAperture(request: ApertureRequest): void;
  /**
   * True counts as news for the owner: the field is prepared again even without a new observation.
   */
  setApertureRadius(radius: number): boolean;
  /**
   * Zero until the stages exist.
   */
  readonly textureBytes: number;
  dispose(): void;
}

/** Shells ring on at their own frequencies; the window spreads that over neighbouring bins. */
const RINGING_MARGIN_BINS = 48;

/** Builds the tables, pausing often, and then the shaders that read them. */
function* buildStages(basis: AudioFeatureBasis, apertureRadius: number, useWebGL: boolean) {
  const { shellCount, channelCount, sampleRate, boundaryMode, spectrum } = basis;
  const { frameSize, hopSize, transitions } = spectrum;
  const frame = { shellCount, channelCount, frameSize, transitions };
  const gains = yield* buildResponseGains(frame);
  // Indices lie three in a row for each family, so family 2 reads places 6, 7 and 8.
  const families = Array.from(basis.familyShells, (shellIndex, family) => ({
    u: basis.familyIndices[3 * family]!,
    v: basis.familyIndices[3 * family + 1]!,
    w: basis.familyIndices[3 * family + 2]!,
    shellIndex,
    sourceAmplitudeOverlap: basis.sourceOverlaps[family]!,
  }));
  const projection = yield* buildCosineProjection({ families, shellCount, boundaryMode });
  // A fractional bin: a highest frequency of 3000 Hz at 48000 samples a second and frames of 2048
  // gives 128, and the margin below makes it 176.
  const highestBin = (Math.max(...basis.naturalFrequenciesHz) / sampleRate) * frameSize;
  const resolvent = createSpectralResolvent({
    frame,
    hopSize,
    resonantBinCount: highestBin + RINGING_MARGIN_BINS,
    gains,
    useWebGL,
  });
  const pairs = createShellPairMatrix({
    shellCount,
    frameSize,
    sampleRate,
    spectrum: resolvent.spectrum,
    useWebGL,
  });
  // Lets a sliced build stop here, before the synthesis is made.
  yield;
  const synthesis = createFieldSynthesis({
    projection,
    matrix: pairs.matrix,
    apertureRadius,
    useWebGL,
  });
  return { resolvent, pairs, synthesis };
}

type Stages = ReturnType<typeof buildStages> extends SlicedWork<infer Result> ? Result : never;

export function createBroadbandFieldChain(
  basis: AudioFeatureBasis,
  apertureRadius: number,
  useWebGL: boolean,
): BroadbandFieldChain {
  let stages: Stages | null = null;
  // Both ways of finishing share this generator. It does nothing until its first step is asked
  // for, and ready() can take it over from wherever the slices left it, so no table is built
  // twice.
  const work = (function* () {
    stages = yield* buildStages(basis, apertureRadius, useWebGL);
  })();
  let building: Promise<void> | null = null;
  let isDisposed = false;

  /** Whoever needs the field now can't wait for slices. */
  function ready(): Stages {
    if (!stages) finishWork(work);
    return stages!;
  }

  function buildTables() {
    // The promise is kept, so later callers wait for the same build. Slices have nothing left to
    // do once the chain is disposed or ready() has run the work to its end.
    building ??= finishWorkInSlices(work, () => isDisposed || stages !== null);
    return building;
  }

  return {
    update(observation, { restartTimeline = false } = {}) {
      const { pressureMoments, velocityMoments, normalizationEnergy, spectrum } = observation;
      // Moments are square tables over shells: 10 shells need 100 values in each.
      if (
        pressureMoments.length !== basis.shellCount ** 2 ||
        velocityMoments.length !== basis.shellCount ** 2
      ) {
        throw new RangeError('cosine moment dimensions do not match topology');
      }
      // A finite double isn't enough, as 1e39 becomes Infinity in Float32. NaN fails as well.
      const fits = (value: number) => Number.isFinite(Math.fround(value));
      if (
        !(normalizationEnergy >= 0 && fits(normalizationEnergy)) ||
        !pressureMoments.every(fits) ||
        !velocityMoments.every(fits)
      ) {
        throw new RangeError('cosine observation exceeds finite Float32 range');
      }
      // The stages are touched only after all checks, so a refused observation leaves them as they
      // were.
      const { resolvent, pairs, synthesis } = ready();
      resolvent.update(spectrum, { restartTimeline });
      pairs.update(observation);
      synthesis.setEnergy(normalizationEnergy);
    },
    buildTables,
    async compile(renderer) {
      await buildTables();
      // The chain may have been disposed during the wait, and ready() could then build stages that
      // nobody disposes of.
      if (isDisposed) return;
      const { resolvent, pairs, synthesis } = ready();
      // Functions rather than promises, so that startInTurn decides when each kernel begins to
      // compile.
      await startInTurn(
        [resolvent, pairs, synthesis].flatMap(({ kernels }) =>
          kernels.map((kernel) => () => kernel.compile(renderer)),
        ),
      );
    },
    prepare(renderer) {
      const { resolvent, pairs, synthesis } = ready();
      // Pairing is repeated only when the resolvent's render returns true; the two renders after
      // it run each time.
      if (resolvent.render(renderer)) pairs.pair(renderer);
      pairs.render(renderer);
      synthesis.render(renderer);
    },
    evaluateAperture: (request) => ready().synthesis.evaluateAperture(request),
    setApertureRadius: (radius) => ready().synthesis.setApertureRadius(radius),
    get textureBytes() {
      // Asking for the size must not set off the build, so this looks at stages without ready().
      if (!stages) return 0;
      return stages.resolvent.textureBytes + stages.pairs.textureBytes + stages.synthesis.textureBytes;
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      if (stages) for (const stage of Object.values(stages)) stage.dispose();
    },
  };
}
