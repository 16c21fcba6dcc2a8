/*
 * Turns loosely typed input into a complete status of the live input, and compares or queries such
 * statuses. Normalizing replaces missing or unknown values field by field, with the help of the
 * kind and error modules. The comparison normalizes both sides first, so it judges what a reader
 * would see; the transition check reads the raw phase alone. Nothing is kept between calls.
 */
import { type LiveInputErrorCode, normalizeLiveInputErrorCode } from './liveInputError';
import {
  type LiveInputAcousticIntent,
  type LiveInputAnalysisClass,
  type LiveInputDeviceKind,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisClass,
  normalizeLiveInputDeviceKind,
  normalizeResolvedLiveInputAnalysisClass,
  type ResolvedLiveInputAnalysisClass,
} from './liveInputKinds';

/** The interface's own view of a start or stop that it asked for. */
export const LIVE_INPUT_UI_STATES = Object.freeze({
  idle: 'idle',
  starting: 'starting',
  active: 'active',
  stopping: 'stopping',
  error: 'error',
} as const);
export type LiveInputUiState = keyof typeof LIVE_INPUT_UI_STATES;

export const LIVE_INPUT_PHASES = Object.freeze({
  idle: 'idle',
  starting: 'starting',
  listening: 'listening',
  stopping: 'stopping',
  error: 'error',
} as const);
export type LiveInputPhase = keyof typeof LIVE_INPUT_PHASES;

/** What every page shows about the live input. It is derived afresh, never stored. */
export interface LiveInputRuntimeStatus {
  readonly active: boolean;
  readonly phase: LiveInputPhase;
  readonly liveInputDeviceKind: LiveInputDeviceKind | null;
  /** The same value under its older name, kept for readers. */
  readonly liveInputKind: LiveInputDeviceKind | null;
  readonly selectedDeviceId: string | null;
  readonly selectedDeviceLabel: string;
  readonly requestedAnalysisClass: LiveInputAnalysisClass;
  readonly acousticIntent: LiveInputAcousticIntent;
  readonly resolvedAnalysisClass: ResolvedLiveInputAnalysisClass;
  readonly sourceSessionId: number | null;
  readonly sourceGeneration: number | null;
  /** Whether analysis results of this input are arriving. */
  readonly observationAvailable: boolean;
  readonly errorCode: LiveInputErrorCode;
  /** The source is gone, and the session waits for it to come back. */
  readonly waiting: boolean;
}

/**
 * The search goes over the values, so an inherited key such as 'toString' ends as 'idle' like any
 * unknown value.
 */
export function normalizeLiveInputUiState(value: unknown): LiveInputUiState {
  return Object.values(LIVE_INPUT_UI_STATES).find((state) => state === value) ?? 'idle';
}

export function normalizeLiveInputRuntimeStatus(
  value?: { readonly [Field in keyof LiveInputRuntimeStatus]?: unknown } | null,
): LiveInputRuntimeStatus {
  const given = value ?? {};
  // The newer name wins; the older one counts only when that is null or undefined. An unknown kind
  // that is not null still becomes 'live', whereas no kind at all stays null.
  const kind = given.liveInputDeviceKind ?? given.liveInputKind ?? null;
  const deviceKind = kind === null ? null : normalizeLiveInputDeviceKind(kind);
  // Flags need exactly true, so 1 or 'true' gives false. Ids and the label are cast, not checked:
  // only null and undefined are replaced, and a session id of 0 stays 0.
  return {
    active: given.active === true,
    phase: Object.values(LIVE_INPUT_PHASES).find((phase) => phase === given.phase) ?? 'idle',
    liveInputDeviceKind: deviceKind,
    liveInputKind: deviceKind,
    selectedDeviceId: (given.selectedDeviceId as string | undefined) ?? null,
    selectedDeviceLabel: (given.selectedDeviceLabel as string | undefined) ?? '',
    requestedAnalysisClass: normalizeLiveInputAnalysisClass(given.requestedAnalysisClass),
    acousticIntent: normalizeLiveInputAcousticIntent(given.acousticIntent),
    resolvedAnalysisClass: normalizeResolvedLiveInputAnalysisClass(given.resolvedAnalysisClass),
    sourceSessionId: (given.sourceSessionId as number | undefined) ?? null,
    sourceGeneration: (given.sourceGeneration as number | undefined) ?? null,
    observationAvailable: given.observationAvailable === true,
    errorCode: normalizeLiveInputErrorCode(given.errorCode),
    waiting: given.waiting === true,
  };
}

/**
 * Null, undefined and an empty object are equal here, since all three normalize to the idle
 * defaults.
 */
export function areLiveInputRuntimeStatusesEqual(
  a: Partial<LiveInputRuntimeStatus> | null | undefined,
  b: Partial<LiveInputRuntimeStatus> | null | undefined,
): boolean {
  const first = normalizeLiveInputRuntimeStatus(a);
  const second = normalizeLiveInputRuntimeStatus(b);
  // The normalizer returns the same keys each time, so one side's keys suffice. Fields are
  // compared by identity, so a new field holding an object built per call would make equal
  // statuses differ.
  return (Object.keys(first) as (keyof LiveInputRuntimeStatus)[]).every(
    (field) => first[field] === second[field],
  );
}

export function isLiveInputTransitioning(
  status: Partial<LiveInputRuntimeStatus> | null | undefined,
): boolean {
  return status?.phase === 'starting' || status?.phase === 'stopping';
}
