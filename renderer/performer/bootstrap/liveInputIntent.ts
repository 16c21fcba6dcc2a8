import type { OutputAuthoritativeBootstrap, RequestedLiveSelection } from '#shared';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';

/** What the main window's own sound says about the live input that is wanted. */
export type LiveInputChoice = Pick<
  AudioRuntime,
  | 'liveInputSelection'
  | 'audioDevices'
  | 'selectedSystemDevice'
  | 'selectedDevice'
  | 'selectedLiveInputDeviceKind'
  | 'liveInputAnalysisClass'
  | 'liveInputAcousticIntent'
>;

/** Whether the show is to have a live input, and which. */
export type LiveInputIntent = OutputAuthoritativeBootstrap['liveInput'];

export function buildRequestedLiveInputSelection(choice: LiveInputChoice): RequestedLiveSelection {
  const { liveInputAnalysisClass: analysisClass, liveInputAcousticIntent: acousticIntent } = choice;
  const settings = { analysisClass, acousticIntent };
  if (choice.liveInputSelection) return { ...choice.liveInputSelection, ...settings };
  const deviceId = choice.selectedSystemDevice || choice.selectedDevice || null;
  const deviceLabel = choice.audioDevices.find((device) => device.deviceId === deviceId)?.label;
  return {
    deviceId,
    ...(deviceLabel && { deviceLabel }),
    liveInputKind: choice.selectedLiveInputDeviceKind,
    ...settings,
  };
}
