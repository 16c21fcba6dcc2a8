/*
 * Keeps the record of a stage's live input in one strict form. `normalizeCanonicalLive` reads the
 * phase and the two selections first, because `resolveCanonicalLiveRuntimeStatus` needs them in
 * their clean form to correct the runtime's report. What can't be read becomes 'idle', null, false
 * or a default selection, so a missing record gives an idle one.
 */
import {
  isPositiveProtocolInteger,
  isRecord,
  type LiveInputPhase,
  type LiveInputRuntimeStatus,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import { normalizeStatusText } from '../output/statusFields';
import { type CanonicalLiveSelection, normalizeCanonicalLiveSelection } from './liveSelection';

/**
 * Each key equals its value and must stay so: the type is taken from the keys, while
 * `normalizeCanonicalLivePhase` searches the values.
 */
export const CANONICAL_LIVE_PHASES = Object.freeze({
  idle: 'idle',
  starting: 'starting',
  live: 'live',
  stopping: 'stopping',
  error: 'error',
} as const);
export type CanonicalLivePhase = keyof typeof CANONICAL_LIVE_PHASES;

/** The one account of the stage's live input: what was asked for, what is, and whether the picture shows it. */
export interface CanonicalLive {
  readonly sinkSessionId: string | null;
  /** The live toggle request that this answers. */
  readonly requestId: number | null;
  /**
   * Null when no boolean was given. Only true makes a transition a start.
   */
  readonly desiredActive: boolean | null;
  readonly phase: CanonicalLivePhase;
  /** The request has taken effect, and a frame has shown it. */
  readonly settled: boolean;
  /**
   * Shown in the runtime status while the phase is 'starting'; in every other phase the settled
   * selection is shown.
   */
  readonly requestedSelection: CanonicalLiveSelection;
  readonly settledSelection: CanonicalLiveSelection;
  /** As it must be shown for this record. */
  readonly uiRuntimeStatus: LiveInputRuntimeStatus;
}
type LooseCanonicalLive = { readonly [Field in keyof CanonicalLive]?: unknown };

/** 0 means no request. */
export function normalizeAuthoritativeRequestId(value: unknown): number {
  // Fractions, negative numbers and numeric strings all become 0, so callers can compare ids
  // without checking them again.
  return isPositiveProtocolInteger(value) ? value : 0;
}

export function normalizeCanonicalLivePhase(value: unknown): CanonicalLivePhase {
  return Object.values(CANONICAL_LIVE_PHASES).find((phase) => phase === value) ?? 'idle';
}

export function resolveLiveRuntimePhase(
  status: Partial<LiveInputRuntimeStatus> | null = null,
): Extract<LiveInputPhase, 'error' | 'listening'> {
  // A missing status, a missing code and the code 'none' all count as no error.
  return status?.errorCode && status.errorCode !== 'none' ? 'error' : 'listening';
}

/** Makes the runtime's own account of the live input agree with the canonical one. */
export function resolveCanonicalLiveRuntimeStatus({
  canonicalPhase,
  liveInputRuntimeStatus,
  requestedSelection,
  settledSelection,
}: {
  canonicalPhase: CanonicalLivePhase;
  liveInputRuntimeStatus?: unknown;
  requestedSelection?: object | null;
  settledSelection?: object | null;
}): LiveInputRuntimeStatus {
  const status = normalizeLiveInputRuntimeStatus(
    isRecord(liveInputRuntimeStatus) ? liveInputRuntimeStatus : null,
  );
  // During a start the new source has yet to settle, so the requested one is shown. A source that
  // is no device may lack these fields, hence the loose type.
  const shown = (canonicalPhase === 'starting' ? requestedSelection : settledSelection) as
    | Readonly<Record<string, unknown>>
    | null
    | undefined;
  const deviceId = normalizeStatusText(shown?.deviceId);
  // A selection without a label clears the label shown, whereas the id and kind below fall back to
  // what the runtime reported.
  const deviceLabel = normalizeStatusText(shown?.deviceLabel) ?? '';
  const kind = normalizeStatusText(shown?.liveInputKind);

  let phase: LiveInputPhase;
  if (canonicalPhase === 'live') {
    // A report that already fits a live input is returned unchanged, which keeps its own phase and
    // device. Only an inactive, starting or stopping one is rebuilt.
    if (status.active && status.phase !== 'starting' && status.phase !== 'stopping') return status;
    phase = resolveLiveRuntimePhase(status);
  } else {
    // An error of the runtime stays visible whatever the record says: an idle record with an error
    // code is shown as 'error', though not active.
    phase = status.phase === 'error' || status.errorCode !== 'none' ? 'error' : canonicalPhase;
  }
  // The runtime's other fields are kept; those after the spread replace its account of activity,
  // phase and device.
  return normalizeLiveInputRuntimeStatus({
    ...status,
    active: canonicalPhase === 'live',
    phase,
    selectedDeviceId: deviceId ?? status.selectedDeviceId,
    selectedDeviceLabel: deviceLabel,
    liveInputDeviceKind: kind ?? status.liveInputDeviceKind,
    liveInputKind: kind ?? status.liveInputKind,
  });
}

export function normalizeCanonicalLive(record: LooseCanonicalLive | null = {}): CanonicalLive {
  const phase = normalizeCanonicalLivePhase(record?.phase);
  const requestedSelection = normalizeCanonicalLiveSelection(record?.requestedSelection as object | null);
  const settledSelection = normalizeCanonicalLiveSelection(record?.settledSelection as object | null);
  return {
    sinkSessionId: normalizeStatusText(record?.sinkSessionId),
    requestId: normalizeAuthoritativeRequestId(record?.requestId) || null,
    desiredActive: typeof record?.desiredActive === 'boolean' ? record.desiredActive : null,
    phase,
    settled: record?.settled === true,
    requestedSelection,
    settledSelection,
    uiRuntimeStatus: resolveCanonicalLiveRuntimeStatus({
      canonicalPhase: phase,
      liveInputRuntimeStatus: record?.uiRuntimeStatus,
      requestedSelection,
      settledSelection,
    }),
  };
}
