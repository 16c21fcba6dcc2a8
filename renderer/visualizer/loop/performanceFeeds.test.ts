import { expect, test } from 'vitest';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { beginFrameDiagnostics } from './frameDiagnostics';
import { createPerformanceHudState, publishPerformanceHudSnapshot } from './performanceFeeds';
import { attributeFrameTime, recordStageTiming } from './stageTiming';

test.each([
  [{ readFeatureModelMs: 1, runtimeTickMs: 3, pipelineRenderMs: 6 }, 10, 10, 'unattributed'],
  [{ pipelineRenderMs: 10 }, 10, 10, 'unattributed'],
  [{ pipelineRenderMs: 12, applySceneControlsMs: 2 }, 14, 6, 'render'],
  [{}, 0, 20, 'unattributed'],
])('%o of a frame of 20 ms', (stages, measuredCpuMs, unattributedFrameMs, dominantBucket) => {
  const diagnostics = createRuntimeDiagnostics();
  diagnostics.smoothedFrameTimeMs = 20;
  for (const [stage, durationMs] of Object.entries(stages)) {
    recordStageTiming(diagnostics, stage as 'runtimeTickMs', durationMs);
  }
  expect(attributeFrameTime(diagnostics, diagnostics.perfBreakdown)).toMatchObject({
    measuredCpuMs,
    unattributedFrameMs,
    dominantBucket,
  });
});

test('the performance display gets its figures a few times a second', () => {
  const runtimeDiagnostics = createRuntimeDiagnostics();
  const performanceHudState = createPerformanceHudState();
  const published = [0, 100, 149, 150, 299, 300].filter((nowMs) =>
    publishPerformanceHudSnapshot({
      runtimeDiagnostics,
      onPerformanceHudSnapshotChange: () => {},
      performanceHudState,
      nowMs,
    }),
  );
  expect(published).toEqual([0, 150, 300]);
});

test('a playback that broke off is remembered once, with how the picture was doing', () => {
  const runtimeDiagnosticsRef = { current: createRuntimeDiagnostics() };
  const renderLoopRefs = { runtimeDiagnosticsRef, lastAudioIssueSignatureRef: { current: null } };
  const begin = (reason: string, time: number) =>
    beginFrameDiagnostics({
      surfaceSize: { width: 100, height: 50 },
      controls: {},
      status: {
        lastPlaybackEndReason: reason as 'natural',
        lastPlaybackDiagnostics: { playbackSessionId: 4 } as never,
      },
      time,
      gl: { getPixelRatio: () => 2 },
      renderLoopRefs,
    }).runtimeDiagnostics;
  expect(begin('natural', 1).lastPlaybackIssue).toBeNull();
  begin('premature', 2);
  expect(begin('premature', 3).lastPlaybackIssue).toMatchObject({ atElapsedTimeSeconds: 2 });
  expect(runtimeDiagnosticsRef.current.renderSurface).toMatchObject({
    backingWidth: 200,
    backingHeight: 100,
  });
});
