/*
 * Runs each classifier of live inputs over known, misspelt and absent values and compares its
 * answers as one list.
 */
import { expect, test } from 'vitest';
import {
  isLikelyLineFeedDeviceLabel,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisClass,
  normalizeLiveInputDeviceKind,
  normalizeResolvedLiveInputAnalysisClass,
} from '#engine';

// Inputs and answers pair up by position. Kinds, classes and intents need the exact spelling, so
// 'SYSTEM' falls back to 'live'; labels are trimmed and lowercased first, and 'Snobster' counts as
// a line feed because it contains 'obs'.
test.each([
  [normalizeLiveInputDeviceKind, ['system', 'SYSTEM', 'loopback', null], ['system', 'live', 'live', 'live']],
  [
    normalizeLiveInputAnalysisClass,
    ['line-feed', 'acoustic-mic', 'Line-Feed', undefined],
    ['line-feed', 'acoustic-mic', 'auto', 'auto'],
  ],
  [
    normalizeResolvedLiveInputAnalysisClass,
    ['line-feed', 'acoustic-mic', null],
    ['line-feed', 'acoustic-mic', 'acoustic-mic'],
  ],
  [
    normalizeLiveInputAcousticIntent,
    ['vocal', 'voice-tone', 'Vocal', 'ambient', null],
    ['vocal', 'vocal', 'ambient', 'ambient', 'ambient'],
  ],
  [
    isLikelyLineFeedDeviceLabel,
    ['  BlackHole 2ch ', 'Stereo Mix (Card)', 'Snobster', 'Built-in Microphone', '   ', undefined],
    [true, true, true, false, false, false],
  ],
])('%o', (read, values, expected) => {
  expect(values.map((value) => read(value))).toEqual(expected);
});
