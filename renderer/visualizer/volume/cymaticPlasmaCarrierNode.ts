import { float, inverseSqrt, max, min, sqrt, texture, vec2 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { CYMATIC_OBSERVER_REFERENCE } from '#engine';
import type { PlasmaProfileLookup } from './plasmaProfileLookup';

const {
  spineEnergyWeight,
  coreEnergyWeight,
  sheathEnergyWeight,
  plasmaSpineContinuityAuthority,
  plasmaDetailSpineLimit,
  plasmaDetailSpineHalfResponse,
} = CYMATIC_OBSERVER_REFERENCE;

const ENERGY = spineEnergyWeight + coreEnergyWeight + sheathEnergyWeight;
const SMALLEST_SQUARED_NORMAL = 1e-16;

/** How densely each layer of the plasma sheet fills the piece of a ray that one sample stands for. */
export type PlasmaLayerDensities = {
  readonly continuitySpineDensity: Node<'float'>;
  readonly detailSpineDensity: Node<'float'>;
  readonly coreDensity: Node<'float'>;
  readonly sheathDensity: Node<'float'>;
};

/**
 * The cosine between a ray and the sheet's normal, from 0 to 1; 0 where there is no sheet. `slope` is the product of
 * both, without its sign.
 */
export function resolveNormalDotRay(
  slope: Node<'float'>,
  surfaceNormalSquaredMagnitude: Node<'float'>,
): Node<'float'> {
  return min(slope.mul(inverseSqrt(max(surfaceNormalSquaredMagnitude, SMALLEST_SQUARED_NORMAL))), 1);
}

/** The profiles of all four layers, in the order of the table's channels, with one filtered read. */
export function samplePlasmaProfile({
  distanceWorld,
  intervalWidthWorld,
  profileLookup,
}: {
  distanceWorld: Node<'float'>;
  intervalWidthWorld: Node<'float'>;
  profileLookup: PlasmaProfileLookup;
}): Node<'vec4'> {
  const { width, height } = profileLookup.texture;
  const column = sqrt(min(distanceWorld.mul(1 / profileLookup.maximumSignedDistanceWorld), 1));
  const row = sqrt(intervalWidthWorld.mul(1 / profileLookup.maximumIntervalWidthWorld));
  const place = vec2(
    column.mul((width - 1) / width).add(0.5 / width),
    row.mul((height - 1) / height).add(0.5 / height),
  );
  return texture(profileLookup.texture, place).level(float(0));
}

/** The densities for a sheet in full presence; where it is fainter, all four shrink alike. */
export function resolvePlasmaLayerDensities({
  layerProfiles,
  fineDetailAuthority,
}: {
  layerProfiles: Node<'vec4'>;
  fineDetailAuthority: Node<'float'>;
}): PlasmaLayerDensities {
  const spine = spineEnergyWeight / ENERGY;
  const detail = fineDetailAuthority.div(fineDetailAuthority.add(plasmaDetailSpineHalfResponse));
  return {
    continuitySpineDensity: layerProfiles.x.mul(spine * plasmaSpineContinuityAuthority),
    detailSpineDensity: layerProfiles.y.mul(detail).mul(spine * plasmaDetailSpineLimit),
    coreDensity: layerProfiles.z.mul(coreEnergyWeight / ENERGY),
    sheathDensity: layerProfiles.w.mul(sheathEnergyWeight / ENERGY),
  };
}
