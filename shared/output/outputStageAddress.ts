// A page that renders the program learns its role from the query of its own address.

export const OUTPUT_STAGE_SINK_SEARCH_PARAM = 'outputSink';
export const OUTPUT_STAGE_SINK_SYPHON = 'syphon';
export const OUTPUT_STAGE_SINK_NDI = 'ndi';
export const OUTPUT_STAGE_SINK_SPOUT = 'spout';

export const OUTPUT_STAGE_HOST_SEARCH_PARAM = 'outputHost';
export const OUTPUT_STAGE_HOST_AUTHORITATIVE_RENDER = 'authoritative-render-host';

export const OUTPUT_STAGE_RENDERER_SEARCH_PARAM = 'outputRenderer';
export const OUTPUT_STAGE_RENDERER_WEBGPU = 'webgpu';
export const OUTPUT_STAGE_RENDERER_WEBGL = 'webgl';

export const OUTPUT_STAGE_SURFACE_SEARCH_PARAM = 'outputSurface';
export const OUTPUT_STAGE_SURFACE_DISPLAY = 'display';
export const OUTPUT_STAGE_SURFACE_TRANSPORT = 'transport';

/**
 * These unions repeat the constants above by hand, so a new sink needs its constant, its place
 * here and its entry in the supported list.
 */
export type OutputSink = 'syphon' | 'ndi' | 'spout';
type OutputStageHost = 'authoritative-render-host';
export type OutputStageRenderer = 'webgpu' | 'webgl';
/** Whether the stage's window is shown, or only feeds a frame transport. */
type OutputStageSurface = 'display' | 'transport';

export const SUPPORTED_OUTPUT_SINKS: readonly OutputSink[] = Object.freeze([
  OUTPUT_STAGE_SINK_SYPHON,
  OUTPUT_STAGE_SINK_NDI,
  OUTPUT_STAGE_SINK_SPOUT,
]);
export const SUPPORTED_OUTPUT_STAGE_HOSTS: readonly OutputStageHost[] = Object.freeze([
  OUTPUT_STAGE_HOST_AUTHORITATIVE_RENDER,
]);

/**
 * Typed as sets of unknown so that `has` accepts unchecked input without a cast.
 */
export const VALID_OUTPUT_SINKS: ReadonlySet<unknown> = new Set(SUPPORTED_OUTPUT_SINKS);
export const VALID_OUTPUT_STAGE_HOSTS: ReadonlySet<unknown> = new Set(SUPPORTED_OUTPUT_STAGE_HOSTS);
export const VALID_OUTPUT_STAGE_RENDERERS: ReadonlySet<unknown> = new Set([
  OUTPUT_STAGE_RENDERER_WEBGPU,
  OUTPUT_STAGE_RENDERER_WEBGL,
]);
export const VALID_OUTPUT_STAGE_SURFACES: ReadonlySet<unknown> = new Set([
  OUTPUT_STAGE_SURFACE_DISPLAY,
  OUTPUT_STAGE_SURFACE_TRANSPORT,
]);

/**
 * Membership is exact, without trimming or change of case: 'Spout' is refused.
 */
export function isSupportedOutputSink(value: unknown): value is OutputSink {
  return VALID_OUTPUT_SINKS.has(value);
}

export function isSupportedOutputStageHost(value: unknown): value is OutputStageHost {
  return VALID_OUTPUT_STAGE_HOSTS.has(value);
}

export function isSupportedOutputStageRenderer(value: unknown): value is OutputStageRenderer {
  return VALID_OUTPUT_STAGE_RENDERERS.has(value);
}

/** The supported sinks of a list, each once, in the order in which they first stand there. */
export function normalizeOutputSinkList(value: unknown): OutputSink[] {
  // Anything but an array gives an empty list, even a lone 'syphon'. The result is a new array, so
  // changing it leaves the input alone.
  return Array.isArray(value) ? [...new Set(value.filter(isSupportedOutputSink))] : [];
}

export function isOutputSinkEnabled(enabledSinks: unknown, sink: unknown): boolean {
  // The cast lets `includes` take an unknown value. An unsupported sink is never enabled, even if
  // the list names it, because normalising has dropped it by then.
  return (normalizeOutputSinkList(enabledSinks) as unknown[]).includes(sink);
}

function parseAddress(input: unknown): URL | null {
  // The caller's own object is returned, not a copy, so whoever writes to the result changes it
  // for the caller too.
  if (input instanceof URL) return input;
  try {
    // A relative address, or null turned into the text 'null', makes the constructor throw and
    // ends as null.
    return new URL(String(input));
  } catch {
    return null;
  }
}

/**
 * Nothing ties `Role` to `valid`: each caller must pass the set that belongs to its return type,
 * since the cast below trusts it.
 */
function readRole<Role extends string>(
  address: unknown,
  searchParam: string,
  valid: ReadonlySet<unknown>,
): Role | null {
  // `get` gives the first of repeated parameters, or null if there is none; an unreadable address
  // gives undefined. Neither null nor undefined is in a valid set, so both cases end as null.
  const value = parseAddress(address)?.searchParams.get(searchParam);
  return valid.has(value) ? (value as Role) : null;
}

export function getOutputStageSinkFromUrl(address: unknown): OutputSink | null {
  return readRole(address, OUTPUT_STAGE_SINK_SEARCH_PARAM, VALID_OUTPUT_SINKS);
}

export function getOutputStageRendererFromUrl(address: unknown): OutputStageRenderer | null {
  return readRole(address, OUTPUT_STAGE_RENDERER_SEARCH_PARAM, VALID_OUTPUT_STAGE_RENDERERS);
}

export function getOutputStageSurfaceFromUrl(address: unknown): OutputStageSurface | null {
  return readRole(address, OUTPUT_STAGE_SURFACE_SEARCH_PARAM, VALID_OUTPUT_STAGE_SURFACES);
}

/** Writes a role into an address. What is absent or unsupported is taken out of it. */
export function buildOutputStageUrl(
  baseHref: string,
  {
    sink = null,
    host = null,
    renderer = null,
    surface = null,
  }: {
    sink?: string | null;
    host?: string | null;
    renderer?: string | null;
    surface?: string | null;
  } = {},
): string | null {
  // Going through text yields a fresh URL, so the edits below cannot reach an object that the
  // caller still holds.
  const address = parseAddress(String(baseHref));
  if (!address) return null;
  // This order is the order in which new parameters are appended, so the same role written into
  // the same address gives the same text.
  const roles = [
    [OUTPUT_STAGE_SINK_SEARCH_PARAM, sink, VALID_OUTPUT_SINKS],
    [OUTPUT_STAGE_HOST_SEARCH_PARAM, host, VALID_OUTPUT_STAGE_HOSTS],
    [OUTPUT_STAGE_RENDERER_SEARCH_PARAM, renderer, VALID_OUTPUT_STAGE_RENDERERS],
    [OUTPUT_STAGE_SURFACE_SEARCH_PARAM, surface, VALID_OUTPUT_STAGE_SURFACES],
  ] as const;
  for (const [searchParam, value, valid] of roles) {
    // `set` replaces the first occurrence in place and removes repeats, so no second value is left
    // behind. The null check is there for the type, since `has` does not narrow it.
    if (value !== null && valid.has(value)) address.searchParams.set(searchParam, value);
    else address.searchParams.delete(searchParam);
  }
  return address.href;
}
