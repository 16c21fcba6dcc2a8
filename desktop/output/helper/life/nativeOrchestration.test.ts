/*
 * Runs the orchestration over a mocked sync and a configuration that can be swapped while a sync
 * is under way. The first test follows the owed flag through an overtaken, a failed and a
 * completed sync. The second checks which surface results reach the error status.
 */
import { expect, test, vi } from 'vitest';
import { createDeferred } from '#engine';
import { createDefaultOutputConfig } from '#shared';
import { createNativeOrchestrationRuntime } from './nativeOrchestration';

function setUp() {
  let config = createDefaultOutputConfig();
  const run = vi.fn(async () => {});
  const setNativeOutputError = vi.fn();
  const orchestration = createNativeOrchestrationRuntime({
    getConfig: () => config,
    isShuttingDown: () => false,
    runUnsafeOutputWork: async (work) => work(),
    setNativeOutputError,
    runNativeOutputStateSync: run,
  });
  return {
    orchestration,
    run,
    setNativeOutputError,
    // Equal values don't matter here: a request stays current only while getConfig returns the
    // very object it began with.
    configure: () => (config = createDefaultOutputConfig()),
  };
}

test('a rebuilding that a configuration overtakes stays owed until one is done', async () => {
  const { orchestration, run, configure } = setUp();
  const { promise: built, resolve: build } = createDeferred();
  run.mockReturnValueOnce(built);
  const first = orchestration.syncNativeOutputState();
  const second = orchestration.syncNativeOutputState();
  await vi.waitFor(() => expect(run).toHaveBeenCalledOnce());
  // Both requests began with the old object. The first is already inside run, so it finishes
  // without clearing the owed flag. The second is still queued and returns before it calls run,
  // hence one call in all.
  configure();
  build();
  await Promise.all([first, second]);
  expect(run).toHaveBeenCalledOnce();
  expect(orchestration.isNativeOutputStateOwed()).toBe(true);

  run.mockRejectedValueOnce(new Error('No window.'));
  await expect(orchestration.syncNativeOutputState()).rejects.toThrow('No window.');
  expect(orchestration.isNativeOutputStateOwed()).toBe(true);
  await orchestration.syncNativeOutputState();
  expect(orchestration.isNativeOutputStateOwed()).toBe(false);
});

test('a surface that was overtaken leaves no error behind, one that failed does', async () => {
  const { orchestration, setNativeOutputError } = setUp();
  const demand = (result: { superseded: true } | { error: string | null }) =>
    orchestration.demandSurface(async () => result)(1, 1, { isCurrent: () => true });
  await expect(demand({ superseded: true })).rejects.toMatchObject({ code: 'OUTPUT_CONFIG_SUPERSEDED' });
  expect(setNativeOutputError).not.toHaveBeenCalled();
  await expect(demand({ error: 'No window.' })).rejects.toThrow('No window.');
  await demand({ error: null });
  // The overtaken demand throws before the status is touched, so the list begins with the failure.
  expect(setNativeOutputError.mock.calls).toEqual([['No window.'], [null]]);
});
