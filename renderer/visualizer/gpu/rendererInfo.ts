import type { WebGPURenderer } from 'three/webgpu';
import { isRecord } from '#engine';
import { hasFastSoftwareDriver } from './softwareAdapter';

/** One failure that the GPU reported outside of any call. */
export type GpuErrorRecord = {
  readonly kind: 'uncaptured-error' | 'error-scope-rejected' | 'device-lost';
  readonly api: string | null;
  readonly type: string | null;
  readonly message: string;
  readonly reason: string | null;
};

/** What the page's renderer turned out to be, or why there is none. */
export type RendererInfo = {
  readonly forceWebGLFallbackTest: boolean;
  readonly backendType: 'webgl' | 'webgpu' | null;
  /** The backend's class name. */
  readonly backend: string | null;
  /** Whether WebGPU can't draw; WebGL2 may also be chosen because it is faster. */
  readonly isFallback: boolean;
  readonly error: string | null;
  /** Oldest first. */
  readonly gpuErrors: readonly GpuErrorRecord[];
};

const GPU_ERROR_HISTORY_LIMIT = 8;
export const RENDERER_INFO_CHANGE_EVENT = '__tessel-renderer-info-change';

const DEFAULT_GPU_ERROR_MESSAGE = 'Unknown GPU error';

type RendererGlobals = {
  __tesselRendererInfo?: RendererInfo;
  __tesselAuditSnapshot?: unknown;
  __tesselSupportProbe?: unknown;
};

function readGlobals(): RendererGlobals | null {
  return typeof window === 'undefined' ? null : (window as unknown as RendererGlobals);
}

function readText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

export function readClassName(value: unknown): string | null {
  return typeof value === 'object' && value !== null ? readText(value.constructor?.name) : null;
}

/** The never-empty text of whatever a GPU reported. */
export function readGpuErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : (error ?? '');
  return String(message) || DEFAULT_GPU_ERROR_MESSAGE;
}

export function buildGpuErrorRecord(kind: GpuErrorRecord['kind'], event: unknown): GpuErrorRecord {
  const raw = isRecord(event) ? event : {};
  const wrapped = raw['error'];
  const error = wrapped ?? event;
  const named = wrapped !== undefined || event instanceof Error ? readClassName(error) : null;
  const message = isRecord(error) && 'message' in error ? error['message'] : error;
  return {
    kind,
    api: typeof raw['api'] === 'string' ? raw['api'] : null,
    type: readText(raw['type']) ?? named,
    message: readGpuErrorMessage(message),
    reason: readText(raw['reason']),
  };
}

function isWebGlBackend(renderer: WebGPURenderer): boolean {
  return (renderer.backend as { isWebGLBackend?: boolean }).isWebGLBackend === true;
}

export function readRendererBackend(renderer: WebGPURenderer | { isWebGLRenderer: true }) {
  return 'isWebGLRenderer' in renderer || isWebGlBackend(renderer) ? 'webgl2' : 'webgpu';
}

function publishRendererInfo(info: RendererInfo): void {
  const globals = readGlobals();
  if (!globals) return;
  globals.__tesselRendererInfo = info;
  window.dispatchEvent(new CustomEvent(RENDERER_INFO_CHANGE_EVENT, { detail: info }));
}

function readRendererGpuErrors(): readonly GpuErrorRecord[] {
  const errors = readGlobals()?.__tesselRendererInfo?.gpuErrors;
  return Array.isArray(errors) ? errors : [];
}

function buildRendererInfo(
  renderer: WebGPURenderer,
  forceWebGLFallbackTest: boolean,
  error: unknown,
): RendererInfo {
  const gpuErrors = readRendererGpuErrors();
  if (error) {
    return {
      forceWebGLFallbackTest,
      backendType: null,
      backend: null,
      isFallback: forceWebGLFallbackTest,
      error: String(error),
      gpuErrors,
    };
  }
  const isWebGl = isWebGlBackend(renderer);
  return {
    forceWebGLFallbackTest,
    backendType: isWebGl ? 'webgl' : 'webgpu',
    backend: readClassName(renderer.backend),
    isFallback: isWebGl && !hasFastSoftwareDriver(),
    error: null,
    gpuErrors,
  };
}

export function reportRendererInfo(renderer: WebGPURenderer, forceWebGL: boolean, error: unknown): void {
  publishRendererInfo(buildRendererInfo(renderer, forceWebGL, error));
}

/** Says that there is nothing to draw with, so that no renderer will be created. */
export function reportMissingRenderer(reason: string): void {
  publishRendererInfo({
    forceWebGLFallbackTest: false,
    backendType: null,
    backend: null,
    isFallback: true,
    error: reason,
    gpuErrors: readRendererGpuErrors(),
  });
}

export function appendRendererGpuError(
  renderer: WebGPURenderer,
  forceWebGL: boolean,
  record: GpuErrorRecord,
): void {
  const published = readGlobals()?.__tesselRendererInfo ?? buildRendererInfo(renderer, forceWebGL, null);
  const gpuErrors = [...readRendererGpuErrors(), record].slice(-GPU_ERROR_HISTORY_LIMIT);
  publishRendererInfo({ ...published, gpuErrors });
}

export function clearRendererGlobals(): void {
  const globals = readGlobals();
  if (!globals) return;
  delete globals.__tesselRendererInfo;
  window.dispatchEvent(new CustomEvent(RENDERER_INFO_CHANGE_EVENT, { detail: null }));
  delete globals.__tesselAuditSnapshot;
  delete globals.__tesselSupportProbe;
}
