/*
 * Reduces a recording to statistics for each metric and one verdict on the whole window. The
 * window summary picks the samples whose probe was available, passes the finite values of each
 * metric to the series summary, and derives the verdict from the spike counts that come back.
 * Nothing is remembered between calls, and the samples are left unchanged.
 */
import type { RenderProbeSample } from './renderProbeRecords';
import { PLASMA_PROBE_METRICS, type PlasmaProbeMetric } from './renderProbeRecords';

/** Statistics of one metric; all null but the counts when there was nothing to measure. */
interface ProbeSeriesSummary {
  readonly count: number;
  readonly mean: number | null;
  readonly variance: number | null;
  readonly min: number | null;
  readonly max: number | null;
  readonly p50: number | null;
  readonly p95: number | null;
  /** A third above the usual, and at least a little: what exceeds it stands out to the eye. */
  readonly spikeThreshold: number | null;
  readonly spikeCount: number;
}

/**
 * Listed in the order in which the conditions are tested; the first that holds is the verdict.
 */
type ProbeWindowClass = 'empty' | 'probe-unavailable' | 'plasma-transfer' | 'bloom-output' | 'stable';

/** What a recording says as a whole: how its frames were, and whether something flickered. */
export interface ProbeWindowSummary {
  readonly sampleCount: number;
  readonly probeSampleCount: number;
  readonly activeProbeCandidateCount: number;
  readonly sampleClassifications: Readonly<Record<string, number>>;
  readonly classification: ProbeWindowClass;
  readonly metrics: Readonly<Record<PlasmaProbeMetric, ProbeSeriesSummary>>;
}

const EMPTY: ProbeSeriesSummary = {
  count: 0,
  mean: null,
  variance: null,
  min: null,
  max: null,
  p50: null,
  p95: null,
  spikeThreshold: null,
  spikeCount: 0,
};

export function summarizeProbeSeries(values: readonly number[]): ProbeSeriesSummary {
  const count = values.length;
  // Without this the averages would divide by zero and give NaN.
  if (count === 0) return EMPTY;
  const sorted = values.toSorted((a, b) => a - b);
  const average = (terms: readonly number[]) => terms.reduce((sum, term) => sum + term, 0) / terms.length;
  const mean = average(values);
  // The two indexes meet for an odd count and straddle the middle for an even one: five values use
  // index 2 twice, four use 1 and 2.
  const p50 = (sorted[Math.floor((count - 1) / 2)] + sorted[Math.floor(count / 2)]) / 2;
  // The fixed 0.05 keeps noise around zero from counting: a median of 0.02 gives 0.07. From a
  // median of about 0.143 the share takes over: 3 gives 3 + 1.05 = 4.05.
  const spikeThreshold = p50 + Math.max(0.05, 0.35 * Math.abs(p50));
  // The variance divides by the full count. p95 is a measured value and not an interpolated one:
  // for 5 values the index is ceil(4.75) - 1 = 4, the largest. A value equal to the threshold is
  // no spike.
  return {
    count,
    mean,
    variance: average(values.map((value) => (value - mean) ** 2)),
    min: sorted[0],
    max: sorted[count - 1],
    p50,
    p95: sorted[Math.ceil(0.95 * count) - 1],
    spikeThreshold,
    spikeCount: values.filter((value) => value > spikeThreshold).length,
  };
}

export function summarizeProbeWindow(samples: readonly RenderProbeSample[]): ProbeWindowSummary {
  // Anything but an array is treated as an empty recording.
  const recorded = Array.isArray(samples) ? (samples as readonly RenderProbeSample[]) : [];
  const measured = recorded.filter((sample) => sample.probe?.health.available);
  const activeProbeCandidateCount = recorded.filter((sample) => sample.probe?.health.activeCandidate).length;
  const sampleClassifications: Record<string, number> = {};
  for (const { classification = 'unclassified' } of recorded) {
    sampleClassifications[classification] = (sampleClassifications[classification] ?? 0) + 1;
  }
  const metrics = Object.fromEntries(
    PLASMA_PROBE_METRICS.map((metric) => {
      // A metric may lack a number in a measured sample, so its count can be lower than
      // probeSampleCount.
      const values = measured.map((sample) => sample.render[metric]);
      return [
        metric,
        summarizeProbeSeries(values.filter((value): value is number => Number.isFinite(value))),
      ];
    }),
  ) as Record<PlasmaProbeMetric, ProbeSeriesSummary>;
  const spikes = (...names: PlasmaProbeMetric[]) => names.some((name) => metrics[name].spikeCount > 0);
  // A window with fewer measured samples than candidates, say 4 of 5, gets no verdict on flicker.
  // Radiance before bloom is tested ahead of the bloom metrics, so when both spike the earlier
  // stage is named.
  return {
    sampleCount: recorded.length,
    probeSampleCount: measured.length,
    activeProbeCandidateCount,
    sampleClassifications,
    classification:
      recorded.length === 0
        ? 'empty'
        : measured.length === 0 || measured.length < activeProbeCandidateCount
          ? 'probe-unavailable'
          : spikes('plasmaProbePreBloomRadiance')
            ? 'plasma-transfer'
            : spikes('plasmaProbePostBloomRisk', 'plasmaProbeBloomAmplification')
              ? 'bloom-output'
              : 'stable',
    metrics,
  };
}
