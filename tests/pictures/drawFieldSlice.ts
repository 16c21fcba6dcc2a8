/*
 * Turns a generated sound into a field and draws a flat cut through it as one quad in two halves.
 * The models of the sound are uploaded to one source and baked into one cache in order of time, up
 * to the wanted second. After that the cache is made ready for reading, and a kernel asks the same
 * source for the potentials and keeps them in a table. The left half of the quad reads this table,
 * the right half reads the cache through the observer's sampler, so both show the field after the
 * same last model.
 */
import { abs, exp, Fn, float, floor, If, int, length, mix, step, uv, vec3, vec4 } from 'three/tsl';
import { type Node, NodeMaterial, QuadMesh } from 'three/webgpu';
import { sortAxes } from '../../renderer/visualizer/field/axisOrder';
import { createBroadbandFieldSource } from '../../renderer/visualizer/field/broadbandFieldSource';
import { createCymaticFieldCache } from '../../renderer/visualizer/field/cymaticFieldCache';
import {
  FIELD_CACHE_HALF_EXTENT,
  FIELD_CACHE_VOXEL_SIZE,
  OCTANT_VOXELS,
} from '../../renderer/visualizer/field/fieldCacheGrid';
import { countApertureRuns } from '../../renderer/visualizer/field/fieldSynthesis';
import { createCymaticObserverSampler } from '../../renderer/visualizer/field/observerSampler';
import { triplePlace, triplePlaceNode } from '../../renderer/visualizer/field/sortedPlaces';
import { createKernelTable } from '../../renderer/visualizer/gpu/gpuKernel';
import { createProbeRenderer } from '../../renderer/visualizer/gpu/shaderProbe';
import { analyseSound } from '../sounds/analyseSound';
import { GENERATED_SOUNDS, type GeneratedSoundName } from '../sounds/generatedSounds';

interface FieldSliceOptions {
  readonly sound: GeneratedSoundName;
  /** How long the sound has been heard. */
  readonly seconds: number;
  /** Where the cavity is cut, in cavity radii from its centre. */
  readonly height: number;
  readonly useWebGL: boolean;
}

/**
 * Source and cache have to agree on this radius; the picture itself counts in radii.
 */
const RADIUS = 3;
/**
 * Side of each half in pixels, so the whole picture measures 1280 by 640.
 */
const SIZE = 640;

/**
 * Draws a cut through the sounding cavity as a PNG: on the left the potential that moves the tracer, blue where it
 * gathers and red where it flees, on the right what the observer has made of it.
 */
export async function drawFieldSlice({
  sound,
  seconds,
  height,
  useWebGL,
}: FieldSliceOptions): Promise<string> {
  const renderer = await createProbeRenderer(useWebGL);
  const source = createBroadbandFieldSource({ getApertureRadius: () => RADIUS, useWebGL });
  const cache = createCymaticFieldCache({
    radius: float(RADIUS),
    evaluateAperture: (request) => source.evaluateAperture(request),
    prepareAperture: (target) => source.prepare(target),
    getApertureRevision: () => source.read().revision,
    useWebGL,
  });
  // The models are baked one by one, with advancing time and an unchanged reset token, instead of
  // jumping to the last one. The first model that ends at or after the wanted second is still
  // baked; a shorter sound stops at its own last model.
  for (const model of analyseSound(GENERATED_SOUNDS[sound])) {
    source.upload(model);
    // Samples become seconds here: an end at sample 96000 with 48000 samples a second gives 2.
    const time = model.observation.endSample / model.topology.sampleRate;
    cache.bake(renderer, {
      boundaryMode: model.topology.boundaryMode,
      volumeShape: 'sphere',
      observationTimeSeconds: time,
      observationAdvancing: true,
      geometryExposureSeconds: 0.4,
      observationResetToken: 'picture',
      observationCheckpointKey: null,
      modalFieldSpectralSeedDirection: [1, 0],
    });
    if (time >= seconds) break;
  }
  cache.updatePresentationCache(renderer);

  const last = OCTANT_VOXELS - 1;
  // The table has an entry for each sorted triple of voxel numbers, so the place of the highest
  // triple plus one is its length.
  const potentials = createKernelTable({ length: triplePlace(last, last, last) + 1, planes: 1, useWebGL });
  potentials
    .createKernel({
      name: 'Potential',
      invocations: countApertureRuns(useWebGL).cube,
      compute: (invocation, store) =>
        source.evaluateAperture({
          invocation,
          visit: (voxel, { topologyPotential }) => store(voxel, [vec4(topologyPotential)]),
        }),
    })
    .run(renderer);

  const sampler = createCymaticObserverSampler(cache);
  const material = new NodeMaterial();
  material.outputNode = Fn(() => {
    // Runs from 0 to 2 over the width, and its fraction starts again in the middle. At three
    // quarters of the width it is 1.5, the fraction 0.5, and the place across 0: the centre of the
    // right half.
    const half = uv().x.mul(2).toVar();
    const across = half.fract().mul(2).sub(1).mul(FIELD_CACHE_HALF_EXTENT);
    const place = vec3(across, uv().y.mul(2).sub(1).mul(FIELD_CACHE_HALF_EXTENT), height).toVar();
    const color = vec3(0).toVar();
    If(half.lessThan(1), () => {
      // The table holds one octant, so a place is mirrored into it by its absolute value. At the
      // outermost edge the division can yield one voxel too many, which the minimum takes back.
      // Sorting the axes then finds the single entry that all orders of the same three numbers
      // share.
      const voxel = floor(abs(place).div(FIELD_CACHE_VOXEL_SIZE)).min(last);
      const { sorted } = sortAxes(voxel.toVar());
      const entry = triplePlaceNode(int(sorted.x), int(sorted.y), int(sorted.z));
      const potential = potentials.read(entry).x.mul(4).toVar();
      // Squeezes a potential of any size into the range from 0 to below 1: after the factor 4, a
      // value of 0.5 gives half the brightness and 4.5 gives 0.9.
      const strength = abs(potential).div(abs(potential).add(0.5));
      // The potential is the edge of the step, so zero and below give 1 and choose blue.
      color.assign(mix(vec3(0.9, 0.25, 0.1), vec3(0.1, 0.45, 0.95), step(potential, 0)).mul(strength));
    }).Else(() => {
      // The ray starts at the place itself and is sampled at distance 0, so its direction does not
      // move the cut.
      const ray = sampler.createCymaticObserverRaySampler({
        rayOriginLocal: place,
        unitRayDirLocal: vec3(0, 0, 1),
        reciprocalRadius: float(1),
      });
      const surface = ray.sampleCymaticObserverGeometry(float(0));
      const { supportedChromaticity } = sampler.sampleCymaticObserverOpticalState(surface.footprint);
      // Light falls off on both sides of the surface alike, since the distance is squared: full at
      // 0, about 0.37 at 0.05 and 0.02 at 0.1.
      const distance = surface.signedDistanceWorld.div(0.05);
      color.assign(supportedChromaticity.mul(exp(distance.mul(distance).negate())).max(0));
    });
    // Places are in radii, so length 1 is the cavity's wall; what lies outside is dimmed to 0.3.
    const isInside = step(length(place), 1);
    return vec4(color.mul(mix(0.3, 1, isInside)), 1);
  })() as Node<'vec4'>;
  renderer.setPixelRatio(1);
  renderer.setSize(2 * SIZE, SIZE, false);
  new QuadMesh(material).render(renderer);
  const canvas = renderer.domElement as HTMLCanvasElement;
  // Copied in the same turn as the drawing, because a GPU canvas may lose its content once the
  // browser has presented it.
  const copy = document.createElement('canvas');
  [copy.width, copy.height] = [canvas.width, canvas.height];
  copy.getContext('2d')!.drawImage(canvas, 0, 0);
  return copy.toDataURL('image/png');
}
