import {
  abs,
  Break,
  bool,
  clamp,
  dot,
  Fn,
  float,
  floor,
  If,
  int,
  inverseSqrt,
  ivec2,
  max,
  min,
  mix,
  pow,
  sign,
  sqrt,
  vec2,
  vec3,
  vec4,
} from 'three/tsl';
import type { Node, TextureNode } from 'three/webgpu';
import { createCymaticObserverSampler, type ObserverPresentation } from '../field/observerSampler';
import { PLASMA_LAYER_FWHM_WORLD, resolveNormalDotRay, resolveSpineShares } from './cymaticPlasmaCarrierNode';
import { holdsLight, resolveAccent, resolveSpineEmission } from './cymaticPlasmaTransfer';
import { PLASMA_CALIBRATION } from './plasmaCalibration';
import type { PlasmaControls } from './plasmaControls';
import { crossVolume, integrateSegmentExtinction, layPieces, While } from './volumeIntegrator';
import type { VolumeView } from './volumeView';

/** Farther from the sheet its spines give no light that a display could show. Its other layers can hardly be seen. */
const SPINE_REACH_WORLD = 0.008;

/** What each of a block's pixels has in common with the others counts once. */
const MEAN = vec4(0.25);

/** The integral of a bell, nearly, and far cheaper than the error function. */
const integrateBell = (x: Node<'vec4'>) => x.mul(inverseSqrt(x.mul(x).add(1)));

/** Keeps a difference from 0, since it divides: on a shorter way two close numbers would say little. */
const keepApart = (way: Node<'vec4'>) =>
  sign(way.add(1e-9))
    .mul(max(abs(way), 1e-4))
    .toConst();

/**
 * How bright a layer is for each pixel on the way from `first` over `middle` to `last`, as distances from the sheet.
 * `share` says which part of the way lies before the middle.
 */
function averageBell(first: Node<'vec4'>, middle: Node<'vec4'>, last: Node<'vec4'>, share: Node<'float'>) {
  const [wayIn, wayOut] = [keepApart(middle.sub(first)), keepApart(last.sub(middle))];
  const [centre, end] = [first.add(wayIn).toConst(), first.add(wayIn).add(wayOut).toConst()];
  const [shareIn, shareOut] = [wayIn.reciprocal().toConst(), wayOut.reciprocal().toConst()];
  return (fwhm: number): Node<'vec4'> => {
    const [a, b, c] = [first, centre, end].map((place) => integrateBell(place.mul(1.7 / fwhm)).toConst());
    const sum = b!.sub(a!).mul(shareIn).mul(share).add(c!.sub(b!).mul(shareOut).mul(share.oneMinus()));
    return sum.mul((fwhm * Math.sqrt(Math.PI / Math.LN2)) / 4).toConst();
  };
}

/** Steps of a share: four equal ones are exact, so that an even light shows no pattern. */
const SHARE_STEPS = 252;

/** Three shares of a whole in one number; the fourth is what remains. */
function packShares(parts: Node<'vec4'>): Node<'float'> {
  const shares = parts.div(max(dot(parts, vec4(1)), 1e-9));
  const whole = floor(shares.mul(SHARE_STEPS).add(0.5)).toConst();
  return whole.x.mul(65536).add(whole.y.mul(256)).add(whole.z);
}

/** One pixel of what the material below has drawn: its own light, and the mean of its block. */
export function readBlock(blocks: TextureNode<'vec4'>, pixel: Node<'ivec2'>) {
  const block = (
    blocks.load(ivec2(pixel.x.shiftRight(1), pixel.y.shiftRight(1))) as unknown as Node<'vec4'>
  ).toVar();
  const upperLeft = floor(block.w.div(65536)).toVar();
  const rest = block.w.sub(upperLeft.mul(65536)).toVar();
  const upperRight = floor(rest.div(256)).toVar();
  const lowerLeft = rest.sub(upperRight.mul(256)).toVar();
  const lowerRight = max(upperLeft.add(upperRight).add(lowerLeft).negate().add(SHARE_STEPS), 0);
  const isRight = pixel.x.bitAnd(int(1)).equal(int(1));
  const isLower = pixel.y.bitAnd(int(1)).equal(int(1));
  const share = isLower.select(isRight.select(lowerRight, lowerLeft), isRight.select(upperRight, upperLeft));
  return { mean: block.xyz, color: block.xyz.mul(share.mul(4 / SHARE_STEPS)) };
}

/**
 * Marches one ray for each block of 2 × 2 pixels, for a processor that draws alone: the ray finds a sheet once, and the
 * sheet's slope says how far it is from the rays that the four would have had. Gives the block's mean light, and how
 * its pixels share it.
 */
export function createBlockVolumeOutput({
  view,
  cube,
  radius,
  steps,
  controls,
  fieldCache,
}: {
  view: VolumeView;
  cube: boolean;
  radius: Node<'float'>;
  /** Samples across the volume's diameter. */
  steps: Node<'float'>;
  controls: PlasmaControls;
  fieldCache: ObserverPresentation;
}): Node<'vec4'> {
  const observer = createCymaticObserverSampler(fieldCache);
  return Fn(() => {
    const { eyeLocal: origin, towardPixelLocal: toward } = view;
    const reciprocalLength = inverseSqrt(dot(toward, toward)).toConst();
    const direction = toward.mul(reciprocalLength).toConst();
    /** From the block's ray to that of a pixel, across it and at a distance of 1. */
    const across = (change: Node<'vec3'>) => {
      const way = change.mul(reciprocalLength).toConst();
      return way.sub(direction.mul(dot(way, direction))).toConst();
    };
    const toUpperLeft = across(view.quarterUp.sub(view.quarterRight));
    const toUpperRight = across(view.quarterUp.add(view.quarterRight));
    const spread = sqrt(max(dot(toUpperLeft, toUpperLeft), dot(toUpperRight, toUpperRight))).toConst();
    const volume = { cube, radius, steps };
    const cross = (way: Node<'vec3'>) =>
      crossVolume({ origin, direction: direction.add(way).toConst() }, volume);
    const [one, two] = [cross(toUpperLeft), cross(toUpperRight)];
    const [three, four] = [cross(toUpperRight.negate()), cross(toUpperLeft.negate())];
    const entries = vec4(one.entry, two.entry, three.entry, four.entry).toConst();
    const exits = vec4(one.exit, two.exit, three.exit, four.exit).toConst();

    const light = vec3(0).toVar();
    const pixels = vec4(0).toVar();
    const transmittance = float(1).toVar();
    const { near, far, divide } = layPieces({ origin, direction }, volume, {
      entry: min(min(entries.x, entries.y), min(entries.z, entries.w)),
      exit: max(max(exits.x, exits.y), max(exits.z, exits.w)),
    });
    If(far.greaterThan(near), () => {
      const sampleAlong = (way: Node<'vec3'>) =>
        observer.createCymaticObserverRaySampler({
          rayOriginLocal: origin,
          unitRayDirLocal: way,
          reciprocalRadius: float(1).div(max(radius, 1e-4)),
        });
      const ray = sampleAlong(direction);
      const upperLeftRay = sampleAlong(direction.add(toUpperLeft).toConst());
      const upperRightRay = sampleAlong(direction.add(toUpperRight).toConst());
      /** The sheet's distance, and the slope of its normal along the ray. */
      const see = (distance: Node<'float'>) => {
        const sheet = ray.sampleCymaticObserverGeometry(distance);
        return vec2(sheet.signedDistanceWorld, sheet.surfaceNormalAlongRay);
      };
      const { start, last: end, measure } = divide();
      const reached = start.toVar();
      const from = near.toVar();
      const to = near.toVar();
      const before = vec2(0).toVar();
      const after = see(near).toVar();
      const found = bool(false).toVar();
      While(reached.lessThan(end), () => {
        found.assign(false);
        While(reached.lessThan(end), () => {
          reached.addAssign(measure(after.x));
          from.assign(to);
          to.assign(min(reached, far));
          before.assign(after);
          after.assign(see(to));
          const bend = before.y
            .sub(after.y)
            .mul(to.sub(from))
            .mul(1 / 8);
          const reach = abs(bend).add(spread.mul(to)).add(SPINE_REACH_WORLD);
          If(holdsLight(before.x, after.x, reach), () => {
            found.assign(true);
            Break();
          });
        });
        If(found, () => {
          const length = to.sub(from).toConst();
          const farthest = min(abs(before.x), abs(after.x)).add(length).toConst();
          const limit = <Distance extends Node<'float'> | Node<'vec4'>>(distance: Distance) =>
            clamp(distance as Node<'vec4'>, farthest.negate(), farthest).toConst() as unknown as Distance;
          const [ahead, behind] = [abs(limit(before.x)), abs(limit(after.x))];
          const share = clamp(ahead.div(max(ahead.add(behind), 1e-6)), 0.1, 0.9).toConst();
          const nearest = mix(from, to, share).toConst();
          // A sheet that follows the sound isn't where its normals say, so its slope across the block is looked up.
          const look = (way: typeof ray) => {
            const sheet = way.sampleCymaticObserverGeometry(nearest);
            const slope = abs(sheet.surfaceNormalAlongRay);
            const cosine = resolveNormalDotRay(slope, sheet.surfaceNormalSquaredMagnitude);
            return vec2(sheet.signedDistanceWorld, cosine).toConst();
          };
          const [middle, upperLeft, upperRight] = [look(ray), look(upperLeftRay), look(upperRightRay)];
          const lowerLeft = middle.mul(2).sub(upperRight).toConst();
          const lowerRight = middle.mul(2).sub(upperLeft).toConst();
          const distances = vec4(upperLeft.x, upperRight.x, lowerLeft.x, lowerRight.x).toConst();
          const offsets = distances.sub(middle.x).toConst();

          // Where the volume begins or ends in this piece, it does so for each pixel by itself.
          const begins = max(entries, from).toConst();
          const ends = min(exits, to).toConst();
          const inside = max(ends.sub(begins), 0).div(max(length, 1e-6)).toConst();
          const first = limit(begins.sub(from).mul(before.y).add(offsets).add(before.x));
          const last = limit(ends.sub(to).mul(after.y).add(offsets).add(after.x));
          const average = averageBell(first, limit(distances), last, share);
          const continuity = average(PLASMA_LAYER_FWHM_WORLD[0]).mul(inside).toConst();
          const detail = average(PLASMA_LAYER_FWHM_WORLD[1]).mul(inside).toConst();

          const normalDotRay = clamp(vec4(upperLeft.y, upperRight.y, lowerLeft.y, lowerRight.y), 0, 1);
          const grazing = pow(max(normalDotRay.oneMinus(), 1e-6), vec4(controls.tangentPower));
          const response = min(grazing.mul(controls.tangentAperture), 1)
            .mul(controls.maximumTangentResponse)
            .add(PLASMA_CALIBRATION.baseResponse);

          const state = observer.sampleCymaticObserverOpticalState(ray.locate(nearest));
          const support = state.localSurfaceSupport.toConst();
          const color = controls.materialColor
            .mul(support)
            .add(state.supportedChromaticity.mul(controls.spectralShare))
            .toConst();
          const shares = resolveSpineShares(state.localFineDetailAuthority);
          const emissions = resolveSpineEmission(support, color, controls);
          const shine = continuity
            .mul(emissions.continuity.mul(shares.continuity))
            .add(detail.mul(emissions.detail.mul(shares.detail)));

          const density = dot(continuity, MEAN)
            .mul(shares.continuity)
            .add(dot(detail, MEAN).mul(shares.detail));
          const extinction = density
            .mul(support)
            .mul(controls.densityScale.mul(PLASMA_CALIBRATION.plasmaExtinctionCoefficient));
          const { falloff, segmentIntegral } = integrateSegmentExtinction(extinction, length);
          const gain = transmittance
            .mul(segmentIntegral)
            .mul(resolveAccent(support, controls).add(1))
            .mul(controls.densityScale.mul(PLASMA_CALIBRATION.plasmaRadianceGain));
          const gained = shine.mul(response).mul(gain).toConst();
          light.addAssign(color.mul(dot(gained, MEAN)));
          pixels.addAssign(gained.mul(dot(color, vec3(0.2126, 0.7152, 0.0722))));
          transmittance.mulAssign(falloff);
        });
      });
    });
    return vec4(light, packShares(pixels));
  })();
}
