import { abs, clamp, float, max, min, mix, pow, sqrt, vec2 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { createCymaticObserverSampler, type ObserverPresentation } from '../field/observerSampler';
import {
  createPlasmaProfiles,
  type PlasmaLayerDensities,
  resolveNormalDotRay,
  resolvePlasmaLayerDensities,
} from './cymaticPlasmaCarrierNode';
import { PLASMA_CALIBRATION } from './plasmaCalibration';
import type { PlasmaControls } from './plasmaControls';

/** What the plasma gives and takes at one place of a ray, for each world unit of its way. */
type OpticalTransferSample = {
  readonly baseRadiance: Node<'vec3'>;
  /** The sound's own brightening, as a share of the base radiance. */
  readonly accent: Node<'float'>;
  readonly extinction: Node<'float'>;
};

/** A piece of a ray, by the distances of its ends from the ray's origin. */
type RayPiece = { readonly from: Node<'float'>; readonly to: Node<'float'> };

/**
 * Goes along a ray, piece by piece. The sheet is looked for at the ends of each, and neighbours share theirs: so they
 * agree on where it passes. Most pieces are empty, so what one holds is worked out only where there is light.
 */
type OpticalTransferRaySampler = {
  /** Before the first piece: where it begins. */
  readonly enter: (distance: Node<'float'>) => void;
  /** Goes on to a piece's end; says whether there is light on the way. */
  readonly look: (piece: RayPiece) => Node<'bool'>;
  /** The sheet's distance from where it looked last; 0 without any sheet. */
  readonly sheetDistance: Node<'float'>;
  /** What there is in the piece that `look` looked at last. */
  readonly resolve: (piece: RayPiece) => OpticalTransferSample;
};

export type OpticalTransfer = {
  readonly createOpticalTransferRaySampler: (ray: {
    rayOriginLocal: Node<'vec3'>;
    unitRayDirLocal: Node<'vec3'>;
  }) => OpticalTransferRaySampler;
};

/** This far from the sheet there is no light that a display could show. */
export const GLOW_REACH_WORLD = 0.025;

/** Whether a piece holds light that reaches so far, by the sheet's distances at its ends: both 0 without any sheet. */
export const holdsLight = (
  before: Node<'float'>,
  after: Node<'float'>,
  reach: Node<'float'>,
): Node<'bool'> => {
  const [near, far] = [min(abs(before), abs(after)), max(abs(before), abs(after))];
  return min(before.mul(after), near.sub(reach)).lessThan(0).and(far.greaterThan(0));
};

/**
 * What the two spines give for each unit of their density. They may shine only so much brighter than they are dense.
 * The limit is set by the strongest response of any view, so it doesn't change as the camera turns.
 */
export function resolveSpineEmission(
  surfaceSupport: Node<'float'>,
  materialColor: Node<'vec3'>,
  { maximumSpineResponse }: PlasmaControls,
) {
  const { plasmaExtinctionCoefficient, plasmaEmissionCoefficient } = PLASMA_CALIBRATION;
  const brightest = max(materialColor.x, max(materialColor.y, materialColor.z));
  const allowance = surfaceSupport.div(max(brightest.mul(maximumSpineResponse), 1e-8)).toConst();
  const emission = (own: number, limit: number) =>
    min(allowance.mul(limit * plasmaExtinctionCoefficient), own * plasmaEmissionCoefficient);
  return {
    continuity: emission(
      PLASMA_CALIBRATION.continuitySpineEmission,
      PLASMA_CALIBRATION.plasmaContinuitySpineRadiancePerExtinctionLimit,
    ),
    detail: emission(
      PLASMA_CALIBRATION.detailSpineEmission,
      PLASMA_CALIBRATION.plasmaDetailSpineRadiancePerExtinctionLimit,
    ),
  };
}

/** The sound's own brightening, as a share of the base radiance. */
export const resolveAccent = (surfaceSupport: Node<'float'>, { accentGain }: PlasmaControls) =>
  min(surfaceSupport.mul(accentGain), 1).mul(PLASMA_CALIBRATION.accentCoefficient);

/**
 * Light and extinction of the four layers. The densities are those of a sheet in full presence; the colours come
 * multiplied by the presence that it has. Only the spines ever come near the limit of what they may shine.
 */
function evaluatePlasmaOpticalTransfer({
  surfaceSupport,
  densities,
  materialColor,
  tangentColor,
  normalDotRay,
  controls,
}: {
  surfaceSupport: Node<'float'>;
  densities: PlasmaLayerDensities;
  materialColor: Node<'vec3'>;
  tangentColor: Node<'vec3'>;
  normalDotRay: Node<'float'>;
  controls: PlasmaControls;
}): OpticalTransferSample {
  const {
    plasmaExtinctionCoefficient: extinction,
    plasmaEmissionCoefficient: emission,
    coreEmission,
    sheathEmission,
    baseResponse,
    coreWhitening,
    plasmaRadianceGain,
  } = PLASMA_CALIBRATION;
  const { continuitySpineDensity, detailSpineDensity, coreDensity, sheathDensity } = densities;

  const grazing = pow(normalDotRay.oneMinus(), controls.tangentPower).mul(controls.tangentAperture);
  const tangentResponse = min(grazing, 1).mul(controls.maximumTangentResponse).toConst();

  const emissions = resolveSpineEmission(surfaceSupport, materialColor, controls);
  const spine = continuitySpineDensity
    .mul(emissions.continuity)
    .add(detailSpineDensity.mul(emissions.detail));
  const core = coreDensity.mul(emission * coreEmission).toConst();
  const body = sheathDensity
    .mul(emission * sheathEmission)
    .add(core)
    .toConst();

  // The core is a little whiter than the rest.
  const whitened = core.mul(baseResponse * coreWhitening).toConst();
  const light = materialColor
    .mul(spine.mul(tangentResponse.add(baseResponse)).add(body.mul(baseResponse)).sub(whitened))
    .add(surfaceSupport.mul(whitened))
    .add(tangentColor.mul(body.mul(tangentResponse)));
  const density = continuitySpineDensity.add(detailSpineDensity).add(coreDensity).add(sheathDensity);
  return {
    baseRadiance: light.mul(controls.densityScale.mul(plasmaRadianceGain)),
    accent: resolveAccent(surfaceSupport, controls),
    extinction: density.mul(surfaceSupport).mul(controls.densityScale.mul(extinction)),
  };
}

/** The plasma around the observer's surface, as an optical medium for the volume's rays. */
export function createPlasmaOpticalTransfer({
  radius,
  pixelSpread,
  controls,
  fieldCache,
}: {
  radius: Node<'float'>;
  /** Half a pixel's width at a distance of 1, where lines as thin as that must not get lost. */
  pixelSpread: Node<'float'>;
  controls: PlasmaControls;
  fieldCache: ObserverPresentation;
}): OpticalTransfer {
  const observer = createCymaticObserverSampler(fieldCache);
  return {
    createOpticalTransferRaySampler({ rayOriginLocal, unitRayDirLocal }) {
      const ray = observer.createCymaticObserverRaySampler({
        rayOriginLocal,
        unitRayDirLocal,
        reciprocalRadius: float(1).div(max(radius, 1e-4)),
      });
      /** The sheet at one place: its distance, and the slope of its normal along the ray. */
      const seeSheet = (distance: Node<'float'>) => {
        const sheet = ray.sampleCymaticObserverGeometry(distance);
        return vec2(sheet.signedDistanceWorld, sheet.surfaceNormalAlongRay);
      };
      // Looking and shading stand in different blocks of the shader; these carry over what was seen.
      const before = vec2(0).toVar();
      const after = vec2(0).toVar();

      return {
        enter(distance) {
          after.assign(seeSheet(distance));
        },

        look({ from, to }) {
          before.assign(after);
          after.assign(seeSheet(to));
          // By its slopes at both ends, the sheet may come nearer between them.
          const bend = before.y
            .sub(after.y)
            .mul(to.sub(from))
            .mul(1 / 8);
          const reach = abs(bend).add(pixelSpread.mul(to).mul(0.5)).add(GLOW_REACH_WORLD);
          return holdsLight(before.x, after.x, reach);
        },

        sheetDistance: after.x,

        resolve({ from, to }) {
          const length = to.sub(from).toConst();
          // Far from a sheet its distance is a mere guess: one end can't be farther than the other and the way between.
          const farthest = min(abs(before.x), abs(after.x)).add(length).toConst();
          const limit = (distance: Node<'float'>) =>
            clamp(distance, farthest.negate(), farthest).toConst() as unknown as Node<'float'>;
          const [first, last] = [limit(before.x), limit(after.x)];
          const share = clamp(abs(first).div(max(abs(first).add(abs(last)), 1e-6)), 0.1, 0.9).toConst();
          const nearest = mix(from, to, share).toConst();
          // While the sheet follows the sound it isn't where its normals say, so it is looked at once more.
          const sheet = ray.sampleCymaticObserverGeometry(nearest);
          const middle = limit(sheet.signedDistanceWorld);
          const normalDotRay = resolveNormalDotRay(
            abs(sheet.surfaceNormalAlongRay),
            sheet.surfaceNormalSquaredMagnitude,
          ).toConst();
          // Seen from the side, a sheet is smeared over the pixel.
          const averageProfiles = createPlasmaProfiles(
            sqrt(normalDotRay.mul(normalDotRay).oneMinus()).mul(pixelSpread.mul(nearest)),
          );
          const layerProfiles = mix(averageProfiles(middle, last), averageProfiles(first, middle), share);

          const state = observer.sampleCymaticObserverOpticalState(sheet.footprint);
          const surfaceSupport = state.localSurfaceSupport.toConst();
          const spectralColor = state.supportedChromaticity.mul(controls.spectralShare).toConst();
          return evaluatePlasmaOpticalTransfer({
            surfaceSupport,
            densities: resolvePlasmaLayerDensities({
              layerProfiles: layerProfiles.toConst(),
              fineDetailAuthority: state.localFineDetailAuthority,
            }),
            materialColor: controls.materialColor.mul(surfaceSupport).add(spectralColor).toConst(),
            tangentColor: controls.tangentColor.mul(surfaceSupport).add(spectralColor),
            normalDotRay,
            controls,
          });
        },
      };
    },
  };
}
