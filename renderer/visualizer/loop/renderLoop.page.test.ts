/*
 * Checks what passes between the loop and the page around it: global diagnostics, events for
 * controls and interaction, visibility, and the farewell when a surface goes away. The tests drive
 * a playing surface from the fixture, and those that connect it keep the disconnect function where
 * the cleanup finds it. A new sound is set before a frame wherever that frame has to be drawn.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { normalizeLiveInputRuntimeStatus } from '#engine';
import { dispatchControlsChange } from '../../state/controlsEvents';
import type { AuditNotice } from '../diagnostics/auditSnapshot';
import type { PerformanceHudSnapshot } from './performanceHudSnapshot';
import { RESET_PERF_METRICS_EVENT } from './renderLoop';
import { createPlayingSurface, heard } from './renderLoop.fixture';
import { dispatchUiInteraction } from './uiInteraction';

/**
 * Does nothing until a test connects. Later it may be called more than once, as the first test
 * disconnects by itself and the cleanup does so again.
 */
let disconnect = () => {};
afterEach(() => disconnect());

test('the page hears how the surface is doing, and the surface hears the page', async () => {
  const hud: (PerformanceHudSnapshot | null)[] = [];
  const surface = await createPlayingSurface({
    onPerformanceHudSnapshotChange: (snapshot) => hud.push(snapshot),
  });
  disconnect = surface.loop.connect();
  expect(globalThis.__tesselTailDiagnostics).toBeDefined();
  expect(globalThis.__tesselPerfMetrics?.render?.materialOutputVisible).toBe(true);
  expect(globalThis.__tesselTestReady).toBe(false);

  // The event carries a copy and controlsRef stays as it was, so the HUD can come on only through
  // the event.
  dispatchControlsChange({ ...surface.controlsRef.current, performanceHudEnabled: true });
  await surface.frames(2);
  expect(surface.applied.at(-1)?.performanceHudEnabled).toBe(true);
  expect(hud.at(-1)).toMatchObject({ visualizationMethod: 'raymarch' });

  dispatchUiInteraction({ source: 'advanced-controls', kind: 'panel' });
  surface.sound.latest = heard(2);
  await surface.frames(1);
  const { active, lastKind, holdUntilWallTimeMs } = surface.diagnostics().uiInteraction;
  expect([active, lastKind]).toEqual([true, 'panel']);
  // An upper bound, since time has passed between the interaction and this line.
  expect(holdUntilWallTimeMs - performance.now()).toBeLessThanOrEqual(850);

  // Kept to compare identity: a reset has to bring a new diagnostics object, not the old one with
  // its figures cleared.
  const before = surface.diagnostics();
  dispatchEvent(new Event(RESET_PERF_METRICS_EVENT));
  expect(globalThis.__tesselPerfMetrics).toBeUndefined();
  expect(hud.at(-1)).toBeNull();
  await surface.frames(1);
  expect(surface.diagnostics()).not.toBe(before);
  expect(globalThis.__tesselPerfMetrics).toBeDefined();

  disconnect();
  expect(globalThis.__tesselTailDiagnostics).toBeUndefined();
});

test('the time in which the page was hidden is no frame time', async () => {
  const surface = await createPlayingSurface();
  disconnect = surface.loop.connect();
  surface.sound.latest = heard(2);
  expect(await surface.frames(1)).toBe(1);
  // Bound before the spy is in place; calling performance.now inside the mock would call the mock
  // again without end.
  const readNow = performance.now.bind(performance);
  // Puts the clock ten minutes ahead, as if the page had been hidden that long, before the loop
  // hears of the visibility change.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => readNow() + 600_000);
  document.dispatchEvent(new Event('visibilitychange'));
  surface.sound.latest = heard(3);
  // Two callbacks but one drawing: the new sound is drawn once.
  expect(await surface.frames(2)).toBe(1);
  clock.mockRestore();
  expect(surface.diagnostics().worstFrameTimeMs).toBeLessThan(600_000);
});

test('a surface that goes away leaves nothing behind that looks alive', async () => {
  const surface = await createPlayingSurface();
  const notices: AuditNotice[] = [];
  // Both callbacks write into one list, so the order is checked too: first the HUD is cleared,
  // then the live input status goes back to its default.
  const told: unknown[] = [];
  surface.loop.resetSurface({
    onPerformanceHudSnapshotChange: (snapshot) => told.push(snapshot),
    onAuditSnapshotChange: (notice) => notices.push(notice),
    setLiveInputRuntimeStatus: (status) => told.push(status),
  });
  expect(notices).toEqual([{ enabled: false, snapshot: null }]);
  expect(told).toEqual([null, normalizeLiveInputRuntimeStatus()]);
  expect(globalThis.__tesselControlState).toBeUndefined();
  expect(globalThis.__tesselTestReady).toBeUndefined();
});
