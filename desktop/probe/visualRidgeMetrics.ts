/*
 * Measures a bitmap's brightness, saturation, contrast and local gradients, and classes its look
 * twice: once for a centred crop and once for a field region within that crop. The crop is read
 * into a list of samples for the statistics and a grid of brightness for looking up neighbours.
 * Active samples give the gradients and, unless the caller fixes a region, the bounds of the
 * field. Both sets of figures then pass through the same classifier. No state is kept between
 * calls.
 */
import { clamp01, isRecord } from '#engine';

// How the field looks on the screen, in figures: how much of it is lit, how fine, how contrasted, how washed out.

const DEFAULT_CENTER_CROP_SCALE = 0.84;
/**
 * Brightness is the largest channel divided by 255, so a pixel is active from a channel value of
 * 21 upwards (20 gives 0.078).
 */
const ACTIVE_RIDGE_BRIGHTNESS_THRESHOLD = 0.08;
/**
 * Compared with the largest brightness step to a direct neighbour; it takes a difference of at
 * least 82 out of 255.
 */
const ACTIVE_GRADIENT_HOTSPOT_THRESHOLD = 0.32;

/**
 * Either of the two wash ratios is enough by itself for a broad wash.
 */
const BROAD_WASH_NEAR_WHITE_RATIO_THRESHOLD = 0.12;
const BROAD_WASH_LOW_SATURATION_RATIO_THRESHOLD = 0.24;
/**
 * The four dense lattice limits must all be reached together.
 */
const DENSE_LATTICE_ACTIVE_SHARE_THRESHOLD = 0.16;
const DENSE_LATTICE_GRADIENT_COVERAGE_THRESHOLD = 0.04;
/**
 * Pressure is the 95th percentile gradient times the coverage. At the lowest accepted coverage,
 * 0.04, that gradient must therefore be at least 0.45.
 */
const DENSE_LATTICE_PRESSURE_THRESHOLD = 0.018;
const DENSE_LATTICE_HOTSPOT_COUNT_THRESHOLD = 6;
const LOW_CONTRAST_THRESHOLD = 0.04;
const SPARSE_RIDGE_ACTIVE_SHARE_THRESHOLD = 0.14;
const SPARSE_RIDGE_CONTRAST_THRESHOLD = 0.08;

/** One pixel of the analysed part, at its place there. */
interface Sample {
  readonly brightness: number;
  readonly saturation: number;
  readonly x: number;
  readonly y: number;
}

/**
 * The three tests are nested: a white pixel is also near white, and a near white one is also
 * bright with low saturation. Changing one limit can break that order of the counts.
 */
const isWhite = ({ brightness, saturation }: Sample) => brightness > 0.97 && saturation < 0.08;
const isNearWhite = ({ brightness, saturation }: Sample) => brightness >= 0.78 && saturation < 0.22;
const isBrightLowSaturation = ({ brightness, saturation }: Sample) => brightness >= 0.72 && saturation < 0.32;

type VisualMorphology =
  'blank' | 'broad-wash' | 'dense-lattice' | 'low-contrast' | 'sparse-ridge' | 'structured';

/** A part of the picture, in pixels of the analysed crop. */
interface FieldSupportRoi {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Strings, NaN, infinities and negative numbers give 0, and so does a fraction below 1. Callers
 * treat 0 as unusable.
 */
function normalizePositiveInteger(value: unknown): number {
  return Number.isFinite(value) && (value as number) > 0 ? Math.floor(value as number) : 0;
}

/** The nearest-rank percentile of an ascending list. */
export function percentile(sortedValues: ArrayLike<number>, share: number): number {
  const { length } = sortedValues;
  if (length === 0) return 0;
  // For 9 values and a share of 0.95, the rank is ceil(8.55) = 9, so index 8 is read. The lower
  // clamp is for share 0, whose index would be -1.
  return sortedValues[Math.min(length - 1, Math.max(0, Math.ceil(clamp01(share) * length) - 1))]!;
}

/**
 * A typed array sorts by number, where a plain array would sort by text. The copy also leaves the
 * caller's list in its order.
 */
const ascending = (values: readonly number[]) => Float64Array.from(values).sort();
const mean = (values: readonly number[]) =>
  values.length > 0 ? values.reduce((sum, value) => sum + value, 0) / values.length : 0;
const count = (samples: readonly Sample[], test: (sample: Sample) => boolean) => samples.filter(test).length;

/**
 * The first matching case wins, so the order matters. A wholly white picture has no contrast, yet
 * is a broad wash and not low contrast, because the wash is tested first.
 */
function classifyVisualMorphology({
  ridgeActivePixelShare,
  ridgeContrastP95Median,
  nearWhitePixelRatio,
  brightLowSaturationPixelRatio,
  activeGradientCoverage,
  fineLatticePressure,
  gradientHotspotPixelCount = Number.POSITIVE_INFINITY,
}: {
  readonly ridgeActivePixelShare: number;
  readonly ridgeContrastP95Median: number;
  readonly nearWhitePixelRatio: number;
  readonly brightLowSaturationPixelRatio: number;
  readonly activeGradientCoverage: number;
  readonly fineLatticePressure: number;
  /**
   * When left out it counts as infinite, so the hotspot limit can't rule out a dense lattice.
   */
  readonly gradientHotspotPixelCount?: number;
}): VisualMorphology {
  if (ridgeActivePixelShare <= 0) return 'blank';
  if (
    nearWhitePixelRatio >= BROAD_WASH_NEAR_WHITE_RATIO_THRESHOLD ||
    brightLowSaturationPixelRatio >= BROAD_WASH_LOW_SATURATION_RATIO_THRESHOLD
  )
    return 'broad-wash';
  if (
    ridgeActivePixelShare >= DENSE_LATTICE_ACTIVE_SHARE_THRESHOLD &&
    activeGradientCoverage >= DENSE_LATTICE_GRADIENT_COVERAGE_THRESHOLD &&
    fineLatticePressure >= DENSE_LATTICE_PRESSURE_THRESHOLD &&
    gradientHotspotPixelCount >= DENSE_LATTICE_HOTSPOT_COUNT_THRESHOLD
  )
    return 'dense-lattice';
  if (ridgeContrastP95Median < LOW_CONTRAST_THRESHOLD) return 'low-contrast';
  // What reaches this point with a larger active share, or with contrast from 0.04 to below 0.08,
  // is structured.
  return ridgeActivePixelShare <= SPARSE_RIDGE_ACTIVE_SHARE_THRESHOLD &&
    ridgeContrastP95Median >= SPARSE_RIDGE_CONTRAST_THRESHOLD
    ? 'sparse-ridge'
    : 'structured';
}

function normalizeFieldSupportRoi(
  value: unknown,
  cropWidth: number,
  cropHeight: number,
): FieldSupportRoi | null {
  // Null means that the region is unusable, and the caller then falls back on the lit pixels. An
  // origin outside the crop refuses the region, while a size that is too large is merely clipped.
  if (!isRecord(value)) return null;
  // A place that is no finite number becomes -1, which the check below refuses; 0 remains valid.
  const [x, y] = [value.x, value.y].map((place) =>
    Number.isFinite(place) ? Math.floor(place as number) : -1,
  ) as [number, number];
  const [width, height] = [value.width, value.height].map(normalizePositiveInteger) as [number, number];
  if (x < 0 || y < 0 || width === 0 || height === 0 || x >= cropWidth || y >= cropHeight) return null;
  return Object.freeze({
    x,
    y,
    width: Math.min(width, cropWidth - x),
    height: Math.min(height, cropHeight - y),
  });
}

/** Where the field lies: the lit pixels, with a little room around them. */
function findLitRegion(active: readonly Sample[], cropWidth: number, cropHeight: number): FieldSupportRoi {
  // The empty region selects no samples and is reported as a null region.
  if (active.length === 0) return { x: 0, y: 0, width: 0, height: 0 };
  // Four hundredths of the shorter side, but at least one pixel: 4 for a crop of 100 by 100, 1 for
  // one of 8 by 8.
  const margin = Math.max(1, Math.round(Math.min(cropWidth, cropHeight) * 0.04));
  // The bounds start inside out, so that the first active pixel replaces them.
  let [left, top, right, bottom] = [cropWidth, cropHeight, 0, 0];
  for (const { x, y } of active) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x);
    bottom = Math.max(bottom, y);
  }
  const x = Math.max(0, left - margin);
  const y = Math.max(0, top - margin);
  // The right and bottom bounds are themselves lit, hence the added 1. In a crop of 100 by 100,
  // lit columns 10 to 20 with a margin of 4 give x 6 and width 25 - 6 = 19.
  return {
    x,
    y,
    width: Math.min(cropWidth, right + margin + 1) - x,
    height: Math.min(cropHeight, bottom + margin + 1) - y,
  };
}

/** A picture as rows of pixels from the top, of three bytes or more each; the order of the colours doesn't matter. */
interface VisualRidgeBitmap {
  readonly bitmap: ArrayLike<number> | null | undefined;
  readonly width: number;
  readonly height: number;
  readonly centerCropScale?: number;
  /**
   * Its places count from the corner of the crop, not of the picture.
   */
  readonly fieldSupportRoi?: unknown;
}

/** Null when there is nothing to analyse. */
export function analyzeVisualRidgeBitmap({
  bitmap,
  centerCropScale = DEFAULT_CENTER_CROP_SCALE,
  fieldSupportRoi,
  ...size
}: VisualRidgeBitmap) {
  const width = normalizePositiveInteger(size.width);
  const height = normalizePositiveInteger(size.height);
  if (!bitmap?.length || width === 0 || height === 0) return null;
  // The pixel size is derived from the length, so rows must follow each other without padding: 400
  // bytes for 10 by 10 pixels make 4.
  const pixelBytes = Math.floor(bitmap.length / (width * height));
  if (pixelBytes < 3) return null;

  // Left out, the scale is 0.84; a value that isn't finite means the whole picture, and others are
  // held between 0.1 and 1.
  const scale = Math.min(1, Math.max(0.1, Number.isFinite(centerCropScale) ? centerCropScale : 1));
  // A width of 10 gives round(8.4) = 8 columns, starting at floor((10 - 8) / 2) = 1.
  const cropWidth = Math.max(1, Math.round(width * scale));
  const cropHeight = Math.max(1, Math.round(height * scale));
  const cropX = Math.max(0, Math.floor((width - cropWidth) / 2));
  const cropY = Math.max(0, Math.floor((height - cropHeight) / 2));
  const grid = new Float64Array(cropWidth * cropHeight);
  const samples: Sample[] = [];
  for (let y = 0; y < cropHeight; y++)
    for (let x = 0; x < cropWidth; x++) {
      const at = ((cropY + y) * width + cropX + x) * pixelBytes;
      if (at + 2 >= bitmap.length) continue;
      const [one, two, three] = [bitmap[at]!, bitmap[at + 1]!, bitmap[at + 2]!];
      const largest = Math.max(one, two, three);
      const brightness = largest / 255;
      // Black would divide by zero, so it is given no saturation. The colour 200, 20, 20 has 180 /
      // 200 = 0.9.
      const saturation = largest === 0 ? 0 : (largest - Math.min(one, two, three)) / largest;
      grid[y * cropWidth + x] = brightness;
      samples.push({ brightness, saturation, x, y });
    }
  const sampleCount = samples.length;
  if (sampleCount === 0) return null;

  // Whole samples are sorted, not just their brightness, so that the brightest tenth below still
  // carries its saturation. The sorted copy leaves the samples in reading order.
  const byBrightness = samples.toSorted((a, b) => a.brightness - b.brightness);
  const brightness = byBrightness.map((sample) => sample.brightness);
  const [median, p90, p95, p99] = [0.5, 0.9, 0.95, 0.99].map((share) => percentile(brightness, share)) as [
    number,
    number,
    number,
    number,
  ];
  // Rounded up: 64 samples give the 7 brightest.
  const topDecile = byBrightness.slice(-Math.max(1, Math.ceil(sampleCount * 0.1)));

  const active = samples.filter((sample) => sample.brightness >= ACTIVE_RIDGE_BRIGHTNESS_THRESHOLD);
  // Places beyond the edge are clamped to it, so a pixel at the border is compared with itself
  // there and the crop's edge adds no gradient.
  const readGrid = (x: number, y: number) =>
    grid[Math.min(cropHeight - 1, Math.max(0, y)) * cropWidth + Math.min(cropWidth - 1, Math.max(0, x))]!;
  // Only active pixels get a gradient, but their neighbours may be dark. The largest of the four
  // steps counts.
  const gradients = ascending(
    active.map(({ x, y, brightness: own }) =>
      Math.max(
        Math.abs(own - readGrid(x - 1, y)),
        Math.abs(own - readGrid(x + 1, y)),
        Math.abs(own - readGrid(x, y - 1)),
        Math.abs(own - readGrid(x, y + 1)),
      ),
    ),
  );
  const hotspots = gradients.filter((gradient) => gradient >= ACTIVE_GRADIENT_HOTSPOT_THRESHOLD).length;
  const hotspotRatio = active.length > 0 ? hotspots / active.length : 0;
  const activeGradientP95 = percentile(gradients, 0.95);
  const activeShare = active.length / sampleCount;
  const nearWhite = count(samples, isNearWhite);
  const lowSaturation = count(samples, isBrightLowSaturation);
  const white = count(samples, isWhite);

  /** What both the crop and the field are classed by. */
  const describeRidge = (share: number, contrast: number, ofNearWhite: number, ofLowSaturation: number) => {
    // For the crop this equals hotspots divided by samples. The hotspot ratio, the gradient
    // percentile and the hotspot count come from the whole crop for the field too; a lone lit
    // pixel thus covers 1/64 of the crop, but 1/9 of its 3 by 3 field.
    const activeGradientCoverage = share * hotspotRatio;
    return {
      ridgeActivePixelShare: share,
      ridgeContrastP95Median: contrast,
      nearWhitePixelRatio: ofNearWhite,
      brightLowSaturationPixelRatio: ofLowSaturation,
      activeGradientCoverage,
      fineLatticePressure: activeGradientP95 * activeGradientCoverage,
      gradientHotspotPixelCount: hotspots,
    };
  };
  const crop = describeRidge(
    activeShare,
    Math.max(0, p95 - median),
    nearWhite / sampleCount,
    lowSaturation / sampleCount,
  );

  const fixedRegion = normalizeFieldSupportRoi(fieldSupportRoi, cropWidth, cropHeight);
  // A usable region from the caller takes precedence, which keeps the field in one place across
  // pictures of equal crop size.
  const region = fixedRegion ?? findLitRegion(active, cropWidth, cropHeight);
  const support = samples.filter(
    ({ x, y }) =>
      x >= region.x && x < region.x + region.width && y >= region.y && y < region.y + region.height,
  );
  // A picture without active pixels has an empty region; the shares are then 0, not NaN, and the
  // field is classed as blank.
  const ofSupport = (value: number) => (support.length > 0 ? value / support.length : 0);
  const supportBrightness = ascending(support.map((sample) => sample.brightness));
  const fieldMedian = percentile(supportBrightness, 0.5);
  const fieldP95 = percentile(supportBrightness, 0.95);
  const field = describeRidge(
    ofSupport(active.length),
    Math.max(0, fieldP95 - fieldMedian),
    ofSupport(count(support, isNearWhite)),
    ofSupport(count(support, isBrightLowSaturation)),
  );
  const activeBrightness = active.map((sample) => sample.brightness);
  const activeSaturation = active.map((sample) => sample.saturation);

  // With no active pixels the means and percentiles of the active ones are 0, and ratios per
  // active pixel divide by at least 1, so no NaN gets out.
  return {
    width,
    height,
    cropX,
    cropY,
    cropWidth,
    cropHeight,
    sampleCount,
    brightnessMean: mean(brightness),
    brightnessMedian: median,
    brightnessP90: p90,
    brightnessP95: p95,
    brightnessP99: p99,
    ridgeContrastP95Median: crop.ridgeContrastP95Median,
    ridgeContrastP99Median: Math.max(0, p99 - median),
    ridgeActivePixelCount: active.length,
    ridgeActivePixelShare: activeShare,
    whitePixelCount: white,
    whitePixelRatio: white / sampleCount,
    nearWhitePixelCount: nearWhite,
    nearWhitePixelRatio: crop.nearWhitePixelRatio,
    nearWhiteActivePixelRatio: nearWhite / Math.max(1, active.length),
    brightLowSaturationPixelCount: lowSaturation,
    brightLowSaturationPixelRatio: crop.brightLowSaturationPixelRatio,
    brightLowSaturationActivePixelRatio: lowSaturation / Math.max(1, active.length),
    topDecileSaturationMedian: percentile(ascending(topDecile.map((sample) => sample.saturation)), 0.5),
    activeBrightnessMean: mean(activeBrightness),
    activeBrightnessP95: percentile(ascending(activeBrightness), 0.95),
    activeSaturationMean: mean(activeSaturation),
    activeSaturationP50: percentile(ascending(activeSaturation), 0.5),
    activeGradientP95,
    gradientHotspotPixelCount: hotspots,
    gradientHotspotPixelRatio: hotspotRatio,
    activeGradientCoverage: crop.activeGradientCoverage,
    fineLatticePressure: crop.fineLatticePressure,
    morphologyClassification: classifyVisualMorphology(crop),
    fieldSupportX: region.x,
    fieldSupportY: region.y,
    fieldSupportWidth: region.width,
    fieldSupportHeight: region.height,
    fieldSupportRoi: region.width === 0 || region.height === 0 ? null : Object.freeze({ ...region }),
    fieldSupportRoiSource: fixedRegion ? 'fixed-baseline' : 'active-pixel-bounds',
    fieldSupportSampleCount: support.length,
    fieldSupportAreaShare: support.length / sampleCount,
    fieldSupportMedian: fieldMedian,
    fieldSupportP95: fieldP95,
    fieldRidgeActivePixelShare: field.ridgeActivePixelShare,
    fieldRidgeContrastP95Median: field.ridgeContrastP95Median,
    fieldNearWhitePixelRatio: field.nearWhitePixelRatio,
    fieldBrightLowSaturationPixelRatio: field.brightLowSaturationPixelRatio,
    fieldActiveGradientCoverage: field.activeGradientCoverage,
    fieldFineLatticePressure: field.fineLatticePressure,
    fieldMorphologyClassification: classifyVisualMorphology(field),
  };
}
