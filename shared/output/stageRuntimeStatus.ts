/*
 * Turns what the output stage and its sinks report about themselves into records with a fixed set
 * of fields. Two tables pair field names with readers, and readFields runs a table over the
 * reported value. The public types are derived from the same tables, so adding a field there
 * changes the result and its type together. The render profile is stricter: one wrong required
 * field makes it null as a whole, while the status that holds it is still read.
 */
import {
  MAX_TARGET_FPS,
  MIN_TARGET_FPS,
  PERFORMANCE_PROFILES,
  RENDER_CONTEXTS,
  type RenderQualityProfile,
} from '#engine';
import {
  normalizeStatusFrameSize,
  normalizeStatusText,
  type ReadFields,
  readCount,
  readFields,
  readFiniteNumber,
  readFlag,
  readReasonCounts,
  readRecord,
} from './statusFields';

/** The render profile that the output stage runs with. */
type StatusRenderProfile = Omit<RenderQualityProfile, 'carrierTruthEnabled'>;

/**
 * Steps outside this range are replaced and don't void the profile: 192 is kept, 193 becomes 32.
 */
const STARTUP_STEPS = { min: 16, max: 192, default: 32 };

/**
 * Number.isInteger converts nothing, so "60" fails like 60.5 and NaN. Both ends of the range are
 * allowed.
 */
function isWithin(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
}

/** Null unless every field that the picture depends on is right. */
export function normalizeStatusRenderProfile(value: unknown): StatusRenderProfile | null {
  // A value that is no record is read as an empty one, whose missing fields then fail the check
  // below.
  const { targetFps, startupRaymarchSteps, traaEnabled, bloomAllowed, ...given } = readRecord(value) ?? {};
  // Finding the preset among the known values, and not just testing for it, gives the result its
  // narrow type without a cast.
  const qualityPreset = Object.values(PERFORMANCE_PROFILES).find((preset) => preset === given.qualityPreset);
  const renderContext = Object.values(RENDER_CONTEXTS).find((context) => context === given.renderContext);
  if (
    !qualityPreset ||
    !renderContext ||
    !isWithin(targetFps, MIN_TARGET_FPS, MAX_TARGET_FPS) ||
    typeof traaEnabled !== 'boolean' ||
    typeof bloomAllowed !== 'boolean'
  ) {
    return null;
  }
  const steps = isWithin(startupRaymarchSteps, STARTUP_STEPS.min, STARTUP_STEPS.max)
    ? startupRaymarchSteps
    : STARTUP_STEPS.default;
  // Built field by field, so that extras in the report, such as carrierTruthEnabled, don't get
  // through.
  return {
    qualityPreset,
    targetFps,
    startupRaymarchSteps: qualityPreset === PERFORMANCE_PROFILES.maxQuality ? null : steps,
    traaEnabled,
    bloomAllowed,
    renderContext,
  };
}

/**
 * The reader decides what a missing field becomes: false for a flag, null for text, numbers and
 * records, an empty object for reason counts. A count must be whole and not negative, so -1 reads
 * as null, whereas readFiniteNumber lets -2.5 pass.
 */
const STAGE_RUNTIME_FIELDS = {
  connected: readFlag,
  ready: readFlag,
  bootstrapped: readFlag,
  phase: normalizeStatusText,
  isRecovering: readFlag,
  unhealthy: readFlag,
  stallReason: normalizeStatusText,
  stallClassification: normalizeStatusText,
  renderProfile: normalizeStatusRenderProfile,
  osrPerfMetrics: readRecord,
  nativeBenchmarkStats: readRecord,
  paintFps: readFiniteNumber,
  publishFps: readFiniteNumber,
  lastRenderCompletedToPaintMs: readFiniteNumber,
  lastInvalidateToPaintMs: readFiniteNumber,
  lastStageRenderLeadMs: readFiniteNumber,
  lastStageRenderCoalescedRequestCount: readCount,
  paintCount: readCount,
  publishAttemptCount: readCount,
  deferredPublishCount: readCount,
  coalescedPublishCount: readCount,
  discardedPendingPublishCount: readCount,
  discardedPublishResultCount: readCount,
  pendingPublishDiscardReasonCounts: readReasonCounts,
  publishResultDiscardReasonCounts: readReasonCounts,
  publishCount: readCount,
  successfulPublishCount: readCount,
  droppedPublishCount: readCount,
  failedPublishCount: readCount,
  paintWithoutPublishCount: readCount,
  consecutivePaintWithoutPublishCount: readCount,
  lastPublishDropReason: normalizeStatusText,
  publishInFlight: readFlag,
  activePublishStartedAt: readFiniteNumber,
  lastPublishStartedAt: readFiniteNumber,
  lastPublishFinishedAt: readFiniteNumber,
  lastPublishDurationMs: readFiniteNumber,
  publishDurationSampleCount: readCount,
  totalPublishDurationMs: readFiniteNumber,
  averagePublishDurationMs: readFiniteNumber,
  maxPublishDurationMs: readFiniteNumber,
  lastPendingPublishDiscardReason: normalizeStatusText,
  lastPublishResultDiscardReason: normalizeStatusText,
  renderCount: readCount,
  surfaceRecoveryCount: readCount,
  runtimeKind: normalizeStatusText,
} as const;

/** How the running output stage paints and publishes, as pages may read it. */
export type StageRuntimeStatus = ReadFields<typeof STAGE_RUNTIME_FIELDS>;

/**
 * Null means that the value was no record. An empty record still gives a full status, with each
 * field as its reader reads undefined.
 */
export function normalizeStageRuntimeStatus(value: unknown): StageRuntimeStatus | null {
  return readFields(STAGE_RUNTIME_FIELDS, value);
}

/**
 * The inside of serverIdentity is passed on unchecked. A frame size needs two whole sides above
 * zero, else it is null.
 */
const NATIVE_SINK_FIELDS = {
  connected: readFlag,
  ready: readFlag,
  bootstrapped: readFlag,
  sinkSessionId: normalizeStatusText,
  serverHasClients: readFlag,
  serverIdentity: readRecord,
  hasPublished: readFlag,
  publishFps: readFiniteNumber,
  publishAttemptCount: readCount,
  publishCount: readCount,
  successfulPublishCount: readCount,
  droppedPublishCount: readCount,
  failedPublishCount: readCount,
  missingHandleCount: readCount,
  publishedFrameSize: normalizeStatusFrameSize,
  connectionGeneration: readCount,
} as const;

/** How one sink of the program fares, as pages may read it. */
export type NativeSinkStatus = ReadFields<typeof NATIVE_SINK_FIELDS>;

export function normalizeNativeSinkStatus(value: unknown): NativeSinkStatus | null {
  return readFields(NATIVE_SINK_FIELDS, value);
}
