/*
 * Checks the observer cache on a probe renderer, mainly against a twin of its arithmetic in plain
 * numbers. An analytic field, written once for the CPU and once as shader nodes, takes the place
 * of the sound. Bakes move the observer through it, and readObserver fetches what a ray would
 * sample at a few voxels. The uniform time moves the field while observationTimeSeconds moves the
 * observer, and the tests set the two independently.
 */
import { cos, Fn, float, If, sin, uniform, vec2, vec3, vec4 } from 'three/tsl';
import type { Node, WebGPURenderer } from 'three/webgpu';
import { expect, test } from 'vitest';
import { createUploadTable } from '../gpu/gpuTable';
import { createProbeRenderer, PROBE_BACKENDS, readShaderValues } from '../gpu/shaderProbe';
import { type CymaticFieldCache, createCymaticFieldCache } from './cymaticFieldCache';
import { FIELD_CACHE_HALF_EXTENT, FIELD_CACHE_VOXEL_SIZE, OCTANT_VOXELS } from './fieldCacheGrid';
import { type ApertureField, type ApertureRequest, countApertureRuns } from './fieldSynthesis';
import { createCymaticObserverSampler } from './observerSampler';
import {
  type ApertureFieldValues,
  evolveState,
  type ObserverStateValues,
  resolveFieldValues,
  seedState,
  type Vec2,
  type Vec3,
} from './observerTwin';
import { spectralPaletteColor } from './spectralPalette';

const RADIUS = 3;
const SEED: Vec2 = [0.6, 0.8];
const WAVE = 7;

/** A field with surfaces everywhere that move with `time`: the same in all octants and along all axes. */
function describeField(place: Vec3, time: number): ApertureFieldValues {
  // Cosine is even and the axes enter alike, so mirrored or swapped coordinates give the same
  // energy and potentials. This lets one sorted octant stand for the whole grid.
  const waves = place.map((x) => Math.cos(WAVE * x));
  const slopes = place.map((x) => -WAVE * Math.sin(WAVE * x)) as unknown as Vec3;
  // Time is a plain offset, so it moves the surfaces but leaves the slopes as they are.
  const potential = waves.reduce((sum, wave) => sum + wave, 0) + time;
  const angle = potential;
  return {
    fineEnergy: 1e-5 * (1.5 + waves[0]! * waves[1]! * waves[2]!),
    finePotential: potential + 0.05 * waves[0]! * waves[1]! * waves[2]!,
    finePotentialGradient: slopes,
    topologyPotential: potential,
    topologyPotentialGradient: slopes,
    fineSupport: 0.5,
    fineSpectralFirstMoment: [0.1 * Math.cos(angle), 0.1 * Math.sin(angle)],
    fineSpectralSecondMoment: [0.3 * Math.cos(3 * angle), 0.3 * Math.sin(3 * angle)],
  };
}

/**
 * Has to agree with describeField term by term, as the twin's expected values come from there.
 */
function describeFieldInShader(place: Node<'vec3'>, time: Node<'float'>): ApertureField {
  // A shader variable, so that the many uses below share one computation.
  const waves = cos(place.mul(WAVE)).toVar();
  const slopes = sin(place.mul(WAVE)).mul(-WAVE).toVar();
  const potential = waves.x.add(waves.y).add(waves.z).add(time).toVar();
  const product = waves.x.mul(waves.y).mul(waves.z).toVar();
  return {
    fineEnergy: product.add(1.5).mul(1e-5),
    finePotential: potential.add(product.mul(0.05)),
    finePotentialGradient: slopes,
    topologyPotential: potential,
    topologyPotentialGradient: slopes,
    fineSupport: float(0.5),
    fineSpectralFirstMoment: vec2(cos(potential), sin(potential)).mul(0.1),
    fineSpectralSecondMoment: vec2(cos(potential.mul(3)), sin(potential.mul(3))).mul(0.3),
  };
}

/** Stands in for the sound: lets a cache read the field above. */
function createDescribedField(useWebGL: boolean) {
  // Only sorted places x ≤ y ≤ z, with z outermost; 2 voxels along an axis would give 4 places. A
  // place's position in this list is the voxel number passed to visit, so other loops would put
  // the field in the wrong voxels.
  const places: Vec3[] = [];
  for (let z = 0; z < OCTANT_VOXELS; z++) {
    for (let y = 0; y <= z; y++) for (let x = 0; x <= y; x++) places.push([x, y, z]);
  }
  const table = createUploadTable({ length: places.length, useWebGL });
  places.forEach((place, at) => {
    // Voxel centres, measured from the middle of the cavity. Rows are four numbers wide and three
    // are filled.
    table.data.set(
      place.map((voxel) => (voxel + 0.5) * FIELD_CACHE_VOXEL_SIZE),
      4 * at,
    );
  });
  // Setting its value between bakes moves the field without building new shaders.
  const time = uniform(0);
  const runs = countApertureRuns(useWebGL).sphere;
  return {
    time,
    evaluateAperture({ invocation, visit }: ApertureRequest) {
      // This loop runs while the shader is being built, and each turn adds a block to it. With
      // 1000 runs and 2500 places, invocation 7 visits voxels 7, 1007 and 2007.
      for (let turn = 0; turn * runs < places.length; turn++) {
        const voxel = invocation.add(turn * runs).toVar();
        // The last turn may reach past the end: in that example invocation 507 would come to voxel
        // 2507.
        If(voxel.lessThan(places.length), () => {
          visit(voxel, describeFieldInShader(table.read(voxel).xyz, time));
        });
      }
    },
  };
}

/**
 * Unlike the octant's places, these count from a corner of the full grid, so the half extent is
 * taken off to get coordinates around the centre.
 */
const placeOf = (voxel: Vec3) =>
  voxel.map((index) => (index + 0.5) * FIELD_CACHE_VOXEL_SIZE - FIELD_CACHE_HALF_EXTENT) as unknown as Vec3;

/** Voxels in several octants: at the centre, across a diagonal, out of order, and where a ball ends. */
const VOXELS: readonly Vec3[] = [
  [64, 64, 64],
  [63, 80, 64],
  [90, 90, 100],
  [30, 77, 51],
  [100, 20, 66],
  [97, 29, 97],
];

/**
 * Only the time varies here. The reset token stays the same, so a later bake carries on from the
 * last one unless a jump in time or a changed setting prevents it.
 */
const bakeAt = (observationTimeSeconds: number) => ({
  boundaryMode: 'neumann' as const,
  volumeShape: 'sphere' as const,
  observationTimeSeconds,
  observationAdvancing: true,
  geometryExposureSeconds: 0.1,
  observationResetToken: 'first',
  observationCheckpointKey: null,
  modalFieldSpectralSeedDirection: SEED,
});

/** What the ray march sees at the voxels: (distance, normal) and (support × colour, authority). */
async function readObserver(renderer: WebGPURenderer, cache: CymaticFieldCache, useWebGL: boolean) {
  // Sampling goes through the presentation cache, which a bake leaves to be updated separately.
  cache.updatePresentationCache(renderer);
  const sampler = createCymaticObserverSampler(cache);
  const points = createUploadTable({ length: VOXELS.length, useWebGL });
  VOXELS.forEach((voxel, at) => {
    points.data.set(placeOf(voxel), 4 * at);
  });
  // The ray starts at the voxel's centre and is sampled at distance 0, so its direction doesn't
  // move the point.
  const sample = (index: Node<'int'>) =>
    sampler
      .createCymaticObserverRaySampler({
        rayOriginLocal: points.read(index).xyz,
        unitRayDirLocal: vec3(1, 0, 0),
        reciprocalRadius: float(1),
      })
      .sampleCymaticObserverGeometry(float(0));
  const geometry = await readShaderValues(renderer, VOXELS.length, (index) =>
    Fn(() => {
      const { signedDistanceWorld, surfaceNormalWorld } = sample(index);
      return vec4(signedDistanceWorld, surfaceNormalWorld);
    })(),
  );
  // A second pass, because each one brings back four numbers a point and eight are needed.
  const look = await readShaderValues(renderer, VOXELS.length, (index) =>
    Fn(() => {
      const state = sampler.sampleCymaticObserverOpticalState(sample(index).footprint);
      return vec4(state.supportedChromaticity, state.localFineDetailAuthority);
    })(),
  );
  return VOXELS.map((_, at) => [...geometry[at]!, ...look[at]!]);
}

test.for(PROBE_BACKENDS)('the observer follows the field step by step ($backend)', async ({ useWebGL }) => {
  const renderer = await createProbeRenderer(useWebGL);
  const { time, evaluateAperture } = createDescribedField(useWebGL);
  const cache = createCymaticFieldCache({ radius: float(RADIUS), evaluateAperture, useWebGL });
  await cache.compile(renderer);

  function expectObserver(values: number[][], twin: (voxel: Vec3) => ObserverStateValues) {
    VOXELS.forEach((voxel, at) => {
      const state = twin(voxel);
      // The shader's colour comes multiplied by support, so the twin's has to be as well.
      const color = spectralPaletteColor(state.direction).map((channel) => channel * state.support);
      [state.signedDistanceWorld, ...state.surfaceNormal, ...color, state.authority].forEach(
        (value, part) => {
          // Three digits allow a difference of less than 0.0005, which leaves room for shader
          // rounding.
          expect(values[at]![part], `voxel ${voxel}, value ${part}`).toBeCloseTo(value, 3);
        },
      );
    });
  }
  const fieldAt = (voxel: Vec3, moment: number) =>
    resolveFieldValues(describeField(placeOf(voxel), moment), RADIUS);

  const seeded = (voxel: Vec3) => seedState(fieldAt(voxel, 0), RADIUS, SEED);
  // At 60 steps a second, 0.5 s is step 30. There is no history yet, so the state is seeded from
  // the field without taking a step.
  expect(cache.bake(renderer, bakeAt(0.5))).toMatchObject({
    baked: true,
    reset: true,
    stepCount: 0,
    stepIndex: 30,
  });
  expectObserver(await readObserver(renderer, cache, useWebGL), seeded);

  // Two steps at once see the field half way, then whole.
  time.value = 0.2;
  expect(cache.bake(renderer, bakeAt(32 / 60))).toMatchObject({ baked: true, advanced: true, stepCount: 2 });
  // Makes one twin step on top of the state that read gives. Calls are nested for two steps: the
  // inner one mixes the fields from 0 to 0.5, the outer one from 0.5 to 1, and whatever voxel the
  // outer step asks for is worked out by the inner one.
  const evolve = (read: (voxel: Vec3) => ObserverStateValues, previousFieldMix: number) => {
    const step = (voxel: Vec3) =>
      evolveState(voxel, {
        previousField: fieldAt(voxel, 0),
        currentField: fieldAt(voxel, 0.2),
        previousFieldMix,
        currentFieldMix: previousFieldMix + 0.5,
        geometryExposureSeconds: 0.1,
        radius: RADIUS,
        seed: SEED,
        read,
      });
    // Authority moves in whole voxels, which is not the same along all axes: the sorted octant speaks for all.
    const sort = (voxel: Vec3) =>
      voxel.map((index) => Math.max(index, 127 - index)).sort((a, b) => a - b) as unknown as Vec3;
    // For example, voxel (100, 20, 66) takes its authority from (66, 100, 107): 20 is mirrored to
    // 107, then the three are sorted.
    return (voxel: Vec3) => ({ ...step(voxel), authority: step(sort(voxel)).authority });
  };
  expectObserver(await readObserver(renderer, cache, useWebGL), evolve(evolve(seeded, 0), 0.5));
  cache.dispose();
  renderer.dispose();
});

test('the observer keeps its own time', async () => {
  const renderer = await createProbeRenderer(false);
  const { time, evaluateAperture } = createDescribedField(false);
  const cache = createCymaticFieldCache({ radius: float(RADIUS), evaluateAperture });
  const bake = (step: number, change = {}) => cache.bake(renderer, { ...bakeAt(step / 60), ...change });
  const look = () => readObserver(renderer, cache, false);

  expect(cache.updatePresentationCache(renderer)).toBe(false);
  expect(() => bake(0, { observationResetToken: ' ' })).toThrow(
    'observationResetToken must be a nonempty string',
  );
  expect(() => bake(0, { modalFieldSpectralSeedDirection: [0, 0] })).toThrow(
    'modalFieldSpectralSeedDirection must contain a nonzero finite direction',
  );
  // Neither refused bake has started a history.
  expect(cache.getObserverState()).toMatchObject({ hasHistory: false, stepIndex: null });
  expect(bake(30, { observationCheckpointKey: 'start' })).toMatchObject({
    reset: true,
    checkpointSaved: true,
  });
  // The first call after a bake does the work, and the second finds nothing new.
  expect([cache.updatePresentationCache(renderer), cache.updatePresentationCache(renderer)]).toEqual([
    true,
    false,
  ]);
  const start = await look();
  // The same request at the same step changes nothing.
  expect(bake(30)).toEqual({ baked: false, reset: false, advanced: false, stepCount: 0, stepIndex: 30 });
  // While the source pauses, time passes without steps.
  expect(bake(80, { observationAdvancing: false })).toMatchObject({ baked: false, stepIndex: 80 });
  // Steps 31 to 80 passed during the pause and aren't made up for: three steps are due, not 53.
  expect(bake(83)).toMatchObject({ baked: true, advanced: true, stepCount: 3 });
  // A leap of 61 steps starts afresh instead of catching up, and so does going back by a single
  // step.
  expect(bake(144)).toMatchObject({ reset: true, stepCount: 0 });
  expect(bake(143)).toMatchObject({ reset: true });

  // Light fades for a second after the last sound. Then there is nothing to do until the next one.
  const silence = [163, 183, 203, 223].map((step) => bake(step, { isSilent: true }).baked);
  // Counted from step 143, the bakes up to 203 lie within 60 steps, which is one second. Step 223
  // lies beyond it.
  expect(silence).toEqual([true, true, true, false]);
  // The idle bake still moved the clock to 223, so three steps are due and not the 23 since the
  // last real one.
  expect(bake(226)).toMatchObject({ baked: true, stepCount: 3 });

  // A start seen before is taken up again instead of being made from the field.
  time.value = 0.7;
  expect(bake(30, { observationCheckpointKey: 'start' })).toMatchObject({
    reset: true,
    checkpointRestored: true,
  });
  // The field now stands at 0.7, so a fresh seed would look different. Exact equality shows that
  // the saved state came back.
  expect(await look()).toEqual(start);

  // Whatever was only tried in a pause gives way to the very pattern that stood there.
  time.value = 0.2;
  bake(33);
  const pattern = await look();
  bake(33, { volumeShape: 'cube', observationResetToken: 'cube' });
  expect(await look()).not.toEqual(pattern);
  // A second trial directly after the first must not displace the kept pattern; the plain bake
  // that follows has to get back past both.
  bake(33, { geometryExposureSeconds: 0.5, observationResetToken: 'longer' });
  bake(33);
  expect(await look()).toEqual(pattern);

  // Steps taken at once end where single steps do, if the field has come to rest.
  const follow = async (mergeSteps: boolean) => {
    time.value = 0;
    // A token of its own gives each run a fresh seed at step 0.
    bake(0, { observationResetToken: `merged: ${mergeSteps}` });
    time.value = 0.1;
    // This step takes in the jump of the field to 0.1, so that the six steps up to 7 see a field
    // at rest.
    bake(1);
    bake(7, { mergeSteps });
    return look();
  };
  const [single, merged] = [await follow(false), await follow(true)];
  for (const [at, value] of merged.flat().entries()) expect(value).toBeCloseTo(single.flat()[at]!, 3);
  cache.dispose();
  renderer.dispose();
});

test.for(PROBE_BACKENDS)('a ball shows what a cube around it would ($backend)', async ({ useWebGL }) => {
  const renderer = await createProbeRenderer(useWebGL);
  const { time, evaluateAperture } = createDescribedField(useWebGL);
  const cache = createCymaticFieldCache({ radius: float(RADIUS), evaluateAperture, useWebGL });
  async function watch(volumeShape: 'sphere' | 'cube') {
    for (let step = 0; step <= 40; step++) {
      // A full swing takes about 50 steps (2π · 8), so 40 steps move the surfaces up, down and up
      // again.
      time.value = 0.5 * Math.sin(step / 8);
      // The token differs between the shapes, so the cube doesn't continue from the ball's
      // history.
      cache.bake(renderer, { ...bakeAt(step / 60), volumeShape, observationResetToken: volumeShape });
    }
    return (await readObserver(renderer, cache, useWebGL)).flat();
  }
  const [ball, cube] = [await watch('sphere'), await watch('cube')];
  // Two digits allow a difference of less than 0.005, ten times what the comparison with the twin
  // allows.
  for (const [at, value] of ball.entries()) expect(value, `value ${at}`).toBeCloseTo(cube[at]!, 2);
  cache.dispose();
  renderer.dispose();
});
