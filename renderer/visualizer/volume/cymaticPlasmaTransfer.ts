import { abs, clamp, dot, float, max, min, mix, pow, vec3 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { RAYMARCH_DEFAULTS } from '#engine';
import { createCymaticObserverSampler, type ObserverPresentation } from '../field/observerSampler';
import {
  type PlasmaLayerDensities,
  resolveNormalDotRay,
  resolvePlasmaLayerDensities,
  samplePlasmaProfile,
} from './cymaticPlasmaCarrierNode';
import type { PlasmaProfileLookup } from './plasmaProfileLookup';
import type { RaymarchUniforms } from './raymarchUniforms';

/** What the plasma gives and takes at one place of a ray, for each world unit of its way. */
export type OpticalTransferSample = {
  readonly baseRadiance: Node<'vec3'>;
  /** The sound's own brightening, as a share of the base radiance. */
  readonly accent: Node<'float'>;
  readonly extinction: Node<'float'>;
};

/** One place of a ray: most are empty, so what it holds is worked out only where there is light. */
export type OpticalTransferProbe = {
  readonly carriesLight: Node<'bool'>;
  readonly resolve: () => OpticalTransferSample;
};

export type OpticalTransferRaySampler = (sample: {
  sampleDistance: Node<'float'>;
  /** The length of ray that the sample stands for. */
  stepSize: Node<'float'>;
}) => OpticalTransferProbe;

export type OpticalTransfer = {
  readonly createOpticalTransferRaySampler: (ray: {
    rayOriginLocal: Node<'vec3'>;
    unitRayDirLocal: Node<'vec3'>;
  }) => OpticalTransferRaySampler;
};

/** The fixed calibration of the plasma. Every layer takes light alike; how much it gives is its own. */
export const PLASMA_CALIBRATION = Object.freeze({
  plasmaExtinctionCoefficient: 0.6,
  plasmaEmissionCoefficient: 0.1125,
  continuitySpineEmission: 130,
  detailSpineEmission: 25,
  coreEmission: 0.12,
  sheathEmission: 0.002,
  plasmaRadianceGain: Math.SQRT2,
  baseResponse: 0.32,
  maximumTangentResponse: 0.75,
  coreWhitening: 0.02,
  accentCoefficient: 0.2,
  plasmaContinuitySpineRadiancePerExtinctionLimit: 24,
  plasmaDetailSpineRadiancePerExtinctionLimit: 3,
});

const LUMINANCE = vec3(0.2126, 0.7152, 0.0722);

/** Beyond its own half width, a sample this far from the sheet sees no light that a display could show. */
const GLOW_REACH_WORLD = 0.05;

/** A colour's hue and saturation, as bright as white; black stays black. */
export function normalizeLuminance(color: Node<'vec3'>): Node<'vec3'> {
  const light = max(color, 0);
  return light.div(max(dot(light, LUMINANCE), 1e-6));
}

function largestChannel(color: Node<'vec3'>): Node<'float'> {
  return max(color.x, max(color.y, color.z));
}

/** What the controls make of the plasma, the same for every sample of a picture. */
export type PreparedPlasmaUniforms = {
  readonly safeMaterialDensityScale: Node<'float'>;
  readonly safeTangentPower: Node<'float'>;
  readonly tangentApertureScale: Node<'float'>;
  readonly maximumTangentResponse: Node<'float'>;
  readonly maximumSpineResponseScale: Node<'float'>;
  readonly safeAudioAccentGain: Node<'float'>;
};

export function preparePlasmaTransferUniforms(given: {
  materialDensityScale: Node<'float'>;
  tangentAuthority: Node<'float'>;
  tangentPower: Node<'float'>;
  audioAccentGain: Node<'float'>;
}): PreparedPlasmaUniforms {
  const { baseResponse, plasmaRadianceGain } = PLASMA_CALIBRATION;
  const safeTangentPower = max(given.tangentPower, 0.01);
  const maximumTangentResponse = clamp(given.tangentAuthority, 0, 1)
    .mul(PLASMA_CALIBRATION.maximumTangentResponse)
    .toVar();
  return {
    safeMaterialDensityScale: max(given.materialDensityScale, 0).toVar(),
    safeTangentPower: safeTangentPower.toVar(),
    tangentApertureScale: safeTangentPower.add(1).mul(2).toVar(),
    maximumTangentResponse,
    maximumSpineResponseScale: maximumTangentResponse.add(baseResponse).mul(plasmaRadianceGain).toVar(),
    safeAudioAccentGain: max(given.audioAccentGain, 0).toVar(),
  };
}

/**
 * Light and extinction of the four layers. The densities are those of a sheet in full presence; the colours come
 * multiplied by the presence that it has.
 *
 * Each spine may shine only so much brighter than it is dense. The limit is set by the strongest response of any
 * view, so it doesn't change as the camera turns. The body of the sheet never comes near its own limit.
 */
export function evaluatePlasmaOpticalTransfer(given: {
  surfaceSupport: Node<'float'>;
  densities: PlasmaLayerDensities;
  supportedMaterialColor: Node<'vec3'>;
  supportedTangentColor: Node<'vec3'>;
  normalDotRay: Node<'float'>;
  preparedUniforms: PreparedPlasmaUniforms;
}): OpticalTransferSample {
  const { densities, surfaceSupport, supportedMaterialColor, supportedTangentColor, preparedUniforms } =
    given;
  const { continuitySpineDensity, detailSpineDensity, coreDensity, sheathDensity } = densities;
  const {
    plasmaExtinctionCoefficient: extinction,
    plasmaEmissionCoefficient: emission,
    baseResponse,
    plasmaRadianceGain,
  } = PLASMA_CALIBRATION;

  const tangentResponse = min(
    pow(given.normalDotRay.oneMinus(), preparedUniforms.safeTangentPower).mul(
      preparedUniforms.tangentApertureScale,
    ),
    1,
  )
    .mul(preparedUniforms.maximumTangentResponse)
    .toVar();

  const brightest = largestChannel(supportedMaterialColor).mul(preparedUniforms.maximumSpineResponseScale);
  const allowance = surfaceSupport.mul(extinction).div(max(brightest, 1e-8)).toVar();
  const spineEmission = (density: Node<'float'>, own: number, limit: number) =>
    density.mul(min(allowance.mul(limit), emission * own));
  const spine = spineEmission(
    continuitySpineDensity,
    PLASMA_CALIBRATION.continuitySpineEmission,
    PLASMA_CALIBRATION.plasmaContinuitySpineRadiancePerExtinctionLimit,
  ).add(
    spineEmission(
      detailSpineDensity,
      PLASMA_CALIBRATION.detailSpineEmission,
      PLASMA_CALIBRATION.plasmaDetailSpineRadiancePerExtinctionLimit,
    ),
  );

  const core = coreDensity.mul(emission * PLASMA_CALIBRATION.coreEmission).toVar();
  const sheath = sheathDensity.mul(emission * PLASMA_CALIBRATION.sheathEmission).toVar();
  const coreColor = mix(supportedMaterialColor, vec3(surfaceSupport), PLASMA_CALIBRATION.coreWhitening);

  const light = supportedMaterialColor
    .mul(spine.mul(tangentResponse.add(baseResponse)).add(sheath.mul(baseResponse)))
    .add(coreColor.mul(core.mul(baseResponse)))
    .add(supportedTangentColor.mul(core.add(sheath).mul(tangentResponse)));
  const density = continuitySpineDensity.add(detailSpineDensity).add(coreDensity).add(sheathDensity);
  const scale = preparedUniforms.safeMaterialDensityScale;
  return {
    baseRadiance: light.mul(scale.mul(plasmaRadianceGain)),
    accent: min(surfaceSupport.mul(preparedUniforms.safeAudioAccentGain), 1).mul(
      PLASMA_CALIBRATION.accentCoefficient,
    ),
    extinction: density.mul(surfaceSupport).mul(scale.mul(extinction)),
  };
}

/** The plasma around the observer's surface, as an optical medium for the volume's rays. */
export function createPlasmaOpticalTransfer({
  uniforms,
  fieldCache,
  plasmaProfileLookup,
}: {
  uniforms: RaymarchUniforms;
  fieldCache: ObserverPresentation;
  plasmaProfileLookup: PlasmaProfileLookup;
}): OpticalTransfer {
  const observer = createCymaticObserverSampler(fieldCache);
  return {
    createOpticalTransferRaySampler({ rayOriginLocal, unitRayDirLocal }) {
      const preparedUniforms = preparePlasmaTransferUniforms({
        materialDensityScale: uniforms.uDensityGain.div(RAYMARCH_DEFAULTS.densityGain),
        tangentAuthority: uniforms.uCausticStrength,
        tangentPower: uniforms.uLaserFocus,
        audioAccentGain: uniforms.uLaserDeflectionGain,
      });
      // A colour is a mixture of the operator's own, white, and the sound's; only the last differs by place.
      const spectral = clamp(uniforms.uSpectralPresentationEnabled, 0, 1);
      const chroma = clamp(uniforms.uSpectralChroma, 0, 1);
      const spectralShare = spectral.mul(chroma).toVar();
      const white = spectral.mul(chroma.oneMinus());
      const constantShare = (color: Node) =>
        normalizeLuminance(vec3(color as Node<'vec3'>))
          .mul(spectral.oneMinus())
          .add(white)
          .toVar();
      const materialColor = constantShare(uniforms.uColor);
      const tangentColor = constantShare(uniforms.uCausticColor);
      const ray = observer.createCymaticObserverRaySampler({
        rayOriginLocal,
        unitRayDirLocal,
        reciprocalRadius: float(1).div(max(uniforms.uRadius, 1e-4)),
      });

      return ({ sampleDistance, stepSize }) => {
        const geometry = ray.sampleCymaticObserverGeometry(sampleDistance);
        const normalDotRay = resolveNormalDotRay(
          geometry.surfaceNormalAlongRay,
          geometry.surfaceNormalSquaredMagnitude,
        ).toVar();
        const intervalWidthWorld = stepSize.mul(normalDotRay).toVar();
        return {
          carriesLight: abs(geometry.signedDistanceWorld).lessThan(
            intervalWidthWorld.mul(0.5).add(GLOW_REACH_WORLD),
          ),
          resolve() {
            const state = observer.sampleCymaticObserverOpticalState(geometry.footprint);
            const surfaceSupport = state.localSurfaceSupport.toVar();
            const spectralColor = state.supportedChromaticity.mul(spectralShare).toVar();
            const layerProfiles = samplePlasmaProfile({
              signedDistanceWorld: geometry.signedDistanceWorld,
              intervalWidthWorld,
              profileLookup: plasmaProfileLookup,
            }).toVar();
            return evaluatePlasmaOpticalTransfer({
              surfaceSupport,
              densities: resolvePlasmaLayerDensities({
                layerProfiles,
                fineDetailAuthority: state.localFineDetailAuthority,
              }),
              supportedMaterialColor: materialColor.mul(surfaceSupport).add(spectralColor).toVar(),
              supportedTangentColor: tangentColor.mul(surfaceSupport).add(spectralColor),
              normalDotRay,
              preparedUniforms,
            });
          },
        };
      };
    },
  };
}
