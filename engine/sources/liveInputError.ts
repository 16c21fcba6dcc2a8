/** Why a live input doesn't run, as people are told it. */
export const LIVE_INPUT_ERROR_CODES = Object.freeze({
  none: 'none',
  permissionDenied: 'permission-denied',
  deviceMissing: 'device-missing',
  deviceUnavailable: 'device-unavailable',
  deviceDisconnected: 'device-disconnected',
  deviceUnresponsive: 'device-unresponsive',
  startFailed: 'start-failed',
  processingFailed: 'processing-failed',
  sourceChanged: 'source-changed',
  captureUnavailable: 'capture-unavailable',
} as const);
export type LiveInputErrorCode = (typeof LIVE_INPUT_ERROR_CODES)[keyof typeof LIVE_INPUT_ERROR_CODES];

export function normalizeLiveInputErrorCode(value: unknown): LiveInputErrorCode {
  return Object.values(LIVE_INPUT_ERROR_CODES).find((code) => code === value) ?? 'none';
}

/** How failures name themselves, in the order in which they are tried; messages are compared in lower case. */
const SIGNS: readonly {
  readonly code: LiveInputErrorCode;
  readonly codes?: readonly string[];
  readonly names?: readonly string[];
  readonly messages?: readonly string[];
}[] = [
  { code: 'source-changed', codes: ['stale-selection', 'source-unavailable'] },
  // A track ends by itself only when its device is gone.
  { code: 'device-disconnected', messages: ['track-ended'] },
  {
    code: 'capture-unavailable',
    codes: ['unsupported', 'exclusion-unavailable', 'qualification-pending', 'access-denied'],
  },
  { code: 'source-changed', messages: ['source-changed', 'stale-selection', 'source-unavailable'] },
  {
    code: 'capture-unavailable',
    messages: ['unsupported', 'exclusion-unavailable', 'qualification-pending'],
  },
  {
    code: 'permission-denied',
    names: ['NotAllowedError', 'PermissionDeniedError'],
    messages: ['permission', 'not allowed'],
  },
  {
    code: 'device-missing',
    names: ['NotFoundError', 'DevicesNotFoundError', 'OverconstrainedError'],
    messages: ['device not found', 'no input'],
  },
  {
    code: 'device-unavailable',
    names: ['NotReadableError', 'TrackStartError'],
    messages: [
      'could not start audio source',
      'could not start video source',
      'already in use',
      'device is in use',
      'hardware unavailable',
      'failed to allocate',
    ],
  },
];

/** `otherwise` is what to say of a failure that says nothing of itself: most often, that nothing was heard yet. */
export function classifyLiveInputError(
  error: unknown,
  otherwise: LiveInputErrorCode = 'start-failed',
): LiveInputErrorCode {
  const failure = (typeof error === 'object' && error !== null ? error : {}) as Record<string, unknown>;
  const own = normalizeLiveInputErrorCode(failure.code);
  if (own !== 'none') return own;
  const message = String(failure.message ?? '').toLowerCase();
  const sign = SIGNS.find(
    ({ codes, names, messages }) =>
      codes?.includes(failure.code as string) ||
      names?.includes(failure.name as string) ||
      messages?.some((part) => message.includes(part)),
  );
  return sign?.code ?? otherwise;
}
