/*
 * Takes one stage page through three steps: connected, ready and bootstrapped. A ready message
 * opens a session under a new id and replays the cached bootstrap; the page's acknowledgement
 * replays the cached commands and lets live ones through. Everything else the page says must carry
 * the current session id before a handler sees it, and is then recorded, relayed to the source or
 * passed to the structure export. One diagnostics record serves both as the report and as the gate
 * for what may be sent.
 */
import { isRecord } from '#engine';
import {
  ACOUSTIC_MODEL_EVENT_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_STATUS_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_TELEMETRY_MESSAGE_TYPE,
  type OutputSourceReplayCache,
  type PortMessage,
  type ReportedAuthoritativeStatus,
  normalizeAuthoritativeEpoch as readCount,
  STAGE_BOOTSTRAP_ACK_MESSAGE_TYPE,
  STAGE_BOOTSTRAP_MESSAGE_TYPE,
  STAGE_READY_MESSAGE_TYPE,
  STAGE_RENDERED_MESSAGE_TYPE,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
  type StageRenderedReport,
} from '#shared';
import { createSinkDiagnostics, DISCONNECTED_SINK, type SinkDiagnostics } from './coordinatorDiagnostics';
import { type CoordinatorPort, createPortSlot } from './portSlot';

type Payload = Readonly<Record<string, unknown>>;

/**
 * The share of the newest bootstrap time in the running average; the other 0.8 stays with the
 * average so far.
 */
const AVERAGE_WEIGHT = 0.2;

/** What a stage page or the main window has to say to the structure export. */
export interface StructureExportMessage {
  readonly type: string;
  readonly producerRole: 'local' | 'stage';
  readonly sink: string | null;
  readonly sinkSessionId?: string;
  readonly payload: unknown;
}

/**
 * The coordinator's side of one stage page. Each time the page says that it is ready it gets a new session, with the
 * show as it stands; whatever it says under an older one is dropped.
 */
export interface SinkSession {
  connect(port: CoordinatorPort | null | undefined, generation: number): boolean;
  disconnect(): void;
  /** A new bootstrap or command of the show, for whoever is far enough to take it. */
  deliverBootstrap(message: PortMessage): void;
  deliverCommand(message: PortMessage): void;
  /** A message for one session alone, passed on as it is. */
  forward(message: PortMessage): void;
  requestSample(message: PortMessage, sinkSessionId: string | null): boolean;
  getDiagnostics(): SinkDiagnostics;
  dispose(): void;
}

interface SinkSessionOptions {
  readonly sink: string;
  readonly cache: OutputSourceReplayCache;
  isSourceAuthoritative(): boolean;
  tellSource(message: PortMessage): void;
  noteStatus(status: ReportedAuthoritativeStatus): void;
  tellStructureExport(message: StructureExportMessage): void;
  /** Changes that the helper paces its work by are told at once. */
  changed(isUrgent: boolean): void;
}

export function createSinkSession(options: SinkSessionOptions): SinkSession {
  const { sink, cache, isSourceAuthoritative, tellSource, noteStatus, tellStructureExport, changed } =
    options;
  let state = createSinkDiagnostics();
  // Read from the monotonic clock, so a change of the system time can't distort a bootstrap's
  // duration.
  let openedAtMs: number | null = null;
  /** Session and epoch that were acknowledged last; survives the port, so that no late repeat counts twice. */
  let acknowledged: string | null = null;

  // Replaces the record instead of changing it, so a snapshot already handed out by getDiagnostics
  // keeps its values.
  const update = (change: Partial<SinkDiagnostics>) => {
    state = { ...state, ...change };
  };
  const lose = () => {
    update(DISCONNECTED_SINK);
    changed(true);
  };
  const slot = createPortSlot({
    attached(connectionGeneration) {
      // The disconnected values come first and are then overridden. They are needed here because a
      // port that replaces another causes no call of lost.
      update({ ...DISCONNECTED_SINK, connected: true, connectionGeneration });
      changed(true);
    },
    hear(message) {
      if (!isRecord(message)) return;
      // Tested before the session id, since a page that is just starting has no current id to
      // show.
      if (message.type === STAGE_READY_MESSAGE_TYPE) return openSession();
      // A payload that isn't a record counts as empty, carries no session id and is dropped by the
      // next check.
      const payload = isRecord(message.payload) ? message.payload : {};
      if (isCurrent(payload.sinkSessionId)) HANDLERS[String(message.type)]?.(payload, message as never);
    },
    lost: lose,
  });

  // The first test matters while no session is open: without it a null id from a page would equal
  // a null id in the state.
  const isCurrent = (sinkSessionId: unknown) =>
    Boolean(sinkSessionId) && sinkSessionId === state.sinkSessionId;

  // The sink and session id stand after the spread, so they win over fields of the same name in
  // the show's payload.
  const deliver = ({ type, payload }: PortMessage) =>
    slot.post({
      type,
      payload: { ...(payload as Payload | null), sink, sinkSessionId: state.sinkSessionId },
    });

  /** What the show has said before this page was ready for it. */
  const replay = ({ type, payload }: PortMessage) =>
    deliver({ type, payload: { ...(payload as Payload | null), replay: true } });

  function openSession() {
    // Each ready message gets a new id, even on the same port, which makes everything still under
    // way from the session before it stale.
    const sinkSessionId = `${sink}:${crypto.randomUUID()}`;
    openedAtMs = performance.now();
    // Clearing bootstrapped holds live commands back until this session has acknowledged a
    // bootstrap.
    update({
      ready: true,
      bootstrapped: false,
      sinkSessionId,
      lastAckedBootstrapEpoch: null,
      authoritativeStatus: null,
    });
    // Sent ahead of the replay, so the page knows its session before any of the show reaches it.
    // With nothing cached, it waits as ready for the next live bootstrap.
    slot.post({ type: STAGE_BOOTSTRAP_MESSAGE_TYPE, payload: { sink, sinkSessionId } });
    const bootstrap = cache.getCachedBootstrapMessage();
    if (bootstrap) replay(bootstrap);
    changed(true);
  }

  function acceptAck(payload: Payload) {
    const sinkSessionId = state.sinkSessionId!;
    const epoch = readCount(payload.bootstrapEpoch);
    const key = `${sinkSessionId}:${epoch}`;
    // Drops an exact repeat and any epoch behind the last one. Once 3 is acknowledged, a second 3
    // and a late 2 stop here, while 4 goes on.
    if (key === acknowledged || epoch < (state.lastAckedBootstrapEpoch ?? 0)) return;
    acknowledged = key;
    // Counted from the opening of the session, so a later epoch in the same session includes all
    // the time since then.
    const durationMs = openedAtMs === null ? null : performance.now() - openedAtMs;
    // An average of 0 means that there is none yet. A first time of 200 ms is taken whole; a
    // following 300 ms gives 200 + 100 × 0.2 = 220. An unknown duration leaves the average alone.
    const averageMs = state.averageBootstrapTimeMs;
    update({
      ready: true,
      bootstrapped: true,
      lastAckedBootstrapSessionId: sinkSessionId,
      lastAckedBootstrapEpoch: epoch,
      bootstrapCount: state.bootstrapCount + 1,
      lastBootstrapDurationMs: durationMs,
      averageBootstrapTimeMs:
        averageMs === 0
          ? (durationMs ?? 0)
          : averageMs + ((durationMs ?? averageMs) - averageMs) * AVERAGE_WEIGHT,
    });
    // Runs with each accepted epoch, and before any later live command can be handled, so the
    // cached ones reach the page first.
    cache.getCachedCommandMessages().forEach(replay);
    changed(true);
  }

  function countRender(report: Partial<StageRenderedReport>) {
    const { renderRequestedAtMs = null, renderCompletedAtMs = null } = report;
    // A lead needs both times: requested at 1000 and completed at 1016 gives 16, and if either is
    // missing it is null.
    const isTimed = Number.isFinite(renderRequestedAtMs) && Number.isFinite(renderCompletedAtMs);
    const now = Date.now();
    // A report without a quality preset keeps the last known one, whereas a missing frame sequence
    // or request reason becomes null. The received times are this process's clock, not the page's.
    update({
      renderCount: state.renderCount + 1,
      lastRenderedFrameSequence: report.frameSequence ?? null,
      lastRenderedQualityPreset: report.qualityPreset ?? state.lastRenderedQualityPreset,
      lastRenderedAt: now,
      lastStageRenderedMessageReceivedAtMs: now,
      lastRenderRequestedAtMs: renderRequestedAtMs,
      lastRenderRequestReason: report.renderRequestReason ?? null,
      lastStageRenderCompletedAtMs: renderCompletedAtMs,
      lastStageRenderLeadMs: isTimed ? renderCompletedAtMs! - renderRequestedAtMs! : null,
      lastStageRenderCoalescedRequestCount: readCount(report.coalescedRequestCount),
    });
  }

  // Adds the sink's name, by which the source can tell the pages apart.
  const relay = ({ type, payload }: PortMessage) =>
    tellSource({ type, payload: { ...(payload as Payload), sink } });

  // Called only from handlers, which run after the session check, so the session id can't be null
  // here.
  const tellExport = ({ type, payload }: PortMessage) =>
    tellStructureExport({
      type,
      producerRole: 'stage',
      sink,
      sinkSessionId: state.sinkSessionId!,
      payload: payload ?? null,
    });

  /** What a page may say within its session. */
  const HANDLERS: Readonly<Record<string, (payload: Payload, message: PortMessage) => void>> = {
    [STAGE_BOOTSTRAP_ACK_MESSAGE_TYPE]: acceptAck,
    [OUTPUT_AUTHORITATIVE_STATUS_MESSAGE_TYPE](payload, message) {
      // The sink is this session's own name, whatever the page wrote in its status.
      const status = { ...payload, sink } as unknown as ReportedAuthoritativeStatus;
      update({ authoritativeStatus: status });
      noteStatus(status);
      relay(message);
      changed(false);
    },
    [OUTPUT_AUTHORITATIVE_TELEMETRY_MESSAGE_TYPE](_payload, message) {
      relay(message);
      changed(false);
    },
    [STAGE_RENDERED_MESSAGE_TYPE](payload, message) {
      countRender(payload);
      relay(message);
      changed(true);
    },
    [ACOUSTIC_MODEL_EVENT_MESSAGE_TYPE](_payload, message) {
      // The same condition that the runtime sets for acoustic messages going the other way.
      if (isSourceAuthoritative()) relay(message);
    },
    [STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE](payload, message) {
      // With epoch 3 acknowledged, a producer announcing itself passes with 3 but not with 2 or 4.
      // Anything but available === true counts as leaving, and passes with 3 or higher.
      const epoch = Number(payload.bootstrapEpoch);
      const { lastAckedBootstrapEpoch: acked, bootstrapped } = state;
      if (!Number.isSafeInteger(epoch) || epoch < 0) return;
      // A producer may go at any time, but comes only with the bootstrap that is on the screen.
      if (payload.available === true ? bootstrapped && epoch === acked : epoch >= (acked ?? 0))
        tellExport(message);
    },
    [STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE]: (_payload, message) => tellExport(message),
  };

  return {
    connect: slot.attach,
    disconnect() {
      slot.release();
      // Releasing the slot causes no call of lost, so the state is reset and told here.
      lose();
    },
    deliverBootstrap(message) {
      if (state.ready) deliver(message);
    },
    deliverCommand(message) {
      // The runtime has cached the command before it comes here, so a page that isn't bootstrapped
      // yet gets it from the replay after its acknowledgement, as far as the cache still holds it.
      if (state.bootstrapped) deliver(message);
    },
    forward(message) {
      // The payload goes out unchanged, since it already names the session it is meant for.
      if (isCurrent((message.payload as Payload | null)?.sinkSessionId)) slot.post(message);
    },
    requestSample: (message, sinkSessionId) =>
      state.bootstrapped && isCurrent(sinkSessionId) && slot.post(message),
    getDiagnostics: () => state,
    dispose: slot.release,
  };
}
