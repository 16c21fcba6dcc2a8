import { expect, test, vi } from 'vitest';
import { getDefaultControlValues } from '#engine';
import {
  createCanonicalAuthoritativeStatus,
  createEmptyLatestAuthoritativeRequests,
  type RequestedLiveSelection,
} from '#shared';
import { type BootstrapInput, buildBootstrapEntry } from './bootstrapEntry';
import { createDesktopAuthoritativeBootstrapRuntime } from './bootstrapRuntime';
import { createDesiredAuthoritativeIntentStore } from './desiredIntentStore';
import {
  buildRequestedLiveInputSelection,
  type LiveInputChoice,
  resolveDesiredLiveInputIntent,
  resolveLiveInputStartSelection,
} from './liveInputIntent';
import { resolveOutputRenderProfile } from './outputQuality';

const choice = {
  liveInputSelection: null,
  audioDevices: [{ deviceId: 'mic', label: 'Mic' }] as unknown as MediaDeviceInfo[],
  selectedSystemDevice: 'mic',
  selectedDevice: 'line',
  selectedLiveInputDeviceKind: 'live',
  liveInputAnalysisClass: 'auto',
  liveInputAcousticIntent: 'vocal',
} satisfies LiveInputChoice;
const microphone = {
  deviceId: 'mic',
  deviceLabel: 'Mic',
  liveInputKind: 'live',
  analysisClass: 'auto',
  acousticIntent: 'vocal',
};
const system = { type: 'system', label: 'All sound' } as const;

test('a start takes what it is given, then what the window shows', () => {
  const start = (options: object, audioState: LiveInputChoice = choice) =>
    resolveLiveInputStartSelection({ audioState, ...options });
  expect(buildRequestedLiveInputSelection(choice)).toEqual(microphone);
  expect(start({})).toEqual(microphone);
  expect(start({ deviceId: 'line', liveInputKind: 'system' })).toEqual({
    deviceId: 'line',
    liveInputKind: 'system',
    analysisClass: 'auto',
    acousticIntent: 'vocal',
  });
  const onSystem: LiveInputChoice = { ...choice, liveInputSelection: system };
  const wholeSystem = { ...system, analysisClass: 'auto', acousticIntent: 'vocal' };
  expect(start({}, onSystem)).toEqual(wholeSystem);
  expect(start({ deviceId: null }, onSystem)).toEqual(microphone);
  expect(start({ selection: system })).toEqual(wholeSystem);
});

test('the desired live input is the newest that was asked for, and never another program by itself', () => {
  const none = {
    pendingLiveInputToggleRequest: null,
    pendingDeviceRequest: null,
    pendingAnalysisSettingsRequest: null,
  };
  const audioState = {
    desiredLiveInputActive: true,
    isLiveInputActive: false,
    requestedLiveInputSelection: microphone,
  };
  expect(resolveDesiredLiveInputIntent({ ...none, audioState })).toEqual({
    desiredActive: true,
    requestedLiveInputSelection: microphone,
  });
  const pendingDeviceRequest = {
    domain: 'device',
    requestId: 1,
    desiredDeviceId: 'line',
    desiredDeviceLabel: null,
    desiredLiveInputKind: 'system',
  } as const;
  const stop = { domain: 'liveInputToggle', requestId: 2, desiredActive: false } as const;
  expect(
    resolveDesiredLiveInputIntent({
      ...none,
      audioState,
      pendingDeviceRequest,
      pendingLiveInputToggleRequest: stop,
    }),
  ).toMatchObject({
    desiredActive: false,
    requestedLiveInputSelection: { deviceId: 'line', liveInputKind: 'system' },
  });
  const capturing = {
    ...audioState,
    requestedLiveInputSelection: system as unknown as RequestedLiveSelection,
  };
  expect(resolveDesiredLiveInputIntent({ ...none, audioState: capturing })).toMatchObject({
    desiredActive: false,
    requestedLiveInputSelection: system,
  });
});

const input: BootstrapInput = {
  authorityMode: 'output-stage-authoritative',
  performerActive: true,
  renderMode: 'program-monitor',
  runtimeDescriptors: {},
  sinkSessionId: null,
  controlsSnapshot: getDefaultControlValues(),
  cameraIntent: null,
  audioState: {
    desiredLiveInputActive: true,
    isLiveInputActive: false,
    requestedLiveInputSelection: microphone,
  },
  latestAuthoritativeRequests: createEmptyLatestAuthoritativeRequests(),
  authoritativeStageStatus: null,
  resolvedRenderProfile: resolveOutputRenderProfile({ qualityPreset: 'auto', customTargetFps: 60 }),
  resolutionPreset: null,
  frameSize: null,
};

test('a bootstrap tells what the operator wants from how it is shown', () => {
  const entry = buildBootstrapEntry(input);
  const isChanged = (change: Partial<BootstrapInput>) => {
    const next = buildBootstrapEntry({ ...input, ...change });
    return [next.key !== entry.key, next.semanticKey !== entry.semanticKey];
  };
  const withControls = (controls: object) => ({
    controlsSnapshot: { ...input.controlsSnapshot, ...controls },
  });
  expect(isChanged(withControls({ backgroundColor: '#123456' }))).toEqual([true, true]);
  expect(isChanged(withControls({ auditEnabled: true }))).toEqual([false, false]);
  expect(isChanged({ sinkSessionId: 'spout:1' })).toEqual([true, false]);
  expect(isChanged({ resolutionPreset: '720p' })).toEqual([true, false]);
  expect(entry.payload).toMatchObject({
    cameraIntent: { mode: 'automatic' },
    config: { resolutionPreset: null },
  });
});

function createRuntime() {
  const onDiagnosticsUpdate = vi.fn();
  const runtime = createDesktopAuthoritativeBootstrapRuntime({
    desiredAuthoritativeIntentStore: createDesiredAuthoritativeIntentStore(),
    buildBootstrapEntry,
    onDiagnosticsUpdate,
  });
  return { runtime, onDiagnosticsUpdate };
}

test('only a bootstrap that says something new counts', () => {
  const { runtime, onDiagnosticsUpdate } = createRuntime();
  runtime.publishBootstrapSnapshot(input);
  runtime.publishBootstrapSnapshot({ ...input });
  runtime.publishBootstrapSnapshot({ ...input, sinkSessionId: 'spout:1' });
  expect(onDiagnosticsUpdate.mock.calls).toMatchObject([
    [{ intentRevision: 1, bootstrapRevision: 1 }],
    [{ intentRevision: 1, bootstrapRevision: 2 }],
  ]);
  expect(
    runtime.mergeBootstrapDiagnostics({ connected: true, lastReplaySource: 'driver-reconnect' }),
  ).toMatchObject({
    connected: true,
    bootstrapRevision: 2,
    lastBootstrapReplaySource: 'driver-reconnect',
  });
});

test('a microphone that the stage has lost comes back by itself, once for each loss', async () => {
  const { runtime, onDiagnosticsUpdate } = createRuntime();
  const stage = (sinkSessionId: string, phase: string, epochs: object = {}) =>
    createCanonicalAuthoritativeStatus({
      sinkSessionId,
      bootstrapApplied: true,
      authoritativeReady: true,
      bootstrapEpoch: 1,
      canonicalLive: { phase },
      ...epochs,
    });
  const startAuthoritativeLiveInput = vi.fn(async () => ({}));
  const check = (status: ReturnType<typeof stage>, selection: object = microphone, asked = runtime) =>
    asked.maybeReplayRecoveredLiveIntent({
      authorityMode: 'output-stage-authoritative',
      stageSyncEnabled: true,
      authoritativeBootstrapReady: true,
      authoritativeStageStatus: status,
      bootstrapAudioState: {
        ...input.audioState,
        requestedLiveInputSelection: selection as RequestedLiveSelection,
      },
      latestAuthoritativeRequests: null,
      startAuthoritativeLiveInput,
    });

  expect(await check(stage('spout:1', 'idle'))).toBe(false);
  runtime.recordLiveSinkSession(stage('spout:1', 'live'));
  expect(await check(stage('spout:1', 'idle'))).toBe(false);
  expect(await check(stage('spout:2', 'idle'), system)).toBe(false);
  expect(await check(stage('spout:2', 'idle'))).toBe(true);
  expect(await check(stage('spout:2', 'idle'))).toBe(false);
  expect(onDiagnosticsUpdate).toHaveBeenLastCalledWith(
    expect.objectContaining({ lastBootstrapReplaySource: 'new-session-reconnect' }),
  );
  expect(startAuthoritativeLiveInput).toHaveBeenCalledWith({ requestedLiveInputSelection: microphone });

  startAuthoritativeLiveInput.mockRejectedValueOnce(new Error('No storage'));
  const recovered = stage('spout:1', 'idle', { bootstrapEpoch: 3, recoveryEpoch: 2 });
  await expect(check(recovered)).rejects.toThrow('No storage');
  expect(await check(recovered)).toBe(true);
  expect(startAuthoritativeLiveInput).toHaveBeenCalledTimes(3);

  const { runtime: neverLive } = createRuntime();
  const begun = stage('spout:1', 'idle', { recoveryEpoch: 1 });
  expect(await check(begun, microphone, neverLive)).toBe(false);
  expect(await check(begun, microphone, neverLive)).toBe(false);
  expect(await check(stage('spout:2', 'idle'), microphone, neverLive)).toBe(true);
});
