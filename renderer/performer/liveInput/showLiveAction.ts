import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { isStageEngaged, type ShowAudio } from './showLiveInput';

/** The one live button of a show: it starts and stops the stage's input, or what this window still plays in its place. */
export function createShowLiveAction({
  readAudio,
  readShow,
  isStarting,
  setStarting,
}: {
  readonly readAudio: () => AudioRuntime;
  readonly readShow: () => ShowAudio;
  readonly isStarting: () => boolean;
  readonly setStarting: (isStarting: boolean) => void;
}): () => Promise<void> {
  /** The source to start with, or null when it is gone. */
  async function chooseSource() {
    const { selectedLiveInputDeviceKind, liveInputPermissionState, ...audio } = readAudio();
    const stage = readShow().authoritativePerformerAudio;
    const localDeviceId = audio.selectedSystemDevice ?? audio.selectedDevice ?? '';
    const deviceId = stage.selectedDeviceId ?? localDeviceId;
    const needsPermission = selectedLiveInputDeviceKind === 'live' && liveInputPermissionState !== 'granted';
    if (needsPermission && (await audio.requestLiveInputPermission()) !== true) return null;
    if (deviceId && deviceId !== localDeviceId) audio.setSelectedSystemDevice(deviceId).catch(() => {});
    let selection = audio.liveInputSelection;
    if (selection?.type === 'application') {
      const refreshed = await audio.refreshNativeSources();
      if (refreshed) selection = refreshed.selection;
      if (!selection) return null;
    }
    const liveInputKind = stage.selectedLiveInputKind ?? selectedLiveInputDeviceKind;
    return { selection, liveInputKind, ...(!selection && { deviceId: deviceId || null }) };
  }

  return async () => {
    const audio = readAudio();
    const stage = readShow().authoritativePerformerAudio;
    const isOurs = stage.enabled && stage.liveInputAuthorityAvailable;
    if (isOurs && stage.canStopLive) {
      await stage.stopLiveInput?.();
      return;
    }
    if (audio.isLiveInputActive && !(isOurs && isStageEngaged(stage))) {
      await audio.handleSystemToggle();
      return;
    }
    if (!isOurs || !stage.canStartLive || isStarting()) return;
    setStarting(true);
    let request: unknown = null;
    try {
      const source = await chooseSource();
      if (source) request = await stage.startLiveInput?.(source);
    } finally {
      // The stage's own word takes over from here, unless it was never asked.
      if (!request) setStarting(false);
    }
  };
}
