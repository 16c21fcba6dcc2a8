import {
  type AudioSourcePhase,
  type AudioSourceSession,
  type LiveInputDeviceKind,
  type LiveInputRuntimeStatus,
  type LiveInputSelection,
  type LiveInputUiState,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import type { CanonicalLivePhase } from '#shared';
import type { AudioRuntime, LiveInputRuntime } from '../../audio/runtime/audioRuntimeContexts';
import type { AuthoritativePerformerAudio } from './performerAudio';

/** The stage's live input, and what is under way between it and this window. */
export interface ShowAudio {
  readonly authoritativePerformerAudio: AuthoritativePerformerAudio;
  readonly liveInputHandoffPending: boolean;
  readonly outputTransitionPending: boolean;
}

const SOURCE_PHASES: Readonly<Record<CanonicalLivePhase, AudioSourcePhase>> = {
  idle: 'ready',
  starting: 'starting',
  live: 'active',
  stopping: 'stopped',
  error: 'error',
};

const UI_STATES: Readonly<Record<CanonicalLivePhase, LiveInputUiState>> = {
  idle: 'idle',
  starting: 'starting',
  live: 'active',
  stopping: 'stopping',
  error: 'error',
};

/** The stage has the live input, or is on its way to or from it. */
export function isStageEngaged({
  liveInputAuthorityAvailable,
  liveInputAuthorityActive,
  livePhase,
}: AuthoritativePerformerAudio): boolean {
  return (
    liveInputAuthorityAvailable &&
    (liveInputAuthorityActive || ['starting', 'live', 'stopping'].includes(livePhase))
  );
}

/** Names what is on air now; null while nothing is. */
export function resolveOnAirKey(show: AuthoritativePerformerAudio, audio: AudioRuntime): string | null {
  if (show.liveRequestId !== null) return `stage:${show.liveRequestId}`;
  const isHeardHere = !isStageEngaged(show) && audio.isLiveInputActive;
  return isHeardHere ? `local:${audio.sourceSession?.sessionId ?? 0}` : null;
}

/**
 * Says since when what is on air has been, on the page's own clock, which no time of day changes; a run that seemed gone
 * for a moment began when it first came.
 */
export function rememberOnAirSince(now = () => performance.now()) {
  let run: { readonly key: string; readonly since: number } | null = null;
  return (key: string | null): number | null => {
    if (key === null) return null;
    if (run?.key !== key) run = { key, since: now() };
    return run.since;
  };
}

/** Makes a runtime status say what the live phase says. */
function resolveDisplayedRuntimeStatus(
  phase: CanonicalLivePhase,
  value: LiveInputRuntimeStatus,
): LiveInputRuntimeStatus {
  const status = normalizeLiveInputRuntimeStatus(value);
  if (phase === 'live') return { ...status, active: true };
  const hasError = phase === 'idle' && status.errorCode !== 'none';
  return { ...status, active: false, phase: hasError ? 'error' : phase };
}

/** The operator reads that the input has failed or was cut off, beside the offer to try again. */
export const isRetryOffered = ({ livePhase, uiRuntimeStatus }: AuthoritativePerformerAudio): boolean =>
  resolveDisplayedRuntimeStatus(livePhase, uiRuntimeStatus).phase === 'error';

function buildAuthoritativeSourceSession({
  baseSourceSession,
  displayLiveInputActive,
  displayRuntimeStatus,
  authoritativeLivePhase,
  deviceId,
  deviceKind,
  selection,
}: {
  baseSourceSession: AudioSourceSession | null;
  displayLiveInputActive: boolean;
  displayRuntimeStatus: LiveInputRuntimeStatus;
  authoritativeLivePhase: CanonicalLivePhase;
  deviceId: string | null;
  deviceKind: LiveInputDeviceKind;
  selection: LiveInputSelection | null;
}): AudioSourceSession {
  const phase = displayLiveInputActive ? 'active' : SOURCE_PHASES[authoritativeLivePhase];
  const reasons: Partial<Record<AudioSourcePhase, string>> = {
    error: displayRuntimeStatus.errorCode || 'error',
    stopped: 'stopped',
  };
  const device: LiveInputSelection = {
    type: 'device',
    deviceId: deviceId || null,
    deviceKind,
    label: displayRuntimeStatus.selectedDeviceLabel,
  };
  return {
    kind: 'live',
    phase,
    sessionId: Math.max(0, Math.floor(baseSourceSession?.sessionId ?? 0)),
    timelineRevision: 0,
    terminalReason: reasons[phase] ?? null,
    liveCapture: phase === 'active' ? (selection ?? device) : null,
  };
}

/** What of the page's sound the interface sees otherwise during a show. */
export function describeShowAudio({
  audio,
  show,
  isStarting,
}: {
  audio: AudioRuntime;
  show: ShowAudio;
  /** The operator has pressed "Start", and the stage hasn't answered yet. */
  isStarting: boolean;
}) {
  const { authoritativePerformerAudio: stage, liveInputHandoffPending, outputTransitionPending } = show;
  const { livePhase, outputPhase } = stage;
  const isEngaged = isStageEngaged(stage);
  const isLocallyActive = !isEngaged && audio.isLiveInputActive;
  const isShownStarting = isStarting || (liveInputHandoffPending && !isEngaged);
  const isOutputOnItsWay =
    livePhase === 'idle' && (outputPhase === 'booting' || outputPhase === 'recovering');
  const liveInputPreparing =
    !isShownStarting &&
    !isLocallyActive &&
    !isEngaged &&
    (!stage.enabled || !stage.liveInputAuthorityAvailable || outputTransitionPending || isOutputOnItsWay);

  let status: LiveInputRuntimeStatus;
  if (isShownStarting) {
    status = normalizeLiveInputRuntimeStatus({ ...stage.uiRuntimeStatus, active: false, phase: 'starting' });
  } else if (isLocallyActive) status = normalizeLiveInputRuntimeStatus(audio.liveInputRuntimeStatus);
  else status = resolveDisplayedRuntimeStatus(liveInputPreparing ? 'idle' : livePhase, stage.uiRuntimeStatus);

  const selection = isEngaged ? stage.liveInputSelection : audio.liveInputSelection;
  const deviceId = selection
    ? null
    : (stage.selectedDeviceId ?? audio.selectedSystemDevice ?? audio.selectedDevice ?? '');
  const deviceKind =
    (stage.selectedLiveInputKind as LiveInputDeviceKind) ?? audio.selectedLiveInputDeviceKind;
  const isLiveInputActive = isEngaged ? livePhase === 'live' : audio.isLiveInputActive;
  return {
    sourceSession: buildAuthoritativeSourceSession({
      baseSourceSession: audio.sourceSession,
      displayLiveInputActive: isLiveInputActive,
      displayRuntimeStatus: status,
      authoritativeLivePhase: livePhase,
      deviceId,
      deviceKind,
      selection,
    }),
    liveInputSelection: selection,
    liveInputWaiting: isEngaged ? status.waiting : audio.liveInputWaiting,
    nativeSelectionIssue: isEngaged ? null : audio.nativeSelectionIssue,
    selectedLiveDeviceLabel: selection?.label ?? audio.selectedLiveDeviceLabel,
    isLiveInputActive,
    liveInputRuntimeStatus: status,
    liveInputPreparing,
    selectedSystemDevice: deviceId,
    selectedLiveDeviceId: deviceId,
    selectedDevice: deviceId || audio.selectedDevice,
    selectedLiveInputDeviceKind: deviceKind,
  };
}

/** What the picture in this window sees of the live input during a show. */
export function buildAuthoritativeSceneLiveState(
  scene: LiveInputRuntime,
  audio: AudioRuntime,
  stage: AuthoritativePerformerAudio,
): LiveInputRuntime {
  const isEngaged = isStageEngaged(stage);
  if (!stage.enabled || (!isEngaged && !audio.isLiveInputActive)) return scene;
  const status = isEngaged
    ? resolveDisplayedRuntimeStatus(stage.livePhase, stage.uiRuntimeStatus)
    : normalizeLiveInputRuntimeStatus(audio.liveInputRuntimeStatus);
  return {
    ...scene,
    liveInputUiState: isEngaged ? UI_STATES[stage.livePhase] : 'active',
    liveInputRuntimeStatus: status,
    liveInputErrorCode: status.errorCode,
  };
}
