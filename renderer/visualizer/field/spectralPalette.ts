import { vec2, vec3 } from 'three/tsl';
import type { Node } from 'three/webgpu';

/** One colour as linear red, green and blue. */
type Rgb = readonly [number, number, number];

// A closed curve of equally luminous colours over the pitch circle, as a Fourier series: what does not turn,
// then the cosine and the sine of each harmonic.
const BASE: Rgb = [1.330715082983928, 0.8822757557332075, 1.1923317570253038];
const COSINES: readonly Rgb[] = [
  [0.835668861965642, -0.3288815483865072, 0.7971313483675126],
  [-0.00834030339930876, 0.007779787349969987, -0.0525063076178046],
  [0.026192532375312, -0.00803848172473092, 0.0025012430268174586],
  [-0.007083167230659991, 0.0011616977624533005, 0.009349810973292433],
  [0.0015789402968863122, -0.001133353746246297, 0.006577450030433818],
  [-0.0005263874865336279, 0.0002933641526196908, -0.0013560119434425696],
  [4.941280070559434e-5, -0.00012854206590691715, 0.0011278133532772545],
  [-0.0004763788025696298, 0.00013355649622803003, 7.975799617751011e-5],
];
const SINES: readonly Rgb[] = [
  [1.0492938363059308, -0.20582870286806498, -1.0508473865290975],
  [0.049153997449919704, 0.0013667621396783979, -0.15827767507134236],
  [0.011978600849398224, -0.003025675867041359, -0.005300376183851565],
  [0.00975109517314131, -0.0025869431219808403, -0.0030872730328136526],
  [0.006465926474890175, -0.0015049081238923396, -0.004132211611549169],
  [-0.0013017200590564456, 0.0004990343046832659, -0.001110299863629798],
  [0.0014394072487452433, -0.00045674325744821185, 0.00028593901168590477],
  [-0.00028995832019934023, 8.255833141442908e-5, 3.6003050509419246e-5],
];

/** The colour of a direction on the pitch circle: linear, its luminance 1 for every unit direction. */
export function evaluateSpectralPalette(direction: Node<'vec2'>): Node<'vec3'> {
  let power = direction;
  let color: Node<'vec3'> = vec3(...BASE);
  COSINES.forEach((cosine, n) => {
    if (n > 0) {
      power = vec2(
        power.x.mul(direction.x).sub(power.y.mul(direction.y)),
        power.x.mul(direction.y).add(power.y.mul(direction.x)),
      );
    }
    color = color.add(vec3(...cosine).mul(power.x)).add(vec3(...SINES[n]!).mul(power.y));
  });
  return color;
}

/** The same colour in double precision. */
export function spectralPaletteColor([x, y]: readonly [number, number]): [number, number, number] {
  const color: [number, number, number] = [...BASE];
  let [re, im] = [x, y];
  COSINES.forEach((cosine, n) => {
    if (n > 0) [re, im] = [re * x - im * y, re * y + im * x];
    for (let channel = 0; channel < 3; channel++) {
      color[channel]! += cosine[channel]! * re + SINES[n]![channel]! * im;
    }
  });
  return color;
}
