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
  vec3,
  vec4,
} from 'three/tsl';
import type { Node, TextureNode } from 'three/webgpu';
import { createCymaticObserverSampler, type ObserverPresentation } from '../field/observerSampler';
import { PLASMA_LAYER_FWHM_WORLD, resolveNormalDotRay, resolveSpineShares } from './cymaticPlasmaCarrierNode';
import { holdsLight, resolveAccent, resolveSpineEmission } from './cymaticPlasmaTransfer';
import { PLASMA_CALIBRATION } from './plasmaCalibration';
import type { PlasmaControls } from './plasmaControls';
import { integrateSegmentExtinction, layPieces, While } from './volumeIntegrator';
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

/** How bright a layer is for each pixel on the way from `first` over `middle` to `last`, as distances from the sheet. */
function averageBell(first: Node<'vec4'>, middle: Node<'vec4'>, last: Node<'vec4'>) {
  const [wayIn, wayOut] = [keepApart(middle.sub(first)), keepApart(last.sub(middle))];
  const [centre, end] = [first.add(wayIn).toConst(), first.add(wayIn).add(wayOut).toConst()];
  const [shareIn, shareOut] = [wayIn.reciprocal().toConst(), wayOut.reciprocal().toConst()];
  return (fwhm: number): Node<'vec4'> => {
    const [a, b, c] = [first, centre, end].map((place) => integrateBell(place.mul(1.7 / fwhm)).toConst());
    const sum = b!.sub(a!).mul(shareIn).add(c!.sub(b!).mul(shareOut));
    return sum.mul((fwhm * Math.sqrt(Math.PI / Math.LN2)) / 8).toConst();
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
    /** From the block's middle to that of a pixel, across the ray and at a distance of 1. */
    const across = (change: Node<'vec3'>) => {
      const way = change.mul(reciprocalLength).toConst();
      return way.sub(direction.mul(dot(way, direction))).toConst();
    };
    const [right, up] = [across(view.quarterRight), across(view.quarterUp)];
    const spread = sqrt(dot(right, right).add(dot(up, up))).toConst();

    const light = vec3(0).toVar();
    const pixels = vec4(0).toVar();
    const transmittance = float(1).toVar();
    const { near, far, divide } = layPieces({ origin, direction }, { cube, radius, steps });
    If(far.greaterThan(near), () => {
      const ray = observer.createCymaticObserverRaySampler({
        rayOriginLocal: origin,
        unitRayDirLocal: direction,
        reciprocalRadius: float(1).div(max(radius, 1e-4)),
      });
      /** The sheet's normal and, last, its distance. */
      const see = (distance: Node<'float'>) => {
        const sheet = ray.sampleCymaticObserverGeometry(distance);
        return vec4(sheet.surfaceNormalWorld, sheet.signedDistanceWorld);
      };
      const { piece, start, last } = divide();
      const reached = start.toVar();
      const from = near.toVar();
      const to = near.toVar();
      const before = vec4(0).toVar();
      const after = see(near).toVar();
      const slopeBefore = float(0).toVar();
      const slopeAfter = dot(after.xyz, direction).toVar();
      const bend = () =>
        slopeBefore
          .sub(slopeAfter)
          .mul(to.sub(from))
          .mul(1 / 8);
      const found = bool(false).toVar();
      While(reached.lessThan(last), () => {
        found.assign(false);
        While(reached.lessThan(last), () => {
          reached.addAssign(piece);
          from.assign(to);
          to.assign(min(reached, far));
          before.assign(after);
          slopeBefore.assign(slopeAfter);
          after.assign(see(to));
          slopeAfter.assign(dot(after.xyz, direction));
          const reach = abs(bend()).add(spread.mul(to)).add(SPINE_REACH_WORLD);
          If(holdsLight(before.w, after.w, reach), () => {
            found.assign(true);
            Break();
          });
        });
        If(found, () => {
          const length = to.sub(from).toConst();
          const farthest = min(abs(before.w), abs(after.w)).add(length).toConst();
          const limit = <Distance extends Node<'float'> | Node<'vec4'>>(distance: Distance) =>
            clamp(distance as Node<'vec4'>, farthest.negate(), farthest).toConst() as unknown as Distance;
          /** The sheet's distance from each pixel's own ray: the upper two, the lower two. */
          const seenByPixels = (sheet: Node<'vec4'>, distance: Node<'float'>) => {
            const x = dot(sheet.xyz, right).mul(distance).toConst();
            const y = dot(sheet.xyz, up).mul(distance).toConst();
            const [rising, falling] = [x.add(y).toConst(), y.sub(x).toConst()];
            return limit(vec4(falling, rising, rising.negate(), falling.negate()).add(sheet.w));
          };
          const shareOf = <Distance extends Node<'float'> | Node<'vec4'>>(one: Distance, other: Distance) => {
            const [a, b] = [abs(one as Node<'vec4'>), abs(other as Node<'vec4'>)];
            return a.div(max(a.add(b), 1e-6)).toConst() as unknown as Distance;
          };
          const [first, second] = [seenByPixels(before, from), seenByPixels(after, to)];
          const average = averageBell(first, first.add(second).mul(0.5).add(bend()).toConst(), second);
          const continuity = average(PLASMA_LAYER_FWHM_WORLD[0]);
          const detail = average(PLASMA_LAYER_FWHM_WORLD[1]);

          const normalDotRay = mix(
            vec4(resolveNormalDotRay(abs(slopeBefore), dot(before.xyz, before.xyz))),
            vec4(resolveNormalDotRay(abs(slopeAfter), dot(after.xyz, after.xyz))),
            shareOf(first, second),
          );
          const grazing = pow(max(normalDotRay.oneMinus(), 1e-6), vec4(controls.tangentPower));
          const response = min(grazing.mul(controls.tangentAperture), 1)
            .mul(controls.maximumTangentResponse)
            .add(PLASMA_CALIBRATION.baseResponse);

          const nearest = mix(from, to, shareOf(limit(before.w), limit(after.w)));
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
