/*
 * Holds the live input defaults; capture settings fall back on the three processing flags, which
 * are all off.
 */
import { table } from '../table';
import { DEFAULT_LIVE_INPUT_ACOUSTIC_INTENT, DEFAULT_LIVE_INPUT_ANALYSIS_CLASS } from './liveInputKinds';

export const AUDIO_DEFAULTS = table({
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  liveInputAnalysisClass: DEFAULT_LIVE_INPUT_ANALYSIS_CLASS,
  liveInputAcousticIntent: DEFAULT_LIVE_INPUT_ACOUSTIC_INTENT,
});
