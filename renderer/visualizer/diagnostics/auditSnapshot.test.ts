import { afterEach, expect, test, vi } from 'vitest';
import { markControlsReady, markRuntimeReady, resetTestReadiness } from '../../page/testReadiness';
import { type AuditNotice, publishAuditSnapshot, wrapAuditSnapshotNotifier } from './auditSnapshot';
import { createRuntimeDiagnostics } from './runtimeDiagnostics';

afterEach(() => {
  delete globalThis.__tesselAuditSnapshot;
  resetTestReadiness();
});

test('an audited frame reaches its owner, the page and now and then the console', () => {
  const notices: AuditNotice[] = [];
  const onAuditSnapshotChange = wrapAuditSnapshotNotifier((notice) => notices.push(notice));
  const logAudit = vi.fn();
  const runtimeDiagnostics = createRuntimeDiagnostics();
  const publish = (auditEnabled: boolean, { debugSnapshot = {} as never, suppressed = false } = {}) =>
    publishAuditSnapshot(
      {
        controls: { auditEnabled, logEveryFrames: 30 },
        runtime: { method: 'raymarch' },
        runtimeState: { debugSnapshot },
        status: null,
        runtimeDiagnostics,
        suppressPlaybackTelemetryActive: suppressed,
      },
      { snapshotDiagnostics: () => 'diagnostics', logAudit, onAuditSnapshotChange },
    );

  publish(true, { debugSnapshot: null as never });
  publish(false);
  expect(notices.map(({ enabled }) => enabled)).toEqual([false]);
  for (let frame = 1; frame <= 90; frame++) {
    runtimeDiagnostics.activeFrameCount = frame;
    publish(true, { suppressed: frame > 60 });
  }
  expect(logAudit).toHaveBeenCalledTimes(2);
  expect(globalThis.__tesselAuditSnapshot).toMatchObject({
    visualizationMethod: 'raymarch',
    audioDiagnostics: { runtime: 'diagnostics' },
  });
  publish(false);
  publish(false);
  expect(notices.slice(-2).map(({ enabled }) => enabled)).toEqual([true, false]);
  expect(globalThis.__tesselAuditSnapshot).toBeUndefined();
});

test('a page is ready for tests when both its controls and its picture are', () => {
  markControlsReady();
  expect(globalThis.__tesselTestReady).toBe(false);
  markRuntimeReady();
  expect(globalThis.__tesselTestReady).toBe(true);
  resetTestReadiness();
  expect(globalThis.__tesselTestReady).toBeUndefined();
});
