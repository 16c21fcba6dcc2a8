import { expect, test, vi } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { createCanonicalAuthoritativeStatus } from '#shared';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { buildAuthoritativePerformerAudio, type PerformerAudioInput } from './performerAudio';
import { createShowLiveAction } from './showLiveAction';
import { describeShowAudio, rememberOnAirSince, resolveOnAirKey } from './showLiveInput';

const startLiveInput = vi.fn();
const stopLiveInput = vi.fn();
const restartOutput = vi.fn(async () => {});
const microphone = {
  deviceId: 'mic',
  deviceLabel: 'Mic',
  liveInputKind: 'live',
  analysisClass: 'auto',
  acousticIntent: 'ambient',
};

function createStage(canonicalLive: object = {}, input: Partial<PerformerAudioInput> = {}) {
  return buildAuthoritativePerformerAudio({
    performerActive: true,
    stageSyncEnabled: true,
    authoritativeSessionHealth: 'ready',
    authoritativeStageStatus: createCanonicalAuthoritativeStatus({
      sinkSessionId: 'spout:1',
      bootstrapApplied: true,
      authoritativeReady: true,
      canonicalLive,
    }),
    requestedLiveInputSelection: microphone,
    isLiveInputCutOff: false,
    onAirRequestId: null,
    pendingLiveInputToggleRequest: null,
    liveInputPermissionState: 'granted',
    liveInputAuthorityAvailable: true,
    startLiveInput,
    stopLiveInput,
    ...input,
  });
}

function createAudio(fields: object = {}) {
  return {
    sourceSession: { sessionId: 3 },
    isLiveInputActive: false,
    liveInputRuntimeStatus: normalizeLiveInputRuntimeStatus(),
    liveInputSelection: null,
    selectedSystemDevice: 'mic',
    selectedDevice: null,
    selectedLiveInputDeviceKind: 'live',
    liveInputPermissionState: 'granted',
    selectedLiveDeviceLabel: 'Mic',
    requestLiveInputPermission: vi.fn(async () => false),
    setSelectedSystemDevice: vi.fn(async () => {}),
    refreshNativeSources: vi.fn(async () => ({ applications: [], selection: null })),
    handleSystemToggle: vi.fn(async () => {}),
    ...fields,
  } as unknown as AudioRuntime;
}

const describe = (stage: ReturnType<typeof createStage>, audio: AudioRuntime, isStarting = false) =>
  describeShowAudio({
    audio,
    isStarting,
    show: {
      authoritativePerformerAudio: stage,
      liveInputHandoffPending: false,
      outputTransitionPending: false,
    },
  });

test('a live stage is what the interface hears, and names its run', () => {
  const live = createStage(
    { phase: 'live', requestId: 7, desiredActive: true, settledSelection: microphone },
    { onAirRequestId: 7 },
  );
  expect(describe(live, createAudio())).toMatchObject({
    isLiveInputActive: true,
    liveInputPreparing: false,
    liveInputRuntimeStatus: { active: true, selectedDeviceLabel: 'Mic' },
    sourceSession: { kind: 'live', phase: 'active', liveCapture: { type: 'device', deviceId: 'mic' } },
  });
  expect(resolveOnAirKey(live, createAudio())).toBe('stage:7');
  const stopping = createStage({ phase: 'stopping', settledSelection: microphone });
  expect(describe(stopping, createAudio()).sourceSession).toMatchObject({
    phase: 'stopped',
    terminalReason: 'stopped',
  });
  expect(resolveOnAirKey(createStage(), createAudio({ isLiveInputActive: true }))).toBe('local:3');
});

test('the time on air goes on while an output has failed, and begins anew with each run', () => {
  let nowMs = 1000;
  const readSince = rememberOnAirSince(() => nowMs);
  const followed = [
    createStage({ phase: 'live' }, { onAirRequestId: 7 }),
    createStage({ phase: 'live' }, { onAirRequestId: 7, authoritativeSessionHealth: 'failed' }),
    createStage({}, { onAirRequestId: 7 }),
    createStage(),
    createStage({ phase: 'live' }, { onAirRequestId: 8 }),
  ].map((stage) => {
    nowMs += 1000;
    return readSince(resolveOnAirKey(stage, createAudio()));
  });
  expect(followed).toEqual([2000, 2000, 2000, null, 6000]);
});

test('while the output is on its way, the show is being prepared; a press is shown at once', () => {
  const booting = createStage({}, { authoritativeSessionHealth: 'booting' });
  expect(describe(booting, createAudio()).liveInputPreparing).toBe(true);
  expect(describe(createStage(), createAudio()).liveInputPreparing).toBe(false);
  expect(describe(createStage(), createAudio(), true).liveInputRuntimeStatus.phase).toBe('starting');
});

test.each([
  ['starts the stage', createStage(), {}, 'start'],
  ['tries again after a microphone that failed', createStage({ phase: 'error' }), {}, 'start'],
  ['stops the stage', createStage({ phase: 'live' }), {}, 'stop'],
  ['stops what this window still plays', createStage(), { isLiveInputActive: true }, 'toggle'],
  ['waits for the output', createStage({}, { authoritativeSessionHealth: 'booting' }), {}, ''],
  [
    'brings a failed output back',
    createStage({}, { authoritativeSessionHealth: 'failed' }),
    {},
    'restart,start',
  ],
  ['needs the permission to hear', createStage(), { liveInputPermissionState: 'unknown' }, ''],
  [
    'forgets an application that is gone',
    createStage(),
    { liveInputSelection: { type: 'application', applicationToken: 'a', label: 'Player' } },
    '',
  ],
])('the live button %s', async (_, stage, fields, expected) => {
  for (const action of [startLiveInput, stopLiveInput, restartOutput]) action.mockClear();
  const audio = createAudio(fields);
  const setStarting = vi.fn();
  await createShowLiveAction({
    readAudio: () => audio,
    readShow: () => ({
      authoritativePerformerAudio: stage,
      liveInputHandoffPending: false,
      outputTransitionPending: false,
    }),
    restartOutput,
    setStarting,
  })();
  const calls = {
    restart: restartOutput,
    start: startLiveInput,
    stop: stopLiveInput,
    toggle: audio.handleSystemToggle,
  };
  const called = Object.entries(calls).filter(([, action]) => vi.mocked(action).mock.calls.length > 0);
  expect(called.map(([name]) => name).join()).toEqual(expected);
  if (setStarting.mock.calls.length > 0) expect(setStarting).toHaveBeenLastCalledWith(false);
});
