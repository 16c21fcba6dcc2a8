import { ClampToEdgeWrapping, DataTexture, DataUtils, HalfFloatType, LinearFilter, RGBAFormat } from 'three';
import { apertureSheetResponse, CYMATIC_OBSERVER_REFERENCE } from '#engine';

const { sheetFwhmWorld, continuitySpineWidthRatio, spineWidthRatio, coreWidthRatio, sheathWidthRatio } =
  CYMATIC_OBSERVER_REFERENCE;

/** Full widths at half maximum of the sheet's layers, in the order of the table's channels. */
export const PLASMA_LAYER_FWHM_WORLD = Object.freeze(
  [continuitySpineWidthRatio, spineWidthRatio, coreWidthRatio, sheathWidthRatio].map(
    (ratio) => ratio * sheetFwhmWorld,
  ),
);

const TAIL_EPSILON = 1e-8;

/** How far from the sheet each layer still counts, and the widest of them. */
const LAYER_SUPPORTS_WORLD = PLASMA_LAYER_FWHM_WORLD.map(
  (fwhm) => fwhm * Math.sqrt(Math.log(1 / TAIL_EPSILON) / (4 * Math.LN2)),
);
const SUPPORT_RADIUS_WORLD = Math.max(...LAYER_SUPPORTS_WORLD);

/**
 * How bright each layer of the plasma sheet is, averaged over the piece of a ray that one sample stands for: a
 * table over the distance from the sheet and the width that the piece has across it. Both axes are spaced by
 * squares, so most of the table lies where the profiles are steep.
 */
export type PlasmaProfileLookup = {
  /** Half-precision numbers, four layers to a texel, row 0 first. */
  readonly data: Uint16Array;
  readonly texture: DataTexture;
  readonly maximumIntervalWidthWorld: number;
  readonly maximumSignedDistanceWorld: number;
  readonly tailEpsilon: number;
  readonly dispose: () => void;
};

type LookupRange = Pick<PlasmaProfileLookup, 'maximumIntervalWidthWorld' | 'maximumSignedDistanceWorld'>;

/** The table's size for the widest interval there can be, three world units; a smaller range needs fewer texels. */
const REFERENCE_RANGE = { interval: 3, distance: 1.5 + SUPPORT_RADIUS_WORLD, width: 1024, height: 512 };

function resolveTableSize(range: LookupRange) {
  const cells = (reference: number, share: number) =>
    Math.min(reference, 1 + Math.ceil((reference - 1) * Math.sqrt(share)));
  return {
    width: cells(REFERENCE_RANGE.width, range.maximumSignedDistanceWorld / REFERENCE_RANGE.distance),
    height: cells(REFERENCE_RANGE.height, range.maximumIntervalWidthWorld / REFERENCE_RANGE.interval),
  };
}

let latest: (LookupRange & { data: Uint16Array }) | null = null;

/** Fills the table, or gives the last one again when it was made for the same range. */
export function buildPlasmaProfileLookupData(range: LookupRange): Uint16Array {
  const { maximumIntervalWidthWorld, maximumSignedDistanceWorld } = range;
  if (
    latest?.maximumIntervalWidthWorld === maximumIntervalWidthWorld &&
    latest.maximumSignedDistanceWorld === maximumSignedDistanceWorld
  ) {
    return latest.data;
  }
  const { width, height } = resolveTableSize(range);
  const data = new Uint16Array(width * height * PLASMA_LAYER_FWHM_WORLD.length);
  for (let row = 0; row < height; row++) {
    const intervalWidthWorld = maximumIntervalWidthWorld * (row / (height - 1)) ** 2;
    PLASMA_LAYER_FWHM_WORLD.forEach((fwhmWorld, layer) => {
      const reach = intervalWidthWorld / 2 + LAYER_SUPPORTS_WORLD[layer]!;
      for (let column = 0; column < width; column++) {
        const signedDistanceWorld = maximumSignedDistanceWorld * (column / (width - 1)) ** 2;
        if (signedDistanceWorld > reach) break;
        const profile = apertureSheetResponse({ signedDistanceWorld, intervalWidthWorld, fwhmWorld });
        const texel = (row * width + column) * PLASMA_LAYER_FWHM_WORLD.length;
        data[texel + layer] = DataUtils.toHalfFloat(profile);
      }
    });
  }
  latest = { maximumIntervalWidthWorld, maximumSignedDistanceWorld, data };
  return data;
}

export function createPlasmaProfileLookup({
  maximumIntervalWidthWorld,
}: Pick<LookupRange, 'maximumIntervalWidthWorld'>): PlasmaProfileLookup {
  if (!(Number.isFinite(maximumIntervalWidthWorld) && maximumIntervalWidthWorld > 0)) {
    throw new RangeError('maximumIntervalWidthWorld must be positive');
  }
  const maximumSignedDistanceWorld = maximumIntervalWidthWorld / 2 + SUPPORT_RADIUS_WORLD;
  const range = { maximumIntervalWidthWorld, maximumSignedDistanceWorld };
  const data = buildPlasmaProfileLookupData(range);
  const { width, height } = resolveTableSize(range);
  const texture = new DataTexture(data as Uint16Array<ArrayBuffer>, width, height, RGBAFormat, HalfFloatType);
  texture.name = 'TesselCymaticPlasmaProfileLookup';
  texture.minFilter = texture.magFilter = LinearFilter;
  texture.wrapS = texture.wrapT = ClampToEdgeWrapping;
  texture.needsUpdate = true;
  let disposed = false;
  return {
    ...range,
    data,
    texture,
    tailEpsilon: TAIL_EPSILON,
    dispose() {
      if (!disposed) texture.dispose();
      disposed = true;
    },
  };
}
