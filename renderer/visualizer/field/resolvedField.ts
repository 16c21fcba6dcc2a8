import { clamp, dot, exp, length, max, vec2, vec4 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { CYMATIC_OBSERVER_REFERENCE } from '#engine';
import type { ApertureField } from './fieldSynthesis';
import { OBSERVER_DIRECTION_GATES } from './observerDirection';

const { fineResidualScaleWorld, fineResidualDetailLimit, opticalReferenceEnergy } =
  CYMATIC_OBSERVER_REFERENCE;
/** Less support than this counts as none. */
const { supportEpsilon } = OBSERVER_DIRECTION_GATES;

/**
 * What an observer makes of the field at one voxel, in three vectors: the topology potential and its slopes;
 * (first spectral moment, second moment's x, radiance); (agreement of the two apertures, residual between them,
 * second moment's y, spectral presence).
 */
export type ResolvedField = readonly [
  topology: Node<'vec4'>,
  source: Node<'vec4'>,
  organization: Node<'vec4'>,
];

const atLeast = (value: Node<'float'>, least: number) => max(value, least);

/** A spectral moment for each unit of support, held within the unit disc. */
function normalizeMoment(moment: Node<'vec2'>, support: Node<'float'>): Node<'vec2'> {
  const relative = moment.div(atLeast(support, supportEpsilon)).toVar();
  return relative.div(atLeast(length(relative), 1)).toVar();
}

export function resolveField(field: ApertureField, radius: Node<'float'>): ResolvedField {
  const worldRadius = atLeast(radius, 1e-4).toVar();
  const seeThrough = (potential: Node<'float'>, gradient: Node<'vec3'>) => {
    const squared = dot(gradient, gradient).toVar();
    const slope = squared.sqrt().toVar();
    return {
      slope,
      /** 1 where there is a slope at all. */
      validity: squared.div(squared.add(1e-16)),
      /** To where the potential is 0, to first order. */
      distanceWorld: potential.div(atLeast(slope.div(worldRadius), 1e-8)).toVar(),
    };
  };
  const fine = seeThrough(field.finePotential, field.finePotentialGradient);
  const topology = seeThrough(field.topologyPotential, field.topologyPotentialGradient);
  const apart = fine.distanceWorld.sub(topology.distanceWorld).toVar();
  const aligned = dot(field.finePotentialGradient, field.topologyPotentialGradient).div(
    atLeast(fine.slope.mul(topology.slope), 1e-16),
  );
  const nearness = exp(
    apart
      .div(fineResidualScaleWorld)
      .pow2()
      .mul(-4 * Math.LN2),
  );
  const agreement = clamp(
    fine.validity
      .mul(topology.validity)
      .mul(nearness)
      .mul(clamp(aligned, 0, 1)),
    0,
    1,
  );
  const residual = apart.div(apart.abs().add(fineResidualScaleWorld));

  const energy = atLeast(field.fineEnergy, 0).toVar();
  const radiance = energy.div(energy.add(opticalReferenceEnergy)).sqrt();
  const support = atLeast(field.fineSupport, 0).toVar();
  const first = normalizeMoment(field.fineSpectralFirstMoment, support);
  const second = normalizeMoment(field.fineSpectralSecondMoment, support);
  const presence = clamp(support.div(support.add(supportEpsilon)), 0, 1);
  return [
    vec4(field.topologyPotential, field.topologyPotentialGradient),
    vec4(first, second.x, radiance),
    vec4(agreement, residual, second.y, presence),
  ];
}

/** The resolved field as surface, light and colour. */
interface DecodedField {
  readonly geometryValidity: Node<'float'>;
  readonly signedDistanceWorld: Node<'float'>;
  readonly surfaceNormal: Node<'vec3'>;
  readonly surfaceSupport: Node<'float'>;
  readonly firstMoment: Node<'vec2'>;
  readonly secondMoment: Node<'vec2'>;
  readonly spectralPresence: Node<'float'>;
  readonly fineDetailAuthority: Node<'float'>;
}

export function decodeResolvedField(
  [topology, source, organization]: ResolvedField,
  radius: Node<'float'>,
): DecodedField {
  const gradient = topology.yzw;
  const squared = dot(gradient, gradient).toVar();
  const slope = squared.sqrt().toVar();
  const geometryValidity = squared.div(squared.add(1e-16)).toVar();
  const agreement = clamp(organization.x, 0, 1);
  const residual = clamp(organization.y, -1, 1);
  return {
    geometryValidity,
    signedDistanceWorld: topology.x.div(atLeast(slope.div(atLeast(radius, 1e-4)), 1e-8)).toVar(),
    surfaceNormal: gradient.div(atLeast(slope, 1e-8)).mul(geometryValidity).toVar(),
    surfaceSupport: clamp(source.w.mul(geometryValidity), 0, 1),
    firstMoment: source.xy,
    secondMoment: vec2(source.z, organization.z),
    spectralPresence: clamp(organization.w, 0, 1),
    fineDetailAuthority: clamp(agreement.mul(residual.mul(fineResidualDetailLimit).add(1)), 0, 1),
  };
}
