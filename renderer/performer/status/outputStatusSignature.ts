/*
 * Reduces an output status to a JSON text, so that two statuses can be compared as strings. Tables
 * pair field names with readers, the project functions pick from the nested parts, and
 * buildOutputStatusSignature puts everything together in a fixed order. A field that isn't picked
 * can change without changing the text, so whatever should count as news has to be listed here.
 */
import {
  type DirectDisplayConfig,
  normalizeDirectDisplayConfig,
  normalizeStageRuntimeStatus,
  normalizeStatusFrameSize,
  normalizeStatusText,
  normalizeStructureExportConfig,
  type OutputStatus,
  readAuthoritativeStageRuntimeStatus,
  readEnabledOutputSinks,
  readFields,
  readFiniteNumber,
  readFlag,
  readMeasure,
  readOutputSinkStatuses,
  readPublishActive,
  readRecord,
} from '#shared';

/**
 * Anything but a boolean becomes null, which keeps unknown apart from a plain false.
 */
const readBoolean = (value: unknown) => (typeof value === 'boolean' ? value : null);
/**
 * An unreadable or missing count gives the same text as 0.
 */
const readTally = (value: unknown) => readMeasure(value) ?? 0;
/**
 * Neither 1.5 nor the string '1' passes as a display id; both become null.
 */
const readDisplayId = (value: unknown) => (Number.isSafeInteger(value) ? value : null);

/**
 * The batch and sample tallies are part of the text, so unlike the stage's frame counts they
 * change the signature whenever they move. A missing status is read as an empty record, which
 * gives the config normalizer an object to work on.
 */
function projectStructureExportStatus(value: unknown) {
  const status = readRecord(value) ?? {};
  const { enabled, protocol, targetHost, targetPort, updateRateHz } = normalizeStructureExportConfig(status);
  return {
    state: normalizeStatusText(status.state),
    enabled,
    protocol,
    targetHost,
    targetPort,
    updateRateHz,
    sentTopologyBatchCount: readTally(status.sentTopologyBatchCount),
    sentStateBatchCount: readTally(status.sentStateBatchCount),
    droppedSampleCount: readTally(status.droppedSampleCount),
    rejectedSampleCount: readTally(status.rejectedSampleCount),
    lastErrorMessage: normalizeStatusText(status.lastErrorMessage),
  };
}

const DISPLAY_ERROR_FIELDS = {
  code: normalizeStatusText,
  message: normalizeStatusText,
  recoverable: readBoolean,
} as const;

const DISPLAY_FIELDS = {
  phase: normalizeStatusText,
  activeDisplayId: readDisplayId,
  displayName: normalizeStatusText,
  drawablePixelSize: normalizeStatusFrameSize,
  // An error can be a record or plain text: the record reading is tried first, and when it yields
  // nothing the value is read as text.
  error: (value: unknown) => readFields(DISPLAY_ERROR_FIELDS, value) ?? normalizeStatusText(value),
} as const;

function projectDirectDisplayStatus(value: unknown) {
  const status = readRecord(value) ?? {};
  // The settings may lie under config or on the status itself; without a config the whole status
  // is normalized instead.
  const config: DirectDisplayConfig = normalizeDirectDisplayConfig(status.config ?? status);
  return { config, ...readFields(DISPLAY_FIELDS, status) };
}

/**
 * The sequence is included here, so a source whose frameSequence advances yields a new text each
 * time.
 */
const SOURCE_LIVE_FIELDS = {
  isLive: readFlag,
  isPlaying: readFlag,
  clockMode: normalizeStatusText,
  frameSequence: readFiniteNumber,
} as const;

function projectRuntime(status: OutputStatus) {
  const runtime = normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(status));
  if (!runtime) return null;
  // Picking by name is what keeps frame figures out: a renderCount that goes from 1 to 900 never
  // reaches the text.
  const { connected, ready, bootstrapped, phase, isRecovering, unhealthy } = runtime;
  const { stallReason, stallClassification, runtimeKind } = runtime;
  return {
    connected,
    ready,
    bootstrapped,
    phase,
    isRecovering,
    unhealthy,
    stallReason,
    stallClassification,
    runtimeKind,
  };
}

function projectSinkStatuses(status: OutputStatus) {
  const sinks = readOutputSinkStatuses(status);
  if (!sinks) return null;
  // Each sink is cut down in the same way as the runtime. A missing connectionGeneration counts as
  // 0, and a changed one alters the text even when all the flags look as before.
  const projected = Object.entries(sinks).map(([name, sink]) => {
    const { connected, ready, bootstrapped, sinkSessionId, serverHasClients, hasPublished } = sink;
    const { publishedFrameSize, connectionGeneration } = sink;
    return [
      name,
      {
        connected,
        ready,
        bootstrapped,
        sinkSessionId,
        serverHasClients,
        hasPublished,
        publishedFrameSize,
        connectionGeneration: connectionGeneration ?? 0,
      },
    ];
  });
  return Object.fromEntries(projected);
}

/** Fields of which only their plain value matters, in the order of the text. */
const LEADING_FIELDS = {
  supported: readBoolean,
  performSupported: readBoolean,
  performUnavailableReason: normalizeStatusText,
} as const;

/**
 * Each entry ties a field to the reader that normalizes it, and the table's order decides the
 * order in the text.
 */
const SESSION_FIELDS = {
  frameSize: normalizeStatusFrameSize,
  authorityMode: normalizeStatusText,
  authoritativeSessionMode: normalizeStatusText,
  externalHelperSessionRequested: readFlag,
  transportOutputConfigured: readFlag,
  programOutputConfigured: readFlag,
  programOutputActive: readFlag,
  helperRunning: readFlag,
  runtimeAuthorityHost: normalizeStatusText,
  renderMode: normalizeStatusText,
  stageSyncDriver: normalizeStatusText,
  viewSurfaceKind: normalizeStatusText,
  runtimeActive: readFlag,
  runtimeConnected: readFlag,
  runtimeReady: readFlag,
  runtimeBootstrapped: readFlag,
  runtimePhase: normalizeStatusText,
  hasClients: readFlag,
  error: normalizeStatusText,
  failureReason: normalizeStatusText,
} as const;

/** Two statuses with the same text look the same to the operator; counters and times are left out. */
export function buildOutputStatusSignature(status: OutputStatus | null | undefined): string {
  // This can't be confused with the text of a real status, which begins with a brace.
  if (!status) return 'null';
  const { authoritativeSession } = status as { authoritativeSession?: unknown };
  // previewEnabled and helperAnswers count as true unless they are explicitly false, so a missing
  // value and true give the same text. JSON.stringify leaves out properties that are undefined but
  // writes those that are null.
  return JSON.stringify({
    ...readFields(LEADING_FIELDS, status),
    enabledSinks: readEnabledOutputSinks(status),
    publishActive: readPublishActive(status),
    previewEnabled: status.previewEnabled !== false,
    resolutionPreset: normalizeStatusText(status.resolutionPreset),
    qualityPreset: normalizeStatusText(status.qualityPreset),
    customTargetFps: readFiniteNumber(status.customTargetFps),
    structureExport: projectStructureExportStatus(status.structureExport),
    directDisplay: projectDirectDisplayStatus(status.directDisplay),
    ...readFields(SESSION_FIELDS, status),
    helperAnswers: status.diagnostics?.helperDemand?.answers !== false,
    sourceLiveState: readFields(SOURCE_LIVE_FIELDS, status.diagnostics?.sourceLiveState),
    runtime: projectRuntime(status),
    sinks: projectSinkStatuses(status),
    authoritativeSessionFailureReason: normalizeStatusText(
      status.diagnostics?.authoritativeSession?.failureReason,
    ),
    authoritativeSessionFailureState: normalizeStatusText(readRecord(authoritativeSession)?.failureReason),
  });
}
