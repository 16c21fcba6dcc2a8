/*
 * Works out the colour of one pixel on the CPU, by marching a ray through a sphere or cube centred
 * on the origin. The march picks each piece's length by the sheet's distance at its start, passes
 * over pieces too far from the sheet, and adds up the light of the others from front to back. The
 * sheet is sampled afresh wherever it is needed, so nothing is kept between calls.
 */
import { apertureSheetResponse, CYMATIC_OBSERVER_REFERENCE } from '#engine';
import { type ObserverOctant, sampleObserverOctant } from '../field/observerOctant';
import { PLASMA_LAYER_FWHM_WORLD } from './cymaticPlasmaCarrierNode';

type Triple = readonly [number, number, number];

/** One view ray and what it looks at, for the double-precision twin of the volume's shader. */
export type MarchedRay = {
  readonly octant: ObserverOctant;
  readonly eye: Triple;
  /** Of length 1. */
  readonly direction: Triple;
  readonly radius: number;
  readonly steps: number;
  readonly cube: boolean;
  /** Half a pixel's width at a distance of 1, in a picture that is drawn smaller than it is shown. */
  readonly pixelSpread?: number;
  /** How near the sheet must be for a piece to be looked into; without it, all are. */
  readonly glowReachWorld?: number;
  /** Linear colours of luminance 1, shown where the sound's own are off. */
  readonly color?: Triple;
  /**
   * Colours the body's response at grazing angles, while `color` serves all the rest.
   */
  readonly surfaceColor?: Triple;
};

const along = (eye: Triple, direction: Triple, distance: number): Triple => [
  eye[0] + distance * direction[0],
  eye[1] + distance * direction[1],
  eye[2] + distance * direction[2],
];

function crossing({ eye, direction, cube }: MarchedRay, radius: number): [number, number] {
  if (cube) {
    // The ray is inside between the last entry and the first exit of the three pairs of planes.
    // From (0, 0, 3) towards -z with radius 1, z gives 2 to 4, and the other axes give infinities
    // that drop out. On a miss the entry lies beyond the exit, and the march never starts.
    const planes = direction.map((slope, axis) => [
      (-radius - eye[axis]!) / slope,
      (radius - eye[axis]!) / slope,
    ]);
    return [
      Math.max(...planes.map((pair) => Math.min(...pair))),
      Math.min(...planes.map((pair) => Math.max(...pair))),
    ];
  }
  // The distance to the point closest to the centre, right only for a direction of length 1.
  // `square` is half the chord, squared; a miss returns an empty stretch.
  const nearest = -direction.reduce((sum, slope, axis) => sum + slope * eye[axis]!, 0);
  const square = radius ** 2 - Math.hypot(...eye) ** 2 + nearest ** 2;
  return square > 0 ? [nearest - Math.sqrt(square), nearest + Math.sqrt(square)] : [0, 0];
}

/** The sheet as it is at one end of a piece. */
function seeSheet(ray: MarchedRay, distance: number) {
  // The octant is sampled in units of the radius.
  const position = along(ray.eye, ray.direction, distance).map((value) => value / ray.radius);
  const state = sampleObserverOctant(ray.octant, position as [number, number, number]);
  const normal = state.surfaceNormalWorld;
  // The sign is kept because the bend between two ends needs it; `cosine` drops it.
  const slope = normal.reduce((sum, value, axis) => sum + value * ray.direction[axis]!, 0);
  return { ...state, slope, cosine: Math.min(Math.abs(slope) / Math.hypot(...normal), 1) };
}

/** Between its ends a sheet that bends comes nearer. One that follows the sound may come nearer still, unseen. */
function isLookedInto({ glowReachWorld, pixelSpread = 0, ...ray }: MarchedRay, from: number, to: number) {
  if (glowReachWorld === undefined) return true;
  const [before, after] = [seeSheet(ray, from), seeSheet(ray, to)];
  const distances = [before, after].map((end) => end.signedDistanceWorld) as [number, number];
  // If the slope changes evenly, this is how far the distance strays from a straight line at the
  // middle: slopes of -0.5 and 0.5 over 0.08 give 0.01.
  const bend = Math.abs(((before.slope - after.slope) * (to - from)) / 8);
  const reach = glowReachWorld + bend + (pixelSpread * to) / 2;
  // Opposite signs mean that the ray went through the sheet. Two zeros mean that there is none,
  // which the last line turns away.
  const nearest = distances[0] * distances[1] < 0 ? 0 : Math.min(...distances.map(Math.abs));
  return nearest < reach && distances.some((distance) => distance !== 0);
}

/** Light and extinction of one piece with the default controls, written the long way round. */
function transfer(ray: MarchedRay, from: number, to: number) {
  const length = to - from;
  const [before, after] = [seeSheet(ray, from), seeSheet(ray, to)];
  // Over a piece the distance can't change by more than its length. With ends at 0.01 and 0.5 and
  // a length of 0.05, the second is cut to 0.06.
  const farthest = Math.min(...[before, after].map((end) => Math.abs(end.signedDistanceWorld))) + length;
  const limit = (distance: number) => Math.min(farthest, Math.max(-farthest, distance));
  const [first, last] = [limit(before.signedDistanceWorld), limit(after.signedDistanceWorld)];
  // Places the third look nearer to the closer end: 0.01 and 0.06 give 0.14 of the way. The bounds
  // keep both halves from vanishing.
  const share = Math.min(0.9, Math.max(0.1, Math.abs(first) / (Math.abs(first) + Math.abs(last))));
  const nearest = from + share * length;
  const state = seeSheet(ray, nearest);
  const middle = limit(state.signedDistanceWorld);
  const { cosine } = state;
  // The pixel's blur counts in full for a sheet seen edge on and not at all face on.
  const blur = (ray.pixelSpread ?? 0) * nearest * Math.sqrt(1 - cosine ** 2);
  const [continuity, detail, core, sheath] = PLASMA_LAYER_FWHM_WORLD.map((own) => {
    const fwhmWorld = Math.hypot(own, blur);
    const halves = [first, last].map((end) =>
      apertureSheetResponse({
        signedDistanceWorld: (end + middle) / 2,
        intervalWidthWorld: Math.abs(end - middle),
        fwhmWorld,
      }),
    ) as [number, number];
    // Halves count by their length, and the width ratio keeps a blurred layer's light the same:
    // 0.003 blurred by 0.004 becomes 0.005 wide and 0.6 as bright.
    return ((share * halves[0] + (1 - share) * halves[1]) * own) / fwhmWorld;
  }) as [number, number, number, number];

  const { localSurfaceSupport: support, localFineDetailAuthority: fine } = state;
  const reference = CYMATIC_OBSERVER_REFERENCE;
  // The weights 0.96, 0.0375 and 0.0025 add up to 1. The detail spine gets half its limit where
  // `fine` is 0.09.
  const densities = {
    continuity: continuity * 0.96 * reference.plasmaSpineContinuityAuthority * support,
    detail: detail * 0.96 * support * ((reference.plasmaDetailSpineLimit * fine) / (fine + 0.09)),
    core: core * 0.0375 * support,
    sheath: sheath * 0.0025 * support,
  };
  const material = ray.color ?? state.localSpectralChromaticity;
  const tangentColor = ray.surfaceColor ?? state.localSpectralChromaticity;
  const maximumTangent = 0.75;
  // Full once the cosine falls below about 0.27.
  const tangent = Math.min((1 - cosine) ** 10 * 22, 1) * maximumTangent;
  // Scales `emission` down just enough for `maximum` to meet `limit`: a limit of 6, an emission of
  // 3 and a maximum of 12 give 1.5.
  const cap = (limit: number, emission: number, maximum: number) =>
    emission * Math.min(1, limit / Math.max(maximum, 1e-8));
  const brightest = Math.max(...material) * (0.32 + maximumTangent) * Math.SQRT2;
  const continuityEmission = 0.1125 * 130 * densities.continuity;
  const detailEmission = 0.1125 * 25 * densities.detail;
  // The density cancels out of each ratio. With a strongest channel of 1, the continuity spine is
  // held to about 9.5 for each unit of density instead of 14.6.
  const spine =
    cap(24 * 0.6 * densities.continuity, continuityEmission, continuityEmission * brightest) +
    cap(3 * 0.6 * densities.detail, detailEmission, detailEmission * brightest);
  const coreEmission = 0.1125 * 0.12 * densities.core;
  const sheathEmission = 0.1125 * 0.002 * densities.sheath;
  const body = (response: number) =>
    material.map(
      (channel, index) =>
        Math.SQRT2 *
        (0.32 * ((0.98 * channel + 0.02) * coreEmission + channel * sheathEmission) +
          tangentColor[index]! * (coreEmission + sheathEmission) * response),
    );
  // An emission of 1 makes this a factor, applied below to the body's light at the real angle.
  const bodyCap = cap(2 * 0.6 * (densities.core + densities.sheath), 1, Math.max(...body(maximumTangent)));
  const accent = 1 + 0.2 * Math.min(state.localRadiance * 1.2, 1);
  return {
    radiance: body(tangent).map(
      (light, index) => accent * (light * bodyCap + material[index]! * spine * (0.32 + tangent) * Math.SQRT2),
    ),
    extinction: 0.6 * (densities.continuity + densities.detail + densities.core + densities.sheath),
  };
}

/** Red, green, blue and coverage of one pixel. */
export function marchRay(ray: MarchedRay): [number, number, number, number] {
  const [entry, exit] = crossing(ray, ray.radius);
  const near = Math.max(entry, 0);
  // Pieces are multiples of this: radius 1 and 100 steps give 0.014.
  const shortest = (0.7 * 2 * ray.radius) / ray.steps;
  const fromFarSide = crossing(ray, ray.radius * 1.01)[1] <= 2 * ray.radius;
  const light: [number, number, number] = [0, 0, 0];
  let transmittance = 1;
  // Close to the volume the pieces are counted back from the exit, which stays put as the eye
  // moves along the ray. This may start before `near`, so the first piece comes out shorter.
  let reached = fromFarSide ? exit - Math.ceil((exit - near) / shortest) * shortest : near;
  // The small tolerance avoids a sliver of a last piece left by rounding.
  for (let [from, to] = [near, near]; reached < exit - shortest / 1000; from = to) {
    const sheetDistance = Math.abs(seeSheet(ray, from).signedDistanceWorld);
    // One to three shortest lengths: at a distance of 0.02 and a shortest of 0.014 it takes two.
    // Without a sheet the distance is 0, so it takes one.
    reached += shortest * Math.min(3, Math.max(1, Math.floor((2 * sheetDistance) / shortest)));
    to = Math.min(reached, exit);
    if (!isLookedInto(ray, from, to)) continue;
    const length = to - from;
    const { radiance, extinction } = transfer(ray, from, to);
    // Light from deeper in the piece is dimmed by what lies before it. An extinction of 2 over 0.5
    // gives 0.316; with none, the whole length counts.
    const integral = extinction > 0 ? (1 - Math.exp(-extinction * length)) / extinction : length;
    for (let channel = 0; channel < 3; channel++) {
      light[channel]! += radiance[channel]! * transmittance * integral;
    }
    // Must follow the loop above, which needs the transmittance from before this piece.
    transmittance *= Math.exp(-extinction * length);
  }
  // The colours are already weighted by coverage; a ray that meets nothing gives four zeros.
  return [...light, 1 - transmittance];
}
