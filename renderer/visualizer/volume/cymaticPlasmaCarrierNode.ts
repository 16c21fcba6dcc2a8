import { abs, inverseSqrt, max, min, sign, sqrt, vec4 } from 'three/tsl';
import type { Node } from 'three/webgpu';
import { CYMATIC_OBSERVER_REFERENCE } from '#engine';

const {
  sheetFwhmWorld,
  continuitySpineWidthRatio,
  spineWidthRatio,
  coreWidthRatio,
  sheathWidthRatio,
  spineEnergyWeight,
  coreEnergyWeight,
  sheathEnergyWeight,
  plasmaSpineContinuityAuthority,
  plasmaDetailSpineLimit,
  plasmaDetailSpineHalfResponse,
} = CYMATIC_OBSERVER_REFERENCE;

const ENERGY = spineEnergyWeight + coreEnergyWeight + sheathEnergyWeight;
const SMALLEST_SQUARED_NORMAL = 1e-16;

type Layers<T> = readonly [continuitySpine: T, detailSpine: T, core: T, sheath: T];

/** Full widths at half maximum of the sheet's layers. */
export const PLASMA_LAYER_FWHM_WORLD: Layers<number> = [
  continuitySpineWidthRatio * sheetFwhmWorld,
  spineWidthRatio * sheetFwhmWorld,
  coreWidthRatio * sheetFwhmWorld,
  sheathWidthRatio * sheetFwhmWorld,
];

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

/** The error function, right to 5e-4 and without an exponential (Abramowitz and Stegun 7.1.27). */
function approximateErf(x: Node<'vec4'>): Node<'vec4'> {
  const size = abs(x).toConst();
  const series = size
    .mul(0.078108)
    .add(0.000972)
    .mul(size)
    .add(0.230389)
    .mul(size)
    .add(0.278393)
    .mul(size)
    .add(1)
    .toConst();
  const squared = series.mul(series).toConst();
  return sign(x).mul(squared.mul(squared).reciprocal().oneMinus());
}

/**
 * How bright the four layers are on the way between two distances from the sheet, in the mean. A blur widens each
 * layer and leaves it as much light as it had.
 */
export function createPlasmaProfiles(blurWorld: Node<'float'>) {
  const own = vec4(...PLASMA_LAYER_FWHM_WORLD);
  const seen = sqrt(own.mul(own).add(blurWorld.mul(blurWorld))).toConst();
  const scale = vec4(2 * Math.sqrt(Math.LN2))
    .div(seen)
    .toConst();
  const peak = own
    .div(seen)
    .mul(Math.sqrt(Math.PI) / 2)
    .toConst();
  return (one: Node<'float'>, other: Node<'float'>): Node<'vec4'> => {
    const from = scale.mul(min(one, other)).toConst();
    // On a shorter way the difference of two close numbers would say little.
    const to = max(scale.mul(max(one, other)), from.add(0.02)).toConst();
    return approximateErf(to).sub(approximateErf(from)).div(to.sub(from)).mul(peak);
  };
}

/** How much of the sheet's density is in its two spines, by the authority that fine detail has at a place. */
export function resolveSpineShares(fineDetailAuthority: Node<'float'>) {
  const spine = spineEnergyWeight / ENERGY;
  const detail = fineDetailAuthority.div(fineDetailAuthority.add(plasmaDetailSpineHalfResponse));
  return {
    continuity: spine * plasmaSpineContinuityAuthority,
    detail: detail.mul(spine * plasmaDetailSpineLimit).toConst(),
  };
}

/** The densities for a sheet in full presence; where it is fainter, all four shrink alike. */
export function resolvePlasmaLayerDensities({
  layerProfiles,
  fineDetailAuthority,
}: {
  layerProfiles: Node<'vec4'>;
  fineDetailAuthority: Node<'float'>;
}): PlasmaLayerDensities {
  const { continuity, detail } = resolveSpineShares(fineDetailAuthority);
  return {
    continuitySpineDensity: layerProfiles.x.mul(continuity),
    detailSpineDensity: layerProfiles.y.mul(detail),
    coreDensity: layerProfiles.z.mul(coreEnergyWeight / ENERGY),
    sheathDensity: layerProfiles.w.mul(sheathEnergyWeight / ENERGY),
  };
}
