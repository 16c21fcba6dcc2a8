/*
 * Compares the field that the shaders compute on each probe backend with the same field worked out
 * by a twin. The expected values are prepared first, as four planes of four numbers per voxel; a
 * kernel then stores the chain's results in the same layout, and a readback fetches the chosen
 * voxels. Both sides must keep that order of planes and parts, as they are compared by position
 * alone.
 */
import { int, vec4 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { expect, test } from 'vitest';
import type { AudioFeatureBasis } from '#engine';
import { readRecordedModel } from '../../../tests/sounds/recordedModel';
import { createKernelTable } from '../gpu/gpuKernel';
import { createProbeRenderer, PROBE_BACKENDS, readShaderValues } from '../gpu/shaderProbe';
import { type BroadbandFieldChain, createBroadbandFieldChain } from './broadbandFieldChain';
import { countApertureRuns } from './fieldSynthesis';
import { createFieldTwin, differentiate, seeObservation, seeResponses, sharePower } from './fieldTwin';
import { triplePlace } from './sortedPlaces';
import { createSyntheticBasis, createSyntheticObservation } from './syntheticSound';

type Observation = Parameters<BroadbandFieldChain['update']>[0];

const APERTURE_RADIUS = 3;
/** Places in the octant: next to the centre, in between, at the edge. */
const VOXELS = [
  [0, 0, 0],
  [7, 22, 41],
  [12, 50, 63],
] as const;

/** What `ApertureField` holds at each of the voxels, by the book. */
function describeField(
  basis: AudioFeatureBasis,
  observation: Observation,
  seen: ReturnType<typeof seeResponses>,
) {
  // A function of the place rather than a finished value, since the gradients below need the field
  // at other places than the voxel itself.
  const read = createFieldTwin({
    basis,
    moments: observation,
    shared: sharePower(basis, seen),
    energy: observation.normalizationEnergy,
    apertureRadius: APERTURE_RADIUS,
  });
  return VOXELS.map((voxel) => {
    // The twin counts across the whole cube, where the octant starts at index 64: voxel 7 becomes
    // 71.
    const whole = voxel.map((index) => index + 64) as [number, number, number];
    const { fineEnergy, finePotential, topologyPotential, spectral } = read(whole);
    return [
      [fineEnergy, finePotential, topologyPotential, spectral[0]!],
      spectral.slice(1),
      [...differentiate((at) => read(at).finePotential, whole), 0],
      [...differentiate((at) => read(at).topologyPotential, whole), 0],
    ];
  });
}

/** Lets both backends compute the field of the first observation after that of the others. */
async function expectField(
  basis: AudioFeatureBasis,
  [last, ...before]: readonly [Observation, ...Observation[]],
  values: number[][][],
) {
  for (const { backend, useWebGL } of PROBE_BACKENDS) {
    const renderer = await createProbeRenderer(useWebGL);
    const chain = createBroadbandFieldChain(basis, APERTURE_RADIUS, useWebGL);
    const compiled = chain.compile(renderer);
    // Sound may come while the tables are still being built.
    chain.update(before[0] ?? last);
    await compiled;
    // 45,760 is 64 · 65 · 66 / 6, the number of ascending triples of indices from 0 to 63; the
    // voxels above are such triples.
    const field = createKernelTable({ length: 45_760, planes: 4, useWebGL });
    const kernel = field.createKernel({
      name: 'Field',
      invocations: countApertureRuns(useWebGL).cube,
      compute: (invocation, store) =>
        chain.evaluateAperture({
          invocation,
          // The fine support answers to the twin's `spectral[0]`, the two moments to the four
          // values after it.
          visit: (voxel, seen) =>
            store(voxel, [
              vec4(seen.fineEnergy, seen.finePotential, seen.topologyPotential, seen.fineSupport),
              vec4(seen.fineSpectralFirstMoment, seen.fineSpectralSecondMoment),
              vec4(seen.finePotentialGradient, 0),
              vec4(seen.topologyPotentialGradient, 0),
            ]),
        }),
    });
    /** The four planes at each voxel after an observation. */
    const readField = (observation: Observation) => {
      // The order matters: the chain prepares the newest observation, the kernel stores the field
      // of it, and only then is the table read.
      chain.update(observation);
      chain.prepare(renderer);
      kernel.run(renderer);
      return readShaderValues(renderer, 4 * VOXELS.length, (index) => {
        // Grows into a chain of choices, one for each voxel and plane: index 6 is 4 · 1 + 2 and so
        // selects plane 2 of the second voxel.
        let value: Node<'vec4'> = vec4(0);
        VOXELS.forEach(([x, y, z], at) => {
          for (let plane = 0; plane < 4; plane++) {
            const entry = field.read(int(triplePlace(x, y, z)), plane);
            value = index.equal(4 * at + plane).select(entry, value);
          }
        });
        return value;
      });
    };
    // Each earlier observation passes through the whole chain first, so anything that it left
    // behind would show in the last result.
    for (const observation of before) await readField(observation);
    const found = await readField(last);
    values.flat().forEach((expected, at) => {
      expected.forEach((value, part) => {
        // Relative above 1 and absolute below: an expected 50 may be off by almost 0.001, an
        // expected 0.01 by almost 0.00002.
        const error = Math.abs(found[at]![part]! - value) / Math.max(1, Math.abs(value));
        const name = `${backend}, voxel ${VOXELS[at >> 2]}, plane ${at % 4}, value ${part}`;
        expect(error, name).toBeLessThan(2e-5);
      });
    });
    // Fading away, a sound leaves no field, and above all no numbers that are none.
    const faint = {
      ...last,
      normalizationEnergy: last.normalizationEnergy * 1e-34,
      pressureMoments: last.pressureMoments.map((moment) => moment * 1e-34),
      velocityMoments: last.velocityMoments.map((moment) => moment * 1e-34),
    };
    // A NaN fails here as well, since no comparison with it is true.
    for (const value of (await readField(faint)).flat()) expect(Math.abs(value)).toBeLessThan(1e-30);
    for (const resource of [kernel, field, chain, renderer]) resource.dispose();
  }
}

test.for(['neumann', 'dirichlet'] as const)(
  'the field is what its modes add up to (%s walls)',
  async (walls) => {
    const basis = createSyntheticBasis(walls);
    const before = createSyntheticObservation(basis, 2).observation;
    const { observation, responses } = createSyntheticObservation(basis, 3);
    // Only the second observation and its responses enter the expected values; the earlier one is
    // there to be replaced.
    const values = describeField(basis, observation, seeResponses(basis, responses));
    await expectField(basis, [observation, before], values);
  },
);

test('so is the field of a recorded chord', async () => {
  const { topology, observation } = readRecordedModel('chord');
  // The recorded spectrum takes the place of the synthetic responses here. With no earlier
  // observation, the chain gets this one both during the compile and again for the readback.
  const seen = seeObservation(topology, observation.spectrum);
  await expectField(topology, [observation], describeField(topology, observation, seen));
});
