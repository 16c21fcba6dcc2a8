/*
 * Measures on the GPU what every pass of an observer bake costs, for two sounds on each probe
 * backend, and sets it against kernels that only read a table equally often. Each round hands a
 * new sound model to the source, bakes, updates the presentation and then runs the bare kernels,
 * while wrapped renderer calls collect the times by pass name. Bare kernels can be sized only
 * after the first bake, because the bin count comes from the size of a compute dispatch. That
 * count outlives the test case in a shared map.
 */
import { float, int, Loop, vec4 } from 'three/tsl';
import {
  type ComputeNode,
  GPUTimer,
  type Material,
  type Mesh,
  type Node,
  type WebGPURenderer,
} from 'three/webgpu';
import { test } from 'vitest';
import { analyseSound } from '../../../tests/sounds/analyseSound';
import { GENERATED_SOUNDS, type GeneratedSound } from '../../../tests/sounds/generatedSounds';
import { createKernelTable, type GpuKernel } from '../gpu/gpuKernel';
import { createUploadTable } from '../gpu/gpuTable';
import { createProbeRenderer, PROBE_BACKENDS } from '../gpu/shaderProbe';
import { createBroadbandFieldSource } from './broadbandFieldSource';
import { createCymaticFieldCache } from './cymaticFieldCache';
import { countApertureRuns } from './fieldSynthesis';
import { createNoise } from './syntheticSound';

/**
 * At a sixtieth of a second a round, the observation runs from 0 to 59/60 s.
 */
const ROUNDS = 60;

/**
 * How often each pass runs for the default basis (59 shells, 15 frequencies) and this many bins, and what a run reads
 * of tables and textures. WebGL2 shares nothing between neighbours.
 */
function listPasses(bins: number, useWebGL: boolean): Record<string, readonly [runs: number, reads: number]> {
  // The largest power of two that leaves each slice at least 32 bins, capped at 16: 300 bins give
  // 9.375, hence 8 slices of 37.5 bins on average.
  const slices = Math.min(16, 2 ** Math.floor(Math.log2(bins / 32)));
  // The presentation pass must stay last in both lists, since the total leaves out the last row.
  // In the synthesis and resolve passes a run reads three values for each frequency and one basis
  // entry for each voxel: 3 + 1 = 4 singly, 3 + 4 = 7 where four neighbours share a run.
  return useWebGL
    ? {
        TesselResponseSpectrum: [59 * bins, 14],
        TesselShellPairs: [480 * 2 * 16, (bins / 16) * 6],
        TesselShellPairSums: [1920, 161],
        TesselCosineCoefficients: [680, (50_987 * 4) / 680],
        TesselSynthesisX: [120 * 64, 15 * 4],
        TesselSynthesisY: [15 * 2080, 15 * 4],
        TesselFieldCacheResolve: [countApertureRuns(true).sphere, 15 * 4],
        TesselCymaticObserverFinalEvolutionMaterial: [52_193, 10],
        TesselObserverPresentationMaterial: [65 ** 3, 2],
      }
    : {
        TesselResponseSpectrum: [(59 * bins) / 4, 26],
        TesselShellPairs: [120 * 2 * slices, (bins / slices) * 9],
        TesselShellPairSums: [480, 164],
        TesselCosineCoefficients: [680, (50_987 * 4) / 680],
        TesselSynthesisX: [120 * 16, 15 * 7],
        TesselSynthesisY: [15 * 544, 15 * 7],
        TesselFieldCacheResolve: [countApertureRuns(false).sphere, 15 * 7],
        TesselCymaticObserverFinalEvolutionMaterial: [52_193, 10],
        TesselObserverPresentation: [65 ** 3 / 5, 2 * 5],
      };
}

/** How many bins the sound needs; WebGPU runs first and tells. */
const bins = new Map<string, number>();

/**
 * Must be a power of two, because the reads wrap around by masking with one less.
 */
const BARE_ENTRIES = 16_384;

/** Shaders that do nothing but read, as often as a pass does: the limits that the passes are held against. */
function createBareReads(useWebGL: boolean) {
  const table = createUploadTable({ length: BARE_ENTRIES, useWebGL: true });
  return (name: string, runs: number, reads: number) =>
    createKernelTable({ length: runs, planes: 1, useWebGL }).createKernel({
      name,
      invocations: runs,
      compute(index, store) {
        const sum = vec4(0).toVar();
        Loop({ start: int(0), end: int(reads), type: 'int' }, ({ i }) => {
          // 67 is odd, so a run meets no entry twice within 16,384 reads. Run 100 at i = 245 comes
          // to 16,515 and wraps to entry 131.
          sum.addAssign(table.read(index.add((i as Node<'int'>).mul(67)).bitAnd(BARE_ENTRIES - 1)));
        });
        // The sum is stored so that the reads count towards a result and can't be dropped as dead
        // code.
        store(index, [sum]);
      },
    });
}

/** Times every pass that a renderer runs, by its name. */
function timePasses(renderer: WebGPURenderer, sound: string) {
  const timings = new Map<string, Promise<number>[]>();
  // Keeps the promise instead of awaiting it, so that timing one pass doesn't hold up the next. A
  // missing result becomes NaN, not a time of zero.
  const time = (name: string, run: () => void) => {
    const timer = new GPUTimer(renderer);
    timer.begin();
    run();
    const delta = timer.end().then((result) => result?.delta ?? Number.NaN);
    timings.set(name, [...(timings.get(name) ?? []), delta]);
  };
  // Bound before the method is replaced; the wrapper would otherwise call itself.
  const compute = renderer.compute.bind(renderer);
  renderer.compute = (node) => {
    const { name, count } = node as ComputeNode;
    // Undoes the run count in `listPasses`: 512 bins take 59 × 512 / 4 = 7552 runs, and 7552 × 4 /
    // 59 is 512 again.
    if (name === 'TesselResponseSpectrum') bins.set(sound, ((count as number) * 4) / 59);
    time(name, () => compute(node));
    return undefined;
  };
  const render = renderer.render.bind(renderer);
  renderer.render = (scene, camera) => {
    time(((scene.children[0] as Mesh).material as Material).name, () => render(scene, camera));
  };
  return timings;
}

const sorted = (values: readonly number[]) => values.toSorted((a, b) => a - b);
const format = (value: number, digits = 1) => value.toFixed(digits).padStart(7);

/** A chord needs few bins of the spectrum, noise needs all. */
const noise = createNoise(1);
const SOUNDS: Record<string, GeneratedSound> = { chord: GENERATED_SOUNDS.chord, noise: () => 0.3 * noise() };

// Backends form the outer loop, so the first has gone through both sounds before the second looks
// up their bins.
test.for(PROBE_BACKENDS.flatMap((backend) => Object.keys(SOUNDS).map((sound) => ({ ...backend, sound }))))(
  'one observer bake, pass by pass ($backend, $sound)',
  async ({ backend, useWebGL, sound }) => {
    const renderer = await createProbeRenderer(useWebGL);
    const source = createBroadbandFieldSource({ getApertureRadius: () => 3, useWebGL });
    const cache = createCymaticFieldCache({
      radius: float(3),
      evaluateAperture: (request) => source.evaluateAperture(request),
      prepareAperture: (target) => source.prepare(target),
      getApertureRevision: () => source.read().revision,
      useWebGL,
    });
    const models = analyseSound(SOUNDS[sound]!);
    for (let skipped = 0; skipped < 40; skipped++) models.next();
    source.upload(models.next().value);
    const start = performance.now();
    await source.compile(renderer);
    await cache.compile(renderer);
    const compiled = performance.now() - start;

    // Wrapped after compiling, so that preparation isn't timed, but before the first bake, whose
    // spectrum dispatch has to be seen.
    const timings = timePasses(renderer, sound);
    let passes: { name: string; bare: GpuKernel; reads: number }[] = [];
    const script: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Drawn before the clock starts: analysing the sound is no part of the script time.
      const model = models.next().value;
      const begin = performance.now();
      source.upload(model);
      // The reset token never changes, so only the first round seeds the observer. With a null
      // checkpoint key no state is copied aside.
      cache.bake(renderer, {
        boundaryMode: 'neumann',
        volumeShape: 'sphere',
        observationTimeSeconds: round / 60,
        observationAdvancing: true,
        geometryExposureSeconds: 0.4,
        observationResetToken: 'bench',
        observationCheckpointKey: null,
        modalFieldSpectralSeedDirection: [1, 0],
      });
      cache.updatePresentationCache(renderer);
      script.push(performance.now() - begin);
      if (passes.length === 0) {
        const createBare = createBareReads(useWebGL);
        passes = Object.entries(listPasses(bins.get(sound)!, useWebGL)).map(([name, [runs, reads]]) => ({
          name,
          reads: runs * reads,
          bare: createBare(`Bare ${name}`, Math.round(runs), Math.round(reads)),
        }));
        for (const { bare } of passes) await bare.compile(renderer);
      }
      for (const { bare } of passes) bare.run(renderer);
      // Waits for the latest timing of every pass, so that rounds don't pile up on the GPU.
      await Promise.all([...timings.values()].map((all) => all.at(-1)));
    }

    const quietest = new Map<string, number>();
    for (const [name, all] of timings) quietest.set(name, sorted(await Promise.all(all))[0]!);
    // Looks passes up by name, so the names in `listPasses` must match those of the kernels and
    // materials exactly; a pass without timings would make the formatting throw.
    const rows = passes.map(
      ({ name, reads }) => [name, reads, quietest.get(name)!, quietest.get(`Bare ${name}`)!] as const,
    );
    // Once for each shown frame, not for each bake.
    const bake = rows.slice(0, -1);
    const sum = (column: 1 | 2 | 3) => bake.reduce((total, row) => total + row[column], 0);
    // The ratio in the total row divides summed times, so long passes weigh more than in a mean of
    // the ratios.
    const lines = [...rows, ['One bake', sum(1), sum(2), sum(3)] as const].map(
      ([name, reads, time, bare]) =>
        `${name.padEnd(46)}${format(reads / 1e6, 2)}${format(time, 2)}${format(time / bare, 2)}`,
    );
    console.log(
      [
        `${backend}, ${sound}: quietest of ${ROUNDS} rounds`,
        `${''.padEnd(46)}M reads     ms  × bare reads`,
        ...lines,
        `tables and shaders ready after ${compiled.toFixed(0)} ms; script ${format(sorted(script)[ROUNDS >> 1]!)} ms a bake`,
        `${(source.read().textureBytes / 2 ** 20).toFixed(1)} MB of tables`,
      ].join('\n'),
    );
    for (const resource of [...passes.map(({ bare }) => bare), cache, source, renderer]) resource.dispose();
  },
);
