/*
 * Reads single facts out of a reported output status that may be null, undefined or partly filled.
 * Malformed data ends as null, false or a normalized list, so callers need no checks of their own.
 * The session lookup goes through the sink statuses and so finds just the sinks that are kept
 * there.
 */
import { isSupportedOutputSink, normalizeOutputSinkList, type OutputSink } from './outputStageAddress';
import type { OutputStatus } from './outputStatus';
import { type NativeSinkStatus, normalizeNativeSinkStatus } from './stageRuntimeStatus';
import { readRecord } from './statusFields';

type MaybeStatus = OutputStatus | null | undefined;

/** The stage's record as it was reported. */
export function readAuthoritativeStageRuntimeStatus(
  status: MaybeStatus,
): Readonly<Record<string, unknown>> | null {
  return readRecord(status?.diagnostics?.runtime);
}

export function readOutputSinkStatuses(
  status: MaybeStatus,
): Partial<Record<OutputSink, NativeSinkStatus>> | null {
  const sinks: Partial<Record<OutputSink, NativeSinkStatus>> = {};
  for (const [sink, record] of Object.entries(readRecord(status?.diagnostics?.sinks) ?? {})) {
    const sinkStatus = normalizeNativeSinkStatus(record);
    // An unknown key such as "smoke" may carry a readable record, so the name is checked as well
    // as the record.
    if (sinkStatus && isSupportedOutputSink(sink)) sinks[sink] = sinkStatus;
  }
  return Object.keys(sinks).length > 0 ? sinks : null;
}

export function readSinkSessionIdForSink(
  status: MaybeStatus,
  sink: OutputSink | null | undefined,
): string | null {
  return (sink && readOutputSinkStatuses(status)?.[sink]?.sinkSessionId) || null;
}

export function readEnabledOutputSinks(status: MaybeStatus): OutputSink[] {
  return normalizeOutputSinkList(status?.enabledSinks);
}

export function readPublishActive(status: MaybeStatus): boolean {
  return status?.publishActive === true;
}
