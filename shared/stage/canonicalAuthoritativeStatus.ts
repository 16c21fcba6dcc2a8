/*
 * Builds a stage's complete status from loosely typed fields, with everything about the live input
 * derived from one record. `createCanonicalAuthoritativeStatus` first refuses input that lacks
 * this record or tells live state beside it. It then normalizes the record, the applied request
 * ids and the error, and derives the phase, device fields and transition from the results.
 * Unusable values in other fields are replaced by null, 0 or false, so those two refusals are the
 * only errors thrown here. The functions at the end decide whether a status names a session at
 * all.
 */
import { type CameraPose, isRecord, type LiveInputRuntimeStatus, normalizeCameraPose } from '#engine';
import type { OutputStageRenderer } from '../output/outputStageAddress';
import { normalizeStatusText, readCount, readFiniteNumber } from '../output/statusFields';
import {
  type CanonicalLive,
  type CanonicalLivePhase,
  normalizeAuthoritativeRequestId,
  normalizeCanonicalLive,
} from './canonicalLive';
import { AUTHORITATIVE_COMMAND_DOMAINS, type AuthoritativeCommandDomain } from './commands';
import { type LiveTransition, resolveLiveTransition } from './liveTransition';

export const AUTHORITATIVE_STAGE_PHASES = Object.freeze({
  bootstrapping: 'bootstrapping',
  ready: 'ready',
  startingLiveInput: 'starting-live-input',
  live: 'live',
  stoppingLiveInput: 'stopping-live-input',
  error: 'error',
} as const);
type AuthoritativeStagePhase = (typeof AUTHORITATIVE_STAGE_PHASES)[keyof typeof AUTHORITATIVE_STAGE_PHASES];

/** The highest request of each domain that the stage has applied; 0 for none. */
export type AppliedRequestIds = Readonly<Record<AuthoritativeCommandDomain, number>>;

export interface AuthoritativeError {
  /**
   * Free text, not checked against the command domains.
   */
  readonly domain: string | null;
  /**
   * Null when no valid request is named; it is never 0.
   */
  readonly requestId: number | null;
  readonly message: string;
}

/** All that the main window knows of a stage's session. Everything about the live input follows from `canonicalLive`. */
export interface CanonicalAuthoritativeStatus {
  readonly sinkSessionId: string | null;
  /** How many bootstraps the stage has applied. */
  readonly bootstrapEpoch: number;
  /** How many of them came after its first. */
  readonly recoveryEpoch: number;
  /**
   * An error outranks 'bootstrapping', which outranks whatever the live record says.
   */
  readonly phase: AuthoritativeStagePhase;
  readonly bootstrapApplied: boolean;
  /**
   * Passed on for the reader; it has no part in `phase`.
   */
  readonly transportReady: boolean;
  readonly authoritativeReady: boolean;
  /**
   * Follows the phase of the live record, not the `phase` above: a live record on a stage that
   * isn't ready gives true here beside 'bootstrapping'.
   */
  readonly liveInputActive: boolean;
  /** The input device in effect; absent when the source is no device. */
  readonly selectedLiveInputDeviceId?: string | null;
  readonly selectedLiveInputDeviceLabel?: string;
  readonly liveInputKind?: string | null;
  readonly liveInputAnalysisClass: string;
  readonly liveInputAcousticIntent: string;
  readonly liveInputRuntimeStatus: LiveInputRuntimeStatus;
  readonly lastRenderedFieldState: string | null;
  readonly lastRenderedCameraPose: CameraPose | null;
  readonly lastRenderedFrameSequence: number | null;
  /**
   * Null means that nothing was said about the camera, which is not the same as false.
   */
  readonly cameraActive: boolean | null;
  readonly canonicalLive: CanonicalLive;
  /**
   * Worked out from `canonicalLive` and the applied `liveInputToggle` id, so it can't be set by
   * itself.
   */
  readonly transition: LiveTransition;
  readonly appliedRequestIds: AppliedRequestIds;
  readonly error: AuthoritativeError | null;
}

/** The status as it crosses the port, with what the stage page and the coordinator add. */
export interface ReportedAuthoritativeStatus extends CanonicalAuthoritativeStatus {
  readonly stageRenderer?: OutputStageRenderer;
  readonly sink?: string;
}

/**
 * The values are unknown because each is checked when the status is made. Only `canonicalLive` is
 * required, and even its own fields may be absent.
 */
type StatusInput = {
  readonly [Field in
    | 'sinkSessionId'
    | 'bootstrapEpoch'
    | 'recoveryEpoch'
    | 'bootstrapApplied'
    | 'transportReady'
    | 'authoritativeReady'
    | 'lastRenderedFieldState'
    | 'lastRenderedCameraPose'
    | 'lastRenderedFrameSequence'
    | 'cameraActive'
    | 'appliedRequestIds'
    | 'error']?: unknown;
} & { readonly canonicalLive: { readonly [Field in keyof CanonicalLive]?: unknown } };

const DOMAINS = Object.values(AUTHORITATIVE_COMMAND_DOMAINS);

export function normalizeAuthoritativeEpoch(value: unknown): number {
  return readCount(value) ?? 0;
}

export function normalizeAppliedRequestIds(record: unknown = {}): AppliedRequestIds {
  const given = isRecord(record) ? record : {};
  // Goes through the known domains and not the given keys, so every domain gets a number and
  // foreign keys are dropped. For example, `{ device: 3, other: 9 }` gives 3 for `device` and 0
  // for each of the rest.
  return Object.fromEntries(
    DOMAINS.map((domain) => [domain, normalizeAuthoritativeRequestId(given[domain])]),
  ) as AppliedRequestIds;
}

/** Null unless there is something to say. */
export function normalizeAuthoritativeError(value: unknown = null): AuthoritativeError | null {
  const given = isRecord(value) ? value : {};
  // Takes either a record with a `message` or the bare text itself; the record's message comes
  // first.
  const message = normalizeStatusText(given.message) ?? normalizeStatusText(value);
  if (!message) return null;
  return {
    domain: normalizeStatusText(given.domain),
    requestId: normalizeAuthoritativeRequestId(given.requestId) || null,
    message,
  };
}

const STAGE_PHASES: Readonly<Record<CanonicalLivePhase, AuthoritativeStagePhase>> = Object.freeze({
  idle: 'ready',
  starting: 'starting-live-input',
  live: 'live',
  stopping: 'stopping-live-input',
  error: 'error',
});

export function resolveStagePhaseForCanonicalLive(phase: CanonicalLivePhase): AuthoritativeStagePhase {
  // The table covers every phase of the type, so the fallback matters only for a value from
  // outside it.
  return STAGE_PHASES[phase] ?? 'ready';
}

/** Fields that follow from the canonical record; who sets one beside it would contradict it sooner or later. */
function hasLegacyLiveStateFields(input: Readonly<Record<string, unknown>>): boolean {
  // Null and undefined both count as not given, so a caller may pass such a field empty.
  const isGiven = (field: string) => (input[field] ?? null) !== null;
  // A finished status can't be passed back in whole: its `transition` is always an object and its
  // `liveInputActive` always a boolean, and either one is enough to be refused.
  return (
    ['transition', 'pendingLiveInputToggleRequest', 'liveInputRuntimeStatus'].some(isGiven) ||
    typeof input.liveInputActive === 'boolean' ||
    [
      'selectedLiveInputDeviceId',
      'selectedLiveInputDeviceLabel',
      'liveInputKind',
      'liveInputAnalysisClass',
    ].some((field) => typeof input[field] === 'string')
  );
}

export function createCanonicalAuthoritativeStatus(input: StatusInput): CanonicalAuthoritativeStatus {
  if (!input?.canonicalLive) {
    throw new Error(
      'createCanonicalAuthoritativeStatus requires canonicalLive as the sole semantic live-state input.',
    );
  }
  if (hasLegacyLiveStateFields(input)) {
    throw new Error(
      'createCanonicalAuthoritativeStatus does not accept legacy live-state semantic overrides alongside canonicalLive.',
    );
  }
  const sinkSessionId = normalizeStatusText(input.sinkSessionId);
  // The override stands after the spread so that it wins: the record keeps its own session if it
  // names one and otherwise takes that of the status. It doesn't work the other way round; a
  // session named only in the record leaves the status's own null.
  const canonicalLive = normalizeCanonicalLive({
    ...input.canonicalLive,
    sinkSessionId: normalizeStatusText(input.canonicalLive.sinkSessionId) ?? sinkSessionId,
  });
  // Must come before the transition is resolved, which compares the request id with
  // `liveInputToggle` as a number.
  const appliedRequestIds = normalizeAppliedRequestIds(input.appliedRequestIds);
  const error = normalizeAuthoritativeError(input.error);
  const bootstrapApplied = input.bootstrapApplied === true;
  const authoritativeReady = input.authoritativeReady === true;

  // Later lines override earlier ones, so their order is the ranking. A live record gives 'live',
  // a missing bootstrap turns that into 'bootstrapping', and an error turns either into 'error'.
  let phase: AuthoritativeStagePhase = resolveStagePhaseForCanonicalLive(canonicalLive.phase);
  if (!bootstrapApplied || !authoritativeReady) phase = 'bootstrapping';
  if (error) phase = 'error';

  const selection = canonicalLive.settledSelection;
  // Only a source that is no device has a `type`. Spreading an empty object then leaves the device
  // keys absent, so a test with `in` fails for them too.
  const device =
    'type' in selection
      ? {}
      : {
          selectedLiveInputDeviceId: selection.deviceId,
          selectedLiveInputDeviceLabel: selection.deviceLabel,
          liveInputKind: selection.liveInputKind,
        };
  return {
    sinkSessionId,
    bootstrapEpoch: normalizeAuthoritativeEpoch(input.bootstrapEpoch),
    recoveryEpoch: normalizeAuthoritativeEpoch(input.recoveryEpoch),
    phase,
    bootstrapApplied,
    transportReady: input.transportReady === true,
    authoritativeReady,
    liveInputActive: canonicalLive.phase === 'live',
    ...device,
    liveInputAnalysisClass: selection.analysisClass,
    liveInputAcousticIntent: selection.acousticIntent,
    liveInputRuntimeStatus: canonicalLive.uiRuntimeStatus,
    lastRenderedFieldState: normalizeStatusText(input.lastRenderedFieldState),
    lastRenderedCameraPose: normalizeCameraPose(input.lastRenderedCameraPose),
    lastRenderedFrameSequence: readFiniteNumber(input.lastRenderedFrameSequence),
    cameraActive: typeof input.cameraActive === 'boolean' ? input.cameraActive : null,
    canonicalLive,
    transition: resolveLiveTransition(canonicalLive, appliedRequestIds),
    appliedRequestIds,
    error,
  };
}

/**
 * Asks for nothing but a possible session, so that whole statuses, partial ones and null can all
 * be checked alike.
 */
type MaybeStatus = { readonly sinkSessionId?: unknown } | null | undefined;

/** The session that a status speaks of; a status without one counts for nothing. */
export function resolveConcreteAuthoritativeStatusSessionId(status: MaybeStatus): string | null {
  return normalizeStatusText(status?.sinkSessionId);
}

export function hasConcreteAuthoritativeStatusSession(status: MaybeStatus): boolean {
  return resolveConcreteAuthoritativeStatusSessionId(status) !== null;
}

/**
 * Returns the very object it was given, in the caller's own type, or null if that names no
 * session.
 */
export function acceptConcreteAuthoritativeStatus<Status extends MaybeStatus>(status: Status): Status | null {
  return hasConcreteAuthoritativeStatusSession(status) ? status : null;
}
