import { int, vec4 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { expect, test } from 'vitest';
import type { BoundaryMode } from '#engine';
import { createBroadbandFieldChain } from './broadbandFieldChain';
import { countApertureRuns } from './fieldSynthesis';
import { createFieldTwin, differentiate, sharePower } from './fieldTwin';
import { createKernelTable } from './gpuKernel';
import { createProbeRenderer, PROBE_BACKENDS, readShaderValues } from './shaderProbe';
import { triplePlace } from './sortedPlaces';
import { createSyntheticBasis, createSyntheticObservation } from './syntheticSound';

const APERTURE_RADIUS = 3;
/** Places in the octant: next to the centre, on the diagonal, in between, at the edge. */
const VOXELS = [
  [0, 0, 0],
  [1, 1, 30],
  [7, 22, 41],
  [33, 33, 33],
  [12, 50, 63],
] as const;

/** The field of one frame of noise by the book, value after value, at each of the voxels. */
function describeField(boundaryMode: BoundaryMode) {
  const basis = createSyntheticBasis(boundaryMode);
  const { observation, responses } = createSyntheticObservation(basis, 3);
  const read = createFieldTwin({
    basis,
    moments: observation,
    shared: sharePower(basis, responses),
    energy: observation.normalizationEnergy,
    apertureRadius: APERTURE_RADIUS,
  });
  const values = VOXELS.map((voxel) => {
    const whole = voxel.map((index) => index + 64) as [number, number, number];
    const { fineEnergy, finePotential, topologyPotential, spectral } = read(whole);
    return [
      [fineEnergy, finePotential, topologyPotential, spectral[0]!],
      spectral.slice(1),
      [...differentiate((at) => read(at).finePotential, whole), 0],
      [...differentiate((at) => read(at).topologyPotential, whole), 0],
    ];
  });
  return { basis, observation, values };
}

test.for(['neumann', 'dirichlet'] as const)(
  'the field is what its modes add up to (%s walls)',
  async (boundaryMode) => {
    const { basis, observation, values } = describeField(boundaryMode);
    for (const { backend, useWebGL } of PROBE_BACKENDS) {
      const renderer = await createProbeRenderer(useWebGL);
      const chain = createBroadbandFieldChain(basis, APERTURE_RADIUS, useWebGL);
      await chain.compile(renderer);
      const field = createKernelTable({ length: 45_760, planes: 4, useWebGL });
      const kernel = field.createKernel({
        name: 'Field',
        invocations: countApertureRuns(useWebGL),
        compute: (invocation, store) =>
          chain.evaluateAperture({
            invocation,
            visit: (voxel, seen) =>
              store(voxel, [
                vec4(seen.fineEnergy, seen.finePotential, seen.topologyPotential, seen.fineSupport),
                vec4(seen.fineSpectralFirstMoment, seen.fineSpectralSecondMoment),
                vec4(seen.finePotentialGradient, 0),
                vec4(seen.topologyPotentialGradient, 0),
              ]),
          }),
      });
      chain.update(createSyntheticObservation(basis, 2).observation);
      chain.prepare(renderer);
      chain.update(observation);
      chain.prepare(renderer);
      kernel.run(renderer);
      for (let plane = 0; plane < 4; plane++) {
        const found = await readShaderValues(renderer, VOXELS.length, (index) =>
          VOXELS.reduce<Node<'vec4'>>(
            (other, voxel, at) =>
              index
                .equal(at)
                .select(field.read(int(triplePlace(voxel[0], voxel[1], voxel[2])), plane), other),
            vec4(0),
          ),
        );
        VOXELS.forEach((voxel, at) => {
          found[at]!.forEach((value, part) => {
            const expected = values[at]![plane]![part]!;
            const error = Math.abs(value - expected) / Math.max(1, Math.abs(expected));
            expect(error, `${backend}, voxel ${voxel}, plane ${plane}, value ${part}`).toBeLessThan(2e-5);
          });
        });
      }
      for (const resource of [kernel, field, chain, renderer]) resource.dispose();
    }
  },
);
