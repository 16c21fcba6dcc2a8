import {
  clamp,
  dot,
  exp,
  floor,
  fract,
  max,
  min,
  renderOutput,
  screenCoordinate,
  vec2,
  vec3,
  vec4,
} from 'three/tsl';
import type { Node, Renderer } from 'three/webgpu';
import { DISPLAY_RADIANCE_DEFAULTS } from '#engine';
import type { OutputMode } from '#shared';

const SCENE_SHARE = 0.95;
const HALO_SHARE = 1 - SCENE_SHARE;

function largestChannel(color: Node<'vec3'>): Node<'float'> {
  return max(color.x, max(color.y, color.z));
}

/**
 * A faint halo, as every lens gives: each pixel's light spread over its neighbours by a binomial kernel. Four reads
 * between the pixels do for its nine, so the source must be linearly filtered.
 */
export function createOpticalPsf(
  source: (uv: Node<'vec2'>) => Node<'vec4'>,
  uv: Node<'vec2'>,
  texelSize: Node<'vec2'>,
): Node<'vec4'> {
  const read = (x: number, y: number) => source(uv.add(texelSize.mul(vec2(x, y))));
  return read(-0.5, -0.5).add(read(0.5, -0.5)).add(read(-0.5, 0.5)).add(read(0.5, 0.5)).mul(0.25);
}

/** Scene, halo and bloom as one linear picture. What shines also covers, where the picture is transparent. */
export function composeLinearOutput({
  sceneColor,
  opticalPsf = null,
  bloom = null,
}: {
  sceneColor: Node<'vec4'>;
  opticalPsf?: Node<'vec4'> | null;
  bloom?: Node<'vec3'> | null;
}): Node<'vec4'> {
  let rgb = sceneColor.rgb as Node<'vec3'>;
  let alpha = sceneColor.a as Node<'float'>;
  const cover = (light: Node<'vec3'>) => clamp(max(alpha, clamp(largestChannel(light), 0, 1)), 0, 1);
  if (opticalPsf) {
    const halo = opticalPsf.rgb.mul(HALO_SHARE).toVar();
    rgb = rgb.mul(SCENE_SHARE).add(halo);
    alpha = cover(halo);
  }
  if (bloom) {
    rgb = rgb.add(bloom);
    alpha = cover(bloom);
  }
  return vec4(rgb, alpha);
}

/** Folds highlights below what a display can show, with hue and saturation kept. */
function applyDisplayShoulder(color: Node<'vec3'>): Node<'vec3'> {
  const { displayKneeStart, displayCeiling, displayShoulderSoftness, displayEpsilon, displayChannelCeiling } =
    DISPLAY_RADIANCE_DEFAULTS;
  const light = max(color, 0).toVar();
  const luminance = dot(light, vec3(0.2126, 0.7152, 0.0722)).toVar();
  const excess = max(luminance.sub(displayKneeStart), 0);
  const folded = exp(excess.div(-displayShoulderSoftness))
    .oneMinus()
    .mul(displayCeiling - displayKneeStart)
    .add(min(luminance, displayKneeStart));
  const scale = luminance.greaterThan(displayKneeStart).select(folded.div(max(luminance, displayEpsilon)), 1);
  const shown = light.mul(scale).toVar();
  return shown.mul(
    min(max(largestChannel(shown), displayEpsilon).reciprocal().mul(displayChannelCeiling), 1),
  );
}

/** The picture as a display wants it, before its background where it has one. */
export function applyOutputMode(
  linearOutput: Node<'vec4'>,
  outputMode: OutputMode,
  background: Node<'vec3'>,
): Node<'vec4'> {
  const shown = applyDisplayShoulder(linearOutput.rgb);
  return outputMode === 'transparent' ? vec4(shown, linearOutput.a) : vec4(shown.add(background), 1);
}

/** Half a display's step up or down, different for neighbours: without it, faint light falls off in wide bands. */
function ditherStep(): Node<'float'> {
  const place = dot(floor(screenCoordinate), vec2(0.06711056, 0.00583715));
  return fract(fract(place).mul(52.9829189)).sub(0.5).div(255);
}

/**
 * The display's own curves, on the way to the screen. A transparent picture covers as much as it shines: the plasma
 * is so thin that, by its coverage alone, whoever lays the picture over another would see next to nothing of it.
 */
export function applyDisplayCurves(
  shown: Node<'vec4'>,
  { toneMapping, outputColorSpace }: Pick<Renderer, 'toneMapping' | 'outputColorSpace'>,
): Node<'vec4'> {
  const curved = renderOutput(vec4(shown.rgb, 1), toneMapping, outputColorSpace).rgb as Node<'vec3'>;
  const color = curved.add(ditherStep()).toVar();
  return vec4(color, max(shown.a, largestChannel(color)));
}
