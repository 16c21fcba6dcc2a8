/*
 * Keeps one metrics record on the global object, lays partial updates over it and tells the page
 * with an event. Each publish merges the given fields into the stored ones, derives the debug
 * snapshot from the result and stores both together as a new object. The event goes out at once or
 * through a timer that all publishers on the same target share, and it carries whatever record is
 * stored when it fires, not the one of the call that set the timer.
 */
import {
  acceptConcreteAuthoritativeStatus,
  type CanonicalAuthoritativeStatus,
  hasConcreteAuthoritativeStatusSession,
  normalizeStatusText,
  readRecord,
  type StageTelemetryReport,
} from '#shared';

export const OUTPUT_METRICS_UPDATED_EVENT = '__tessel-output-metrics-updated';
export const OUTPUT_METRICS_EVENT_INTERVAL_MS = 250;

type Fields = Readonly<Record<string, unknown>>;

/** What the main window knows of the show on the output stage. Many writers each set fields of their own. */
export interface OutputMetrics {
  readonly authoritativeBootstrapDiagnostics?: Fields | null;
  readonly authoritativeStageStatus?: CanonicalAuthoritativeStatus | null;
  readonly authoritativeStageTelemetry?: StageTelemetryReport | null;
  readonly lastSentAuthoritativeCommand?: Fields | null;
  readonly authoritativeInteractiveCommandLatencies?: Fields | null;
  readonly latestAuthoritativeRequests?: Fields | null;
  readonly authoritativePerformerModel?: Fields | null;
  /** How many frames the stage has drawn. */
  readonly stageActivityCount?: number;
  /** How many output statuses have come. */
  readonly externalOutputDiagnosticsRevision?: number;
  /**
   * Derived anew on each publish from the other fields, so a value that a caller passes in here is
   * overwritten.
   */
  readonly authoritativeLiveDebugSnapshot?: Fields | null;
}

declare global {
  var __tesselOutputMetrics: OutputMetrics | undefined;
  // The timer of a throttled event that is still waiting; undefined means that none is.
  var __tesselOutputMetricsEventTimeout: ReturnType<typeof setTimeout> | undefined;
}

export interface OutputMetricsEventOptions {
  /** "throttled" tells of many changes by one event, at the latest after the interval. */
  readonly dispatchEvent?: boolean | 'throttled';
  readonly eventThrottleMs?: number;
}

type MetricsTarget = Pick<
  typeof globalThis,
  '__tesselOutputMetrics' | '__tesselOutputMetricsEventTimeout'
> & {
  dispatchEvent(event: Event): boolean;
};

/**
 * Diagnostics accumulate: { a: 1 } followed by { b: 2 } gives { a: 1, b: 2 }. Null or undefined
 * clears them, and a value that isn't a record leaves the previous ones in place.
 */
function mergeBootstrapDiagnostics(
  previous: Fields | null | undefined,
  next: unknown,
): Fields | null | undefined {
  if (next === null || next === undefined) return null;
  return readRecord(next) ? { ...previous, ...(next as Fields) } : previous;
}

export function publishOutputMetrics(
  fields: OutputMetrics,
  target: MetricsTarget | null = typeof window === 'undefined' ? null : window,
  {
    dispatchEvent = true,
    eventThrottleMs = OUTPUT_METRICS_EVENT_INTERVAL_MS,
  }: OutputMetricsEventOptions = {},
): void {
  if (!target) return;
  const previous = target.__tesselOutputMetrics ?? {};
  // The merge is shallow: a field in the call replaces the stored one as a whole, even when it is
  // given as undefined.
  const merged: OutputMetrics = { ...previous, ...fields };
  // The spread above has already replaced the accumulated diagnostics, so they are merged again
  // from the previous record. Testing for the key tells a caller who clears them with null from
  // one who doesn't mention them.
  if ('authoritativeBootstrapDiagnostics' in fields) {
    Object.assign(merged, {
      authoritativeBootstrapDiagnostics: mergeBootstrapDiagnostics(
        previous.authoritativeBootstrapDiagnostics,
        fields.authoritativeBootstrapDiagnostics,
      ),
    });
  }
  target.__tesselOutputMetrics = {
    ...merged,
    authoritativeLiveDebugSnapshot: buildAuthoritativeLiveDebugSnapshot(merged),
  };
  // The record is stored by now, so a silent publish still shows up in direct reads and in the
  // next event's detail.
  if (!dispatchEvent) return;
  const tell = () => {
    // An immediate event also cancels a waiting throttled one, since its detail already holds
    // those changes. Emptying the slot lets the next throttled call start a timer again.
    clearTimeout(target.__tesselOutputMetricsEventTimeout);
    target.__tesselOutputMetricsEventTimeout = undefined;
    target.dispatchEvent(
      new CustomEvent(OUTPUT_METRICS_UPDATED_EVENT, { detail: target.__tesselOutputMetrics }),
    );
  };
  // With the default of 250 ms, throttled calls at 0, 100 and 200 ms lead to one event at about
  // 250 ms. A running timer is neither restarted nor given a new interval.
  if (dispatchEvent !== 'throttled') tell();
  else target.__tesselOutputMetricsEventTimeout ??= setTimeout(tell, eventThrottleMs);
}

/** A model that nothing has happened to says nothing. */
function isIdlePerformerModel(model: Fields): boolean {
  // A missing device or input kind counts as null, but both phases must have exactly these values,
  // so an empty record isn't idle.
  return (
    model.outputPhase === 'disabled' &&
    model.livePhase === 'idle' &&
    model.canStartLive !== true &&
    model.canStopLive !== true &&
    (model.selectedDeviceId ?? null) === null &&
    (model.selectedLiveInputKind ?? null) === null
  );
}

/** The whole story of a show's live input in one record, for whoever has to find out what went wrong. */
function buildAuthoritativeLiveDebugSnapshot(metrics: OutputMetrics): Fields | null {
  const status = readRecord(metrics.authoritativeStageStatus);
  const telemetry = acceptConcreteAuthoritativeStatus(metrics.authoritativeStageTelemetry);
  const bootstrapDiagnostics = readRecord(metrics.authoritativeBootstrapDiagnostics);
  const model = readRecord(metrics.authoritativePerformerModel);
  const performerModel = model && !isIdlePerformerModel(model) ? model : null;
  const requests = readRecord(metrics.latestAuthoritativeRequests);
  // A record whose requests are all null or undefined counts as no requests and can't bring about
  // a snapshot by itself.
  const hasRequests = Object.values(requests ?? {}).some((request) => (request ?? null) !== null);
  const latestAuthoritativeRequests = hasRequests ? requests : null;
  const lastSentAuthoritativeCommand = readRecord(metrics.lastSentAuthoritativeCommand);
  const parts = [
    status,
    telemetry,
    bootstrapDiagnostics,
    performerModel,
    latestAuthoritativeRequests,
    lastSentAuthoritativeCommand,
  ];
  if (parts.every((part) => !part)) return null;
  // The stage status comes before the other sources: bootstrapEpoch 3 there and 2 in the
  // diagnostics gives 3, and with neither it is 0. The two flags need a strict true, so a missing
  // one reads as false.
  return {
    sinkSessionId: normalizeStatusText(status?.sinkSessionId) ?? telemetry?.sinkSessionId ?? null,
    bootstrapEpoch: status?.bootstrapEpoch ?? bootstrapDiagnostics?.bootstrapEpoch ?? 0,
    recoveryEpoch: status?.recoveryEpoch ?? bootstrapDiagnostics?.recoveryEpoch ?? 0,
    bootstrapApplied: status?.bootstrapApplied === true,
    authoritativeReady: status?.authoritativeReady === true,
    canonicalLive: status?.canonicalLive ?? null,
    transition: status?.transition ?? null,
    appliedRequestIds: hasConcreteAuthoritativeStatusSession(status)
      ? (status?.appliedRequestIds ?? null)
      : null,
    performerModel,
    latestAuthoritativeRequests,
    lastSentAuthoritativeCommand,
    bootstrapDiagnostics,
    lastRenderedFieldState: status?.lastRenderedFieldState ?? null,
    lastRenderedFrameSequence: status?.lastRenderedFrameSequence ?? null,
  };
}
