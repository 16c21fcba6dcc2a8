/*
 * Checks the pill's state, the queue position beside a song's name, and when the pill may shrink.
 * The cases start from one idle live request and change only the fields that matter, so each row
 * shows what tips the result.
 */
import { expect, test } from 'vitest';
import {
  isSourcePillCollapsible,
  resolveQueuePosition,
  resolveSourcePill,
  type SourcePillRequest,
} from './sourcePillState';

/**
 * The device id makes an idle input startable, and the padded label checks trimming.
 */
const request: SourcePillRequest = {
  sourceKind: 'live',
  isAudioLoaded: false,
  displayName: 'song.mp3',
  liveUiState: 'idle',
  liveDeviceId: 'mic',
  liveInputSelection: null,
  liveDeviceKind: 'live',
  liveDeviceLabel: ' Desk microphone ',
  firstLaunch: false,
  lastSourceKind: null,
  silent: false,
};

// The last two rows differ only in the first launch: a remembered live source is offered again,
// but a newcomer is asked to choose.
test.each<[string, Partial<SourcePillRequest>]>([
  ['live starting -', { liveUiState: 'starting' }],
  ['live running stop', { liveUiState: 'active' }],
  ['live attention stop', { liveUiState: 'active', silent: true }],
  ['live error -', { liveUiState: 'error' }],
  ['live stopped start', {}],
  ['choose none -', { liveDeviceId: null }],
  ['file none -', { sourceKind: 'file', isAudioLoaded: true }],
  ['live stopped start', { sourceKind: 'file', lastSourceKind: 'live' }],
  ['choose none - beckons', { sourceKind: 'file', lastSourceKind: 'live', firstLaunch: true }],
])('the pill is %s for %j', (expected, change) => {
  const pill = resolveSourcePill({ ...request, ...change });
  const { variant, glyph, action, beckon } = pill;
  expect(`${variant} ${glyph} ${action ?? '-'}${beckon ? ' beckons' : ''}`).toBe(expected);
  // The label follows from the variant alone, whatever the glyph or action.
  expect(pill.label).toBe({ live: 'Desk microphone', file: 'song.mp3', choose: 'Choose a source' }[variant]);
});

test('the number beside a song is its own, also while the next one is on its way', () => {
  // The name a.wav appears twice. At index 0 the active entry matches and gives 1, not 3; with
  // b.wav named while index 2 is active, the search finds index 1 and gives 2.
  const queue = ['a.wav', 'b.wav', 'a.wav'].map((name) => ({ name }));
  const positions = [
    resolveQueuePosition(queue, 0, 'a.wav'),
    resolveQueuePosition(queue, 2, 'b.wav'),
    resolveQueuePosition(queue, 1, 'Upload Audio'),
    resolveQueuePosition(queue.slice(0, 1), 0, 'a.wav'),
  ];
  expect(positions).toEqual(['1 of 3', '2 of 3', null, null]);
});

test('the pill shrinks only while it has nothing to tell and nobody is there', () => {
  const pill = resolveSourcePill({ ...request, liveUiState: 'active' });
  // Not playing doesn't hold back a running live pill, but it does keep the file pill below from
  // shrinking.
  const calm = { pill, isPlaying: false, notice: null, sheetOpen: false, holding: false };
  expect(isSourcePillCollapsible(calm)).toBe(true);
  const silent = resolveSourcePill({ ...request, liveUiState: 'active', silent: true });
  const file = resolveSourcePill({ ...request, sourceKind: 'file', isAudioLoaded: true });
  for (const change of [{ pill: silent }, { pill: file }, { holding: true }, { sheetOpen: true }])
    expect(isSourcePillCollapsible({ ...calm, ...change })).toBe(false);
});
