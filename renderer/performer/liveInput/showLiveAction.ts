import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { isRetryOffered, isStageEngaged, type ShowAudio } from './showLiveInput';

/**
 * The one live button of a show: it starts and stops the stage's input, or what this window still plays in its place.
 * When the output itself has failed, it is the way back as well.
 */
export function createShowLiveAction({
  readAudio,
  readShow,
  restartOutput,
  setStarting,
}: {
  readonly readAudio: () => AudioRuntime;
  readonly readShow: () => ShowAudio;
  readonly restartOutput: () => Promise<void>;
  /** The press counts, though the operator may still have to permit it. */
  readonly setStarting: (isStarting: boolean) => void;
}): () => Promise<void> {
  let isStarting = false;

  /** The source to start with, or null when it is gone. */
  async function chooseSource() {
    const { selectedLiveInputDeviceKind, liveInputPermissionState, ...audio } = readAudio();
    const needsPermission = selectedLiveInputDeviceKind === 'live' && liveInputPermissionState !== 'granted';
    if (needsPermission && (await audio.requestLiveInputPermission()) !== true) return null;
    let selection = audio.liveInputSelection;
    if (selection?.type === 'application') {
      const refreshed = await audio.refreshNativeSources();
      if (refreshed) selection = refreshed.selection;
      if (!selection) return null;
    }
    return { selection };
  }

  async function start(stage: ShowAudio['authoritativePerformerAudio']) {
    isStarting = true;
    setStarting(true);
    try {
      const source = await chooseSource();
      if (source) stage.startLiveInput?.(source.selection);
    } finally {
      isStarting = false;
      setStarting(false);
    }
  }

  return async () => {
    const audio = readAudio();
    const { authoritativePerformerAudio: stage } = readShow();
    const isOurs = stage.enabled && stage.liveInputAuthorityAvailable;
    if (isOurs && stage.canStopLive) return stage.stopLiveInput?.();
    if (audio.isLiveInputActive && !(isOurs && isStageEngaged(stage))) return audio.handleSystemToggle();
    // "Retry" counts also while the output is still on its way back.
    if (isStarting || !(stage.canStartLive || isRetryOffered(stage))) return;
    await Promise.all([start(stage), stage.outputPhase === 'failed' && restartOutput()]);
  };
}
