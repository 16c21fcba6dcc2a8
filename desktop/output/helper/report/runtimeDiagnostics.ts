/*
 * Flattens the sink record, the session's publication, the publisher's counters and the
 * coordinator's entry into one plain object of figures. A second step picks a sink's own entry out
 * of the finished object, so the two can't disagree. Sources that are absent turn into null, 0 or
 * false and don't make fields disappear. The figures have to stay plain data that can be cloned,
 * which is why live parts of the record are left out or converted.
 */
import type { ProgramSession } from '@tessel/vexan';
import type { RenderQualityProfile } from '#engine';
import type { OutputOrchestrationPhase } from '#shared';
import type { GraphicsDevice } from '#shell';
import type { SinkDiagnostics } from '../../coordinator/coordinatorDiagnostics';
import type { NativePublisherStatus } from '../program/programFrameRuntime';
import { readCurrentPublicationDelivery, readProgramPublicationStatus } from '../program/publicationDelivery';
import { buildReasonCounterSnapshot } from '../program/reasonCounter';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { AuthoritativeBridgeStatus } from './bridgeStatus';
import type { NativeOutputRuntimeKind } from './runtimeAuthority';

/**
 * Deliberately loose: the compiler won't notice a renamed or missing figure. Whoever renames one
 * must change the list of sink entry fields too.
 */
export type Figures = Readonly<Record<string, unknown>>;

/** All that the figures of the running output are drawn from. */
interface RuntimeDiagnosticsSource {
  readonly runtimeKind: NativeOutputRuntimeKind;
  /**
   * Handed over in any case, but shown only when the render host is the runtime.
   */
  readonly bridgeStatus: AuthoritativeBridgeStatus;
  readonly nativeSinkState: SinkDeliveryState;
  readonly programSession: ProgramSession | null;
  readonly nativePublisher: NativePublisherStatus | null;
  readonly coordinatorSink: SinkDiagnostics | null;
  readonly renderProfile: RenderQualityProfile;
  /**
   * Shown only for an 'osr-window'; for the other kinds the figure is null.
   */
  readonly stagePerfMetrics: unknown;
  readonly graphicsDevice: GraphicsDevice | null;
  readonly orchestrationPhase: OutputOrchestrationPhase;
}

/** What a sink's own entry shows of the figures. */
const SINK_ENTRY_FIELDS = [
  'connected',
  'sinkSessionId',
  'ready',
  'bootstrapped',
  'serverHasClients',
  'nativeBenchmarkStats',
  'serverIdentity',
  'hasPublished',
  'publicationAttachmentEpoch',
  'publicationError',
  'hasCompletedProgram',
  'programCompletedCount',
  'lastProgramCompletedAt',
  'programCompletionFps',
  'lastProgramCompletedRenderCount',
  'lastProgramCompletedHandleAt',
  'lastProgramDropReason',
  'requestedPublishablePaintFps',
  'requestedDuplicatePaintFps',
  'requestedNotFreshPaintFps',
  'requestedMissingHandlePaintFps',
  'requestedMissingTextureInfoPaintFps',
  'requestedMissingTexturePaintFps',
  'publishAttemptCount',
  'publishCount',
  'successfulPublishCount',
  'droppedPublishCount',
  'failedPublishCount',
  'droppedProgramCount',
  'failedProgramCount',
  'outputPublisherLastStatus',
  'outputPublisherLastError',
  'outputPublisherLastFailureError',
  'outputPublisherLastDroppedError',
  'publishFps',
  'lastSuccessfulHandleAt',
  'lastSuccessfulPublishedHandleAt',
  'lastPublishAt',
  'handleFormat',
  'lastPublishDropReason',
  'publishedFrameSize',
  'lastSuccessfulPublishedRenderCount',
  'lastAckedBootstrapSessionId',
  'lastBootstrapDurationMs',
  'averageBootstrapTimeMs',
  'bootstrapCount',
  'connectionGeneration',
  'orchestrationPhase',
];

function readBenchmark(session: ProgramSession | null) {
  // Asking a session for its stats may throw. A failure costs this one figure and not the whole
  // report.
  try {
    return session?.getStats().native.benchmark ?? null;
  } catch {
    return null;
  }
}

/** The sink's record without what only its writers need. */
function readSinkFigures({
  sessionId,
  lastPublishablePaintAt,
  lastProgramCompletedElapsedMs,
  publicationDelivery,
  inFlightPublishRenderCounts,
  profileHandoffGate,
  ...figures
}: SinkDeliveryState): Figures {
  // The rest pattern lets through whatever isn't named above, so a field added to the record
  // appears in the figures by itself and must be cloneable, or be named there. Maps of reasons
  // become snapshots, since a Map turns into {} in JSON. The session id and the delivery aren't
  // lost: they return under other names in the full figures.
  return Object.fromEntries(
    Object.entries(figures).map(([field, value]) => [
      field,
      value instanceof Map ? buildReasonCounterSnapshot(value) : value,
    ]),
  );
}

export function buildRuntimeDiagnostics({
  runtimeKind,
  bridgeStatus,
  nativeSinkState,
  programSession,
  nativePublisher,
  coordinatorSink,
  renderProfile,
  stagePerfMetrics,
  graphicsDevice,
  orchestrationPhase,
}: RuntimeDiagnosticsSource): Figures {
  // Read before the delivery, which is looked up against this publication. If none matches,
  // hasPublished is false, the publish times are null and the render count is 0, whatever the
  // record still holds.
  const publication = readProgramPublicationStatus(programSession);
  const delivery = readCurrentPublicationDelivery(nativeSinkState.publicationDelivery, publication);
  // The record is spread first so that the entries below win over fields of the same name. That is
  // how lastRenderedQualityPreset gets the profile's preset while the record has none. Counts fall
  // back to 0, moments and errors to null. Publications and programs are counted apart: with 7
  // published frames, 2 dropped publications and 3 dropped frames, publishCount and
  // successfulPublishCount are 7, droppedPublishCount 2 and droppedProgramCount 3.
  return {
    ...readSinkFigures(nativeSinkState),
    runtimeKind,
    bridgeStatus: runtimeKind === 'authoritative-render-host' ? bridgeStatus : null,
    osrPerfMetrics: runtimeKind === 'osr-window' ? stagePerfMetrics : null,
    orchestrationPhase,
    graphicsDevice,
    renderProfile,
    lastRenderedQualityPreset: nativeSinkState.lastRenderedQualityPreset ?? renderProfile.qualityPreset,

    sinkSessionId: nativeSinkState.sessionId,
    lastBootstrapDurationMs: coordinatorSink?.lastBootstrapDurationMs ?? null,
    averageBootstrapTimeMs: coordinatorSink?.averageBootstrapTimeMs ?? 0,
    bootstrapCount: coordinatorSink?.bootstrapCount ?? 0,
    connectionGeneration: coordinatorSink?.connectionGeneration ?? 0,

    serverHasClients: publication?.hasClients === true,
    serverIdentity: publication?.identity ?? null,
    publicationAttachmentEpoch: publication?.attachmentEpoch ?? null,
    publicationError: publication?.error?.message ?? null,
    nativeBenchmarkStats: readBenchmark(programSession),

    hasPublished: delivery?.lastAt !== undefined,
    publishFps: delivery?.rate?.read(performance.now()) ?? null,
    lastPublishAt: delivery?.lastAt ?? null,
    lastPublishDropReason: delivery?.dropReason ?? null,
    publishedFrameSize: delivery?.size ?? null,
    lastSuccessfulPublishedRenderCount: delivery?.renderCount ?? 0,
    lastSuccessfulPublishedHandleAt: delivery?.handleAt ?? null,
    lastSuccessfulHandleAt: nativeSinkState.lastProgramCompletedHandleAt,

    publishCount: nativePublisher?.publishedFrameCount ?? 0,
    successfulPublishCount: nativePublisher?.publishedFrameCount ?? 0,
    droppedPublishCount: nativePublisher?.publicationDroppedFrameCount ?? 0,
    failedPublishCount: nativePublisher?.publicationFailureCount ?? 0,
    droppedProgramCount: nativePublisher?.droppedFrameCount ?? 0,
    failedProgramCount: nativePublisher?.failureCount ?? 0,
    outputPublisherLastStatus: nativePublisher?.lastStatus ?? null,
    outputPublisherLastError: nativePublisher?.lastError ?? null,
    outputPublisherLastFailureError: nativePublisher?.lastFailureError ?? null,
    outputPublisherLastDroppedError: nativePublisher?.lastDroppedError ?? null,
  };
}

/**
 * Needs the finished runtime figures, not the sink record, because many of the fields exist only
 * after the merge. A listed name without a figure stays in the entry as a key with the value
 * undefined.
 */
export function buildSinkDiagnostics(runtimeDiagnostics: Figures): Figures {
  return Object.fromEntries(SINK_ENTRY_FIELDS.map((field) => [field, runtimeDiagnostics[field]]));
}
