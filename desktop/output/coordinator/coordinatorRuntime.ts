/*
 * Joins the source port and the sink sessions, and publishes one diagnostics snapshot of both. A
 * message from the source is looked up by type in a handler table; bootstraps and commands go into
 * the replay cache and then to the open sessions, which decide from their own state whether to
 * send them on. Stage messages travel back through the same source slot. The authority mode taken
 * from the newest bootstrap is shared: it gates acoustic messages in both directions and decides
 * whether stage statuses set the live state.
 */
import { isRecord } from '#engine';
import {
  ACOUSTIC_MODEL_ACK_MESSAGE_TYPE,
  ACOUSTIC_MODEL_SUBSCRIPTION_MESSAGE_TYPE,
  AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE,
  createOutputSourceReplayCache,
  type MirrorObserver,
  notifyMirrorObserver,
  OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
  OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  OUTPUT_TRANSPORT_ROLE_SINK,
  OUTPUT_TRANSPORT_ROLE_SOURCE,
  type OutputAuthorityMode,
  type PortMessage,
  type SourceLiveState,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
} from '#shared';
import { type CoordinatorDiagnostics, createEmptyDiagnostics } from './coordinatorDiagnostics';
import { type CoordinatorPort, createPortSlot } from './portSlot';
import { createSinkSession, type SinkSession, type StructureExportMessage } from './sinkSession';

/**
 * The longest that a change which isn't urgent waits to be told. The first one starts the timer
 * and later ones join it.
 */
const DIAGNOSTICS_FLUSH_INTERVAL_MS = 50;

interface CoordinatorPortOffer {
  readonly role: string;
  readonly sink?: string | null;
  readonly port?: CoordinatorPort | null;
  readonly generation?: number;
}

/** Whom the structure export asks for a sample: the main window, or one session of a stage page. */
export interface StructureExportSampleRequest {
  readonly producerRole?: string;
  readonly sink?: string | null;
  readonly sinkSessionId?: string | null;
  readonly payload?: unknown;
}

/**
 * Relays between the main window, the one source of the show, and the stage pages that render it. It keeps the show's
 * last bootstrap and the newest commands since, so that a page that comes late or comes back stands where the show does.
 */
export interface CoordinatorRuntime {
  /** False, and the port closed, when a newer one has its place. */
  connectPort(offer: CoordinatorPortOffer): boolean;
  disconnectPort(role: string, sink?: string | null): void;
  /** Whether there was anybody to ask. */
  postStructureExportSampleRequest(request: StructureExportSampleRequest): boolean;
  /** As they were last told. */
  getDiagnostics(): CoordinatorDiagnostics;
  dispose(): void;
}

interface CoordinatorRuntimeOptions {
  /** Hears at once of every rendered frame and every change of a connection, and soon of everything else. */
  readonly onDiagnosticsChange?: MirrorObserver<[CoordinatorDiagnostics]>;
  readonly onStructureExportMessage?: MirrorObserver<[StructureExportMessage]>;
}

export function createCoordinatorRuntime({
  onDiagnosticsChange,
  onStructureExportMessage,
}: CoordinatorRuntimeOptions = {}): CoordinatorRuntime {
  const cache = createOutputSourceReplayCache({
    bootstrapMessageType: OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE,
    commandMessageType: OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE,
  });
  // A session stays here after its port has gone, so a page that returns meets the same slot and
  // its last generation. Only dispose empties the map.
  const sinks = new Map<string, SinkSession>();
  let sourceConnected = false;
  let sourceLiveState: SourceLiveState | null = null;
  let authorityMode: OutputAuthorityMode | null = null;
  let diagnostics = createEmptyDiagnostics();
  let flushTimer: ReturnType<typeof setTimeout> | null = null;

  const isSourceAuthoritative = () => authorityMode === AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE;
  const tellStructureExport = (message: StructureExportMessage) =>
    notifyMirrorObserver(onStructureExportMessage, message);

  function cancelFlush() {
    if (flushTimer !== null) clearTimeout(flushTimer);
    // It must go back to null, or the ??= in changed would never start another timer.
    flushTimer = null;
  }

  // Cancelling first lets an urgent flush absorb a delayed one that is pending. The snapshot is a
  // new object each time, so one handed out earlier stays as it was.
  function flush() {
    cancelFlush();
    diagnostics = {
      sourceConnected,
      sourceLiveState,
      sourceRuntimeAuthorityMode: authorityMode,
      sinks: Object.fromEntries([...sinks].map(([sink, session]) => [sink, session.getDiagnostics()])),
    };
    notifyMirrorObserver(onDiagnosticsChange, diagnostics);
  }

  // Changes at 0, 10 and 30 ms that aren't urgent give one flush at about 50 ms. An urgent one at
  // 20 ms would flush at once, and the change at 30 ms would then start a new wait until about 80
  // ms.
  function changed(isUrgent: boolean) {
    if (isUrgent) flush();
    else flushTimer ??= setTimeout(flush, DIAGNOSTICS_FLUSH_INTERVAL_MS);
  }

  /** Another main window, or none: what the last one had said is void. */
  function resetSource(isConnected: boolean) {
    // Sink sessions keep their ports and ids here. A page that is already ready simply gets the
    // next source's bootstrap when it arrives.
    sourceConnected = isConnected;
    sourceLiveState = null;
    authorityMode = null;
    cache.clearCachedMessages();
    flush();
  }

  // HANDLERS is declared further down, which works because the slot hears nothing until a port is
  // attached, after this function has returned.
  const source = createPortSlot({
    attached: () => resetSource(true),
    hear: (message) =>
      isRecord(message) && HANDLERS[String(message.type)]?.(message as unknown as PortMessage),
    lost: () => resetSource(false),
  });

  // Offered to every session, but forward sends it only where the payload names the session's
  // current id, so at most the addressed page gets it.
  const forwardAcoustics = (message: PortMessage) => {
    if (isSourceAuthoritative()) for (const session of sinks.values()) session.forward(message);
  };
  const tellLocalExport = ({ type, payload }: PortMessage) =>
    tellStructureExport({ type, producerRole: 'local', sink: null, payload: payload ?? null });

  /** What the main window may say. */
  const HANDLERS: Readonly<Record<string, (message: PortMessage) => void>> = {
    [OUTPUT_AUTHORITATIVE_BOOTSTRAP_MESSAGE_TYPE](message) {
      const { payload } = message as PortMessage<{ authorityMode?: OutputAuthorityMode } | null>;
      // Set before the checks below, which read it. A bootstrap that names no mode puts it back to
      // null, and that stops acoustic messages until a later bootstrap turns them on.
      authorityMode = payload?.authorityMode ?? null;
      cache.cacheSourceMessage(message);
      // In this mode the live state comes from stage statuses, so what was known before this
      // bootstrap is dropped until a page reports again.
      if (isSourceAuthoritative()) sourceLiveState = null;
      for (const session of sinks.values()) session.deliverBootstrap(message);
      changed(false);
    },
    [OUTPUT_AUTHORITATIVE_COMMAND_MESSAGE_TYPE]({ type, payload }) {
      // The id is given once, before caching and sending, so a command carries the same id live
      // and in a replay. It stands after the spread and so overrides a commandId in the payload; a
      // null payload spreads to nothing.
      const admitted = { type, payload: { ...(payload as object | null), commandId: crypto.randomUUID() } };
      cache.cacheSourceMessage(admitted);
      for (const session of sinks.values()) session.deliverCommand(admitted);
      changed(false);
    },
    [ACOUSTIC_MODEL_SUBSCRIPTION_MESSAGE_TYPE]: forwardAcoustics,
    [ACOUSTIC_MODEL_ACK_MESSAGE_TYPE]: forwardAcoustics,
    [STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE]: tellLocalExport,
    [STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE]: tellLocalExport,
  };

  function openSink(sink: string): SinkSession {
    const known = sinks.get(sink);
    if (known) return known;
    const session = createSinkSession({
      sink,
      cache,
      isSourceAuthoritative,
      tellSource: source.post,
      noteStatus(status) {
        // The cache follows every status, whatever the mode; only the live state below depends on
        // it.
        cache.followStage(status);
        if (!isSourceAuthoritative()) return;
        const isLive = status.canonicalLive?.phase === 'live';
        // The newest status wins, whichever sink sent it. The phase 'live' sets both flags;
        // another phase, or no canonicalLive at all, clears both.
        sourceLiveState = {
          isLive,
          isPlaying: isLive,
          playbackSessionId: null,
          clockMode: null,
          frameSequence: null,
        };
      },
      tellStructureExport,
      changed,
    });
    sinks.set(sink, session);
    return session;
  }

  // The observer hears the first snapshot, with no source and no sinks, before the caller holds
  // the runtime.
  flush();

  return {
    // An offer without a generation counts as 0, so it is accepted only while no port of a higher
    // generation has been attached. String(sink) is used here, on disconnect and for sample
    // requests, so that the keys agree.
    connectPort({ role, sink, port, generation = 0 }) {
      if (role === OUTPUT_TRANSPORT_ROLE_SOURCE) return source.attach(port, generation);
      return role === OUTPUT_TRANSPORT_ROLE_SINK && openSink(String(sink)).connect(port, generation);
    },
    disconnectPort(role, sink) {
      if (role !== OUTPUT_TRANSPORT_ROLE_SOURCE) return sinks.get(String(sink))?.disconnect();
      // The slot doesn't report a release as a loss, so the reset has to follow by hand.
      source.release();
      resetSource(false);
    },
    // A local request needs only a source port. A stage request also needs a known sink and the id
    // of its current, bootstrapped session; otherwise the answer is false.
    postStructureExportSampleRequest({ producerRole, sink, sinkSessionId = null, payload = null }) {
      const message = { type: STRUCTURE_EXPORT_SAMPLE_REQUEST_MESSAGE_TYPE, payload };
      if (producerRole === 'local') return source.post(message);
      return (
        producerRole === 'stage' && (sinks.get(String(sink))?.requestSample(message, sinkSessionId) ?? false)
      );
    },
    getDiagnostics: () => diagnostics,
    // Releasing ports tells no one here, and cancelling the timer keeps a delayed flush from
    // reaching the observer afterwards. From then on the diagnostics read as empty.
    dispose() {
      source.release();
      for (const session of sinks.values()) session.dispose();
      cancelFlush();
      cache.clearCachedMessages();
      sinks.clear();
      diagnostics = createEmptyDiagnostics();
    },
  };
}
