/*
 * Compiles and links the shader pair into one program, loads a rectangle that fills the surface,
 * and looks up the uniforms by name. A preset is then sent through those names in a separate step,
 * which can be repeated without building again. The build leaves its program, buffer and vertex
 * layout bound on the context, and both the upload and the later draw call rely on that. A
 * restored context has lost all of this, so the build has to run again before the preset is sent.
 * The time uniform is not set here, since it changes with each drawn frame.
 */
import { hexToUnitRgb } from './ringColors';
import type { RingFxPresetMode } from './ringPresets';

/**
 * These numbers become part of the uniform names, both in the generated GLSL declarations and in
 * the lookup list, so the two stay in step. The shader's body spells out stops 1 to 7 by hand, so
 * a shorter list would leave it with undeclared names and the compile would fail.
 */
const STOPS = [1, 2, 3, 4, 5, 6, 7];

/**
 * A uniform that the shader declares but this list lacks never gets a location, so its value would
 * be dropped without an error.
 */
const RING_FX_UNIFORMS = [
  'u_resolution',
  'u_time',
  ...STOPS.map((stop) => `u_color${stop}`),
  ...STOPS.map((stop) => `u_alpha${stop}`),
  'u_intensity',
  'u_scale',
  'u_direction',
  'u_softness',
  'u_distortion',
  'u_complexity',
  'u_shape',
  'u_vignette',
  'u_vigOpacity',
  'u_blur',
  'u_shaderOpacity',
];

/**
 * The corners arrive in clip space already and pass straight through. Nothing is handed on to the
 * fragment stage, which works out its place from gl_FragCoord.
 */
const RING_FX_VERTEX_SHADER = `
attribute vec2 a_position;

void main() {
  gl_Position = vec4(a_position, 0.0, 1.0);
}
`;

/** Four crossing waves, bent by noise and coloured by a palette: a slow flow that looks like polished metal. */
const RING_FX_FRAGMENT_SHADER = `
precision highp float;

uniform vec2 u_resolution;
uniform float u_time;
${STOPS.map((stop) => `uniform vec3 u_color${stop};\nuniform float u_alpha${stop};`).join('\n')}
uniform float u_intensity, u_scale, u_direction, u_softness, u_distortion, u_complexity, u_shape;
uniform float u_vignette, u_vigOpacity, u_blur, u_shaderOpacity;

const int MOST_OCTAVES = 7;

vec3 permute(vec3 x) {
  return mod((34.0 * x + 1.0) * x, 289.0);
}

// Simplex noise, about -1 to 1.
float noise(vec2 p) {
  vec2 cell = floor(p + dot(p, vec2(0.366025403784439)));
  vec2 first = p - cell + dot(cell, vec2(0.211324865405187));
  vec2 corner = first.x > first.y ? vec2(1.0, 0.0) : vec2(0.0, 1.0);
  vec2 second = first - corner + 0.211324865405187;
  vec2 third = first - 1.0 + 2.0 * 0.211324865405187;
  cell = mod(cell, 289.0);
  vec3 hash = permute(permute(cell.y + vec3(0.0, corner.y, 1.0)) + cell.x + vec3(0.0, corner.x, 1.0));
  vec3 falloff = max(0.5 - vec3(dot(first, first), dot(second, second), dot(third, third)), 0.0);
  falloff *= falloff;
  falloff *= falloff;
  vec3 x = 2.0 * fract(hash * 0.024390243902439) - 1.0;
  vec3 gradientY = abs(x) - 0.5;
  vec3 gradientX = x - floor(x + 0.5);
  falloff *= 1.79284291400159 - 0.85373472095314 * (gradientX * gradientX + gradientY * gradientY);
  vec3 slope = gradientX * vec3(first.x, second.x, third.x) + gradientY * vec3(first.y, second.y, third.y);
  return 130.0 * dot(falloff, slope);
}

float fractalNoise(vec2 p) {
  float octaves = floor(3.0 + 4.0 * u_complexity);
  float sum = 0.0;
  float amplitude = 0.5;
  for (int octave = 0; octave < MOST_OCTAVES; octave++) {
    if (float(octave) >= octaves) break;
    sum += amplitude * noise(p);
    amplitude *= 0.5;
    p *= 2.0;
  }
  return sum;
}

float stopWeight(float at, float stop, float alpha) {
  return alpha * exp(-64.0 * (at - stop) * (at - stop));
}

vec3 palette(float x) {
  float at = smoothstep(0.0, 1.0, x);
  float w1 = stopWeight(at, 0.0, u_alpha1);
  float w2 = stopWeight(at, 0.25, u_alpha2);
  float w3 = stopWeight(at, 0.5, u_alpha3);
  float w4 = stopWeight(at, 0.75, u_alpha4);
  float w5 = stopWeight(at, 1.0, u_alpha5);
  vec3 sum = w1 * u_color1 + w2 * u_color2 + w3 * u_color3 + w4 * u_color4 + w5 * u_color5;
  return sum / (w1 + w2 + w3 + w4 + w5 + 0.0001);
}

// Where the pattern's plane lies under a place of the surface.
vec2 drift(vec2 uv) {
  vec2 p = (uv - 0.5) * u_scale;
  p.x *= u_resolution.x / u_resolution.y;
  return p + vec2(cos(u_direction), sin(u_direction)) * 0.15 * u_time;
}

float warp(vec2 p) {
  float t = u_time;
  float bend = fractalNoise(p + vec2(0.1 * t, 0.0)) + fractalNoise(p + vec2(0.0, 0.12 * t) + 5.0);
  return bend * 2.0 * u_distortion * u_distortion;
}

vec3 effect(vec2 uv, float bend) {
  float t = u_time;
  vec2 p = drift(uv);
  float frequency = 3.0 + 8.0 * u_complexity;
  float waves = sin(frequency * p.x + t) + sin(frequency * p.y + 1.3 * t) +
    sin(0.7 * frequency * (p.x + p.y) + 0.7 * t) + sin(0.8 * frequency * length(p) - 1.5 * t);
  return palette(clamp(0.2 * u_intensity * (waves + bend) + 0.5, 0.0, 1.0));
}

float stopNearness(vec3 color, vec3 stop) {
  vec3 gap = color - stop;
  return exp(-8.0 * dot(gap, gap));
}

void main() {
  vec2 uv = gl_FragCoord.xy / u_resolution;
  // The noise costs most by far, and hardly changes within the blur's reach.
  float bend = warp(drift(uv));
  vec3 color = effect(uv, bend);
  if (u_blur >= 0.01) {
    vec2 reach = vec2(0.02 * u_blur, 0.0);
    color = 0.4 * color + 0.15 * (effect(uv + reach.xy, bend) + effect(uv - reach.xy, bend) +
      effect(uv + reach.yx, bend) + effect(uv - reach.yx, bend));
  }
  color = pow(color, vec3(1.3));

  float edge = min(min(uv.x, 1.0 - uv.x), min(uv.y, 1.0 - uv.y));
  float range = 40.0 / min(u_resolution.x, u_resolution.y) * (1.0 + 3.0 * u_vignette);
  float inside = smoothstep(0.0, 1.0, edge * edge / (range * range));
  color *= mix(1.0, inside, u_vignette * u_vigOpacity);

  float alpha = (u_alpha1 + u_alpha2 + u_alpha3 + u_alpha4 + u_alpha5) / 5.0;
  if (alpha < 0.999) {
    float q1 = stopNearness(color, u_color1);
    float q2 = stopNearness(color, u_color2);
    float q3 = stopNearness(color, u_color3);
    float q4 = stopNearness(color, u_color4);
    float q5 = stopNearness(color, u_color5);
    alpha = (q1 * u_alpha1 + q2 * u_alpha2 + q3 * u_alpha3 + q4 * u_alpha4 + q5 * u_alpha5) /
      (q1 + q2 + q3 + q4 + q5 + 0.0001);
  }

  // Named here so that every driver keeps them among the uniforms.
  float spare = 0.0 * (u_softness + u_shape + u_color6.r + u_color7.r + u_alpha6 + u_alpha7);
  gl_FragColor = vec4(color + spare, alpha * u_shaderOpacity);
}
`;

/**
 * The buffer is kept so that the owner can delete it together with the program. The map has no
 * entry for a uniform without a location, so readers must fall back to null.
 */
export interface RingFxProgram {
  readonly program: WebGLProgram;
  readonly buffer: WebGLBuffer;
  readonly uniforms: ReadonlyMap<string, WebGLUniformLocation>;
}

function compileShader(gl: WebGLRenderingContext, type: number, source: string): WebGLShader {
  const shader = gl.createShader(type);
  if (!shader) throw new Error('ring-fx: gl.createShader returned null');
  gl.shaderSource(shader, source);
  gl.compileShader(shader);
  if (gl.getShaderParameter(shader, gl.COMPILE_STATUS)) return shader;
  // The log has to be read before the shader is deleted, as it goes with it.
  const log = gl.getShaderInfoLog(shader) || '(no info log)';
  gl.deleteShader(shader);
  throw new Error(`ring-fx: shader compile failed: ${log}`);
}

export function buildRingFxProgram(gl: WebGLRenderingContext): RingFxProgram {
  const stages = [
    compileShader(gl, gl.VERTEX_SHADER, RING_FX_VERTEX_SHADER),
    compileShader(gl, gl.FRAGMENT_SHADER, RING_FX_FRAGMENT_SHADER),
  ];
  const program = gl.createProgram();
  if (!program) throw new Error('ring-fx: gl.createProgram returned null');
  for (const stage of stages) gl.attachShader(program, stage);
  gl.linkProgram(program);
  // Shaders that are still attached are only marked here, and WebGL frees them once the program
  // itself is deleted. That leaves the program as the one object to clean up later.
  for (const stage of stages) gl.deleteShader(stage);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    const log = gl.getProgramInfoLog(program) || '(no info log)';
    gl.deleteProgram(program);
    throw new Error(`ring-fx: program link failed: ${log}`);
  }

  const buffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  // Two triangles cover clip space from -1 to 1: the first takes the lower left, lower right and
  // upper left corners, the second the upper left, lower right and upper right. That makes six
  // vertices, the count that the draw call must ask for.
  gl.bufferData(
    gl.ARRAY_BUFFER,
    new Float32Array([-1, -1, 1, -1, -1, 1, -1, 1, 1, -1, 1, 1]),
    gl.STATIC_DRAW,
  );
  const position = gl.getAttribLocation(program, 'a_position');
  gl.enableVertexAttribArray(position);
  // The pointer remembers whichever buffer is bound at this moment, so the bind above must come
  // first. Each vertex is two floats, and a stride of 0 means they are tightly packed.
  gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0);
  // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's, not React's
  gl.useProgram(program);

  const uniforms = new Map<string, WebGLUniformLocation>();
  for (const name of RING_FX_UNIFORMS) {
    const location = gl.getUniformLocation(program, name);
    // A driver may remove a uniform that has no effect on the result, and its location is then
    // null. That is no error.
    if (location) uniforms.set(name, location);
  }
  return { program, buffer, uniforms };
}

/** Hands a preset to the program; uniforms that the driver dropped are passed over. */
export function uploadRingFxPresetUniforms(
  { gl, uniforms }: { gl: WebGLRenderingContext; uniforms: RingFxProgram['uniforms'] },
  preset: RingFxPresetMode,
): void {
  // WebGL silently ignores a value sent to a null location, so dropped uniforms need no check of
  // their own.
  const at = (name: string) => uniforms.get(name) ?? null;
  // The surface keeps the size it was created with, so sending the resolution along with a preset
  // is enough.
  gl.uniform2f(at('u_resolution'), gl.drawingBufferWidth, gl.drawingBufferHeight);
  // Stops count from 1 and the preset's arrays from 0: u_color1 takes colors[0] and u_color7 takes
  // colors[6]. Both arrays therefore need seven entries.
  for (const [index, stop] of STOPS.entries()) {
    gl.uniform3fv(at(`u_color${stop}`), hexToUnitRgb(preset.colors[index]!));
    gl.uniform1f(at(`u_alpha${stop}`), preset.alphas[index]!);
  }
  // Whatever is left in factors goes out as a single float under its own key with u_ in front, so
  // a new numeric preset field also needs that name in the list and in the shader. Speed is held
  // back because the render loop multiplies the time by it.
  const { colors: _colors, alphas: _alphas, speed: _speed, direction, ...factors } = preset;
  // Presets give degrees, while the shader's cos and sin take radians. At 90 the value is about
  // 1.571, so the pattern's plane shifts along y alone, by 0.15 for each unit of u_time.
  gl.uniform1f(at('u_direction'), (direction * Math.PI) / 180);
  for (const [name, value] of Object.entries(factors)) gl.uniform1f(at(`u_${name}`), value);
}
