/**
 * How an input device is classified: "live" hears a room, "system" carries an electronic signal (a
 * loopback, a virtual cable, a line feed), whichever way it was opened.
 */
export type LiveInputDeviceKind = 'live' | 'system';
export const LIVE_INPUT_DEVICE_KINDS = Object.freeze({ acousticMic: 'live', loopback: 'system' } as const);

/** The analysis class a user asks for; "auto" leaves the choice to the device. */
export type LiveInputAnalysisClass = 'auto' | 'line-feed' | 'acoustic-mic';
/** The analysis class a running input is reported under. */
export type ResolvedLiveInputAnalysisClass = Exclude<LiveInputAnalysisClass, 'auto'>;
export const LIVE_INPUT_ANALYSIS_CLASSES = Object.freeze({
  auto: 'auto',
  lineFeed: 'line-feed',
  acousticMic: 'acoustic-mic',
} as const);
export const DEFAULT_LIVE_INPUT_ANALYSIS_CLASS: LiveInputAnalysisClass = 'auto';
export const DEFAULT_RESOLVED_LIVE_INPUT_ANALYSIS_CLASS: ResolvedLiveInputAnalysisClass = 'acoustic-mic';

/** What an acoustic microphone listens to: music in a room, or a voice. */
export type LiveInputAcousticIntent = 'ambient' | 'vocal';
export const LIVE_INPUT_ACOUSTIC_INTENTS = Object.freeze({ ambient: 'ambient', vocal: 'vocal' } as const);
export const DEFAULT_LIVE_INPUT_ACOUSTIC_INTENT: LiveInputAcousticIntent = 'ambient';

/** Words in a device's label that give away a line feed. */
export const LINE_FEED_KEYWORDS: readonly string[] = Object.freeze([
  'blackhole',
  'loopback',
  'vb-cable',
  'soundflower',
  'virtual',
  'cable',
  'aggregate',
  'syphon',
  'ndi',
  'zoomaudio',
  'obs',
  'loopback audio',
  'stereo mix',
  'what u hear',
]);

export function normalizeLiveInputDeviceKind(value: unknown): LiveInputDeviceKind {
  return value === 'system' ? 'system' : 'live';
}

export function isLoopbackLiveInputDeviceKind(value: unknown): boolean {
  return normalizeLiveInputDeviceKind(value) === 'system';
}

export function normalizeLiveInputAnalysisClass(value: unknown): LiveInputAnalysisClass {
  return value === 'line-feed' || value === 'acoustic-mic' ? value : 'auto';
}

export function normalizeResolvedLiveInputAnalysisClass(value: unknown): ResolvedLiveInputAnalysisClass {
  return value === 'line-feed' ? value : DEFAULT_RESOLVED_LIVE_INPUT_ANALYSIS_CLASS;
}

export function normalizeLiveInputAcousticIntent(value: unknown): LiveInputAcousticIntent {
  // Older records call the vocal intent "voice-tone".
  return value === 'vocal' || value === 'voice-tone' ? 'vocal' : 'ambient';
}

export function isLikelyLineFeedDeviceLabel(label: unknown = ''): boolean {
  const text = String(label ?? '')
    .trim()
    .toLowerCase();
  return LINE_FEED_KEYWORDS.some((keyword) => text.includes(keyword));
}
