/*
 * Turns the state of a captured track into plain records that can be kept or sent after the track
 * has changed or gone. The builder reads each property with a type check and each of the track's
 * three methods through a guarded call, so a missing track or a method that throws still gives a
 * complete record. A separate function copies the record of an interruption.
 */
import type { LiveInputDeviceKind } from '#engine';
import type { AudioContextStateName } from './playbackDiagnostics';

/** What was going on when a device capture was last interrupted. */
export interface LiveInputInterruptionDiagnostics {
  readonly reason: string;
  readonly sessionId: number;
  readonly deviceId: string | null;
  readonly deviceLabel: string;
  readonly liveInputDeviceKind: LiveInputDeviceKind | null;
  readonly audioContextState: AudioContextStateName;
  readonly trackMuted: boolean;
  readonly atWallTimeMs: number;
}

/** The captured track as the platform describes it, for support and telemetry. */
export interface LiveInputTrackDiagnostics {
  readonly present: boolean;
  readonly streamActive: boolean;
  readonly id: string | null;
  readonly label: string;
  readonly kind: string | null;
  readonly enabled: boolean | null;
  readonly muted: boolean | null;
  readonly readyState: string | null;
  readonly settings: Readonly<Record<string, unknown>>;
  readonly constraints: Readonly<Record<string, unknown>>;
  readonly capabilities: Readonly<Record<string, unknown>>;
}

export function cloneLiveInputInterruptionDiagnostics(
  record: LiveInputInterruptionDiagnostics | null,
): LiveInputInterruptionDiagnostics | null {
  return record && { ...record };
}

/**
 * Lists pass this test too, so Array.isArray has to be asked first wherever the two are copied
 * differently.
 */
const isRecord = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** A copy one level deep: lists and records among the values are copied too. */
function cloneTrackRecord(record: unknown): Record<string, unknown> {
  if (!isRecord(record)) return {};
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => [
      key,
      Array.isArray(value) ? [...value] : isRecord(value) ? { ...value } : value,
    ]),
  );
}

function readTrackMethodRecord(
  track: MediaStreamTrack | null | undefined,
  method: 'getSettings' | 'getConstraints' | 'getCapabilities',
): Record<string, unknown> {
  // Covers both a missing track and a platform that lacks the method; either gives an empty
  // record.
  if (typeof track?.[method] !== 'function') return {};
  try {
    return cloneTrackRecord(track[method]());
  } catch (error) {
    // The message takes the place of the values, as in { error: 'failed' }, so one failing method
    // doesn't cost the rest of the diagnostics.
    return { error: error instanceof Error ? error.message : String(error) };
  }
}

/**
 * Null means that the value couldn't be read, which keeps an unknown flag apart from one that is
 * false.
 */
const asText = (value: unknown) => (typeof value === 'string' ? value : null);
const asFlag = (value: unknown) => (typeof value === 'boolean' ? value : null);

export function buildLiveInputTrackDiagnostics(
  track: MediaStreamTrack | null | undefined,
  stream: MediaStream | null | undefined,
): LiveInputTrackDiagnostics {
  // Without a track, present is false, label is '', the other texts and flags are null, and the
  // three records are empty.
  return {
    present: Boolean(track),
    streamActive: stream?.active === true,
    id: asText(track?.id),
    label: asText(track?.label) ?? '',
    kind: asText(track?.kind),
    enabled: asFlag(track?.enabled),
    muted: asFlag(track?.muted),
    readyState: asText(track?.readyState),
    settings: readTrackMethodRecord(track, 'getSettings'),
    constraints: readTrackMethodRecord(track, 'getConstraints'),
    capabilities: readTrackMethodRecord(track, 'getCapabilities'),
  };
}
