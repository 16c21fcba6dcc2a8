import { isRecord } from '#engine';
import type { OutputStatus } from '#shared';
import type { OutputStatusStore } from './outputStatusStore';

/** The writers that one complete status speaks for. */
const COMPOSITE_STATUS_SLICE_NAMES = Object.freeze([
  'runtime',
  'helper',
  'coordinator',
  'preview',
  'monitor',
] as const);

type Diagnostics = Readonly<Record<string, unknown>>;

/** The entries that are there, each a record or null. */
function collectRecords(entries: Diagnostics): Record<string, unknown> {
  const present = Object.entries(entries).filter(([, entry]) => entry !== undefined);
  return Object.fromEntries(present.map(([name, entry]) => [name, isRecord(entry) ? entry : null]));
}

/** What of a status's diagnostics the runtime itself reports. */
function collectRuntimeDiagnostics(diagnostics: Diagnostics): Record<string, unknown> {
  const { coordinator, previewReceiver, helperDemand, programMonitor, ...own } = diagnostics;
  return collectRecords(own);
}

function asSlice(diagnostics: Diagnostics): { diagnostics?: Diagnostics } {
  const records = collectRecords(diagnostics);
  return Object.keys(records).length > 0 ? { diagnostics: records } : {};
}

/** Takes a complete status apart. What it doesn't mention is gone from then on. */
export function publishCompositeOutputStatus(
  store: OutputStatusStore,
  status: OutputStatus | null | undefined,
): OutputStatus | null {
  if (status === null || status === undefined) return store.clearSlices(COMPOSITE_STATUS_SLICE_NAMES);
  if (!isRecord(status)) return store.getStatus();
  const { helperRunning, diagnostics = {}, ...own } = status;
  if (!isRecord(diagnostics)) return store.getStatus();
  const { coordinator, previewReceiver, helperDemand, programMonitor } = diagnostics;
  store.publishSlices([
    ['runtime', { ...own, ...asSlice(collectRuntimeDiagnostics(diagnostics)) }],
    ['helper', { ...(helperRunning !== undefined && { helperRunning }), ...asSlice({ helperDemand }) }],
    ['coordinator', asSlice({ coordinator })],
    ['preview', asSlice({ previewReceiver })],
    ['monitor', asSlice({ programMonitor })],
  ]);
  return store.getStatus();
}
