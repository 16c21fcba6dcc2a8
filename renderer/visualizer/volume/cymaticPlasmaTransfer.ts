import { abs, float, max, min, pow, sqrt, vec3, vec4 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { createCymaticObserverSampler, type ObserverPresentation } from '../field/observerSampler';
import {
  type PlasmaLayerDensities,
  resolveNormalDotRay,
  resolvePlasmaLayerDensities,
  samplePlasmaProfile,
} from './cymaticPlasmaCarrierNode';
import { PLASMA_CALIBRATION } from './plasmaCalibration';
import type { PlasmaControls } from './plasmaControls';
import type { PlasmaProfileLookup } from './plasmaProfileLookup';

/** What the plasma gives and takes at one place of a ray, for each world unit of its way. */
export type OpticalTransferSample = {
  readonly baseRadiance: Node<'vec3'>;
  /** The sound's own brightening, as a share of the base radiance. */
  readonly accent: Node<'float'>;
  readonly extinction: Node<'float'>;
};

/** The piece of a ray that one sample stands for. */
export type RayPiece = { readonly sampleDistance: Node<'float'>; readonly stepSize: Node<'float'> };

/** Goes along a ray. Most places are empty, so what one holds is worked out only where there is light. */
export type OpticalTransferRaySampler = {
  readonly look: (piece: RayPiece) => Node<'bool'>;
  /** What there is in the piece that `look` looked at last. */
  readonly resolve: (piece: RayPiece) => OpticalTransferSample;
};

export type OpticalTransfer = {
  readonly createOpticalTransferRaySampler: (ray: {
    rayOriginLocal: Node<'vec3'>;
    unitRayDirLocal: Node<'vec3'>;
  }) => OpticalTransferRaySampler;
};

/** Beyond its own half width, a sample this far from the sheet sees no light that a display could show. */
const GLOW_REACH_WORLD = 0.025;

/**
 * Light and extinction of the four layers. The densities are those of a sheet in full presence; the colours come
 * multiplied by the presence that it has.
 *
 * Each spine may shine only so much brighter than it is dense. The limit is set by the strongest response of any
 * view, so it doesn't change as the camera turns. The body of the sheet never comes near its own limit.
 */
export function evaluatePlasmaOpticalTransfer({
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
    continuitySpineEmission,
    plasmaContinuitySpineRadiancePerExtinctionLimit: continuityLimit,
    detailSpineEmission,
    plasmaDetailSpineRadiancePerExtinctionLimit: detailLimit,
    coreEmission,
    sheathEmission,
    baseResponse,
    coreWhitening,
    plasmaRadianceGain,
    accentCoefficient,
  } = PLASMA_CALIBRATION;
  const { continuitySpineDensity, detailSpineDensity, coreDensity, sheathDensity } = densities;

  const grazing = pow(normalDotRay.oneMinus(), controls.tangentPower).mul(controls.tangentAperture);
  const tangentResponse = min(grazing, 1).mul(controls.maximumTangentResponse).toConst();

  const brightest = max(materialColor.x, max(materialColor.y, materialColor.z));
  const allowance = surfaceSupport.div(max(brightest.mul(controls.maximumSpineResponse), 1e-8)).toConst();
  const shine = (density: Node<'float'>, own: number, limit: number) =>
    density.mul(min(allowance.mul(limit * extinction), own * emission));
  const spine = shine(continuitySpineDensity, continuitySpineEmission, continuityLimit).add(
    shine(detailSpineDensity, detailSpineEmission, detailLimit),
  );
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
    accent: min(surfaceSupport.mul(controls.accentGain), 1).mul(accentCoefficient),
    extinction: density.mul(surfaceSupport).mul(controls.densityScale.mul(extinction)),
  };
}

/** The plasma around the observer's surface, as an optical medium for the volume's rays. */
export function createPlasmaOpticalTransfer({
  radius,
  pixelSpread,
  controls,
  fieldCache,
  plasmaProfileLookup,
}: {
  radius: Node<'float'>;
  /** Half a pixel's width at a distance of 1, where lines as thin as that must not get lost. */
  pixelSpread: Node<'float'>;
  controls: PlasmaControls;
  fieldCache: ObserverPresentation;
  plasmaProfileLookup: PlasmaProfileLookup;
}): OpticalTransfer {
  const observer = createCymaticObserverSampler(fieldCache);
  return {
    createOpticalTransferRaySampler({ rayOriginLocal, unitRayDirLocal }) {
      const ray = observer.createCymaticObserverRaySampler({
        rayOriginLocal,
        unitRayDirLocal,
        reciprocalRadius: float(1).div(max(radius, 1e-4)),
      });
      // Looking and shading stand in different blocks of the shader; these carry over what was seen: where, the
      // distance from the sheet, and the squared length and slope of its normal.
      const place = vec3(0).toVar();
      const seen = vec4(0).toVar();

      return {
        look({ sampleDistance, stepSize }) {
          const geometry = ray.sampleCymaticObserverGeometry(sampleDistance);
          const slope = abs(geometry.surfaceNormalAlongRay).toConst();
          place.assign(geometry.footprint.coordinate);
          seen.assign(
            vec4(abs(geometry.signedDistanceWorld), slope, geometry.surfaceNormalSquaredMagnitude, 0),
          );
          // The normal is hardly ever much shorter than 1, which spares its length here.
          const reach = stepSize.mul(slope).add(pixelSpread.mul(sampleDistance)).mul(0.5);
          return seen.x.lessThan(reach.add(GLOW_REACH_WORLD));
        },

        resolve({ sampleDistance, stepSize }) {
          const state = observer.sampleCymaticObserverOpticalState({ coordinate: place });
          const normalDotRay = resolveNormalDotRay(seen.y, seen.z).toConst();
          const layerProfiles = samplePlasmaProfile({
            distanceWorld: seen.x,
            // Seen from the side, a sheet is smeared over the pixel instead.
            intervalWidthWorld: sqrt(normalDotRay.mul(normalDotRay).oneMinus())
              .mul(pixelSpread.mul(sampleDistance))
              .add(stepSize.mul(normalDotRay)),
            profileLookup: plasmaProfileLookup,
          }).toConst();
          const surfaceSupport = state.localSurfaceSupport.toConst();
          const spectralColor = state.supportedChromaticity.mul(controls.spectralShare).toConst();
          return evaluatePlasmaOpticalTransfer({
            surfaceSupport,
            densities: resolvePlasmaLayerDensities({
              layerProfiles,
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
