/*
 * Builds a digest of the output status and puts it on the global object, or takes it off when
 * there is no status. Loose fields go through normalizers, the nested diagnostics through the
 * field tables, and the runtime and sinks through shared readers. Nothing is carried over between
 * calls: each publish replaces the whole digest.
 */
import {
  normalizeStageRuntimeStatus,
  normalizeStatusFrameSize,
  normalizeStatusText,
  OUTPUT_AUTHORITY_MODES,
  type OutputStatus,
  readAuthoritativeStageRuntimeStatus,
  readEnabledOutputSinks,
  readFields,
  readFlag,
  readMeasure,
  readOutputSinkStatuses,
  readPublishActive,
  readRecord,
} from '#shared';

/**
 * A failure may come as text or as a record. Text is tried first, and the record is read only if
 * that gives nothing.
 */
const readFailure = (value: unknown) => normalizeStatusText(value) ?? readRecord(value);
/**
 * For counters, where nothing reported means that nothing was counted.
 */
const readTally = (value: unknown) => readMeasure(value) ?? 0;

const TRANSPORT_FIELDS = {
  statusHeartbeatSequence: readMeasure,
  lastStatusHeartbeatAtMs: readMeasure,
  lastSuccessfulPublishAtMs: readMeasure,
  lastStageRenderedAtMs: readMeasure,
} as const;

const STATUS_MIRROR_FIELDS = {
  statusReceivedSequence: readTally,
  lastStatusReceivedAtMs: readMeasure,
} as const;

/**
 * Counts and times differ when missing: failureCount becomes 0, but lastFrameAt isn't filled in,
 * since 0 would pass for a real moment.
 */
const PREVIEW_RECEIVER_FIELDS = {
  featureEnabled: readFlag,
  supported: readFlag,
  connected: readFlag,
  desiredActive: readFlag,
  canvasAttached: readFlag,
  healthy: readFlag,
  lastFrameAt: readMeasure,
  lastTransferredAt: readMeasure,
  lastError: readFailure,
  failureCount: readTally,
  frameCount: readTally,
  frameSize: normalizeStatusFrameSize,
  stale: readFlag,
} as const;

/** What a status says where it says nothing. */
interface OutputDiagnosticsDefaults {
  readonly defaultAuthorityMode: string;
  readonly defaultStageSyncDriver: string;
  readonly defaultViewSurfaceKind: string;
  readonly defaultRenderMode: string;
}

/**
 * Used where the status names no mode. The rows in outputDiagnosticsHud.ts spell out the same
 * driver, surface and render mode for themselves, so a change here alone would make the two
 * disagree.
 */
const DEFAULTS: OutputDiagnosticsDefaults = {
  defaultAuthorityMode: OUTPUT_AUTHORITY_MODES.localPresented,
  defaultStageSyncDriver: 'none',
  defaultViewSurfaceKind: 'local-render',
  defaultRenderMode: 'local-presented',
};

/** A digest of the output status for displays and probes: every field is there, and none is malformed. */
function buildExternalOutputDiagnostics(
  status: OutputStatus | null | undefined,
  defaults: OutputDiagnosticsDefaults = DEFAULTS,
) {
  // No status gives null instead of a digest full of defaults, which would look like a local
  // output at work.
  if (!status) return null;
  // As a record of unknowns, each field has to pass a reader before it can be used, whatever its
  // declared type promises.
  const given = status as Readonly<Record<string, unknown>>;
  const { transport, statusMirror, previewReceiver } = status.diagnostics ?? {};
  // previewEnabled is on unless told otherwise: undefined and null give true, while false or any
  // value other than true gives false.
  return {
    enabledSinks: readEnabledOutputSinks(status),
    authoritativeSessionMode: normalizeStatusText(given.authoritativeSessionMode) ?? 'none',
    externalHelperSessionRequested: readFlag(given.externalHelperSessionRequested),
    helperRunning: readFlag(given.helperRunning),
    runtimeActive: readFlag(given.runtimeActive),
    runtimeConnected: readFlag(given.runtimeConnected),
    runtimeReady: readFlag(given.runtimeReady),
    runtimeBootstrapped: readFlag(given.runtimeBootstrapped),
    runtimePhase: normalizeStatusText(given.runtimePhase),
    publishActive: readPublishActive(status),
    previewEnabled: (given.previewEnabled ?? true) === true,
    authorityMode: normalizeStatusText(given.authorityMode) ?? defaults.defaultAuthorityMode,
    stageSyncDriver: normalizeStatusText(given.stageSyncDriver) ?? defaults.defaultStageSyncDriver,
    viewSurfaceKind: normalizeStatusText(given.viewSurfaceKind) ?? defaults.defaultViewSurfaceKind,
    renderMode: normalizeStatusText(given.renderMode) ?? defaults.defaultRenderMode,
    runtimeAuthorityHost: normalizeStatusText(given.runtimeAuthorityHost),
    resolutionPreset: normalizeStatusText(given.resolutionPreset),
    previewState: readRecord(given.previewState),
    frameSize: normalizeStatusFrameSize(given.frameSize),
    hasClients: readFlag(given.hasClients),
    error: readFailure(given.error),
    transport: readFields(TRANSPORT_FIELDS, transport),
    statusMirror: readFields(STATUS_MIRROR_FIELDS, statusMirror),
    previewReceiver: readFields(PREVIEW_RECEIVER_FIELDS, previewReceiver),
    runtime: normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(status)),
    sinks: readOutputSinkStatuses(status),
  };
}

/**
 * Derived from the builder, so a field added there appears here too. The null for a missing status
 * is taken out.
 */
export type ExternalOutputDiagnostics = NonNullable<ReturnType<typeof buildExternalOutputDiagnostics>>;

/**
 * Call this also when the status goes away, or the last digest stays and looks current.
 */
export function publishExternalOutputDiagnostics(status: OutputStatus | null | undefined): void {
  const diagnostics = buildExternalOutputDiagnostics(status);
  // Without a status the property is removed, not set to undefined, so an `in` check doesn't find
  // it. Reflect.deleteProperty reports a failure by returning false, where `delete` would throw in
  // strict mode.
  if (diagnostics) globalThis.__tesselExternalOutputDiagnostics = diagnostics;
  else Reflect.deleteProperty(globalThis, '__tesselExternalOutputDiagnostics');
}
