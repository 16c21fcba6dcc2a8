import { expect, onTestFinished, test, vi } from 'vitest';
import type { OutputStatus } from '#shared';
import { createPortPair } from '../../../shell/chromium/ports/port';
import { createHelperOutputRuntime } from './helperOutputRuntime';
import { createAbsentDisplayOutput } from './testing/absentDisplay';
import { createPlayedStage, type PlayedStage } from './testing/playedStage';
import { NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS } from './watch/watchdogs';

const authoritative = {
  authorityMode: 'output-stage-authoritative',
  rendererEligible: true,
  resolutionPreset: '720p',
  programOutput: { destination: 'syphon', displayId: null },
};

/** A program session that takes every frame at once. */
function createSession({ onProgramCompleted }: { onProgramCompleted(program: object, id: string): void }) {
  const publication = { state: 'attached', attachmentEpoch: '1', revision: '1', hasClients: false };
  return {
    sessionId: 'session',
    producerEpoch: '1',
    setPublication: () => ({ revision: '1' }),
    waitForPublication: async () => ({ state: 'attached', error: null }),
    getStatus: () => ({ publication }),
    isPublicationAttached: () => true,
    async submitFrame({ submissionId }: { submissionId: string }) {
      onProgramCompleted({}, submissionId);
      return { program: { state: 'completed' }, publication: { ...publication, state: 'published' } };
    },
    imageConsumer: () => ({ getState: () => ({}) }),
    getStats: () => ({ native: { benchmark: {} } }),
    dispose: async () => {},
  };
}

function setUp() {
  const statuses: OutputStatus[] = [];
  const stages: PlayedStage[] = [];
  const toSource: { type: string }[] = [];
  const parent = { answers: true };
  const controller = createHelperOutputRuntime({
    platform: 'darwin',
    env: {},
    isPackaged: false,
    getGraphicsDevice: () => ({ name: 'GPU', isSoftware: false }),
    stageUrl: 'file:///pages/output-stage.html',
    createPortPair,
    createStageWindow(size) {
      const stage = createPlayedStage(({ page }) => controller.openSinkConnection('syphon', page), size);
      stages.push(stage);
      return stage;
    },
    getDisplays: () => [],
    createDisplayOutput: createAbsentDisplayOutput,
    monitor: { onReady() {}, onFrame: () => false, onError() {}, onStopped() {} },
    importVexanOutputModule: async () =>
      ({
        getOutputBackendAvailability: () => ({ supported: true, reason: null }),
        createProgramSession: async (options: never) => createSession(options),
      }) as never,
    onStructureExportMessage() {},
    requestSourceLiveInputStateChange: async () => null,
    onStatusChange: (status) => statuses.push(status),
    detailedDiagnosticsEnabled: true,
    isTestApiEnabled: false,
    debugLog() {},
    sendUpdateWorkSafetyMessage(message) {
      const type = 'output-helper:update-work-safety-ack';
      if ('requestId' in message)
        setImmediate(() => parent.answers && controller.handleUpdateWorkSafetyMessage({ ...message, type }));
      return true;
    },
  });
  let revision = 0;
  const giveContext = () =>
    controller.handleUpdateWorkSafetyMessage({
      type: 'output-helper:update-work-safety-context',
      helperGeneration: 1,
      controlRevision: ++revision,
    });
  controller.attachHelperSourceBridge((message) => toSource.push(message as never));
  return {
    controller,
    statuses,
    stages,
    toSource,
    parent,
    configure(config: object) {
      giveContext();
      return controller.configureFromParent(config, {
        helperGeneration: 1,
        configRevision: String(revision),
      });
    },
    /** The main window leads a show, and its stage draws the first frame. */
    async bringUpStage(liveInput: { desiredActive: boolean }) {
      const payload = { ...authoritative, liveInput };
      controller.postHelperSourceMessage({ type: 'output-authoritative-bootstrap', payload });
      const [stage] = stages as [PlayedStage];
      await until(() => expect(stage.heard.at(-1)?.type).toBe('output-authoritative-bootstrap'));
      stage.say('stage-bootstrap-ack', { bootstrapEpoch: 1 });
      stage.showFrame(1);
      return stage;
    },
    phases: () =>
      statuses
        .map(({ diagnostics }) => diagnostics?.runtime?.orchestrationPhase)
        .filter((phase, index, all) => phase !== all[index - 1]),
    receipt: () => statuses.at(-1)?.diagnostics?.runtime?.configuration,
  };
}

const until = (check: () => void | Promise<void>) => vi.waitFor(check, { timeout: 30_000 });

test('a show goes from its first configuration to a live program, past a stage that freezes at rest, to its end', async () => {
  const { controller, statuses, stages, toSource, configure, bringUpStage, phases, receipt } = setUp();
  await expect(configure(authoritative)).resolves.toMatchObject({ state: 'accepted' });
  await until(() => expect(receipt()).toMatchObject({ state: 'applied' }));
  expect(phases()).toEqual(['idle', 'configuring', 'bootstrapping']);

  const stage = await bringUpStage({ desiredActive: false });
  await until(() => expect(phases().at(-1)).toBe('ready'));

  const payload = { commandType: 'live-input:start', requestId: 1 };
  controller.postHelperSourceMessage({ type: 'output-authoritative-command', payload });
  await until(() => expect(stage.heard.at(-1)).toMatchObject({ payload }));
  stage.reportLive('live', 1);
  await until(() => expect(toSource.at(-1)?.type).toBe('output-authoritative-status'));
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(phases().at(-1)).toBe('transitioning-live');
  stage.showFrame(2);
  await until(() => expect(phases().at(-1)).toBe('live'));
  expect(phases().slice(3)).toEqual(['ready', 'transitioning-live', 'live']);
  expect(statuses.at(-1)).toMatchObject({
    error: null,
    publishActive: true,
    runtimeAuthorityHost: 'helper-process',
  });

  // The stage freezes while it rests; nobody minds until it is to go live again.
  stage.reportLive('idle', 1);
  await until(() => expect(phases().at(-1)).toBe('ready'));
  await new Promise((resolve) => setTimeout(resolve, NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS + 100));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldClearNativeTimers: true });
  onTestFinished(() => void vi.useRealTimers());
  controller.postHelperSourceMessage({
    type: 'output-authoritative-command',
    payload: { ...payload, requestId: 2 },
  });
  await until(async () => {
    await vi.advanceTimersByTimeAsync(500);
    expect(stage.isDestroyed() && stages.length > 1).toBe(true);
  });
  vi.useRealTimers();

  await controller.dispose();
  expect(phases().slice(-2)).toEqual(['shutting-down', 'disposed']);
  expect(stages.filter((window) => !window.isDestroyed())).toEqual([]);
});

test('a stage whose line breaks for good is replaced', async () => {
  const { controller, stages, configure, bringUpStage, phases, receipt } = setUp();
  await configure(authoritative);
  await until(() => expect(receipt()).toMatchObject({ state: 'applied' }));
  const stage = await bringUpStage({ desiredActive: false });
  await until(() => expect(phases().at(-1)).toBe('ready'));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldClearNativeTimers: true });
  onTestFinished(() => void vi.useRealTimers());
  stage.hangUp();
  await until(async () => {
    await vi.advanceTimersByTimeAsync(500);
    expect(stage.isDestroyed() && stages.length > 1).toBe(true);
  });
  vi.useRealTimers();
  await controller.dispose();
});

test.each<[string, object]>([
  [
    'the operator stops it',
    { type: 'output-authoritative-command', payload: { commandType: 'live-input:stop', requestId: 2 } },
  ],
  [
    'the main window begins anew',
    {
      type: 'output-authoritative-bootstrap',
      payload: { ...authoritative, liveInput: { desiredActive: false } },
    },
  ],
])('a show that was to go live rests again when %s before its stage has answered', async (_, message) => {
  const { controller, configure, bringUpStage, phases, receipt } = setUp();
  await configure(authoritative);
  await until(() => expect(receipt()).toMatchObject({ state: 'applied' }));
  const stage = await bringUpStage({ desiredActive: true });
  await until(() => expect(phases().at(-1)).toBe('transitioning-live'));
  controller.postHelperSourceMessage(message);
  stage.showFrame(2);
  await until(() => expect(phases().at(-1)).toBe('ready'));
  await controller.dispose();
});

test('of a burst only the newest configuration reaches the stage, and an identical one costs nothing', async () => {
  const { stages, configure, receipt } = setUp();
  const presets = ['1080p', '1440p', '2160p', 'dci4k', '720p'];
  const answers = presets.map((resolutionPreset) => configure({ ...authoritative, resolutionPreset }));
  await Promise.allSettled(answers);
  await until(() => expect(receipt()).toMatchObject({ state: 'applied', configRevision: '5' }));
  expect(stages.map(({ size }) => size)).toEqual([{ width: 1280, height: 720 }]);
  await configure({ ...authoritative, resolutionPreset: '720p' });
  await until(() => expect(receipt()).toMatchObject({ state: 'applied', configRevision: '6' }));
  expect(stages).toHaveLength(1);
});

test('nothing changes before the main process knows, and nothing ever without it', async () => {
  const { controller, stages, parent, configure, receipt } = setUp();
  parent.answers = false;
  await expect(configure(authoritative)).resolves.toMatchObject({ state: 'accepted' });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(stages).toEqual([]);
  controller.disconnectUpdateWorkSafety();
  await until(() => expect(receipt()).toMatchObject({ state: 'failed' }));
  expect(receipt()).toMatchObject({
    error: { message: 'Helper output runtime configure failed: Output safety parent is unavailable.' },
  });
  await expect(controller.dispose()).rejects.toThrow('Output safety parent is unavailable.');
  expect(stages).toEqual([]);
});
