/*
 * Replays source events through the session reducer and checks the records that come out. One test
 * walks a file through its phases, another follows a live capture, and the rest cover events
 * without effect and changes of kind. Session ids run through all of them, since an event about a
 * source counts only when its id matches the current one.
 */
import { describe, expect, test } from 'vitest';
import {
  type AudioSourceEvent,
  type AudioSourceSession,
  cloneAudioSourceSession,
  createAudioSourceSession,
  reduceAudioSourceSession,
} from '#engine';

/**
 * Folds the events in order from a fresh session with id 0, so the first source opened here gets
 * id 1, which later events must name.
 */
const after = (...events: AudioSourceEvent[]) =>
  events.reduce<AudioSourceSession>(reduceAudioSourceSession, createAudioSourceSession());
const MIC = { type: 'device', deviceId: 'a', deviceKind: 'live', label: 'Mic' } as const;

test('a file loads, plays, seeks, pauses and ends in one session', () => {
  // The order matters: each step starts from the record the previous one left. The reason
  // "natural" therefore survives a pause and goes only with the next ready, and the second load
  // brings revision 1 back to 0.
  const steps: [AudioSourceEvent, Partial<AudioSourceSession>][] = [
    [{ type: 'file-load-started' }, { phase: 'loading', sessionId: 1, timelineRevision: 0 }],
    [{ type: 'file-load-ready', sessionId: 1 }, { phase: 'ready' }],
    [{ type: 'file-play-started', sessionId: 1 }, { phase: 'active' }],
    [
      { type: 'file-timeline-changed', sessionId: 1 },
      { phase: 'active', timelineRevision: 1 },
    ],
    [
      { type: 'file-paused', sessionId: 1 },
      { phase: 'paused', timelineRevision: 1 },
    ],
    [
      { type: 'file-ended', sessionId: 1 },
      { phase: 'ended', terminalReason: 'natural' },
    ],
    [
      { type: 'file-paused', sessionId: 1 },
      { phase: 'paused', terminalReason: 'natural' },
    ],
    [
      { type: 'file-load-ready', sessionId: 1 },
      { phase: 'ready', terminalReason: null },
    ],
    [
      { type: 'file-error', sessionId: 1, reason: 'broken' },
      { phase: 'error', terminalReason: 'broken' },
    ],
    [{ type: 'file-load-started' }, { phase: 'loading', sessionId: 2, timelineRevision: 0 }],
  ];
  let session = createAudioSourceSession();
  for (const [event, expected] of steps) {
    session = reduceAudioSourceSession(session, event);
    expect(session, event.type).toMatchObject(expected);
  }
});

test('a live session carries its capture only while it is active, and never shares it', () => {
  const active = after({ type: 'live-starting' }, { type: 'live-active', sessionId: 1, capture: MIC });
  expect(active).toMatchObject({ kind: 'live', phase: 'active', liveCapture: MIC });
  // The reducer stores a copy, so a caller that later changes its own object can't alter the
  // session.
  expect(active.liveCapture).not.toBe(MIC);
  expect(cloneAudioSourceSession(active).liveCapture).not.toBe(active.liveCapture);
  expect(reduceAudioSourceSession(active, { type: 'live-stopped', sessionId: 1 })).toMatchObject({
    phase: 'stopped',
    terminalReason: 'stopped',
    liveCapture: null,
  });
});

describe('what changes nothing answers the very same record', () => {
  const paused = after({ type: 'file-load-started' }, { type: 'file-paused', sessionId: 1 });
  test.each<[string, AudioSourceEvent | null]>([
    ['the kind already selected', { type: 'select', kind: 'file' }],
    ['news of an earlier session', { type: 'file-ended', sessionId: 0 }],
    ['news without a session', { type: 'file-ended' }],
    ['live news during a file', { type: 'live-active', sessionId: 1 }],
    ['a pause while paused', { type: 'file-paused', sessionId: 1 }],
    ['an unknown event', { type: 'unheard-of' as 'reset' }],
    ['no event', null],
  ])('%s', (_, event) => {
    // Identity rather than equality is the point here: a caller can tell by reference alone that
    // nothing changed.
    expect(reduceAudioSourceSession(paused, event)).toBe(paused);
  });
});

test('choosing the other kind opens a session of its own', () => {
  const live = after({ type: 'select', kind: 'live' });
  expect(live).toMatchObject({ kind: 'live', phase: 'ready', sessionId: 1 });
  // Revisions are rounded down and then kept from going below 0: -3.7 becomes -4 and then 0, while
  // 4.9 becomes 4.
  for (const [given, revision] of [
    [-3.7, 0],
    [4.9, 4],
  ]) {
    const file = reduceAudioSourceSession(live, { type: 'select', kind: 'file', timelineRevision: given });
    expect(file).toMatchObject({ kind: 'file', phase: 'empty', sessionId: 2, timelineRevision: revision });
  }
  const reset = reduceAudioSourceSession(live, { type: 'reset' });
  expect(reset).toEqual(createAudioSourceSession());
  // A reset also takes the counter back to 0, so the next source is numbered 1 again.
  expect(reduceAudioSourceSession(reset, { type: 'live-starting' }).sessionId).toBe(1);
});
