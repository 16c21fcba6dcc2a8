/*
 * Keeps two kinds of diagnostic state for the native output: a bounded trace of events, and the
 * latest figures read from the stage's page. Pushed events are stamped with the sink's present
 * session and frame, and a snapshot returns them oldest first beside selected sink fields. A
 * refresh starts a read that stores its answer later and emits a status change if the figures
 * differ. Clearing raises a generation number, by which an answer still on its way is recognised
 * as outdated.
 */
import type { ConsoleMessage } from '#shell';
import { buildReasonCounterSnapshot } from '../program/reasonCounter';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { StageLoadFailure } from '../surfaces/stageLoadFailure';

const DEFAULT_OSR_TRACE_CAPACITY = 4000;
const DEFAULT_NATIVE_OUTPUT_STAGE_PERF_SNAPSHOT_INTERVAL_MS = 500;

/** One thing that happened on a frame's way out. */
interface NativeOutputTraceEntry {
  /** Wall clock. */
  readonly ts: number;
  readonly event: string;
  readonly sinkSessionId: string | null;
  readonly frameSequence: number | null;
  readonly [detail: string]: unknown;
}

export type PushNativeOutputTrace = (event: string, details?: Readonly<Record<string, unknown>>) => void;

export interface NativeDiagnosticsOptions {
  readonly nativeSinkState: SinkDeliveryState;
  /** Without it nothing is traced, and the stage is never asked for its figures. */
  readonly detailedDiagnosticsEnabled: boolean;
  /** The figures of the present stage window's page; null without one. */
  readonly readStagePerfMetrics: () => Promise<unknown> | null;
  readonly emitStatusChange: () => void;
  readonly debugLog: (...values: readonly unknown[]) => void;
  readonly osrTraceCapacity?: number;
}

export type NativeDiagnostics = ReturnType<typeof createNativeDiagnosticsRuntime>;

const TRACED_FIELDS = [
  'repaintRequestCount',
  'repaintStartedCount',
  'repaintInvalidateCount',
  'repaintReasonCounts',
  'paintWithoutPublishCount',
  'consecutivePaintWithoutPublishCount',
  'deferredPublishCount',
  'coalescedPublishCount',
  'discardedPendingPublishCount',
  'discardedPublishResultCount',
  'pendingPublishDiscardReasonCounts',
  'publishResultDiscardReasonCounts',
  'publishInFlight',
  'activePublishStartedAt',
  'lastPublishDurationMs',
  'averagePublishDurationMs',
  'maxPublishDurationMs',
  'lastPendingPublishDiscardReason',
  'lastPublishResultDiscardReason',
  'staleInvalidateCount',
  'suppressedRepaintReasonCounts',
  'missingTextureReasonCounts',
  'missingTextureCategoryCounts',
  'lastRepaintRequestedAt',
  'lastRepaintReason',
  'lastInvalidateAt',
  'lastInvalidateToPaintMs',
  'lastRenderCompletedToPaintMs',
  'lastProgramDropReason',
] as const satisfies readonly (keyof SinkDeliveryState)[];

/** Remembers what became of the latest frames, and what the stage's page says of itself. */
export function createNativeDiagnosticsRuntime({
  nativeSinkState: sink,
  detailedDiagnosticsEnabled,
  readStagePerfMetrics,
  emitStatusChange,
  debugLog,
  osrTraceCapacity = DEFAULT_OSR_TRACE_CAPACITY,
}: NativeDiagnosticsOptions) {
  // Grows to osrTraceCapacity and is then overwritten in place; oldest is the index of the
  // earliest entry and stays 0 until the first overwrite.
  const ring: NativeOutputTraceEntry[] = [];
  let oldest = 0;

  let metrics: unknown = null;
  let reading: Promise<void> | null = null;
  // Minus infinity makes the elapsed time infinite, so the first refresh is not held back.
  let readStartedAt = Number.NEGATIVE_INFINITY;
  /** Another surface: what is still being read belongs to the one before. */
  let generation = 0;

  const pushNativeOutputTrace: PushNativeOutputTrace = (event, details) => {
    if (!detailedDiagnosticsEnabled) return;
    // The details come last and win over the stamped fields: a caller can pass its own
    // sinkSessionId when the sink may have moved on to another.
    const entry = {
      ts: Date.now(),
      event,
      sinkSessionId: sink.sessionId,
      frameSequence: sink.lastRenderedFrameSequence,
      ...details,
    };
    if (ring.length < osrTraceCapacity) ring.push(entry);
    else {
      ring[oldest] = entry;
      oldest = (oldest + 1) % osrTraceCapacity;
    }
  };

  async function readMetrics(read: Promise<unknown>) {
    const begun = generation;
    // A failed read keeps the present figures and so causes no status change; an answer of
    // undefined becomes null.
    const next = (await read.catch(() => metrics)) ?? null;
    // This has to come before reading is reset, since by now reading may hold the promise of a
    // newer surface's read.
    if (begun !== generation) return;
    reading = null;
    // An answer may be a new object with the same figures, so the contents are compared as text.
    if (JSON.stringify(next) === JSON.stringify(metrics)) return;
    metrics = next;
    emitStatusChange();
  }

  return {
    pushNativeOutputTrace,
    /** The newest entries, or the newest of one kind, in the order in which they happened. */
    getNativeOutputStageTraceSnapshot({
      traceLimit = ring.length,
      traceEvent,
    }: {
      readonly traceLimit?: unknown;
      readonly traceEvent?: unknown;
    } = {}) {
      if (!Number.isSafeInteger(traceLimit) || (traceLimit as number) < 0) {
        throw new RangeError('traceLimit must be a nonnegative safe integer.');
      }
      const isName = typeof traceEvent === 'string' && traceEvent.length > 0 && traceEvent.length <= 200;
      if (traceEvent !== undefined && !isName) {
        throw new TypeError('traceEvent must be a nonempty string of at most 200 characters.');
      }
      // With capacity 3, entries 3, 4, 2 in the ring and oldest at 2, this joins [2] and [3, 4]
      // into 2, 3, 4.
      const trace = [...ring.slice(oldest), ...ring.slice(0, oldest)].filter(
        ({ event }) => traceEvent === undefined || event === traceEvent,
      );
      // The limit applies after the filter. Counting from the length makes a limit of 0 give
      // nothing, where slice(-0) would give everything, and Math.max covers a limit above the
      // length.
      return {
        trace: trace.slice(Math.max(0, trace.length - (traceLimit as number))),
        diagnostics: Object.fromEntries(
          TRACED_FIELDS.map((field) => {
            const value = sink[field];
            return [field, value instanceof Map ? buildReasonCounterSnapshot(value) : value];
          }),
        ),
      };
    },

    reportAuthoritativeRenderHostConsoleMessage(message: ConsoleMessage) {
      pushNativeOutputTrace('authoritative-render-host-console', { ...message });
      // Warnings and errors reach the console even when detailed diagnostics are off; that flag
      // silences just the trace.
      if (message.level === 'warning' || message.level === 'error') {
        console.error('[Tessel output][authoritative-render-host:console]', message);
      } else debugLog('authoritative render host console', message);
    },
    reportAuthoritativeRenderHostLoadFailure(failure: StageLoadFailure) {
      pushNativeOutputTrace('authoritative-render-host-load-failure', { ...failure });
      console.error('[Tessel output][authoritative-render-host:did-fail-load]', failure);
    },

    getNativeOutputStagePerfMetrics: () => metrics,
    /** Called with every paint; the page is asked twice a second at most. */
    refreshNativeOutputStagePerfSnapshot() {
      if (!detailedDiagnosticsEnabled || reading) return;
      const now = performance.now();
      if (now - readStartedAt < DEFAULT_NATIVE_OUTPUT_STAGE_PERF_SNAPSHOT_INTERVAL_MS) return;
      const read = readStagePerfMetrics();
      // Without a page the start time stays as it was, so the next paint may ask again without
      // waiting.
      if (!read) return;
      readStartedAt = now;
      reading = readMetrics(read);
    },
    clearNativeOutputStagePerfSnapshot() {
      generation += 1;
      // A read of the former surface no longer blocks the next refresh, and the interval starts
      // afresh.
      reading = null;
      readStartedAt = Number.NEGATIVE_INFINITY;
      const hadMetrics = metrics !== null;
      metrics = null;
      if (hadMetrics) emitStatusChange();
    },
  };
}
