import { expect, test, vi } from 'vitest';
import { getDefaultControlValues } from '#engine';
import { type BootstrapInput, buildBootstrapEntry } from './bootstrapEntry';
import { createDesktopAuthoritativeBootstrapRuntime } from './bootstrapRuntime';
import { createDesiredAuthoritativeIntentStore } from './desiredIntentStore';
import { buildRequestedLiveInputSelection, type LiveInputChoice } from './liveInputIntent';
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

test('the source is the program that the window shows, or else its device', () => {
  const system = { type: 'system', label: 'All sound' } as const;
  expect(buildRequestedLiveInputSelection(choice)).toEqual(microphone);
  expect(buildRequestedLiveInputSelection({ ...choice, liveInputSelection: system })).toEqual({
    ...system,
    analysisClass: 'auto',
    acousticIntent: 'vocal',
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
  liveInput: { desiredActive: true, requestedLiveInputSelection: microphone },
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
