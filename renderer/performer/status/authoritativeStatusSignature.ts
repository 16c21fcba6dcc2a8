/*
 * Reduces a stage status to a text, so that two statuses can be compared as strings. Each table
 * pairs a field with the reader that brings its value into one form, and nested parts have tables
 * of their own. The last table joins them, and its result is written as JSON. A new status field
 * that the interface depends on has to be entered here, or a change in it goes unnoticed.
 */
import {
  isNativeCaptureSelection,
  type LiveInputSelection,
  normalizeCameraPose,
  normalizeLiveInputSelection,
} from '#engine';
import {
  type CanonicalAuthoritativeStatus,
  hasConcreteAuthoritativeStatusSession,
  normalizeAppliedRequestIds,
  normalizeAuthoritativeEpoch,
  normalizeAuthoritativeRequestId,
  readFields,
  readFlag,
  readRecord,
} from '#shared';

/**
 * Whatever isn't a string becomes null, so a missing field and a malformed one give the same text.
 */
const readText = (value: unknown) => (typeof value === 'string' ? value : null);
const readLabel = (value: unknown) => readText(value) ?? '';
/**
 * Keeps three answers apart: true, false, and null for a value that is neither.
 */
const readBoolean = (value: unknown) => (typeof value === 'boolean' ? value : null);

const LIVE_INPUT_STATUS_FIELDS = {
  active: readFlag,
  waiting: readFlag,
  phase: readText,
  selectedDeviceId: readText,
  selectedDeviceLabel: readLabel,
  requestedAnalysisClass: readText,
  resolvedAnalysisClass: readText,
  calibrationActive: readFlag,
  gateOpen: readFlag,
  hardSilence: readFlag,
  calibrationInvalid: readFlag,
  calibrationInvalidReason: readText,
  sourceBoundaryState: readText,
  signalState: readText,
  errorCode: readText,
  acousticIntent: readText,
  liveInputDeviceKind: readText,
  liveInputKind: readText,
} as const;

/**
 * Serves the status at the top level and the one inside canonicalLive, so both are cut to the same
 * fields.
 */
export const projectLiveInputRuntimeStatus = (value: unknown) => readFields(LIVE_INPUT_STATUS_FIELDS, value);

const DEVICE_SELECTION_FIELDS = {
  deviceId: readText,
  deviceLabel: readLabel,
  liveInputKind: readText,
  analysisClass: readText,
  acousticIntent: readText,
} as const;

/**
 * A native capture and a device are told apart by different fields, so the kind decides how the
 * selection is read. Whatever isn't a record is read as an empty one.
 */
function projectSelection(value: unknown) {
  const given = readRecord(value) ?? {};
  if (!isNativeCaptureSelection(given as unknown as LiveInputSelection)) {
    return readFields(DEVICE_SELECTION_FIELDS, given);
  }
  // The two classes stand after the spread, so what was given replaces anything that the
  // normalization put under these names.
  return {
    ...normalizeLiveInputSelection(given),
    analysisClass: readText(given.analysisClass),
    acousticIntent: readText(given.acousticIntent),
  };
}

const CANONICAL_LIVE_FIELDS = {
  sinkSessionId: readText,
  requestId: normalizeAuthoritativeRequestId,
  desiredActive: readBoolean,
  phase: readText,
  settled: readFlag,
  requestedSelection: projectSelection,
  settledSelection: projectSelection,
  uiRuntimeStatus: projectLiveInputRuntimeStatus,
} as const;

const TRANSITION_FIELDS = {
  kind: readText,
  requestId: normalizeAuthoritativeRequestId,
  stageAck: readText,
} as const;

const ERROR_FIELDS = {
  domain: readText,
  // Undefined and null both become null, so an error that belongs to no request doesn't reach the
  // id's normalizer.
  requestId: (value: unknown) => ((value ?? null) === null ? null : normalizeAuthoritativeRequestId(value)),
  message: readText,
} as const;

/** In the order of the text that is made of them. */
const STATUS_FIELDS = {
  sinkSessionId: readText,
  bootstrapEpoch: normalizeAuthoritativeEpoch,
  recoveryEpoch: normalizeAuthoritativeEpoch,
  phase: readText,
  bootstrapApplied: readFlag,
  transportReady: readFlag,
  authoritativeReady: readFlag,
  liveInputActive: readFlag,
  selectedLiveInputDeviceId: readText,
  selectedLiveInputDeviceLabel: readLabel,
  liveInputKind: readText,
  liveInputAnalysisClass: readText,
  liveInputAcousticIntent: readText,
  liveInputRuntimeStatus: projectLiveInputRuntimeStatus,
  lastRenderedFieldState: readText,
  lastRenderedCameraPose: normalizeCameraPose,
  cameraActive: readBoolean,
  // Wrapped in a function because a table's reader gets the value alone, while readFields wants
  // its own table first.
  canonicalLive: (value: unknown) => readFields(CANONICAL_LIVE_FIELDS, value),
  transition: (value: unknown) => readFields(TRANSITION_FIELDS, value),
  appliedRequestIds: normalizeAppliedRequestIds,
  error: (value: unknown) => readFields(ERROR_FIELDS, value),
} as const;

/** Two stage statuses with the same text mean the same to the interface. Whatever names no session means nothing. */
export function buildAuthoritativeStatusSignature(
  status: CanonicalAuthoritativeStatus | null | undefined,
): string {
  // The fallback is the text 'null', not the value, so callers compare strings in either case.
  // JSON.stringify writes keys in the order in which they were added, so the order of fields is
  // part of the text.
  return hasConcreteAuthoritativeStatusSession(status)
    ? JSON.stringify(readFields(STATUS_FIELDS, status))
    : 'null';
}
