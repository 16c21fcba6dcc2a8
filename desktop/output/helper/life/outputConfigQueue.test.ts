/*
 * Runs the configuration queue together with the code that applies configurations, over a stage
 * made of mocks. An update enters the shared config and is published at once, then is applied to
 * the stage in its turn. The tests read the mocks, the rejections and the settled list to see how
 * far each update got. Several hold a stage sync open with a deferred promise, so that a newer
 * update or a close arrives in the middle of it. Normalizing is also checked alone, without the
 * queue.
 */
import { describe, expect, test, vi } from 'vitest';
import { createDeferred } from '#engine';
import { createDefaultOutputConfig, createSupersededOutputConfigError, type OutputConfig } from '#shared';
import { createConfigurationApplication } from './configurationApplication';
import { createOutputConfigRuntime } from './outputConfigQueue';
import { normalizeOutputConfigUpdate } from './outputConfigUpdate';

const superseded = { code: 'OUTPUT_CONFIG_SUPERSEDED' };

/** The queue and what it applies, over a stage that only takes notes. */
function setUp({ usesHost = false, syncNativeOutputState = async () => {} } = {}) {
  // The queue writes this variable and the application reads its sinks from it, so both see the
  // same configuration.
  let config: OutputConfig = createDefaultOutputConfig();
  const work: string[] = [];
  // Makes a callback that records its step, so a test can compare the whole list of steps taken.
  const note = (step: string) => () => void work.push(step);
  const settled: boolean[] = [];
  const stage = {
    isNativeOutputStateOwed: vi.fn(() => false),
    syncNativeOutputState: vi.fn(syncNativeOutputState),
    waitForNativePublication: vi.fn(async (): Promise<unknown> => 'published'),
    requestNativeOutputRepaint: vi.fn(),
    armProfileHandoffGate: vi.fn(),
  };
  const applyConfiguration = createConfigurationApplication({
    initialConfig: config,
    outputSinkNative: 'syphon',
    configureDirectDisplay: async () => null,
    syncProgramPresentationDemand: note('demand'),
    syncOsrWindowFrameRate: note('frame rate'),
    isNativeOutputSinkEnabled: () => config.enabledSinks.includes('syphon'),
    isNativeOutputStageActive: () => true,
    shouldUseAuthoritativeRenderHost: () => usesHost,
    pushNativeOutputTrace: (event) => work.push(event),
    rearmNativeOutputWatchdogs: () => {},
    scheduleProfileRenderAckWatchdog: () => {},
    clearSteadyStateWatchdog: () => {},
    ...stage,
  });
  const accepted = vi.fn();
  // Publishing returns at once, and the outcome comes through wait. Tests replace a single return
  // value to make one publication fail or hang.
  const publish = vi.fn(() => ({ wait: async (): Promise<unknown> => 'receipt' }));
  const queue = createOutputConfigRuntime({
    getConfig: () => config,
    setConfig: (next) => (config = next),
    syncNativePublication: publish,
    retireObsoleteDirectDisplay: () => {},
    applyConfiguration,
    runUnsafeOutputWork: async (run) => run(),
    emitStatusChange: () => ({ error: null }),
    onConfigurationAccepted: accepted,
    onConfigurationSettled: ({ applied }) => settled.push(applied),
  });
  return { queue, stage, work, settled, accepted, publish, getConfig: () => config };
}

test('requests are laid over what held before, under every name the frame rate ever had', () => {
  const previous = createDefaultOutputConfig();
  const read = (update: unknown) => normalizeOutputConfigUpdate(update, previous);
  // Unknown sinks and keys fall away, a repeated sink is kept once, and the preset 'none' reads as
  // 'max-quality'.
  expect(read({ enabledSinks: ['spout', 'smoke', 'spout'], noise: 1, qualityPreset: 'none' })).toEqual({
    ...previous,
    enabledSinks: ['spout'],
    qualityPreset: 'max-quality',
  });
  expect(read('nothing')).toEqual(previous);
  const rates = [
    { customFrameBudgetFps: 300 },
    { customFrameBudgetFps: 10 },
    { customTargetFps: Number.NaN },
  ];
  // Rates are held between 24 and 240: 300 becomes 240 and 10 becomes 24. NaN can't be clamped and
  // ends as 60.
  expect(rates.map((update) => read(update).customTargetFps)).toEqual([240, 24, 60]);
});

describe('of a burst', () => {
  test('only the newest configuration reaches the stage, and all are published at once', async () => {
    const { queue, stage, settled, accepted, publish, getConfig } = setUp();
    // All three are queued without a wait in between, so the config already holds 2160p before the
    // first one could be applied.
    const results = ['720p', '1440p', '2160p'].map((resolutionPreset) =>
      queue.enqueueOutputConfigUpdate({ resolutionPreset }),
    );
    expect(getConfig().resolutionPreset).toBe('2160p');
    expect([accepted.mock.calls.length, publish.mock.calls.length]).toEqual([3, 3]);
    await expect(results[0]).rejects.toMatchObject(superseded);
    await expect(results[1]).rejects.toMatchObject(superseded);
    await expect(results[2]).resolves.toEqual({ error: null });
    expect(stage.syncNativeOutputState).toHaveBeenCalledOnce();
    // Sorted because the order in which the updates settle is not part of the check.
    expect(settled.sort()).toEqual([false, false, true]);
  });

  test('a repeated one costs nothing, whatever became of the first', async () => {
    const { queue, stage } = setUp();
    stage.syncNativeOutputState.mockRejectedValueOnce(new Error('No stage.'));
    const onAccepted = vi.fn();
    for (let time = 0; time < 3; time++) {
      const result = queue.enqueueOutputConfigUpdate({ enabledSinks: ['syphon'] }, { onAccepted });
      // Each repeat gets the first failure again without another try at the stage, though its own
      // onAccepted is still called.
      await expect(result).rejects.toThrow('No stage.');
    }
    expect(onAccepted).toHaveBeenCalledTimes(3);
    expect(stage.syncNativeOutputState).toHaveBeenCalledOnce();
  });
});

test('the newest configuration is applied also when a repair of the output comes in between', async () => {
  const { queue, stage, publish, settled } = setUp();
  // Stands for something other than a newer configuration that overtakes the work. The update is
  // still the newest, so the same error that would end an older one leads to a second sync here,
  // and it settles once, as applied.
  const overtaken = async () => {
    throw createSupersededOutputConfigError();
  };
  publish.mockReturnValueOnce({ wait: overtaken });
  stage.syncNativeOutputState.mockImplementationOnce(overtaken);
  await queue.enqueueOutputConfigUpdate({ resolutionPreset: '720p' });
  expect([stage.syncNativeOutputState.mock.calls.length, settled]).toEqual([2, [true]]);
});

describe('the stage is rebuilt', () => {
  test('only for what shapes it', async () => {
    const { queue, stage, work } = setUp({ usesHost: true });
    await queue.enqueueOutputConfigUpdate({ enabledSinks: ['syphon'] });
    expect(stage.syncNativeOutputState).not.toHaveBeenCalled();
    // With the render host in use, a change of sinks alters the demand for the program but not the
    // stage itself.
    expect(work).toEqual(['demand']);
    expect(queue.getConfigurationApplication()).toEqual({ publication: 'published' });

    // A preset arms the handoff gate without a repaint, whereas the resolution below asks for one.
    await queue.enqueueOutputConfigUpdate({ qualityPreset: 'auto' });
    expect(stage.armProfileHandoffGate).toHaveBeenCalledOnce();
    expect(stage.requestNativeOutputRepaint).not.toHaveBeenCalled();
    await queue.enqueueOutputConfigUpdate({ resolutionPreset: '720p' });
    expect(stage.requestNativeOutputRepaint).toHaveBeenCalledOnce();
  });

  test('after an interruption, and while one is owed', async () => {
    const { queue, stage } = setUp({ usesHost: true });
    const { promise: built, resolve: build } = createDeferred();
    stage.syncNativeOutputState.mockReturnValueOnce(built);
    const interrupted = queue.enqueueOutputConfigUpdate({ resolutionPreset: '720p' });
    // Waits until the sync has really begun. Otherwise the next update would overtake the first
    // while it is still queued, and nothing would be interrupted.
    await vi.waitFor(() => expect(stage.syncNativeOutputState).toHaveBeenCalledOnce());
    const next = queue.enqueueOutputConfigUpdate({ resolutionPreset: '1080p' });
    build();
    await expect(interrupted).rejects.toMatchObject(superseded);
    await next;
    expect(stage.syncNativeOutputState).toHaveBeenCalledTimes(2);

    // A change of sinks alone doesn't rebuild, as the test above shows, so the third sync can come
    // only from the owed flag.
    stage.isNativeOutputStateOwed.mockReturnValueOnce(true);
    await queue.enqueueOutputConfigUpdate({ enabledSinks: ['syphon'] });
    expect(stage.syncNativeOutputState).toHaveBeenCalledTimes(3);
  });
});

test('closing withdraws the program and waits for what still runs', async () => {
  const { queue, stage, publish, getConfig } = setUp();
  const { promise: built, resolve: build } = createDeferred();
  stage.syncNativeOutputState.mockReturnValueOnce(built);
  const active = queue.enqueueOutputConfigUpdate({ enabledSinks: ['syphon'], resolutionPreset: '720p' });
  await vi.waitFor(() => expect(stage.syncNativeOutputState).toHaveBeenCalledOnce());
  const waiting = queue.enqueueOutputConfigUpdate({ resolutionPreset: '2160p' });

  const { promise: withdrawn, reject: fail } = createDeferred<unknown>();
  // Set after both updates have published, so that the publication made by close is the one that
  // gets this promise.
  publish.mockReturnValueOnce({ wait: () => withdrawn });
  const ended = vi.fn();
  // The catch turns the failure into a call of ended, which thus marks the moment when closing is
  // over.
  const closing = queue.close().catch(ended);
  expect(queue.close()).toBe(queue.close());
  // The sinks are emptied before close returns its promise, without waiting for the running sync.
  expect(getConfig().enabledSinks).toEqual([]);
  await expect(waiting).rejects.toMatchObject(superseded);
  // The withdrawal fails while the sync is still held. Closing must keep that error and wait:
  // ended is called only after build lets the active update finish.
  fail(new Error('Still published.'));
  await expect(queue.enqueueOutputConfigUpdate()).rejects.toThrow('Output configuration is closed.');
  expect(ended).not.toHaveBeenCalled();
  build();
  await expect(active).rejects.toMatchObject(superseded);
  await closing;
  expect(ended).toHaveBeenCalledWith(new Error('Still published.'));
});
