import { randomUUID as createUuid } from 'node:crypto';
import { clamp, isRecord, readErrorMessage } from '#engine';
import {
  areStructureExportSampleIdentitiesEqual,
  DEFAULT_STRUCTURE_EXPORT_CONFIG,
  normalizeStructureExportConfig,
  STRUCTURE_EXPORT_OSC_SCHEMA,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
  type StructureExportConfig,
  type StructureExportEnvelope,
  type StructureExportSampleIdentity,
} from '#shared';
import { findHostAddress } from './hostAddress';
import {
  encodeClearPacket,
  encodeHelloPacket,
  encodeOscStructurePacketBytes,
  encodeStateWireBatch,
  encodeTopologyBatch,
  type StructureMessage,
} from './structureMessages';
import {
  createStructureSendQueue,
  type StructureBatchKind,
  type StructureTarget,
} from './structureSendQueue';
import { type OpenStructureSocket, openStructureSocket, type StructureSocket } from './structureSocket';

/** The main window, or the stage that renders a show. */
type ProducerRole = 'local' | 'stage';
export type StructureExportState = 'disabled' | 'awaiting-producer' | 'active' | 'recovering';

/** A page that can be asked for the structure of its sound, for as long as its key stays the same. */
interface Producer {
  readonly role: ProducerRole;
  readonly sink: unknown;
  readonly sinkSessionId: unknown;
  readonly bootstrapEpoch: unknown;
  readonly key: string;
}

interface InstalledTopology {
  readonly key: string;
  readonly topology: StructureExportEnvelope;
}

/** What one receiver can put together: it begins with a hello, and ends with a clear. */
interface Stream {
  readonly id: string;
  nextSequence: number;
  nextRevision: number;
  lastAttemptedSequence: number;
  /** Sent, but not yet known to have left whole. */
  candidate: (InstalledTopology & { readonly revision: number }) | null;
  topology: { readonly key: string; readonly revision: number } | null;
  lastSentIdentity: StructureExportSampleIdentity | null;
  /** On its way; asked for again, it would only be sent twice. */
  sendingIdentity: StructureExportSampleIdentity | null;
  isRevoked: boolean;
}

export interface OscStructureExportOptions {
  readonly initialConfig?: StructureExportConfig;
  readonly publishStatus?: (status: object) => void;
  readonly resolveExpectedProducerRole?: () => ProducerRole;
  /** False when nobody could be asked. */
  readonly sendSampleRequest?: (request: object) => boolean;
  readonly openSocket?: OpenStructureSocket;
  readonly findAddress?: (host: string) => Promise<string>;
  readonly now?: () => number;
  readonly randomUUID?: () => string;
  readonly maxWireCounter?: number;
}

const MAX_WIRE_COUNTER = 2 ** 31 - 1;
const TOPOLOGY_RECOVERY_INTERVAL_MS = 2000;
const COUNTER_PUBLISH_INTERVAL_MS = 500;
const SHORTEST_PATIENCE_MS = 100;
const LONGEST_PATIENCE_MS = 2000;
const RECOVERY_BACKOFF_MS = [100, 500, 2000];
/** A farewell is worth no longer wait. */
const CLEAR_PATIENCE_MS = 250;

const key = (value: unknown) => JSON.stringify(value);

/** Streams the structure of the sound to other programs: whatever moves the picture, as OSC messages over UDP. */
export function createOscStructureExportRuntime({
  initialConfig = DEFAULT_STRUCTURE_EXPORT_CONFIG,
  publishStatus = () => {},
  resolveExpectedProducerRole = () => 'local',
  sendSampleRequest = () => false,
  openSocket = openStructureSocket,
  findAddress = findHostAddress,
  now = () => performance.now(),
  randomUUID = createUuid,
  maxWireCounter = MAX_WIRE_COUNTER,
}: OscStructureExportOptions = {}) {
  const counterLimit = clamp(Math.trunc(maxWireCounter) || 1, 1, MAX_WIRE_COUNTER);
  let config = normalizeStructureExportConfig(initialConfig);
  let isDisposed = false;
  let state: StructureExportState = config.enabled ? 'awaiting-producer' : 'disabled';
  const counters = {
    sentTopologyBatchCount: 0,
    sentStateBatchCount: 0,
    droppedSampleCount: 0,
    rejectedSampleCount: 0,
    lastSentAtMs: null as number | null,
    lastErrorMessage: null as string | null,
  };

  let socket: StructureSocket | null = null;
  let isSocketReady = false;
  /** Where the stream goes, once its name has been looked up. */
  let target: StructureTarget | null = null;
  let lookup: object | null = null;
  let lookupError: string | null = null;
  let recoveryAttempts = 0;
  let recoveryTimer: NodeJS.Timeout | undefined;

  const registrations = new Map<ProducerRole, Producer>();
  let producer: Producer | null = null;
  let producerSessionId: string | null = null;
  let arrivingKey: string | null = null;
  /** Grows with every change of the producer: what began under an older number has been overtaken. */
  let transitions = 0;

  let stream: Stream | null = null;
  let cache: InstalledTopology | null = null;
  let lastTopologyAtMs = Number.NEGATIVE_INFINITY;
  let isRepeatingTopology = false;

  let lastRequestId = 0;
  let outstanding: { readonly requestId: number; readonly timer: NodeJS.Timeout } | null = null;
  /** Doubles with every answer that comes too late: a page that draws without a GPU would else never be heard. */
  let patienceFactor = 1;
  let cadence: NodeJS.Timeout | undefined;
  let counterTimer: NodeJS.Timeout | undefined;

  const isOn = () => config.enabled && !isDisposed;
  const isReady = () => socket !== null && isSocketReady && target !== null;

  // --------------------------------------------------------------------------------------------------------- status

  const getStatus = () => ({
    config: { ...config },
    state,
    schemaVersion: STRUCTURE_EXPORT_OSC_SCHEMA.schemaVersion,
    transport: STRUCTURE_EXPORT_OSC_SCHEMA.transport,
    targetHost: config.targetHost,
    targetPort: config.targetPort,
    updateRateHz: config.updateRateHz,
    producerRole: producer?.role ?? null,
    producerSessionId,
    streamSessionId: stream?.id ?? null,
    ...counters,
    lastErrorMessage: counters.lastErrorMessage ?? lookupError,
  });

  function publish(): void {
    clearTimeout(counterTimer);
    counterTimer = undefined;
    publishStatus(getStatus());
  }

  /** For figures, which change with every state. */
  function publishSoon(): void {
    if (!isDisposed) counterTimer ??= setTimeout(publish, COUNTER_PUBLISH_INTERVAL_MS);
  }

  function enter(next: StructureExportState, lastErrorMessage: string | null = null): void {
    state = next;
    counters.lastErrorMessage = lastErrorMessage;
    publish();
  }

  function countDropped(): void {
    counters.droppedSampleCount += 1;
    publishSoon();
  }

  function reject(error?: unknown): void {
    counters.rejectedSampleCount += 1;
    if (error === undefined) {
      publishSoon();
      return;
    }
    counters.lastErrorMessage = readErrorMessage(error);
    publish();
  }

  // ------------------------------------------------------------------------------------------------------ the wire

  const queue = createStructureSendQueue({
    async send(message, { address, port }) {
      if (!socket || !isSocketReady) throw new Error('OSC UDP socket is unavailable');
      const bytes = message.encodedBytes ?? encodeOscStructurePacketBytes(message);
      const { maxDatagramBytes } = STRUCTURE_EXPORT_OSC_SCHEMA;
      if (bytes.length > maxDatagramBytes)
        throw new Error(
          `${message.address} encoded to ${bytes.length} bytes and exceeds the ${maxDatagramBytes}-byte limit`,
        );
      await socket.send(bytes, address, port);
    },
    onSent(kind) {
      if (kind === 'topology') counters.sentTopologyBatchCount += 1;
      if (kind === 'state') counters.sentStateBatchCount += 1;
      counters.lastSentAtMs = now();
      const hadError = counters.lastErrorMessage !== null;
      counters.lastErrorMessage = null;
      if (kind === 'control' && hadError) publish();
      else publishSoon();
    },
    onFailed(kind, error) {
      counters.lastErrorMessage = readErrorMessage(error);
      if (kind === 'state') countDropped();
      else publish();
    },
    onReplaced(kind) {
      if (kind === 'state') countDropped();
    },
  });

  const send = (kind: StructureBatchKind, messages: readonly StructureMessage[]) =>
    target ? queue.enqueue(kind, messages, target) : Promise.resolve(false);

  function createStream(): Stream {
    return {
      id: randomUUID(),
      nextSequence: 1,
      nextRevision: 1,
      lastAttemptedSequence: 0,
      candidate: null,
      topology: null,
      lastSentIdentity: null,
      sendingIdentity: null,
      isRevoked: false,
    };
  }

  function allocateRevision(own: Stream): number {
    if (own.nextRevision > counterLimit)
      throw new Error('OSC export revision exhausted before stream rotation');
    return own.nextRevision++;
  }

  function allocateSequence(own: Stream): number {
    if (own.nextSequence > counterLimit)
      throw new Error('OSC state sequence exhausted before stream rotation');
    own.lastAttemptedSequence = own.nextSequence;
    return own.nextSequence++;
  }

  const sendHello = async () =>
    stream && send('control', [encodeHelloPacket(stream.id, config.updateRateHz)]);

  /** Tells the receiver that the stream has ended; whatever waited to be sent is discarded before. */
  async function sendClear(): Promise<void> {
    queue.discard();
    if (!stream || !isReady()) return;
    const { id, topology, lastAttemptedSequence } = stream;
    let timer: NodeJS.Timeout | undefined;
    await Promise.race([
      send('control', [encodeClearPacket(id, topology?.revision, lastAttemptedSequence)]),
      new Promise((resolve) => {
        timer = setTimeout(resolve, CLEAR_PATIENCE_MS);
      }),
    ]);
    clearTimeout(timer);
  }

  /** Whether the receiver has the candidate now. */
  async function installCandidate(own: Stream): Promise<boolean> {
    const { candidate } = own;
    if (!candidate) return false;
    const { key: topologyKey, topology, revision } = candidate;
    const isSent = await send('topology', encodeTopologyBatch(topology, own.id, revision));
    if (!isSent || stream !== own || own.candidate !== candidate) return false;
    cache = { key: topologyKey, topology };
    own.topology = { key: topologyKey, revision };
    own.candidate = null;
    lastTopologyAtMs = now();
    return true;
  }

  async function reinstallTopology(): Promise<void> {
    if (!stream || !cache) return;
    stream.candidate = { ...cache, revision: allocateRevision(stream) };
    await installCandidate(stream);
  }

  /** Greets the receiver of the present stream, gives it what it needs, and begins to ask for moments. */
  async function greet(): Promise<void> {
    const own = (stream ??= createStream());
    await sendHello();
    if (stream !== own) return;
    await reinstallTopology();
    if (stream === own) startCadence();
  }

  /** A receiver that came late gets the topology within two seconds. */
  async function repeatTopology(own: Stream): Promise<void> {
    if (!own.topology || !cache || isRepeatingTopology) return;
    if (now() - lastTopologyAtMs < TOPOLOGY_RECOVERY_INTERVAL_MS) return;
    isRepeatingTopology = true;
    const messages = encodeTopologyBatch(cache.topology, own.id, own.topology.revision);
    if (await send('topology', messages)) lastTopologyAtMs = now();
    isRepeatingTopology = false;
  }

  // ----------------------------------------------------------------------------------------------------- the socket

  function closeSocket(): void {
    const closing = socket;
    socket = null;
    isSocketReady = false;
    closing?.close();
  }

  function open(): void {
    if (!isOn() || socket) return;
    const opened: StructureSocket = openSocket({
      onReady() {
        if (socket !== opened) return;
        isSocketReady = true;
        clearTimeout(recoveryTimer);
        recoveryAttempts = 0;
        beginWhenReady();
      },
      onFailed(error) {
        if (socket === opened) recover(error);
      },
    });
    socket = opened;
  }

  function beginWhenReady(): void {
    if (!isReady()) return;
    enter(producer ? 'active' : 'awaiting-producer');
    if (producer) void greet().catch(reject);
  }

  function recover(error: unknown): void {
    if (!isOn()) return;
    stopAsking();
    queue.discard();
    if (stream) stream.candidate = stream.topology = stream.lastSentIdentity = stream.sendingIdentity = null;
    closeSocket();
    enter('recovering', readErrorMessage(error));
    const delayMs = RECOVERY_BACKOFF_MS[Math.min(recoveryAttempts, RECOVERY_BACKOFF_MS.length - 1)];
    recoveryAttempts += 1;
    clearTimeout(recoveryTimer);
    recoveryTimer = setTimeout(open, delayMs);
  }

  /** Until the name has an address, nothing is sent; the output's settings never wait for it. */
  function findTarget(): void {
    const own = (lookup = {});
    const { targetHost, targetPort: port } = config;
    target = lookupError = null;
    findAddress(targetHost).then(
      (address) => {
        if (lookup !== own) return;
        target = { address, port };
        beginWhenReady();
      },
      (error) => {
        if (lookup !== own || !isOn()) return;
        lookupError = readErrorMessage(error);
        publish();
      },
    );
  }

  // --------------------------------------------------------------------------------------------------- the producer

  function cancelRequest(): void {
    clearTimeout(outstanding?.timer);
    outstanding = null;
  }

  function stopAsking(): void {
    clearInterval(cadence);
    cadence = undefined;
    cancelRequest();
  }

  function startCadence(): void {
    clearInterval(cadence);
    cadence = undefined;
    if (!isOn() || !isReady() || !producer) return;
    cadence = setInterval(requestSample, 1000 / config.updateRateHz);
    requestSample();
  }

  /** Ends the present stream. False when another change has overtaken this one meanwhile. */
  async function endStream(): Promise<boolean> {
    const own = ++transitions;
    stopAsking();
    await sendClear();
    if (own !== transitions) return false;
    stream = cache = null;
    return true;
  }

  async function activate(next: Producer): Promise<void> {
    if (arrivingKey === next.key) return;
    arrivingKey = next.key;
    const isCurrent = await endStream();
    if (arrivingKey === next.key) arrivingKey = null;
    if (!isCurrent) return;
    producer = next;
    producerSessionId = randomUUID();
    stream = createStream();
    enter(isReady() ? 'active' : 'awaiting-producer');
    if (isReady()) await greet();
  }

  async function deactivate(): Promise<void> {
    arrivingKey = null;
    if (!(await endStream())) return;
    producer = producerSessionId = null;
    enter(config.enabled ? 'awaiting-producer' : 'disabled');
  }

  /** Turns to the producer that is expected now; true when it is the active one already. */
  function syncExpectedProducer(): boolean {
    if (!isOn()) return false;
    const expected = registrations.get(resolveExpectedProducerRole());
    if (!expected) {
      if (producer || arrivingKey) void deactivate().catch(reject);
      return false;
    }
    if (producer?.key === expected.key && arrivingKey === null) return true;
    void activate(expected).catch(reject);
    return false;
  }

  function register({ producerRole, sink = null, ...message }: Readonly<Record<string, unknown>>): void {
    if (producerRole !== 'local' && producerRole !== 'stage') return;
    const payload = isRecord(message.payload) ? message.payload : {};
    const { bootstrapEpoch = null, runtimeGeneration = null } = payload;
    const sinkSessionId = message.sinkSessionId ?? payload.sinkSessionId ?? null;
    if (payload.available === false) registrations.delete(producerRole);
    else
      registrations.set(producerRole, {
        role: producerRole,
        sink,
        sinkSessionId,
        bootstrapEpoch,
        key: key([producerRole, sink, sinkSessionId, bootstrapEpoch, runtimeGeneration]),
      });
    if (syncExpectedProducer() && !cadence) startCadence();
  }

  // ------------------------------------------------------------------------------------------------------- moments

  function requestSample(): boolean {
    if (!syncExpectedProducer() || !producer || !stream || !isReady()) return false;
    if (stream.isRevoked || outstanding) return false;
    void repeatTopology(stream).catch(reject);
    const { role: producerRole, sink, sinkSessionId, bootstrapEpoch } = producer;
    const requestId = ++lastRequestId;
    const payload = {
      producerSessionId,
      requestId,
      lastSentSampleIdentity: stream.sendingIdentity ?? stream.lastSentIdentity,
      knownTopologyKey: cache?.key ?? null,
    };
    if (sendSampleRequest({ producerRole, sink, sinkSessionId, bootstrapEpoch, payload }) !== true)
      return false;
    const timer = setTimeout(
      () => {
        outstanding = null;
        patienceFactor *= 2;
        countDropped();
      },
      Math.min(
        LONGEST_PATIENCE_MS,
        patienceFactor * Math.max(SHORTEST_PATIENCE_MS, 2000 / config.updateRateHz),
      ),
    );
    outstanding = { requestId, timer };
    return true;
  }

  function answersOutstanding(message: Readonly<Record<string, unknown>>, payload: Record<string, unknown>) {
    if (!outstanding || !producer) return false;
    return (
      payload.requestId === outstanding.requestId &&
      payload.producerSessionId === producerSessionId &&
      message.producerRole === producer.role &&
      (producer.role === 'local' ||
        (message.sink === producer.sink &&
          (message.sinkSessionId ?? payload.sinkSessionId) === producer.sinkSessionId))
    );
  }

  /** The sound is gone, and with it what the receiver holds. */
  async function revokeStream(own: Stream): Promise<void> {
    if (!own.lastSentIdentity && !own.topology && !own.candidate) return;
    own.isRevoked = true;
    own.candidate = cache = null;
    await sendClear();
    if (stream !== own) return;
    stream = createStream();
    publish();
    await sendHello();
  }

  /** Goes on in a new stream, whose numbers begin anew. */
  async function rotateStream(): Promise<void> {
    const own = stream;
    await sendClear();
    if (stream !== own) return;
    stream = createStream();
    await sendHello();
    await reinstallTopology();
  }

  async function handleSampleResponse(message: Readonly<Record<string, unknown>>): Promise<void> {
    const payload = isRecord(message.payload) ? message.payload : {};
    if (!answersOutstanding(message, payload)) return reject();
    cancelRequest();
    patienceFactor = Math.max(1, patienceFactor / 1.1);
    if (payload.kind === 'unchanged' || !stream) return;
    if (payload.kind === 'no-frame') return revokeStream(stream);
    const { sampleIdentity, state: sample, topologyKey } = payload;
    if (payload.kind !== 'sample' || !isRecord(sampleIdentity) || !isRecord(sample)) return reject();
    const identity = sampleIdentity as StructureExportSampleIdentity;
    const { lastSentIdentity, sendingIdentity } = stream;
    if (areStructureExportSampleIdentitiesEqual(identity, sendingIdentity ?? lastSentIdentity)) return;
    if (stream.nextSequence > counterLimit || stream.nextRevision > counterLimit) await rotateStream();
    const own = stream;
    if (own.topology?.key !== topologyKey) {
      const matching = own.candidate?.key === topologyKey ? own.candidate : null;
      const topology = (payload.topology as StructureExportEnvelope | null) ?? matching?.topology;
      if (!topology) return reject();
      const revision = matching?.revision ?? allocateRevision(own);
      own.candidate = { key: String(topologyKey), topology, revision };
      if (!(await installCandidate(own))) return;
    }
    const installed = own.topology;
    if (stream !== own || installed?.key !== topologyKey) return;
    const sequence = allocateSequence(own);
    const envelope = sample as unknown as StructureExportEnvelope;
    const messages = encodeStateWireBatch(envelope, own.id, sequence, installed!.revision);
    own.sendingIdentity = identity;
    if (await send('state', messages)) own.lastSentIdentity = identity;
    if (own.sendingIdentity === identity) own.sendingIdentity = null;
  }

  // ------------------------------------------------------------------------------------------------------ settings

  async function turnOff(): Promise<void> {
    clearTimeout(recoveryTimer);
    recoveryAttempts = 0;
    arrivingKey = null;
    await endStream();
    lookup = lookupError = target = producer = producerSessionId = null;
    closeSocket();
  }

  async function applyConfig(change: unknown) {
    const before = config;
    const next = normalizeStructureExportConfig(change, config);
    const isRetargeted = next.targetHost !== before.targetHost || next.targetPort !== before.targetPort;
    if (isDisposed || key(next) === key(before)) return getStatus();
    if (!next.enabled) {
      config = next;
      if (before.enabled) await turnOff();
      if (!config.enabled) enter('disabled');
    } else if (!before.enabled) {
      config = next;
      enter('awaiting-producer');
      findTarget();
      open();
      syncExpectedProducer();
    } else if (isRetargeted) {
      config = next;
      stopAsking();
      const own = ++transitions;
      await sendClear();
      if (own !== transitions || !isOn()) return getStatus();
      stream = createStream();
      findTarget();
      publish();
    } else {
      config = next;
      clearInterval(cadence);
      cadence = undefined;
      publish();
      if (stream && target) {
        const hello = encodeHelloPacket(stream.id, config.updateRateHz);
        void queue.enqueueLast('control', [hello], target);
      }
      startCadence();
    }
    return getStatus();
  }

  /** Changes follow one another: each may have to say farewell to a receiver first. */
  let configuring: Promise<unknown> = Promise.resolve();

  return {
    configure(change: unknown) {
      const applied = configuring.then(() => applyConfig(change));
      configuring = applied.catch(() => {});
      return applied;
    },
    handleProducerMessage(message: unknown) {
      if (!isRecord(message) || isDisposed) return getStatus();
      if (message.type === STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE) register(message);
      if (message.type === STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE) {
        const session = producerSessionId;
        handleSampleResponse(message).catch((error) => {
          if (!isDisposed && session === producerSessionId) reject(error);
        });
      }
      return getStatus();
    },
    async refreshExpectedProducer({ forceRotation = false }: { readonly forceRotation?: boolean } = {}) {
      if (forceRotation) {
        registrations.clear();
        if (isOn()) await deactivate();
      } else syncExpectedProducer();
      return getStatus();
    },
    requestSample,
    getConfig: () => ({ ...config }),
    getStatus,
    getDebugSnapshot: () => ({
      udpQueueDepth: queue.readDepth(),
      maxObservedUdpQueueDepth: queue.readMostHeld(),
      hasOutstandingRequest: outstanding !== null,
      hasCandidateTopology: Boolean(stream?.candidate),
      hasNormalizedTopology: cache !== null,
      hasActiveStreamTopology: Boolean(stream?.topology),
      nextStateSequence: stream?.nextSequence ?? 1,
      nextExportRevision: stream?.nextRevision ?? 1,
    }),
    async dispose() {
      if (isDisposed) return;
      isDisposed = true;
      await configuring;
      clearTimeout(counterTimer);
      await turnOff();
    },
  };
}
