import {
  isBlockingPerformReason,
  isNativeRuntimeRequiredReason,
  normalizeStatusText,
  OUTPUT_AUTHORITY_MODES,
  type OutputAuthorityMode,
  type OutputStatus,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
} from '#shared';

/** What the window is for: to listen to music, or to lead a show. */
export type AppMode = 'listener' | 'performer';

export interface PerformSupport {
  readonly supported: boolean;
  readonly reason: string | null;
}

const SUPPORTED: PerformSupport = Object.freeze({ supported: true, reason: null });
const RENDERER_UNSUPPORTED: PerformSupport = Object.freeze({
  supported: false,
  reason: 'Perform requires the WebGPU renderer. WebGL fallback stays in Listen mode.',
});

export function resolveOutputAuthorityMode({ appMode }: { appMode: AppMode }): OutputAuthorityMode {
  return appMode === 'performer'
    ? OUTPUT_AUTHORITY_MODES.outputStageAuthoritative
    : OUTPUT_AUTHORITY_MODES.localPresented;
}

export function resolvePerformSupport({
  rendererEligible,
  status,
  appMode,
}: {
  rendererEligible: boolean;
  status: OutputStatus | null;
  appMode: AppMode;
}): PerformSupport {
  if (!rendererEligible) return RENDERER_UNSUPPORTED;
  if (status?.performSupported !== false) return SUPPORTED;
  const reason =
    normalizeStatusText(status.performUnavailableReason) ?? PERFORM_NATIVE_RUNTIME_REQUIRED_REASON;
  // Whoever performs already is not thrown out because the native output comes and goes.
  if (appMode === 'performer' && isNativeRuntimeRequiredReason(reason)) return SUPPORTED;
  // Before it has been configured, the output may refuse for reasons that pass.
  const isConfigured = (status.diagnostics?.coordinator?.configuredAuthorityMode ?? null) !== null;
  return isConfigured || isBlockingPerformReason(reason) ? { supported: false, reason } : SUPPORTED;
}
