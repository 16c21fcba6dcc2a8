import { expect, test, vi } from 'vitest';
import { OUTPUT_ORCHESTRATION_PHASES, type OutputStatus } from '#shared';
import { publishCompositeOutputStatus } from './compositeStatus';
import { createOutputStatusStore } from './outputStatusStore';

const helperDemand = {
  wanted: true,
  actual: true,
  actualPid: 7,
  phase: 'running',
  generation: 1,
  lastTransitionAt: null,
};

test('many writers make one status, and only news is published', () => {
  const onStatusChange = vi.fn();
  const mapStatus = (status: OutputStatus) => ({ ...status, serverName: 'mapped' });
  const store = createOutputStatusStore({ mapStatus, onStatusChange, enforcementMode: 'throw' });
  expect(store.getStatus()).toBeNull();
  const frameSize = { width: 1920, height: 1080 };
  store.publishSlice('runtime', { frameSize, diagnostics: { runtime: { phase: 'ready' } } });
  store.publishSlice('helper', { helperRunning: true });
  frameSize.width = 1;
  const status = {
    frameSize: { width: 1920, height: 1080 },
    helperRunning: true,
    diagnostics: { runtime: { phase: 'ready' } },
    serverName: 'mapped',
  };
  expect(onStatusChange).toHaveBeenLastCalledWith(status);
  expect(store.getStatus()).toEqual({
    ...status,
    diagnostics: { runtime: { phase: 'ready', statusOwnershipViolationCount: 0 } },
  });

  const told = onStatusChange.mock.calls.length;
  store.publishSlice('runtime', {
    diagnostics: { runtime: { phase: 'ready' } },
    frameSize: { height: 1080, width: 1920 },
  });
  store.publishSlices([['helper', null]]);
  store.clearSlice('preview');
  expect(onStatusChange).toHaveBeenCalledTimes(told);
  store.republish();
  expect(onStatusChange).toHaveBeenCalledTimes(told + 1);

  // What a writer no longer says is gone, and so is a record that held nothing else.
  store.publishSlice('runtime', { frameSize: null });
  expect(onStatusChange).toHaveBeenLastCalledWith({
    frameSize: null,
    helperRunning: true,
    serverName: 'mapped',
  });
  expect(store.clearSlices(['runtime', 'helper'])).toBeNull();
  expect(onStatusChange).toHaveBeenLastCalledWith(null);
});

test("a writer that sets another one's field is stopped in tests, and counted on stage", () => {
  const foreign = { helperRunning: true, diagnostics: { helperDemand, coordinator: {} } };
  const strict = createOutputStatusStore({ enforcementMode: 'throw' });
  expect(() => strict.publishSlice('helper', foreign)).toThrow(
    'Output status slice "helper" does not own "diagnostics.coordinator".',
  );
  expect(() => strict.publishSlice('smoke', {})).toThrow('Unknown output status slice "smoke".');
  expect(strict.getStatus()).toBeNull();

  const onViolation = vi.fn();
  const onStatusChange = vi.fn();
  const forgiving = createOutputStatusStore({ enforcementMode: 'ignore', onViolation, onStatusChange });
  forgiving.publishSlice('helper', { helperRunning: true, diagnostics: { helperDemand } });
  forgiving.publishSlice('helper', foreign);
  expect(onStatusChange).toHaveBeenCalledTimes(2);
  expect(onViolation).toHaveBeenCalledWith(
    expect.objectContaining({ sliceName: 'helper', path: 'diagnostics.coordinator', violationCount: 1 }),
  );
  expect(forgiving.getStatus()?.diagnostics).toEqual({
    helperDemand,
    runtime: { statusOwnershipViolationCount: 1 },
  });
});

test('a field has one owner', () => {
  const create = (ownershipMap: Record<string, string[]>) => () => createOutputStatusStore({ ownershipMap });
  expect(create({ a: ['x', 'xy'], b: ['x.y'] })).toThrow(
    'Output status ownership overlap between "a" and "b" at "x.y".',
  );
  expect(create({ a: ['x.y', 'x'] })).toThrow('overlap between "a" and "a" at "x".');
  expect(create({ a: [] })).toThrow('Output status slice "a" must declare owned fields.');
  expect(create({ a: [''] })).toThrow('Output status slice "a" has an invalid path.');
});

test('a complete status speaks for all its writers but one', () => {
  const store = createOutputStatusStore({ enforcementMode: 'throw' });
  store.publishSlice('operatorTopology', { diagnostics: { operatorTopology: { displays: [] } } });
  const status = {
    supported: true,
    helperRunning: true,
    diagnostics: {
      runtime: { orchestrationPhase: OUTPUT_ORCHESTRATION_PHASES.live },
      sourceLiveState: 'live',
      coordinator: { configuredAuthorityMode: null },
      helperDemand,
    },
  } as unknown as OutputStatus;
  expect(publishCompositeOutputStatus(store, status)).toEqual({
    supported: true,
    helperRunning: true,
    diagnostics: {
      runtime: { orchestrationPhase: 'live', statusOwnershipViolationCount: 0 },
      sourceLiveState: null,
      coordinator: { configuredAuthorityMode: null },
      helperDemand,
      operatorTopology: { displays: [] },
    },
  });

  const bare = { supported: false };
  const malformed = { ...bare, diagnostics: 'none' } as unknown as OutputStatus;
  expect(publishCompositeOutputStatus(store, malformed)?.supported).toBe(true);
  const topology = { diagnostics: { operatorTopology: { displays: [] } } };
  expect(publishCompositeOutputStatus(store, bare)).toEqual({ ...bare, ...topology });
  expect(publishCompositeOutputStatus(store, null)).toEqual(topology);
});
