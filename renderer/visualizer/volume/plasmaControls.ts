/*
 * Builds uniform nodes that a shader can be wired to once, and an update function that rewrites
 * their values in place from the raymarch uniforms and the calibration. The starting values carry
 * no settings, so update has to run before a draw; the volume mesh calls it in onBeforeRender.
 */
import { uniform } from 'three/tsl';
import { type Color, type UniformNode, Vector3 } from 'three/webgpu';
import { RAYMARCH_DEFAULTS } from '#engine';
import { PLASMA_CALIBRATION } from './plasmaCalibration';
import type { RaymarchUniforms } from './raymarchUniforms';

/**
 * What the controls make of the plasma, worked out once for each draw instead of once for each pixel. A colour is a
 * mixture of the operator's own, white, and the sound's; only the last differs by place, and takes the share given.
 */
export type PlasmaControls = {
  readonly materialColor: UniformNode<'vec3'>;
  readonly tangentColor: UniformNode<'vec3'>;
  /**
   * Weight of the sound's colour, from 0 to 1; the operator's colour and white share the rest.
   */
  readonly spectralShare: UniformNode<'float'>;
  readonly densityScale: UniformNode<'float'>;
  readonly tangentPower: UniformNode<'float'>;
  readonly tangentAperture: UniformNode<'float'>;
  readonly maximumTangentResponse: UniformNode<'float'>;
  readonly maximumSpineResponse: UniformNode<'float'>;
  readonly accentGain: UniformNode<'float'>;
  readonly update: () => void;
};

const clamp01 = (value: number) => Math.min(1, Math.max(0, value));

/** A colour's hue and saturation, as bright as white; black stays black. */
function normalizeLuminance({ r, g, b }: Pick<Color, 'r' | 'g' | 'b'>): [number, number, number] {
  const light = [r, g, b].map((channel) => Math.max(channel, 0)) as [number, number, number];
  // Rec. 709 weights. Saturated colours end up far above 1: pure blue has luminance 0.0722, so its
  // channel becomes about 13.9. The floor of 1e-6 keeps black from dividing zero by zero.
  const luminance = 0.2126 * light[0] + 0.7152 * light[1] + 0.0722 * light[2];
  return light.map((channel) => channel / Math.max(luminance, 1e-6)) as [number, number, number];
}

export function createPlasmaControls(uniforms: RaymarchUniforms): PlasmaControls {
  const controls = {
    materialColor: uniform(new Vector3()),
    tangentColor: uniform(new Vector3()),
    spectralShare: uniform(0),
    densityScale: uniform(0),
    tangentPower: uniform(1),
    tangentAperture: uniform(0),
    maximumTangentResponse: uniform(0),
    maximumSpineResponse: uniform(1),
    accentGain: uniform(0),
  };
  return {
    ...controls,
    update() {
      const { baseResponse, maximumTangentResponse, plasmaRadianceGain } = PLASMA_CALIBRATION;
      const spectral = clamp01(uniforms.uSpectralPresentationEnabled.value);
      const chroma = clamp01(uniforms.uSpectralChroma.value);
      // The weights of own colour, white and sound add up to one. With spectral 1 and chroma 0.75,
      // the own colour gets 0, white 0.25 and the sound 0.75.
      const mixColor = (target: Vector3, color: Color) =>
        target
          .set(...normalizeLuminance(color))
          .multiplyScalar(1 - spectral)
          .addScalar(spectral * (1 - chroma));
      mixColor(controls.materialColor.value, uniforms.uColor.value);
      mixColor(controls.tangentColor.value, uniforms.uCausticColor.value);
      controls.spectralShare.value = spectral * chroma;

      const tangent = maximumTangentResponse * clamp01(uniforms.uCausticStrength.value);
      const power = Math.max(uniforms.uLaserFocus.value, 0.01);
      // Relative to the default gain, so the default setting gives exactly 1.
      controls.densityScale.value = Math.max(uniforms.uDensityGain.value, 0) / RAYMARCH_DEFAULTS.densityGain;
      controls.tangentPower.value = power;
      // Follows the floored power, so it stays at 2.02 or more; a power of 3 gives 8.
      controls.tangentAperture.value = 2 * (power + 1);
      controls.maximumTangentResponse.value = tangent;
      // Front response plus the largest grazing one, times the gain: about 0.45 at strength 0 and
      // 1.51 at strength 1.
      controls.maximumSpineResponse.value = (baseResponse + tangent) * plasmaRadianceGain;
      controls.accentGain.value = Math.max(uniforms.uLaserDeflectionGain.value, 0);
    },
  };
}
