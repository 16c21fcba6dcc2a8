/*
 * Follows probe data from single values up to the page interface: series statistics, the class of
 * one sample, the recorder's ring of samples, the verdict on a window, and copying a recording to
 * the clipboard. Time is passed in as numbers, so no test waits for a clock.
 */
import { describe, expect, test } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { createModelFixture } from '../runtime/featureModel.fixture';
import { mergeRenderDiagnostics } from './mergeRenderDiagnostics';
import { summarizeProbeSeries, summarizeProbeWindow } from './probeWindow';
import { createRenderProbeRecorder, recordProbeSample } from './renderProbeRecorder';
import { PLASMA_PROBE_METRICS, type RenderProbeSample } from './renderProbeRecords';
import { createRuntimeDiagnostics } from './runtimeDiagnostics';
import { installTailDiagnosticsApi } from './tailDiagnostics';

// In the first row the deviations from 22 square to 7610, and 7610 / 5 = 1522; the threshold is 3
// + 1.05 = 4.05, which only 100 exceeds. In the second the threshold is 0.02 + 0.05 = 0.07, so
// 0.06 is no spike although it is three times the median.
test.each([
  [[1, 2, 3, 4, 100], { mean: 22, variance: 1522, min: 1, max: 100, p50: 3, p95: 100, spikeCount: 1 }],
  [[0, 0, 0.04, 0.06], { p50: 0.02, p95: 0.06, spikeCount: 0 }],
  [[7], { p50: 7, p95: 7, variance: 0, spikeCount: 0 }],
  [[], { count: 0, mean: null, spikeThreshold: null, spikeCount: 0 }],
])('statistics of %o', (values, expected) => {
  expect(summarizeProbeSeries(values)).toMatchObject(expected);
});

describe('samples', () => {
  const observer = { hasHistory: true, stepIndex: 3, checkpointKey: null, checkpointStepIndex: null };
  // Builds a sample that would be active when running, then lets the case override single parts,
  // since runtimeState is spread last. A null phase means that there is no feature frame at all.
  const sample = (phase: 'running' | 'paused' | 'draining' | null, runtimeState: object) =>
    recordProbeSample({
      featureFrame: phase && createRendererFeatureFrame(createModelFixture({ sourcePhase: phase })),
      runtimeState: { volumeMesh: { visible: true }, debugSnapshot: { observer } as never, ...runtimeState },
      tMs: 1,
    }).classification;

  test('are classed by the first thing that is wrong with them', () => {
    // Each case passes the checks that come before its own, so the expected classes also pin their
    // order.
    expect(sample('running', { presentationFailure: 'no shader' })).toBe('presentation-failed');
    expect(sample(null, {})).toBe('model-unavailable');
    expect(sample('running', { debugSnapshot: null })).toBe('observer-pending');
    expect(sample('running', { volumeMesh: { visible: false } })).toBe('render-hidden');
    expect(sample('paused', {})).toBe('source-held');
    expect(sample('draining', {})).toBe('source-draining');
    expect(sample('running', {})).toBe('active');
  });

  test('a recording keeps the newest minute, one sample for each interval', () => {
    const recorder = createRenderProbeRecorder();
    // Nothing is recorded before start, whatever the time.
    expect(recorder.record({ nowMs: 0 })).toBeNull();
    recorder.start({ nowMs: 1000 });
    // The calls come every 125 ms and a sample is due every 250, so every second call yields one:
    // 300 in all, of which the newest 240 stay. Between the first and last of them lie 239
    // intervals.
    for (let index = 0; index < 600; index++) recorder.record({ nowMs: 1000 + index * 125 });
    const { samples, windowSummary } = recorder.stop({ nowMs: 99_000 });
    expect(samples).toHaveLength(240);
    expect(samples.at(-1)!.tMs - samples[0].tMs).toBe(239 * 250);
    // The frames carried no runtime state, so not one sample has a measured probe.
    expect(windowSummary).toMatchObject({ sampleCount: 240, classification: 'probe-unavailable' });
    expect(recorder.start().samples).toEqual([]);
    expect(recorder.reset()).toMatchObject({ active: false, startedAtMs: null });
  });

  test('a window with measured material tells where it flickered', () => {
    // Five samples in which each metric is 1, except that the named one jumps to 9 in the last.
    // The median stays 1 and the threshold 1.35, so there is exactly one spike.
    const measured = (spiking: string | null) =>
      Array.from({ length: 5 }, (_, index) => ({
        probe: { health: { available: true, activeCandidate: true } },
        render: Object.fromEntries(
          PLASMA_PROBE_METRICS.map((metric) => [metric, metric === spiking && index === 4 ? 9 : 1]),
        ),
      })) as unknown as RenderProbeSample[];
    const classOf = (spiking: string | null) => summarizeProbeWindow(measured(spiking)).classification;
    expect([
      classOf(null),
      classOf('plasmaProbePreBloomRadiance'),
      classOf('plasmaProbeBloomAmplification'),
      summarizeProbeWindow([]).classification,
    ]).toEqual(['stable', 'plasma-transfer', 'bloom-output', 'empty']);
  });
});

test('merging nothing leaves an honest blank', () => {
  // An empty debug snapshot and no runtime state leave the defaults, and the probe snapshot is
  // still built.
  const diagnostics = mergeRenderDiagnostics(createRuntimeDiagnostics(), {});
  expect(diagnostics.render).toMatchObject({
    renderAuthority: false,
    observerConsumedEndSample: null,
    renderProbeSnapshot: { health: { status: 'unavailable' } },
  });
});

test('the page interface copies a recording, says why it could not, and removes only itself', async () => {
  const texts: string[] = [];
  const targetWindow = {
    navigator: { clipboard: { writeText: async (text: string) => void texts.push(text) } },
  } as Parameters<typeof installTailDiagnosticsApi>[0]['targetWindow'] & object;
  const uninstall = installTailDiagnosticsApi({ targetWindow, recorder: createRenderProbeRecorder() });
  const api = targetWindow.__tesselTailDiagnostics!;
  expect((await api.copy()).copied).toBe(true);
  expect(JSON.parse(texts[0])).toMatchObject({ active: false });
  // Without a navigator the access to the clipboard throws; the error must come back inside the
  // result and not as a rejected promise.
  delete (targetWindow as { navigator?: unknown }).navigator;
  expect(await api.copy()).toMatchObject({ copied: false, copyError: { name: 'TypeError' } });
  // A different object with the same functions: uninstall has to go by identity and leave it in
  // place.
  const successor = { ...api };
  targetWindow.__tesselTailDiagnostics = successor;
  uninstall();
  expect(targetWindow.__tesselTailDiagnostics).toBe(successor);
});
