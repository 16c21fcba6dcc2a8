/*
 * Samples the renderer at a limited rate into a bounded buffer and hands out copies with a
 * summary. Each accepted call builds a probe snapshot, arranges it as a sample and classifies it;
 * when the buffer is full, the oldest sample goes. Recording has to be started first, and the
 * samples outlast stop until the next start or reset.
 */
import type { RendererFeatureFrame } from '#engine';
import { type ProbeWindowSummary, summarizeProbeWindow } from './probeWindow';
import type { ProbeSampleClass, RenderProbeSample } from './renderProbeRecords';
import { buildRenderProbeSnapshot, type ObservedRuntimeState } from './renderProbeSnapshot';
import type { RuntimeDiagnostics } from './runtimeDiagnostics';

/**
 * The start and stop times are on the caller's clock, whereas the tMs of each sample counts from
 * the start.
 */
export interface ProbeRecorderDump {
  readonly active: boolean;
  readonly startedAtMs: number | null;
  readonly stoppedAtMs: number | null;
  readonly sampleIntervalMs: number;
  readonly maxDurationMs: number;
  readonly windowSummary: ProbeWindowSummary;
  readonly samples: readonly RenderProbeSample[];
}

interface ProbeFrame {
  readonly runtimeDiagnostics?: Partial<Pick<RuntimeDiagnostics, 'render'>> | null;
  readonly featureFrame?: RendererFeatureFrame | null;
  readonly runtimeState?: ObservedRuntimeState | null;
}

/** Remembers the last minute of what the renderer did, for whoever notices a problem only afterwards. */
export interface RenderProbeRecorder {
  isActive(): boolean;
  start(options?: { readonly nowMs?: number }): ProbeRecorderDump;
  stop(options?: { readonly nowMs?: number }): ProbeRecorderDump;
  reset(): ProbeRecorderDump;
  /** The sample, or null when none was due. */
  record(frame: ProbeFrame & { readonly nowMs?: number }): RenderProbeSample | null;
  dump(): ProbeRecorderDump;
}

/**
 * The first condition that holds names the sample, from failures down to harmless states, so a
 * paused source with a hidden mesh is render-hidden and not source-held.
 */
function classifySample({
  frame,
  observer,
  render,
}: Pick<RenderProbeSample, 'frame' | 'observer' | 'render'>): ProbeSampleClass {
  if (frame.presentationFailure) return 'presentation-failed';
  // The integer test also turns away null and undefined, which stand for no accepted frame yet.
  if (!frame.renderAuthority || !Number.isSafeInteger(frame.latestAcceptedEndSample))
    return 'model-unavailable';
  if (!observer.hasHistory) return 'observer-pending';
  if (!render.volumeVisible) return 'render-hidden';
  if (frame.sourcePhase === 'paused') return 'source-held';
  // Any other phase, including none, counts as active once the checks above have passed.
  return frame.sourcePhase === 'draining' ? 'source-draining' : 'active';
}

/**
 * Builds one sample without touching a recorder, so it can be used alone. Missing inputs become
 * null, and a missing observer counts as one without history.
 */
export function recordProbeSample({
  runtimeDiagnostics,
  featureFrame = null,
  runtimeState = null,
  tMs,
}: ProbeFrame & { readonly tMs: number }): RenderProbeSample {
  const debugSnapshot = runtimeState?.debugSnapshot;
  const probe = buildRenderProbeSnapshot({
    renderDiagnostics: runtimeDiagnostics?.render,
    debugSnapshot,
    runtimeState,
    featureFrame,
    nowMs: tMs,
  });
  const observation = featureFrame?.observation;
  // Put together first without its class, because classifySample reads the frame, observer and
  // render sections from it.
  const sample = {
    tMs: Number.isFinite(tMs) ? tMs : 0,
    input: {
      sourceGeneration: observation?.sourceGeneration ?? null,
      inputEndSample: observation?.inputEndSample ?? null,
      preparationDelayFrames: observation?.preparationDelayFrames ?? null,
    },
    frame: probe.state,
    observer: { ...(debugSnapshot?.observer ?? { hasHistory: false, stepIndex: null }) },
    render: { ...probe.visual, ...probe.material },
    probe,
  };
  return { ...sample, classification: classifySample(sample) };
}

export function createRenderProbeRecorder({
  sampleIntervalMs = 250,
  maxDurationMs = 60_000,
} = {}): RenderProbeRecorder {
  // The defaults give 60,000 / 250 = 240 samples. The inner limit avoids dividing by zero, the
  // outer one keeps room for at least one sample.
  const capacity = Math.max(1, Math.ceil(maxDurationMs / Math.max(1, sampleIntervalMs)));
  let active = false;
  let startedAtMs: number | null = null;
  let stoppedAtMs: number | null = null;
  // Makes the first call after start due whatever its time.
  let lastSampleAtMs = Number.NEGATIVE_INFINITY;
  let samples: RenderProbeSample[] = [];

  // Summarizes the buffer anew on each call. The list and its samples are copied one level deep,
  // so later recording does not alter a dump.
  const dump = (): ProbeRecorderDump => ({
    active,
    startedAtMs,
    stoppedAtMs,
    sampleIntervalMs,
    maxDurationMs,
    windowSummary: summarizeProbeWindow(samples),
    samples: samples.map((sample) => ({ ...sample })),
  });

  return {
    isActive: () => active,
    start({ nowMs = 0 } = {}) {
      active = true;
      startedAtMs = nowMs;
      stoppedAtMs = null;
      lastSampleAtMs = Number.NEGATIVE_INFINITY;
      samples = [];
      return dump();
    },
    // Keeps the samples and the start time, so the recording can still be dumped afterwards.
    stop({ nowMs = 0 } = {}) {
      active = false;
      stoppedAtMs = nowMs;
      return dump();
    },
    // Leaves lastSampleAtMs alone, which is harmless because start sets it before anything can be
    // recorded again.
    reset() {
      active = false;
      startedAtMs = null;
      stoppedAtMs = null;
      samples = [];
      return dump();
    },
    record({ nowMs = 0, ...frame }) {
      // The interval is a minimum counted from the last sample taken, not a fixed grid: with calls
      // every 100 ms and an interval of 250, a sample is taken every 300 ms.
      if (!active || nowMs - lastSampleAtMs < sampleIntervalMs) return null;
      // Time is told from the start and held at 0 or more, in case the caller's clock is behind
      // the start time.
      const sample = recordProbeSample({ ...frame, tMs: Math.max(0, nowMs - (startedAtMs ?? nowMs)) });
      samples.push(sample);
      // One sample is added per call, so removing one is enough to stay within capacity.
      if (samples.length > capacity) samples.shift();
      lastSampleAtMs = nowMs;
      return sample;
    },
    dump,
  };
}
