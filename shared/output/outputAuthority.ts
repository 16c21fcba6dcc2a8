/** Who renders what is shown: the main window itself, or the output stage in the output helper. */
export const OUTPUT_AUTHORITY_MODES = Object.freeze({
  localPresented: 'local-presented',
  outputStageAuthoritative: 'output-stage-authoritative',
} as const);
export type OutputAuthorityMode = (typeof OUTPUT_AUTHORITY_MODES)[keyof typeof OUTPUT_AUTHORITY_MODES];

/** The one authority mode that asks for the output helper. */
export const AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE = OUTPUT_AUTHORITY_MODES.outputStageAuthoritative;

/** The process that holds the authority. */
export type RuntimeAuthorityHost = 'main-window' | 'main-process' | 'helper-process';

export type AuthoritativeSessionMode = 'none' | 'external-helper';

export function resolveAuthoritativeSessionMode(
  options: { readonly authorityMode?: unknown } | null = null,
): AuthoritativeSessionMode {
  return options?.authorityMode === AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE ? 'external-helper' : 'none';
}

export function isExternalHelperSessionRequested(
  options: { readonly authorityMode?: unknown } | null = null,
): boolean {
  return resolveAuthoritativeSessionMode(options) === 'external-helper';
}
