/*
 * Translates the stage's runtime status into the metric names of the performance display. A table
 * drives the renaming, two values that need readers of their own are added after it, and metrics
 * without a value are mostly dropped. readPerformanceHudSnapshot merges the outcome with the
 * renderer's own snapshot, both taken from globals.
 */
import { readRenderProfileTargetFps } from '#engine';
import { hasTransportOutput, normalizeStatusText, readMeasure, readRecord } from '#shared';
import {
  mergeOutputHudMetrics,
  OUTPUT_HUD_RATE_FIELDS,
  type OutputHudMetrics,
  type PerformanceHudMetrics,
} from '../../operator/hud/outputHudMetrics';
import type { ExternalOutputDiagnostics } from './externalOutputDiagnostics';

/** Where the display's figures come from in the stage's status; the first field that has one counts. */
const SOURCES: readonly (readonly [metric: keyof OutputHudMetrics, ...fields: string[]])[] = [
  ['outputFps', 'publishFps'],
  ['outputPaintFps', 'paintFps'],
  ['renderCompletedToPaintMs', 'lastRenderCompletedToPaintMs'],
  ['lastInvalidateToPaintMs', 'lastInvalidateToPaintMs'],
  ['stageRenderLeadMs', 'lastStageRenderLeadMs'],
  ['stageRenderCoalescedRequestCount', 'lastStageRenderCoalescedRequestCount'],
  ['outputPublishAttemptCount', 'publishAttemptCount'],
  ['outputDeferredPublishCount', 'deferredPublishCount'],
  ['outputCoalescedPublishCount', 'coalescedPublishCount'],
  ['outputDiscardedPendingPublishCount', 'discardedPendingPublishCount'],
  ['outputDiscardedPublishResultCount', 'discardedPublishResultCount'],
  ['outputSuccessfulPublishCount', 'successfulPublishCount', 'publishCount'],
  ['outputDroppedPublishCount', 'droppedPublishCount'],
  ['outputFailedPublishCount', 'failedPublishCount'],
  ['outputPaintWithoutPublishCount', 'paintWithoutPublishCount'],
  ['outputConsecutivePaintWithoutPublishCount', 'consecutivePaintWithoutPublishCount'],
  ['outputLastPublishDurationMs', 'lastPublishDurationMs'],
  ['outputAveragePublishDurationMs', 'averagePublishDurationMs'],
];

/** The stage's paint and publish figures for the performance display; null while there are none. */
export function mapStageTelemetryToHudMetrics(stageRuntimeStatus: unknown): OutputHudMetrics | null {
  const status = readRecord(stageRuntimeStatus);
  if (!status) return null;
  // For outputSuccessfulPublishCount, a successfulPublishCount of 7 wins over a publishCount of
  // 12; the second is used only when the first reads as null. Comparing with null, not by truth,
  // keeps a reading of 0.
  const values: [keyof OutputHudMetrics, number | string | null][] = SOURCES.map(([metric, ...fields]) => [
    metric,
    fields.map((field) => readMeasure(status[field])).find((value) => value !== null) ?? null,
  ]);
  values.push(
    ['outputTargetFps', readRenderProfileTargetFps(status.renderProfile)],
    ['outputLastPublishDropReason', normalizeStatusText(status.lastPublishDropReason)],
  );
  // Has to come before the filter below, which keeps the rate fields even as null and would give a
  // record for a stage without any figures.
  if (values.every(([, value]) => value === null)) return null;
  // Rate fields stay in the result as null, while other metrics without a value are left out. The
  // wider type lets includes take any metric name.
  const alwaysThere: readonly string[] = OUTPUT_HUD_RATE_FIELDS;
  return Object.fromEntries(
    values.filter(([metric, value]) => value !== null || alwaysThere.includes(metric)),
  );
}

/** The program's figures as this page last heard them: the stage renderer's, with those of its output. */
export function readPerformanceHudSnapshot(): PerformanceHudMetrics | null {
  const telemetry = globalThis.__tesselOutputMetrics?.authoritativeStageTelemetry;
  const diagnostics = globalThis.__tesselExternalOutputDiagnostics as ExternalOutputDiagnostics | undefined;
  // The runtime's figures count only while the diagnostics show a transport output; otherwise the
  // merge gets null for that side, as it does for a missing renderer snapshot.
  return mergeOutputHudMetrics(
    telemetry?.performanceHudSnapshot ?? null,
    hasTransportOutput(diagnostics) ? mapStageTelemetryToHudMetrics(diagnostics?.runtime) : null,
  );
}
