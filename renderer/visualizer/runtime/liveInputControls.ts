import {
  type ControlValues,
  type LiveInputAcousticIntent,
  type LiveInputAnalysisClass,
  type LiveInputCaptureSettings,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisClass,
  normalizeLiveInputCaptureSettings,
} from '#engine';
import type { AudioSession } from '../../audio/session/audioSession';

/** The controls that concern a live input, as the audio session takes them. */
interface LiveInputControls extends LiveInputCaptureSettings {
  readonly liveInputAnalysisClass: LiveInputAnalysisClass;
  readonly liveInputAcousticIntent: LiveInputAcousticIntent;
}

/** Hands the live-input controls to the audio session; settles when a running capture follows them. */
export async function applyLiveInputControls(
  audioSession: Partial<Pick<AudioSession, 'setLiveInputSettings' | 'setLiveInputAnalysisSettings'>>,
  controls: Partial<ControlValues>,
): Promise<LiveInputControls> {
  const capture = normalizeLiveInputCaptureSettings(controls);
  const analysisClass = normalizeLiveInputAnalysisClass(controls.liveInputAnalysisClass);
  const acousticIntent = normalizeLiveInputAcousticIntent(controls.liveInputAcousticIntent);
  if (audioSession.setLiveInputSettings) {
    audioSession.setLiveInputAnalysisSettings?.({ analysisClass, acousticIntent });
    await audioSession.setLiveInputSettings(capture);
  }
  return { ...capture, liveInputAnalysisClass: analysisClass, liveInputAcousticIntent: acousticIntent };
}
