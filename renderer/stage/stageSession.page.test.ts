import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCoordinatorRuntime } from '../../desktop/output/coordinator/coordinatorRuntime';
import { type AudioSession, createAudioSession } from '../audio/session/audioSession';
import type { FrameReceipt } from '../visualizer/loop/frameReceipt';
import type { FrameState } from '../visualizer/loop/renderLoopProps';
import { createStageSession, type StageSession } from './stageSession';
import { createShow, until } from './stageShow.fixture';

let show: ReturnType<typeof createShow>;
let audioSession: AudioSession;
let stage: StageSession;
const picture = { ready: true, failure: null as string | null };

/** A renderer that finishes each frame a moment after it was asked for one. */
function drawFrame() {
  const { structuralControlsVersion } = stage.view.read();
  const liveControlVersion = stage.liveControlSignalRef.current.version;
  setTimeout(() => {
    const isActive = audioSession.getStatus().isLiveInputActive;
    stage.handleStageFrameState({ featureFrame: isActive ? {} : { fieldState: 'idle' } } as FrameState);
    stage.reportStageRender({
      liveControlVersion,
      preparation: { ...picture, controlsVersion: structuralControlsVersion },
      frameSequence: null,
      qualityPreset: null,
      renderedObservation: null,
      renderedCameraPosition: null,
      timing: { startedAtMs: 0, submittedAtMs: 0, completedAtMs: 0 },
    } satisfies FrameReceipt);
  }, 5);
}

beforeEach(async () => {
  Object.assign(picture, { ready: true, failure: null });
  show = createShow(createCoordinatorRuntime());
  audioSession = createAudioSession();
  stage = createStageSession({ api: show.api, sink: 'syphon', renderer: 'webgpu', audioSession });
  stage.registerRenderRequester(drawFrame);
  show.bootstrap();
  await until(() => show.status()?.authoritativeReady);
});
afterEach(async () => {
  vi.restoreAllMocks();
  stage.dispose();
  await audioSession.dispose();
});

const getUserMedia = () => vi.spyOn(navigator.mediaDevices, 'getUserMedia');
const start = (deviceId = 'default') =>
  show.command('live-input:start', 'liveInputToggle', {
    requestedLiveInputSelection: { deviceId, deviceLabel: '', liveInputKind: 'live' },
  });
const stop = () => show.command('live-input:stop', 'liveInputToggle', { desiredActive: false });
const isLive = () => show.status()?.phase === 'live';

test('a start that fails says why, and the next one begins afresh', async () => {
  getUserMedia().mockRejectedValueOnce(new Error('It is in use'));
  const failed = start();
  await until(() => show.status()?.error);
  expect(show.status()).toMatchObject({
    phase: 'error',
    error: { domain: 'liveInputToggle', requestId: failed, message: 'It is in use' },
    canonicalLive: { phase: 'error', settled: true },
  });
  const native = { type: 'system', label: 'Everything' };
  const refused = show.command('live-input:start', 'liveInputToggle', {
    requestedLiveInputSelection: native,
  });
  await until(() => show.status()?.error?.requestId === refused);
  // Where nothing is chosen, nobody wants the default microphone either.
  const unchosen = start('');
  await until(() => show.status()?.error?.requestId === unchosen);
  start();
  await until(isLive);
  expect(show.status()!.error).toBeNull();
});

test('a device that never opens keeps nobody from stopping, and its late answer starts nothing', async () => {
  let open = () => {};
  getUserMedia().mockImplementationOnce(async (constraints) => {
    await new Promise<void>((resolve) => (open = resolve));
    return MediaDevices.prototype.getUserMedia.call(navigator.mediaDevices, constraints);
  });
  start();
  await until(() => show.status()?.phase === 'starting-live-input');
  const stopped = stop();
  await until(() => show.status()?.transition.stageAck === 'rendered-idle');
  open();
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(audioSession.getStatus().isLiveInputActive).toBe(false);
  expect(show.status()).toMatchObject({
    phase: 'ready',
    error: null,
    appliedRequestIds: { liveInputToggle: stopped },
  });
});

test('a source that is slow to be released leaves the next start alone', async () => {
  start();
  await until(isLive);
  const release = audioSession.stopLiveInputStream;
  let finish = () => {};
  vi.spyOn(audioSession, 'stopLiveInputStream').mockImplementationOnce(async () => {
    await release();
    await new Promise<void>((resolve) => (finish = resolve));
  });
  stop();
  await until(() => show.status()?.phase === 'stopping-live-input');
  show.cut();
  await until(() => show.status()?.recoveryEpoch === 1 && show.status()?.authoritativeReady);

  let open = () => {};
  getUserMedia().mockImplementationOnce(async (constraints) => {
    await new Promise<void>((resolve) => (open = resolve));
    return MediaDevices.prototype.getUserMedia.call(navigator.mediaDevices, constraints);
  });
  start();
  await until(() => show.status()?.phase === 'starting-live-input');
  finish();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(show.status()!.phase).toBe('starting-live-input');
  open();
  await until(isLive);
});

test('a microphone that is lost in the middle of the show is opened again; one that stays away ends it', async () => {
  const media = getUserMedia();
  const requestId = start();
  await until(isLive);
  const [track] = (await media.mock.results.at(-1)!.value).getAudioTracks();
  track.dispatchEvent(new Event('ended'));
  await until(() => media.mock.calls.length === 2 && audioSession.getStatus().isLiveInputActive);
  await until(() => !show.status()?.liveInputRuntimeStatus.waiting);
  expect(show.status()).toMatchObject({ phase: 'live', liveInputActive: true, error: null });

  const [second] = (await media.mock.results.at(-1)!.value).getAudioTracks();
  media.mockRejectedValue(new Error('No such device'));
  second.dispatchEvent(new Event('ended'));
  await until(() => show.status()?.liveInputRuntimeStatus.waiting);
  await until(() => show.status()?.phase === 'error');
  expect(show.status()).toMatchObject({
    liveInputActive: false,
    liveInputRuntimeStatus: { errorCode: 'device-disconnected', waiting: false },
    error: { domain: 'liveInputToggle', requestId, message: 'track-ended' },
  });
});

test('another microphone takes over in the middle of the show; one that is refused ends it', async () => {
  const media = getUserMedia();
  start();
  await until(isLive);
  const choose = (deviceLabel: string) =>
    show.command('live-input:set-device', 'device', {
      requestedLiveInputSelection: { deviceId: 'elsewhere', deviceLabel, liveInputKind: 'live' },
    });
  const change = choose('Fake Audio Input 2');
  await until(() => show.status()?.appliedRequestIds.device === change);
  expect(show.status()).toMatchObject({ phase: 'live', selectedLiveInputDeviceId: 'elsewhere', error: null });
  expect(media).toHaveBeenCalledTimes(2);
  const [track] = (await media.mock.results[1].value).getAudioTracks();
  expect(track.label).toBe('Fake Audio Input 2');

  const refused = choose('Sold last year');
  await until(() => show.status()?.phase === 'error');
  expect(show.status()!.error).toMatchObject({ domain: 'device', requestId: refused });
  expect(show.status()!.liveInputActive).toBe(false);
});

test('what has been commanded is done once, however much came since and however often the line breaks', async () => {
  const media = getUserMedia();
  start();
  await until(isLive);
  let last = 0;
  for (let turn = 1; turn <= 200; turn++) {
    last = show.command('controls:live-sync', 'controls', { controls: { densityGain: turn / 100 } });
  }
  await until(() => show.status()?.appliedRequestIds.controls === last);
  show.cut();
  const missed = show.command('controls:structural-sync', 'controls', { controls: { volumeShape: 'cube' } });
  await until(() => show.status()?.appliedRequestIds.controls === missed);
  expect(stage.controlsRef.current).toMatchObject({ densityGain: 2, volumeShape: 'cube' });
  expect(media).toHaveBeenCalledOnce();
  expect(show.status()).toMatchObject({ phase: 'live', recoveryEpoch: 1, liveInputActive: true });
});

test('a replayed bootstrap leaves the show alone, a new one replaces it', async () => {
  const cameraIntent = {
    mode: 'explicit',
    pose: { position: { x: 9, y: 0, z: 0 }, target: { x: 0, y: 0, z: 0 }, up: { x: 0, y: 1, z: 0 }, fov: 50 },
  };
  show.command('camera:apply-state', 'camera', { cameraIntent, cameraCut: false });
  show.command('controls:structural-sync', 'controls', { controls: { densityGain: 0.3 } });
  await until(() => show.status()?.appliedRequestIds.controls);
  show.bootstrap({ replay: true });
  await until(() => show.status()?.bootstrapEpoch === 2 && show.status()?.authoritativeReady);
  expect(stage.view.read().cameraIntent).toEqual(cameraIntent);
  expect(stage.controlsRef.current.densityGain).toBe(0.3);
  const requestedLiveInputSelection = { deviceId: 'mixer', deviceLabel: 'Mixer', liveInputKind: 'live' };
  show.bootstrap({
    controls: { densityGain: 0.6 },
    liveInput: { desiredActive: false, requestedLiveInputSelection },
  });
  await until(() => show.status()?.bootstrapEpoch === 3 && show.status()?.authoritativeReady);
  expect(stage.view.read().cameraIntent).toEqual({ mode: 'automatic' });
  expect(stage.controlsRef.current.densityGain).toBe(0.6);
  expect(show.status()?.canonicalLive.settledSelection).toMatchObject({ deviceId: 'mixer' });
});

test('shaders that do not compile keep the stage from getting ready, and the operator reads why', async () => {
  Object.assign(picture, { ready: false, failure: 'no such function' });
  show.bootstrap();
  await until(() => show.status()?.error);
  expect(show.status()).toMatchObject({ phase: 'error', authoritativeReady: false, bootstrapEpoch: 2 });
  expect(show.status()!.error!.message).toBe('no such function');
  Object.assign(picture, { ready: true, failure: null });
  await until(() => show.status()?.phase === 'ready');
});

test('structural controls of one frame are applied together', async () => {
  const { structuralControlsVersion } = stage.view.read();
  show.command('controls:structural-sync', 'controls', { controls: { densityGain: 0.1 } });
  const last = show.command('controls:structural-sync', 'controls', { controls: { volumeShape: 'cube' } });
  await until(() => show.status()?.appliedRequestIds.controls === last);
  expect(stage.view.read().structuralControlsVersion).toBeLessThanOrEqual(structuralControlsVersion + 2);
  expect(stage.controlsRef.current).toMatchObject({ densityGain: 0.1, volumeShape: 'cube' });
});

test('the main window is sent feature models for as long as it wants them', async () => {
  const events = () =>
    show.heard.filter(({ type }) => type === 'acoustic-model-event').map(({ payload }) => payload as never);
  const { sinkSessionId } = show.status()!;
  const subscription = { sinkSessionId, subscriptionId: 'a:1' };
  show.say('acoustic-model-subscription', { ...subscription, enabled: true });
  await until(() => events().length === 1);
  expect(events()[0]).toMatchObject({ kind: 'opened', sequence: 1, streamGeneration: 1, bootstrapEpoch: 1 });
  show.bootstrap({ replay: true });
  await until(() => events().length === 3);
  expect(events().slice(1)).toMatchObject([
    { kind: 'closed', reason: 'bootstrap-replaced' },
    { kind: 'opened', streamGeneration: 2, bootstrapEpoch: 2 },
  ]);
  show.say('acoustic-model-subscription', { ...subscription, enabled: false });
  await until(() => events().length === 4);
  expect(events()[3]).toMatchObject({ kind: 'closed', reason: 'unsubscribed' });
});

test('a line that the coordinator has lost is built anew, once', async () => {
  const { sinkSessionId } = show.status()!;
  const status = {
    authoritativeSessionMode: 'external-helper',
    runtimeAuthorityHost: 'helper-process',
    rendererEligible: true,
    diagnostics: { sinks: { syphon: { connected: false, sinkSessionId } } },
  } as const;
  for (let repeat = 0; repeat < 3; repeat++) show.pushStatus(status);
  await until(() => show.status()!.sinkSessionId !== sinkSessionId && show.status()!.authoritativeReady);
  expect(show.countPorts()).toBe(2);
});
