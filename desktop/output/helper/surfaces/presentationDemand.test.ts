/*
 * Takes the runtime through one run with two independent sources of demand, the output setting and
 * the operator's monitor, and a stage that appears midway. Demand counts while either source wants
 * it, so one ending under the other changes nothing.
 */
import { expect, test, vi } from 'vitest';
import type { OffscreenWindow } from '#shell';
import { createProgramPresentationDemandRuntime } from './presentationDemand';

test('the stage hears once of each change of who watches, and every new document of the present state', () => {
  const send = vi.fn();
  const createStage = () => ({ page: { send, isDestroyed: () => false } }) as unknown as OffscreenWindow;
  let stage: OffscreenWindow | null = null;
  let isOutputRequested = false;
  const onDemandChanged = vi.fn();
  const demand = createProgramPresentationDemandRuntime({
    isOutputRequested: () => isOutputRequested,
    getWindow: () => stage,
    onDemandChanged,
  });
  // Empties the record as it reads it, so each check sees only what was sent since the last.
  const heard = () => send.mock.calls.splice(0).map(([, isDemanded]) => isDemanded);

  demand.sync();
  demand.setMonitorRequested(true);
  expect(onDemandChanged.mock.calls.flat()).toEqual([false, true]);
  stage = createStage();
  demand.sync();
  isOutputRequested = true;
  demand.sync();
  expect(heard()).toEqual([true]);
  demand.setMonitorRequested(false);
  isOutputRequested = false;
  demand.sync();
  demand.stageLoaded(stage);
  // Another window's page, so it is told nothing.
  demand.stageLoaded(createStage());
  expect(heard()).toEqual([false, false]);
  expect(onDemandChanged).toHaveBeenCalledTimes(3);
});
