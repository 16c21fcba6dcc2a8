import { Fn, vec3, vec4 } from 'three/tsl';
import { FloatType, HalfFloatType, type Node } from 'three/webgpu';
import { expect, test } from 'vitest';
import { createProbeRenderer, PROBE_BACKENDS, readShaderValues } from '../gpu/shaderProbe';
import { createOctantTextures, describeObserverOctant, sampleObserverOctant } from './observerOctant';
import { createCymaticObserverSampler } from './observerSampler';
import { spectralPaletteColor } from './spectralPalette';

// A sphere of radius 0.5 whose colour turns with the height: nothing in it is the same along two axes.
const octant = describeObserverOctant(([x, y, z]) => {
  const distance = Math.hypot(x, y, z);
  return {
    signedDistanceWorld: 3 * (distance - 0.5),
    surfaceNormal: [x / distance, y / distance, z / distance],
    surfaceSupport: 0.2 + 0.5 * y,
    chromaticity: spectralPaletteColor([Math.cos(z), Math.sin(z)]),
    fineDetailAuthority: x,
  };
});
const RADIUS = 3;
const ORIGIN = [-2.9, 1.1, -0.7] as const;
const DIRECTION = [0.8, -0.36, 0.48] as const;

test.for(PROBE_BACKENDS)('a ray reads the observer in every octant ($backend)', async ({ useWebGL }) => {
  const renderer = await createProbeRenderer(useWebGL);
  for (const [type, digits] of [
    [FloatType, 4],
    [HalfFloatType, 2],
  ] as const) {
    const textures = createOctantTextures(octant, type);
    const sampler = createCymaticObserverSampler(textures);
    const sampleAt = (index: Node<'int'>) => {
      const ray = sampler.createCymaticObserverRaySampler({
        rayOriginLocal: vec3(...ORIGIN),
        unitRayDirLocal: vec3(...DIRECTION),
        reciprocalRadius: vec3(1 / RADIUS).x,
      });
      return ray.sampleCymaticObserverGeometry(index.toFloat().mul(0.4));
    };
    const geometry = await readShaderValues(renderer, 16, (index) =>
      Fn(() => {
        const sample = sampleAt(index);
        return vec4(sample.signedDistanceWorld, sample.surfaceNormalWorld);
      })(),
    );
    const along = await readShaderValues(renderer, 16, (index) =>
      Fn(() => {
        const sample = sampleAt(index);
        const state = sampler.sampleCymaticObserverOpticalState(sample.footprint);
        return vec4(
          sample.surfaceNormalAlongRay,
          state.localSpectralChromaticity.x,
          state.localSurfaceSupport,
          state.localFineDetailAuthority,
        );
      })(),
    );
    for (let index = 0; index < 16; index++) {
      const position = ORIGIN.map((start, axis) => (start + 0.4 * index * DIRECTION[axis]!) / RADIUS);
      const twin = sampleObserverOctant(octant, position as [number, number, number]);
      const normal = twin.surfaceNormalWorld;
      const expected = [
        [twin.signedDistanceWorld, ...normal],
        [
          normal[0] * DIRECTION[0] + normal[1] * DIRECTION[1] + normal[2] * DIRECTION[2],
          twin.localSpectralChromaticity[0],
          twin.localSurfaceSupport,
          twin.localFineDetailAuthority,
        ],
      ];
      expected.flat().forEach((value, at) => {
        expect([...geometry[index]!, ...along[index]!][at], `sample ${index}, value ${at}`).toBeCloseTo(
          value,
          digits,
        );
      });
    }
    textures.dispose();
  }
  renderer.dispose();
});
