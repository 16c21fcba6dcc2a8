/*
 * Pins down which notice wins when several conditions hold at once, and how it is worded. Each
 * case changes a few fields of a quiet base request, and the resulting message and button are
 * folded into one string for comparison. The last test covers the step before that, where an open
 * sheet or a lost choice decides first.
 */
import { expect, test } from 'vitest';
import { resolveDockNotice, resolveSourceNotice, type SourceNoticeRequest } from './sourceNoticeRecord';

/**
 * A live input that runs and is heard: nothing to report, so the unchanged request gives null.
 */
const request: SourceNoticeRequest = {
  sourceKind: 'live',
  liveUiState: 'active',
  liveErrorCode: 'none',
  liveDeviceKind: 'live',
  liveInputSelection: null,
  silent: false,
  waitingFor: null,
  sourceUndo: null,
  demoError: false,
  unplayableFiles: [],
  absentProgram: null,
  droppedNoSongs: false,
  platform: 'desktop',
};
/**
 * The device kind outweighs the label, so this one is called "system audio" in the notice.
 */
const stoppedLoopback = {
  stopped: { kind: 'live', deviceKind: 'system', label: 'BlackHole 2ch' },
  restore: { kind: 'live', deviceId: 'a' },
} as const;
/**
 * With an empty label the notice falls back to "the file".
 */
const stoppedFile = {
  stopped: { kind: 'file', label: '' },
  restore: { kind: 'file', queueIndex: 0 },
} as const;
/**
 * The spaces around the label check that it is trimmed before it goes into the message.
 */
const player = { type: 'application', applicationToken: 'a', label: ' Player ' } as const;

// Several rows set two conditions on purpose to fix their order: an undo beats waiting, silence
// beats a failed demo, an absent program beats an undo, and a drop without songs beats unplayable
// files.
test.each<[string | null, Partial<SourceNoticeRequest>]>([
  [null, {}],
  ['Disconnected [Retry]', { liveUiState: 'error', liveErrorCode: 'device-disconnected', silent: true }],
  ["Couldn't start the input [Try again]", { liveUiState: 'error', liveErrorCode: 'start-failed' }],
  [
    'Audio access is blocked in this browser [Try again]',
    { liveUiState: 'error', liveErrorCode: 'permission-denied', platform: 'web' },
  ],
  ['Stopped system audio [Undo]', { sourceUndo: stoppedLoopback, waitingFor: 'Player' }],
  ['Stopped the file [Undo]', { sourceUndo: stoppedFile }],
  ['Reconnecting to Player…', { waitingFor: 'Player', silent: true }],
  ['No sound from this input yet', { silent: true, demoError: true }],
  ['No sound from Player yet', { silent: true, liveInputSelection: player }],
  ['No sound yet. Is something playing? [Help]', { silent: true, liveDeviceKind: 'system' }],
  [
    'No sound yet. Is something playing?',
    {
      silent: true,
      liveDeviceKind: 'system',
      liveInputSelection: { type: 'system', label: 'System audio' },
    },
  ],
  ["Couldn't play a.wav, b.wav", { sourceKind: 'file', unplayableFiles: ['a.wav', 'b.wav'] }],
  ["Player isn't running", { absentProgram: 'Player', sourceUndo: stoppedFile }],
  ['Nothing to play there. Drop the songs themselves.', { droppedNoSongs: true, unplayableFiles: ['a.wav'] }],
  ["The demo couldn't start [Try again]", { sourceKind: 'file', liveUiState: 'idle', demoError: true }],
])('the line reads %j', (expected, change) => {
  const notice = resolveSourceNotice({ ...request, ...change });
  const button = notice?.action ? ` [${notice.action.label}]` : '';
  // A null notice stays null here instead of becoming text, which is what the first row expects.
  expect(notice && notice.message + button).toBe(expected);
});

test('a lost choice comes first, unless something else is heard or the sources are open', () => {
  const failed = { ...request, liveUiState: 'error' } as const;
  expect(resolveDockNotice(false, "Player isn't running", false, failed)?.action?.label).toBe('Choose');
  // The base request is quiet, so null shows that the lost choice was passed over while an input
  // is active.
  expect(resolveDockNotice(false, "Player isn't running", true, request)).toBeNull();
  expect(resolveDockNotice(true, "Player isn't running", false, failed)).toBeNull();
});
