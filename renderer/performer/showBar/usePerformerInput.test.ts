/*
 * Checks buildPerformerInput without React: first a table of sound states against what the slot
 * and the live button show, then which sources can still be taken on air. A case lays its
 * overrides over one resting state, in which the microphone 'mic' is chosen, listed and permitted.
 * The input model's own functions run unmocked, so a change in them shows here too.
 */
import { expect, test } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import type { CaptureApplication } from '#shared';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { buildPerformerInput } from './usePerformerInput';

/**
 * A whole status made from null. Cases spread it and name only the phase that they change.
 */
const IDLE = normalizeLiveInputRuntimeStatus(null);
const MIC = { deviceId: 'mic', label: 'Stage mic', kind: 'audioinput' } as MediaDeviceInfo;
const MIXER = { deviceId: 'mixer', label: 'Mixer', kind: 'audioinput' } as MediaDeviceInfo;
/**
 * The label doubles as the token, so a selection with the token 'Player' means this application.
 */
const application = (label: string) =>
  ({ applicationToken: label, label, runningOutput: true, category: 'app' }) as CaptureApplication;

/**
 * Overrides come last and win. The cast lets the fixture leave fields out: liveInputPreparing, for
 * one, is undefined unless a case sets it.
 */
const describe = (audio: object) =>
  buildPerformerInput({
    liveInputRuntimeStatus: IDLE,
    isLiveInputActive: false,
    liveInputPermissionState: 'granted',
    audioDevices: [MIC, MIXER],
    nativeSources: {
      available: true,
      applications: [application('Player'), application('Browser')],
      reason: null,
    },
    liveInputSelection: null,
    liveInputWaiting: false,
    nativeSelectionIssue: null,
    selectedSystemDevice: 'mic',
    selectedLiveDeviceId: 'mic',
    selectedLiveInputDeviceKind: 'live',
    ...audio,
  } as unknown as AudioRuntime);

// After the overrides come the expected phase, button state and glyph. A microphone lost at rest
// disables the button, but one lost on air leaves it live, so that the show can be ended.
test.each([
  ['a source at rest', {}, 'standby', 'idle', 'ready'],
  [
    'an old word of listening',
    { liveInputRuntimeStatus: { ...IDLE, phase: 'listening' } },
    'standby',
    'idle',
    'ready',
  ],
  ['an output on its way', { liveInputPreparing: true }, 'preparing', 'disabled', 'ready'],
  [
    'a start, even of an active input',
    { isLiveInputActive: true, liveInputRuntimeStatus: { ...IDLE, phase: 'starting' } },
    'starting',
    'disabled',
    'starting',
  ],
  ['a show', { isLiveInputActive: true }, 'on-air', 'live', 'running'],
  [
    'a show that waits for its input',
    { isLiveInputActive: true, liveInputWaiting: true },
    'on-air',
    'live',
    'attention',
  ],
  ['a lost microphone', { audioDevices: [MIXER] }, 'standby', 'disabled', 'error'],
  ['a microphone lost on air', { isLiveInputActive: true, audioDevices: [] }, 'on-air', 'live', 'error'],
  ['a refusal', { liveInputPermissionState: 'denied' }, 'standby', 'disabled', 'ready'],
  ['no source', { selectedSystemDevice: null, selectedLiveDeviceId: null }, 'standby', 'disabled', 'none'],
])('%s shows in the slot and on the live button', (_, audio, onAirPhase, liveButtonState, glyph) => {
  const model = describe(audio);
  expect([model.onAirPhase, model.liveButtonState, model.slot.glyph]).toEqual([
    onAirPhase,
    liveButtonState,
    glyph,
  ]);
  // The model gives the flag and the state as separate fields, so their agreement is checked too.
  expect(model.liveButtonDisabled).toBe(liveButtonState === 'disabled');
});

test('on air, only what is heard and the devices can be taken', () => {
  const liveInputSelection = { type: 'application', applicationToken: 'Player', label: 'Player' };
  const readLocks = (audio: object) => {
    const { sections, nativeSwitchHint } = describe({ liveInputSelection, ...audio });
    const options = [sections.system!, ...sections.apps, ...sections.devices];
    // An option counts as free only without a 'locked' key. A key that holds false would drop it
    // from this list.
    return [options.filter((option) => !('locked' in option)).map(({ title }) => title), nativeSwitchHint];
  };
  // Player is being heard, so it stays free. System audio and Browser are locked, which also
  // brings the hint.
  expect(readLocks({ isLiveInputActive: true })).toEqual([
    ['Player', 'Stage mic', 'Mixer'],
    'Stop to change to an app or system source',
  ]);
  expect(readLocks({})).toEqual([['System audio', 'Browser', 'Player', 'Stage mic', 'Mixer'], null]);
});
