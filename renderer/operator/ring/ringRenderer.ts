import {
  RING_FX_PRESETS,
  type RingFxPresetMode,
  type RingFxPresetName,
  type RingFxThemeMode,
} from './ringPresets';
import { buildRingFxProgram, type RingFxProgram, uploadRingFxPresetUniforms } from './ringShader';

/** Edge of the square in which the pattern is drawn for all rings, in CSS px. */
const SURFACE_CSS_PX = 96;
const MAX_SURFACE_RATIO = 2;
export const RING_FRAME_GAP_MS = 66;
/** Reading pixels back holds the GPU up. */
const READBACK_GAP_MS = 1500;
/** How far around what a ring shows its samples may reach, in surface pixels. */
const SAMPLE_MARGIN = 4;
/** A ring of this size shows the whole surface when its shader scale is 1. */
const REFERENCE_FRAME = { width: 140, height: 40 };

export type RingFxKind = 'pill' | 'circle';

const KIND_DEFAULTS = {
  pill: { ringCssPx: 1, shaderScale: 1.6 },
  circle: { ringCssPx: 2, shaderScale: 1.3 },
};

/** One ring of the page: its canvas, and how the shared pattern lies in it. */
export interface RingFxInstance {
  readonly canvas: HTMLCanvasElement;
  readonly ctx: CanvasRenderingContext2D;
  cssWidth: number;
  cssHeight: number;
  cornerRadius: number;
  kind: RingFxKind;
  ringCssPx: number;
  shaderScale: number;
  opacityMul: number;
  visible: boolean;
  /** A paused ring keeps its last picture. */
  paused: boolean;
  everCopied: boolean;
  dpr: number;
  scale: number;
  onAfterFrame?: (() => void) | undefined;
  onFirstCopy?: (() => void) | undefined;
}

type RingFxPatch = Partial<
  Pick<
    RingFxInstance,
    | 'cssWidth'
    | 'cssHeight'
    | 'cornerRadius'
    | 'scale'
    | 'kind'
    | 'shaderScale'
    | 'ringCssPx'
    | 'opacityMul'
    | 'paused'
  >
>;

type RingFxRegistration = RingFxPatch &
  Pick<
    RingFxInstance,
    'cssWidth' | 'cssHeight' | 'cornerRadius' | 'kind' | 'onAfterFrame' | 'onFirstCopy'
  > & {
    readonly hostCanvas: HTMLCanvasElement;
  };

/** What all rings of the page share: one small surface on the GPU, its program, and one loop. */
interface RingFxContext extends RingFxProgram {
  readonly glCanvas: OffscreenCanvas | HTMLCanvasElement;
  readonly gl: WebGLRenderingContext;
  preset: RingFxPresetMode;
  presetDirty: boolean;
  contextLost: boolean;
  frameBitmap: ImageBitmap | null;
  readonly startMs: number;
  rafId: number;
  readonly instances: Set<RingFxInstance>;
  /** Rings with a highlight, which take turns to have it painted. */
  readonly glowQueue: RingFxInstance[];
  glowIdx: number;
  readonly glowPixels: Uint8Array;
  readbackMs: number;
}

type GlowPainter = (instance: RingFxInstance, now: number) => void;

let context: RingFxContext | null = null;
let lastRenderMs = 0;
let paintGlow: GlowPainter | null = null;

function createSurface(size: number): Pick<RingFxContext, 'glCanvas' | 'gl'> {
  const attributes = { alpha: true, premultipliedAlpha: false, antialias: false };
  if (typeof OffscreenCanvas !== 'undefined') {
    const glCanvas = new OffscreenCanvas(size, size);
    const gl = glCanvas.getContext('webgl', attributes);
    if (gl) return { glCanvas, gl };
  } else {
    const glCanvas = document.createElement('canvas');
    glCanvas.width = size;
    glCanvas.height = size;
    const lasting = { ...attributes, preserveDrawingBuffer: true };
    const gl = glCanvas.getContext('webgl', lasting) ?? glCanvas.getContext('experimental-webgl', lasting);
    if (gl) return { glCanvas, gl: gl as WebGLRenderingContext };
  }
  throw new Error('ring-fx: WebGL not supported');
}

function dropSurface(gl: WebGLRenderingContext): void {
  gl.getExtension('WEBGL_lose_context')?.loseContext();
}

export function ensureRingFxContext(): RingFxContext {
  if (context) return context;
  const size = Math.round(SURFACE_CSS_PX * Math.min(MAX_SURFACE_RATIO, devicePixelRatio || 1));
  const { glCanvas, gl } = createSurface(size);
  let program: RingFxProgram;
  try {
    program = buildRingFxProgram(gl);
  } catch (error) {
    dropSurface(gl);
    throw error;
  }
  const created: RingFxContext = {
    ...program,
    glCanvas,
    gl,
    preset: RING_FX_PRESETS.chromatic.modes.dark,
    presetDirty: true,
    contextLost: false,
    frameBitmap: null,
    startMs: performance.now(),
    rafId: 0,
    instances: new Set(),
    glowQueue: [],
    glowIdx: 0,
    glowPixels: new Uint8Array(size * size * 4),
    readbackMs: Number.NEGATIVE_INFINITY,
  };
  // The element's own listener types don't fit a canvas that may be either kind.
  const surface: EventTarget = glCanvas;
  surface.addEventListener('webglcontextlost', (event) => {
    if (context !== created) return;
    event.preventDefault();
    created.contextLost = true;
  });
  surface.addEventListener('webglcontextrestored', () => {
    if (context !== created) return;
    Object.assign(created, buildRingFxProgram(gl), { presetDirty: true, contextLost: false });
    startLoop();
  });
  context = created;
  return created;
}

function disposeContext(): void {
  if (!context) return;
  const { frameBitmap, gl, buffer, program } = context;
  stopLoop();
  context = null;
  frameBitmap?.close();
  gl.deleteBuffer(buffer);
  gl.deleteProgram(program);
  dropSurface(gl);
}

function startLoop(): void {
  if (!context || context.contextLost || context.rafId !== 0 || context.instances.size === 0) return;
  context.rafId = requestAnimationFrame(runFrame);
}

function stopLoop(): void {
  if (!context) return;
  cancelAnimationFrame(context.rafId);
  context.rafId = 0;
}

document.addEventListener('visibilitychange', () => (document.hidden ? stopLoop() : startLoop()));

const wantsFrame = ({ visible, paused, everCopied }: RingFxInstance) => visible && !(paused && everCopied);

function runFrame(now: number): void {
  if (!context) return;
  context.rafId = 0;
  if (context.contextLost || ![...context.instances].some(wantsFrame)) return;
  context.rafId = requestAnimationFrame(runFrame);
  if (now - lastRenderMs < RING_FRAME_GAP_MS) return;
  lastRenderMs = now;

  drawPattern(context, now);
  // The event that tells of a loss comes later.
  if (context.gl.isContextLost()) {
    stopLoop();
    return;
  }
  if (context.glCanvas instanceof HTMLCanvasElement === false) {
    // The picture leaves the surface with its transfer, so whoever wants to read it comes first.
    if (context.glowQueue.length > 0) readBack(context);
    context.frameBitmap?.close();
    context.frameBitmap = context.glCanvas.transferToImageBitmap();
  }
  for (const instance of context.instances) if (wantsFrame(instance)) copyFrame(context, instance);
  paintNextGlow(context, now);
}

function drawPattern(shared: RingFxContext, now: number): void {
  const { gl, uniforms, preset, startMs, presetDirty } = shared;
  gl.viewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
  limitDrawing(shared);
  gl.clearColor(0, 0, 0, 0);
  gl.clear(gl.COLOR_BUFFER_BIT);
  if (presetDirty) {
    uploadRingFxPresetUniforms({ gl, uniforms }, preset);
    shared.presetDirty = false;
  }
  gl.uniform1f(uniforms.get('u_time') ?? null, ((now - startMs) / 1000) * preset.speed);
  gl.drawArrays(gl.TRIANGLES, 0, 6);
}

/** How much of the surface a ring shows, in surface pixels from the top left; reused from call to call. */
const crop = { left: 0, top: 0, width: 0, height: 0 };

function placeCrop({ glCanvas }: RingFxContext, { cssWidth, cssHeight, shaderScale }: RingFxInstance) {
  const { width, height } = glCanvas;
  crop.width = Math.min(width, ((width / REFERENCE_FRAME.width) * cssWidth) / shaderScale);
  crop.height = Math.min(height, ((height / REFERENCE_FRAME.height) * cssHeight) / shaderScale);
  crop.left = (width - crop.width) / 2;
  crop.top = (height - crop.height) / 2;
  return crop;
}

/** Where a GPU is missing every pixel counts: only those are drawn that some ring shows or samples. */
function limitDrawing(shared: RingFxContext): void {
  const { gl, glCanvas, instances } = shared;
  let { width: left, height: top } = glCanvas;
  for (const instance of instances) {
    const shown = placeCrop(shared, instance);
    left = Math.min(left, Math.floor(shown.left) - SAMPLE_MARGIN);
    top = Math.min(top, Math.floor(shown.top) - SAMPLE_MARGIN);
  }
  gl.enable(gl.SCISSOR_TEST);
  gl.scissor(left, top, glCanvas.width - 2 * left, glCanvas.height - 2 * top);
}

function copyFrame(shared: RingFxContext, instance: RingFxInstance): void {
  const { ctx, canvas, dpr, cornerRadius, ringCssPx } = instance;
  const { left, top, width, height } = placeCrop(shared, instance);
  ctx.clearRect(0, 0, canvas.width, canvas.height);
  ctx.globalAlpha = instance.opacityMul;
  const frame = shared.frameBitmap ?? shared.glCanvas;
  ctx.drawImage(frame, left, top, width, height, 0, 0, canvas.width, canvas.height);
  ctx.globalAlpha = 1;

  const inset = ringCssPx * dpr;
  const radius = Math.max(0, (cornerRadius - ringCssPx) * dpr);
  ctx.globalCompositeOperation = 'destination-out';
  ctx.beginPath();
  ctx.roundRect(
    inset,
    inset,
    Math.max(0, canvas.width - 2 * inset),
    Math.max(0, canvas.height - 2 * inset),
    radius,
  );
  ctx.fill();
  ctx.globalCompositeOperation = 'source-over';

  instance.everCopied = true;
  const { onFirstCopy } = instance;
  instance.onFirstCopy = undefined;
  onFirstCopy?.();
  instance.onAfterFrame?.();
}

function paintNextGlow(shared: RingFxContext, now: number): void {
  const { glowQueue } = shared;
  if (!paintGlow || glowQueue.length === 0) return;
  if (shared.glowIdx >= glowQueue.length) shared.glowIdx = 0;
  const next = glowQueue[shared.glowIdx]!;
  shared.glowIdx++;
  if (next.visible && !next.paused) paintGlow(next, now);
}

function sizeCanvas(instance: RingFxInstance): void {
  const { canvas, cssWidth, cssHeight } = instance;
  instance.dpr = devicePixelRatio || 1;
  const width = Math.max(1, Math.round(cssWidth * instance.dpr));
  const height = Math.max(1, Math.round(cssHeight * instance.dpr));
  // Any assignment clears the canvas.
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

function defaultsOf(kind: RingFxKind, scale: number) {
  const { ringCssPx, shaderScale } = KIND_DEFAULTS[kind];
  return { ringCssPx: ringCssPx * scale, shaderScale: shaderScale * scale };
}

export function registerRingFxInstance(options: RingFxRegistration): RingFxInstance {
  const {
    hostCanvas,
    kind,
    scale = 1,
    cssWidth,
    cssHeight,
    cornerRadius,
    onAfterFrame,
    onFirstCopy,
  } = options;
  const shared = ensureRingFxContext();
  const ctx = hostCanvas.getContext('2d', { alpha: true });
  if (!ctx) {
    if (shared.instances.size === 0) disposeContext();
    throw new Error('ring-fx: canvas 2D context unavailable');
  }
  const defaults = defaultsOf(kind, scale);
  const instance: RingFxInstance = {
    canvas: hostCanvas,
    ctx,
    cssWidth,
    cssHeight,
    cornerRadius,
    kind,
    ringCssPx: options.ringCssPx ?? defaults.ringCssPx,
    shaderScale: options.shaderScale ?? defaults.shaderScale,
    opacityMul: options.opacityMul ?? 1,
    visible: true,
    paused: options.paused ?? false,
    everCopied: false,
    dpr: 1,
    scale,
    onAfterFrame,
    onFirstCopy,
  };
  sizeCanvas(instance);
  shared.instances.add(instance);
  startLoop();
  return instance;
}

export function updateRingFxInstance(instance: RingFxInstance, patch: RingFxPatch): void {
  const { kind, cssWidth, cssHeight, paused } = instance;
  const isOtherKind = patch.kind !== undefined && patch.kind !== kind;
  const defaults = isOtherKind ? defaultsOf(patch.kind!, patch.scale ?? instance.scale) : {};
  Object.assign(instance, defaults, patch);
  const isResized = instance.cssWidth !== cssWidth || instance.cssHeight !== cssHeight;
  if (isResized) {
    sizeCanvas(instance);
    // A ring at rest has lost the picture that it keeps, and needs another.
    instance.everCopied = false;
  }
  if (isResized || (paused && !instance.paused)) startLoop();
}

export function unregisterRingFxInstance(instance: RingFxInstance): void {
  dequeueRingFxGlow(instance);
  context?.instances.delete(instance);
  if (context?.instances.size === 0) disposeContext();
}

export function setRingFxInstanceVisible(instance: RingFxInstance, visible: boolean): void {
  instance.visible = visible;
  if (visible) startLoop();
}

/** All rings of the page show the metal that was chosen last. */
export function setRingFxPreset(name: RingFxPresetName, theme: RingFxThemeMode): void {
  const preset = RING_FX_PRESETS[name]?.modes[theme];
  if (!preset) throw new Error(`ring-fx: unknown preset ${name} / ${theme}`);
  Object.assign(ensureRingFxContext(), { preset, presetDirty: true });
}

export function enqueueRingFxGlow(instance: RingFxInstance): void {
  if (context && !context.glowQueue.includes(instance)) context.glowQueue.push(instance);
}

function dequeueRingFxGlow(instance: RingFxInstance): void {
  const index = context?.glowQueue.indexOf(instance) ?? -1;
  if (index >= 0) context?.glowQueue.splice(index, 1);
}

export function setRingFxGlowPainter(painter: GlowPainter): void {
  paintGlow = painter;
}

function readBack(shared: RingFxContext): void {
  const { gl, glowPixels, contextLost, readbackMs } = shared;
  const now = performance.now();
  if (contextLost || now - readbackMs < READBACK_GAP_MS) return;
  shared.readbackMs = now;
  gl.readPixels(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight, gl.RGBA, gl.UNSIGNED_BYTE, glowPixels);
}

/** What a small window of the pattern looks like; reused from call to call, so copy what you keep. */
const sample = { luminance: 0, mean: { r: 255, g: 255, b: 255 }, vivid: { r: 255, g: 255, b: 255 } };

/**
 * Looks at the pattern around a point of a ring.
 * @param x in CSS px from the ring's top left, like `y`
 * @param radius of the window, in surface pixels
 */
function sampleGlow(instance: RingFxInstance, x: number, y: number, radius: number): typeof sample {
  const { mean, vivid } = sample;
  sample.luminance = 0;
  for (const color of [mean, vivid]) color.r = color.g = color.b = 255;
  if (!context) return sample;
  // Pixels that have been handed over can't be read any more; the loop reads them in time.
  if (context.glCanvas instanceof HTMLCanvasElement) readBack(context);

  const { glowPixels, glCanvas } = context;
  const { left, top, width, height } = placeCrop(context, instance);
  const column = Math.round(left + (x / instance.cssWidth) * width);
  // The GPU's rows run from the bottom.
  const row = Math.round(glCanvas.height - 1 - (top + (y / instance.cssHeight) * height));
  const reach = Math.max(1, Math.trunc(radius));
  let count = 0;
  let red = 0;
  let green = 0;
  let blue = 0;
  let bestScore = -1;
  for (let v = Math.max(0, row - reach); v <= Math.min(glCanvas.height - 1, row + reach); v++) {
    for (let u = Math.max(0, column - reach); u <= Math.min(glCanvas.width - 1, column + reach); u++) {
      const at = (v * glCanvas.width + u) * 4;
      const r = glowPixels[at]!;
      const g = glowPixels[at + 1]!;
      const b = glowPixels[at + 2]!;
      count++;
      red += r;
      green += g;
      blue += b;
      const max = Math.max(r, g, b);
      const saturation = max === 0 ? 0 : (max - Math.min(r, g, b)) / max;
      const score = saturation * (0.35 + (0.65 * max) / 255);
      if (score > bestScore) {
        bestScore = score;
        vivid.r = r;
        vivid.g = g;
        vivid.b = b;
      }
    }
  }
  if (count === 0) return sample;
  mean.r = red / count;
  mean.g = green / count;
  mean.b = blue / count;
  sample.luminance = (0.2126 * mean.r + 0.7152 * mean.g + 0.0722 * mean.b) / 255;
  return sample;
}

export const sampleGlowLuminance = (...at: Parameters<typeof sampleGlow>) => sampleGlow(...at).luminance;
export const sampleGlowColor = (...at: Parameters<typeof sampleGlow>) => sampleGlow(...at).mean;
/** The most colourful pixel of the window. */
export const sampleVividGlowColor = (...at: Parameters<typeof sampleGlow>) => sampleGlow(...at).vivid;
