/*
 * Finds out whether this client can draw and, if not, why. `probeWebGpuSupport` goes from the
 * cheapest question to the dearest: forced WebGL2, phone, presence of `navigator.gpu`, presence of
 * `requestAdapter`, and finally a real adapter request. Whatever the outcome, the result is put
 * together by `buildSupportProbe`, which adds the platform, the browser family and the matching
 * guidance. A renderer that fails after a good probe is described in the same shape, and
 * `canFallBackToWebGl2` tells which failures WebGL2 can make up for.
 */
import { isRecord } from '#engine';
import {
  type BrowserFamily,
  type ClientNavigator,
  type ClientPlatform,
  detectBrowserFamily,
  detectClientPlatform,
  isMobileClient,
} from '../../page/clientPlatform';
import { selectWebGpuGuidance, type WebGpuFailureCode, type WebGpuGuidance } from './webGpuGuidance';

/** What was found when the page asked whether this client can draw at all. */
export interface WebGpuSupportProbe {
  readonly status: 'supported' | 'unsupported';
  readonly failureCode: WebGpuFailureCode | null;
  readonly platform: ClientPlatform;
  readonly browserFamily: BrowserFamily;
  /**
   * The bare message of what was thrown; null when the fault was found without an error.
   */
  readonly rawError: string | null;
  /** Plain sentences for a support request. */
  readonly diagnostics: readonly string[];
  readonly guidance: WebGpuGuidance | null;
}

/**
 * `gpu` is typed as unknown so that its shape must be checked before use, as a browser may lack it
 * or offer it without `requestAdapter`.
 */
type ProbedNavigator = ClientNavigator & { readonly gpu?: unknown };

type ProbeFindings = {
  status: WebGpuSupportProbe['status'];
  failureCode?: WebGpuFailureCode | null;
  navigatorObject: ClientNavigator;
  rawError?: string | null;
  diagnostics?: readonly string[];
};

/** Without WebAssembly, a browser's lockdown mode has probably taken the rest as well. */
const isLockdownSuspected = (): boolean => typeof WebAssembly === 'undefined';

/** What keeps WebGL2 from drawing the picture; null where it can. */
function findWebGl2Fault(): string | null {
  let context: WebGL2RenderingContext | null = null;
  try {
    // Uses a canvas of its own that is never attached to the page: a canvas that has given out one
    // kind of context can't give another, so the real one must stay untouched.
    context = document.createElement('canvas').getContext('webgl2');
  } catch {
    // As good as none.
  }
  if (!context) return '`canvas.getContext("webgl2")` returned no context.';
  // Must be asked before the context is given up, since a lost context returns null for its
  // extensions and would look unable to draw floats.
  const drawsFloats = context.getExtension('EXT_color_buffer_float') !== null;
  // A page may hold only a few contexts at a time.
  context.getExtension('WEBGL_lose_context')?.loseContext();
  return drawsFloats ? null : 'WebGL2 cannot draw into float textures here.';
}

export function buildSupportProbe({
  status,
  failureCode = null,
  navigatorObject,
  rawError = null,
  diagnostics = [],
}: ProbeFindings): WebGpuSupportProbe {
  const platform = detectClientPlatform(navigatorObject);
  const browserFamily = detectBrowserFamily(navigatorObject);
  // Read from the running page, not from `navigatorObject`; a navigator passed in by a caller
  // doesn't change it.
  const lockdownSuspected = isLockdownSuspected();
  const guidance = selectWebGpuGuidance({ failureCode, platform, browserFamily, lockdownSuspected });
  // The freeze is shallow: it covers the probe's own fields, not the arrays and guidance they
  // point to.
  return Object.freeze({ status, failureCode, platform, browserFamily, rawError, diagnostics, guidance });
}

const buildUnsupportedProbe = (
  findings: Omit<ProbeFindings, 'status'> & { failureCode: WebGpuFailureCode },
): WebGpuSupportProbe => buildSupportProbe({ ...findings, status: 'unsupported' });

export const buildMobileUnsupportedProbe = (navigatorObject: ClientNavigator): WebGpuSupportProbe =>
  buildUnsupportedProbe({
    failureCode: 'mobile-unsupported',
    navigatorObject,
    diagnostics: ['Mobile browsers are currently treated as unsupported.'],
  });

const readProbeErrorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);

export function buildRendererInitFailureProbe(error: unknown): WebGpuSupportProbe {
  // A wrapped error says more in its cause. `new Error('init failed', { cause: new Error('no
  // device') })` yields 'no device'; without a cause the error speaks for itself. Only one level
  // is unwrapped.
  const cause = error instanceof Error ? (error.cause ?? error) : error;
  const rawError = readProbeErrorMessage(cause);
  return buildUnsupportedProbe({
    failureCode: 'renderer-init-error',
    navigatorObject: navigator,
    rawError,
    diagnostics: [`WebGPURenderer.init() failed: ${rawError}`],
  });
}

function describeWebAudio(): string[] {
  // The describing helpers return lists so that callers can spread them; an empty list adds no
  // sentence.
  if ('AudioContext' in globalThis || 'webkitAudioContext' in globalThis) return [];
  return ['The Web Audio API is also missing, so the demo has no analysis source.'];
}

function describeSecureContext(): string[] {
  // Where the flag doesn't exist, nothing is claimed either way.
  if (typeof globalThis.isSecureContext !== 'boolean') return [];
  if (globalThis.isSecureContext) return ['Secure context: yes.'];
  return ['Secure context: no.', 'WebGPU is only exposed in secure contexts such as HTTPS or localhost.'];
}

function describeWebAssembly(): string[] {
  if (!isLockdownSuspected()) return [];
  return ["`WebAssembly` is also missing; Safari's Lockdown Mode removes both WebGPU and WebAssembly."];
}

function probeWebGl2(navigatorObject: ClientNavigator): WebGpuSupportProbe {
  const fault = findWebGl2Fault();
  if (!fault) return buildSupportProbe({ status: 'supported', navigatorObject });
  return buildUnsupportedProbe({
    failureCode: 'webgl2-missing',
    navigatorObject,
    diagnostics: [fault, ...describeWebAudio(), ...describeWebAssembly()],
  });
}

/** Asks for what the renderer will need: a WebGPU adapter, or a WebGL2 context when that is forced. Never rejects. */
export async function probeWebGpuSupport(
  forceWebGL: boolean,
  navigatorObject: ProbedNavigator = navigator,
): Promise<WebGpuSupportProbe> {
  // Comes before the phone check, so a phone with a working WebGL2 context counts as supported
  // when WebGL2 is forced.
  if (forceWebGL) return probeWebGl2(navigatorObject);
  if (isMobileClient(navigatorObject)) return buildMobileUnsupportedProbe(navigatorObject);

  const { gpu } = navigatorObject;
  if (!isRecord(gpu)) {
    return buildUnsupportedProbe({
      failureCode: 'gpu-missing',
      navigatorObject,
      diagnostics: [
        '`navigator.gpu` is not available in this browser.',
        ...describeSecureContext(),
        ...describeWebAssembly(),
      ],
    });
  }
  if (typeof gpu.requestAdapter !== 'function') {
    return buildUnsupportedProbe({
      failureCode: 'request-adapter-missing',
      navigatorObject,
      diagnostics: ['`navigator.gpu.requestAdapter` is not available in this browser.'],
    });
  }
  try {
    // Awaited inside the `try`, so a rejected request ends up in the catch below just like a
    // direct throw. The adapter is let go; the probe records only that there was one.
    if (await gpu.requestAdapter()) return buildSupportProbe({ status: 'supported', navigatorObject });
    return buildUnsupportedProbe({
      failureCode: 'adapter-null',
      navigatorObject,
      diagnostics: ['`navigator.gpu.requestAdapter()` returned `null`.'],
    });
  } catch (error) {
    const rawError = readProbeErrorMessage(error);
    // Browsers give the reason only as text, hence the search: 'GPU is BLOCKLISTED' becomes
    // 'adapter-blocklisted', 'no luck' becomes 'adapter-error'.
    return buildUnsupportedProbe({
      failureCode: /blocklist/i.test(rawError) ? 'adapter-blocklisted' : 'adapter-error',
      navigatorObject,
      rawError,
      diagnostics: [`\`navigator.gpu.requestAdapter()\` failed: ${rawError}`],
    });
  }
}

/**
 * Codes after which WebGL2 is worth trying. 'webgl2-missing', 'mobile-unsupported' and
 * 'renderer-init-error' are left out, so they end on the unsupported screen. Null is in the type
 * only to let `has` take a supported probe's code; it is not in the set.
 */
const WEBGPU_MISSING: ReadonlySet<WebGpuFailureCode | null> = new Set<WebGpuFailureCode>([
  'gpu-missing',
  'request-adapter-missing',
  'adapter-null',
  'adapter-blocklisted',
  'adapter-error',
]);

/** Whether this client lacks only WebGPU, so that the picture can be drawn with WebGL2 instead. */
export const canFallBackToWebGl2 = ({ failureCode }: WebGpuSupportProbe): boolean =>
  WEBGPU_MISSING.has(failureCode) && findWebGl2Fault() === null;
