/*
 * Checks that snapshots and copies of the diagnostics are complete and detached from the live
 * record, that odd surface sizes are normalized, and that resetting the adaptive controller keeps
 * its measured frame cost. The tests work on plain records, without a renderer.
 */
import { expect, test } from 'vitest';
import {
  createAdaptiveRaymarchState,
  resetAdaptiveRaymarchController,
} from '../runtime/adaptiveRaymarchState';
import {
  buildPerformanceSnapshot,
  cloneModalFreshness,
  cloneRuntimeDiagnostics,
  normalizeRenderSurface,
} from './performanceSnapshot';
import { createRuntimeDiagnostics } from './runtimeDiagnostics';

test('a snapshot is complete, tells frames per second, and shares nothing that the loop writes', () => {
  const live = createRuntimeDiagnostics();
  expect(buildPerformanceSnapshot(live).fps).toBe(0);
  // From an empty record the optional sections come out as null and the breakdown as empty, while
  // everything else equals the snapshot of fresh diagnostics.
  expect(buildPerformanceSnapshot({})).toEqual({
    ...buildPerformanceSnapshot(live),
    engine: null,
    render: null,
    adaptiveRaymarch: null,
    modalFreshness: null,
    uiInteraction: null,
    perfBreakdown: {},
  });

  live.smoothedFrameTimeMs = 20;
  live.frameDrops.recentLongFramesMs.push(40);
  const snapshot = buildPerformanceSnapshot(live);
  const audited = cloneRuntimeDiagnostics(live);
  // These writes come after both copies were made and reach into a nested list, a stage record and
  // a section, so a copy that shared one of them would show the new value.
  live.frameDrops.recentLongFramesMs.push(50);
  live.perfBreakdown.runtimeTickMs.lastMs = 3;
  live.engine.state = 'failed';
  for (const copy of [snapshot, audited]) {
    expect(copy.frameDrops.recentLongFramesMs).toEqual([40]);
    expect(copy.perfBreakdown.runtimeTickMs?.lastMs).toBe(0);
    expect(copy.engine?.state).toBe('none');
  }
  // A smoothed frame time of 20 ms gives 1000 / 20 = 50.
  expect(snapshot.fps).toBe(50);
  expect(audited.displayCadence).toBe(live.displayCadence);
});

test('a render surface comes out in whole pixels whatever goes in', () => {
  // A negative megapixel count is not accepted, so it is worked out from the rounded sides: 640 *
  // 480 / 1,000,000 = 0.3072.
  const fractional = { backingWidth: 639.6, backingHeight: 480.2, backingMegapixels: -1 };
  expect(normalizeRenderSurface(fractional)).toEqual({
    cssWidth: 0,
    cssHeight: 0,
    backingWidth: 640,
    backingHeight: 480,
    backingMegapixels: 0.3072,
    pixelRatio: 1,
  });
  // A count that is not negative is taken as reported, even where it does not fit the sides.
  expect(normalizeRenderSurface({ ...fractional, backingMegapixels: 3 }).backingMegapixels).toBe(3);
  expect(normalizeRenderSurface(null).backingMegapixels).toBe(0);
});

test('a copy of the modal freshness keeps its own fields only, null included', () => {
  // The null has to replace the blank record's own value, and the absent shellCount has to keep
  // its default.
  const copy = cloneModalFreshness({ frameId: null, familyCount: 7, stray: 1 } as object);
  expect(copy).toMatchObject({ frameId: null, familyCount: 7, shellCount: 0 });
  expect(copy).not.toHaveProperty('stray');
  expect(cloneModalFreshness(null)).toBeNull();
});

test('a reset ladder remembers what frames cost on this machine', () => {
  const runtimeState = {
    adaptiveRaymarchController: {
      ...createAdaptiveRaymarchState(),
      currentRung: 5,
      controllerSmoothedFrameCostMs: 14,
    },
  };
  // The reset changes the state it is given: the rung goes back to its starting value, but the 14
  // ms stay.
  resetAdaptiveRaymarchController(runtimeState);
  expect(runtimeState).toEqual({
    adaptiveRaymarchController: { ...createAdaptiveRaymarchState(), controllerSmoothedFrameCostMs: 14 },
    adaptiveRaymarchInitializationInputs: null,
  });
});
