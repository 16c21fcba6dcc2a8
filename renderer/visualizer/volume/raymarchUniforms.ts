import { uniform } from 'three/tsl';
import { Color, type UniformNode } from 'three/webgpu';
import { RAYMARCH_DEFAULTS, RENDER_DEFAULTS, SIMULATION_DEFAULTS } from '#engine';

/**
 * What the operator and the runtime tell the materials of the volume and of the idle logo: one GPU uniform for
 * each value, read anew at every draw.
 */
export type RaymarchUniforms = {
  /** The runtime's time in seconds. */
  readonly uTime: UniformNode<'float'>;
  /** The cavity's radius in world units. */
  readonly uRadius: UniformNode<'float'>;
  /** 0 for "dirichlet", 1 for "neumann". */
  readonly uBoundaryMode: UniformNode<'float'>;
  readonly uIdleLogoIntensity: UniformNode<'float'>;
  readonly uIdleLogoSize: UniformNode<'float'>;
  readonly uIdleLogoColor: UniformNode<'color'>;
  /** The volume's colour. */
  readonly uColor: UniformNode<'color'>;
  /** The surface's colour. */
  readonly uCausticColor: UniformNode<'color'>;
  /** 1 when the sound's own colours are shown, 0 for the two colours above. */
  readonly uSpectralPresentationEnabled: UniformNode<'float'>;
  readonly uSpectralChroma: UniformNode<'float'>;
  readonly uDensityGain: UniformNode<'float'>;
  readonly uLaserDeflectionGain: UniformNode<'float'>;
  readonly uCausticStrength: UniformNode<'float'>;
  readonly uLaserFocus: UniformNode<'float'>;
  readonly uRaymarchSteps: UniformNode<'float'>;
};

export function createRaymarchUniforms(radius: number = SIMULATION_DEFAULTS.radius): RaymarchUniforms {
  return {
    uTime: uniform(0),
    uRadius: uniform(radius),
    uBoundaryMode: uniform(SIMULATION_DEFAULTS.boundaryMode === 'dirichlet' ? 0 : 1),
    uIdleLogoIntensity: uniform(RENDER_DEFAULTS.idleLogoIntensity),
    uIdleLogoSize: uniform(RENDER_DEFAULTS.idleLogoSize),
    uIdleLogoColor: uniform(new Color(RENDER_DEFAULTS.idleLogoColor)),
    uColor: uniform(new Color(RENDER_DEFAULTS.volumeColor)),
    uCausticColor: uniform(new Color(RENDER_DEFAULTS.surfaceColor)),
    uSpectralPresentationEnabled: uniform(RENDER_DEFAULTS.colorMode === 'spectral' ? 1 : 0),
    uSpectralChroma: uniform(RENDER_DEFAULTS.spectralChroma),
    uDensityGain: uniform(RAYMARCH_DEFAULTS.densityGain),
    uLaserDeflectionGain: uniform(RAYMARCH_DEFAULTS.laserDeflectionGain),
    uCausticStrength: uniform(RAYMARCH_DEFAULTS.holographicIntensity),
    uLaserFocus: uniform(RAYMARCH_DEFAULTS.holographicFresnelPower),
    uRaymarchSteps: uniform(RAYMARCH_DEFAULTS.raymarchSteps),
  };
}
