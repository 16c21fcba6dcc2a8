/*
 * Folds what the audio session, the interface and the analysis report about a live input into one
 * status record. One function derives that record afresh; another derives it without analysis
 * results and then decides, by comparing it with the previous record, whether four earlier
 * findings are copied over it. Nothing is remembered here, so the caller has to hand in the
 * previous status.
 */
import { REVISION_KEYS } from '../contracts/featureProtocol';
import type { AudioSourceSession } from '../sources/audioSourceSession';
import { normalizeLiveInputErrorCode } from '../sources/liveInputError';
import type {
  LiveInputAcousticIntent,
  LiveInputAnalysisClass,
  LiveInputDeviceKind,
  ResolvedLiveInputAnalysisClass,
} from '../sources/liveInputKinds';
import {
  type LiveInputPhase,
  type LiveInputRuntimeStatus,
  normalizeLiveInputRuntimeStatus,
  normalizeLiveInputUiState,
} from '../sources/liveInputStatus';
import { hasFeatureFrameRenderAuthority, type RendererFeatureFrame } from './rendererFeatureFrame';

/** What the audio session's status tells of a live input. */
interface LiveInputSessionStatus {
  readonly isLiveInputActive?: boolean;
  readonly sourceSession?: AudioSourceSession | null;
  readonly liveInputDeviceKind?: LiveInputDeviceKind | null;
  /**
   * Read when `liveInputDeviceKind` is null or undefined.
   */
  readonly liveInputKind?: LiveInputDeviceKind | null;
  readonly selectedLiveInputDeviceId?: string | null;
  readonly selectedLiveInputDeviceLabel?: string;
  readonly liveInputAnalysisClass?: LiveInputAnalysisClass;
  readonly resolvedLiveInputAnalysisClass?: ResolvedLiveInputAnalysisClass | null;
  readonly liveInputAcousticIntent?: LiveInputAcousticIntent;
}

/** What the feature runtime's status tells of the analysis behind a live input. */
interface LiveInputFeatureStatus extends Partial<Record<(typeof REVISION_KEYS)[number], number | null>> {
  /**
   * Compared with 'failed' alone; other values have no effect on the derived status.
   */
  readonly state?: string;
  readonly latestObservationStale?: boolean;
  readonly revoked?: boolean;
  readonly renderAuthorityRevoked?: boolean;
}

interface LiveInputInterfaceState {
  readonly status: LiveInputSessionStatus;
  readonly liveInputUiState?: unknown;
  readonly liveInputErrorCode?: unknown;
}

export function deriveLiveInputRuntimeStatus({
  status,
  featureFrame = null,
  featureRuntimeStatus = null,
  liveInputUiState,
  liveInputErrorCode,
}: LiveInputInterfaceState & {
  readonly featureFrame?: RendererFeatureFrame | null;
  readonly featureRuntimeStatus?: LiveInputFeatureStatus | null;
}): LiveInputRuntimeStatus {
  const uiState = normalizeLiveInputUiState(liveInputUiState);
  // An absent flag counts as inactive, since only a literal `true` passes.
  const active = status.isLiveInputActive === true;
  // A stale observation weighs as much as a failed runtime: both withhold the observation, and
  // both can raise an error code.
  const analysisFailed =
    featureRuntimeStatus?.state === 'failed' || featureRuntimeStatus?.latestObservationStale === true;
  const givenErrorCode = normalizeLiveInputErrorCode(liveInputErrorCode);
  // A code given by the caller wins over the analysis failure. The failure is reported for an
  // active input only, so an idle one stays at 'none' even when the runtime has failed.
  const errorCode =
    givenErrorCode === 'none' && active && analysisFailed ? 'processing-failed' : givenErrorCode;

  const observation = featureFrame?.observation;
  // A revision that the runtime does not report as an integer sets no condition; a reported one
  // must equal the frame's. With a runtime at 3, an observation at 2 is refused, while a null
  // revision lets it pass. Without a frame, one reported integer is enough to make this false.
  const ofThisEpoch = REVISION_KEYS.every((key) => {
    const revision = featureRuntimeStatus?.[key];
    return !Number.isSafeInteger(revision) || revision === observation?.[key];
  });
  const observationAvailable =
    active &&
    !analysisFailed &&
    !featureRuntimeStatus?.revoked &&
    !featureRuntimeStatus?.renderAuthorityRevoked &&
    ofThisEpoch &&
    hasFeatureFrameRenderAuthority(featureFrame);

  // The order of the tests is the precedence: stopping, then error, then starting, then the plain
  // active or idle state. An input that stops with 'device-missing' thus shows 'stopping' and
  // still carries its error code, while one that starts with that code shows 'error'.
  let phase: LiveInputPhase = active ? 'listening' : 'idle';
  if (uiState === 'stopping') phase = 'stopping';
  else if (uiState === 'error' || errorCode !== 'none') phase = 'error';
  else if (uiState === 'starting') phase = 'starting';

  // The generation is passed on only together with an available observation, so a refused frame
  // cannot leave its generation in the status.
  return normalizeLiveInputRuntimeStatus({
    active,
    phase,
    liveInputDeviceKind: status.liveInputDeviceKind ?? status.liveInputKind,
    selectedDeviceId: status.selectedLiveInputDeviceId,
    selectedDeviceLabel: status.selectedLiveInputDeviceLabel,
    requestedAnalysisClass: status.liveInputAnalysisClass,
    acousticIntent: status.liveInputAcousticIntent,
    resolvedAnalysisClass: status.resolvedLiveInputAnalysisClass,
    sourceSessionId: status.sourceSession?.sessionId,
    sourceGeneration: observationAvailable ? observation?.sourceGeneration : null,
    observationAvailable,
    errorCode,
  });
}

/** Whether two statuses are of one running input, so that what the picture found out about it still holds. */
export function shouldKeepLiveInputRuntimeStatus({
  previousRuntimeStatus,
  nextRuntimeStatus,
  liveInputUiState,
  liveInputErrorCode,
}: {
  readonly previousRuntimeStatus: LiveInputRuntimeStatus | null | undefined;
  readonly nextRuntimeStatus: LiveInputRuntimeStatus;
  readonly liveInputUiState?: unknown;
  readonly liveInputErrorCode?: unknown;
}): boolean {
  // Both statuses must be active, with the same non-null session id and device kind, and the
  // interface must report 'active' with no error of its own. A previous phase of 'starting',
  // 'stopping' or 'idle' is not kept, because copying it would hold the input in a state that the
  // interface has already left.
  return (
    previousRuntimeStatus != null &&
    normalizeLiveInputUiState(liveInputUiState) === 'active' &&
    normalizeLiveInputErrorCode(liveInputErrorCode) === 'none' &&
    previousRuntimeStatus.active &&
    nextRuntimeStatus.active &&
    previousRuntimeStatus.sourceSessionId !== null &&
    previousRuntimeStatus.sourceSessionId === nextRuntimeStatus.sourceSessionId &&
    previousRuntimeStatus.liveInputDeviceKind === nextRuntimeStatus.liveInputDeviceKind &&
    (previousRuntimeStatus.phase === 'listening' || previousRuntimeStatus.phase === 'error')
  );
}

/**
 * The status after the session changed, read without any analysis result. What the render loop established
 * for the running input survives, else every refresh would say that no results arrive.
 */
export function resolveLiveInputRuntimeStatus({
  status,
  liveInputUiState,
  liveInputErrorCode,
  previousRuntimeStatus,
}: LiveInputInterfaceState & {
  readonly previousRuntimeStatus?: LiveInputRuntimeStatus | null;
}): LiveInputRuntimeStatus {
  // Neither a frame nor a runtime status goes in, so this result cannot tell of an analysis
  // failure.
  const next = deriveLiveInputRuntimeStatus({ status, liveInputUiState, liveInputErrorCode });
  const keep = shouldKeepLiveInputRuntimeStatus({
    previousRuntimeStatus,
    nextRuntimeStatus: next,
    liveInputUiState,
    liveInputErrorCode,
  });
  // The keep test returns a plain boolean, which does not narrow the type, hence the second check
  // for null.
  if (!keep || !previousRuntimeStatus) return next;
  const { phase, sourceGeneration, observationAvailable, errorCode } = previousRuntimeStatus;
  // Device, label and analysis classes come from the fresh status; these four fields come from the
  // earlier one. An earlier 'error' with 'processing-failed' therefore stays until a derivation
  // with analysis results replaces it, and phase and code must travel together to agree.
  return { ...next, phase, sourceGeneration, observationAvailable, errorCode };
}
