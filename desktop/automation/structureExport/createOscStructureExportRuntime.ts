import { randomUUID as createUuid } from 'node:crypto';
import { clamp, isRecord, readErrorMessage } from '#engine';
import {
  DEFAULT_STRUCTURE_EXPORT_CONFIG,
  normalizeStructureExportConfig,
  STRUCTURE_EXPORT_OSC_SCHEMA,
  STRUCTURE_EXPORT_PRODUCER_REGISTRATION_MESSAGE_TYPE,
  STRUCTURE_EXPORT_SAMPLE_RESPONSE_MESSAGE_TYPE,
  type StructureExportConfig,
} from '#shared';
import type { FindAddress } from '../hostAddress';
import { createStructureLink } from './structureLink';
import { type OpenStructureSocket, openStructureSocket } from './structureSocket';
import { createStructureStream, type StructureMoment } from './structureStream';

/** The main window, or the stage that renders a show. */
type ProducerRole = 'local' | 'stage';
type StructureExportState = 'disabled' | 'awaiting-producer' | 'active' | 'recovering';

/** A page that can be asked for the structure of its sound, for as long as its key stays the same. */
interface Producer {
  readonly role: ProducerRole;
  readonly sink: unknown;
  readonly sinkSessionId: unknown;
  readonly bootstrapEpoch: unknown;
  readonly key: string;
}

export interface OscStructureExportOptions {
  readonly initialConfig?: StructureExportConfig;
  readonly publishStatus?: (status: object) => void;
  readonly resolveExpectedProducerRole?: () => ProducerRole;
  /** False when nobody could be asked. */
  readonly sendSampleRequest?: (request: object) => boolean;
  readonly openSocket?: OpenStructureSocket;
  readonly findAddress?: FindAddress;
  readonly now?: () => number;
  readonly randomUUID?: () => string;
  readonly maxWireCounter?: number;
}

const MAX_WIRE_COUNTER = 2 ** 31 - 1;
const COUNTER_PUBLISH_INTERVAL_MS = 500;
const SHORTEST_PATIENCE_MS = 100;
const LONGEST_PATIENCE_MS = 2000;

const key = (value: unknown) => JSON.stringify(value);

/** Streams the structure of the sound to other programs: whatever moves the picture, as OSC messages over UDP. */
export function createOscStructureExportRuntime({
  initialConfig = DEFAULT_STRUCTURE_EXPORT_CONFIG,
  publishStatus = () => {},
  resolveExpectedProducerRole = () => 'local',
  sendSampleRequest = () => false,
  openSocket = openStructureSocket,
  findAddress,
  now = () => performance.now(),
  randomUUID = createUuid,
  maxWireCounter = MAX_WIRE_COUNTER,
}: OscStructureExportOptions = {}) {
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

  const registrations = new Map<ProducerRole, Producer>();
  let producer: Producer | null = null;
  let producerSessionId: string | null = null;
  let arrivingKey: string | null = null;
  /** Grows with every change of the producer: what began under an older number has been overtaken. */
  let transitions = 0;

  let lastRequestId = 0;
  let outstanding: { readonly requestId: number; readonly timer: NodeJS.Timeout } | null = null;
  /** Doubles with every answer that comes too late: a page that draws without a GPU would else never be heard. */
  let patienceFactor = 1;
  let cadence: NodeJS.Timeout | undefined;
  let counterTimer: NodeJS.Timeout | undefined;

  const isOn = () => config.enabled && !isDisposed;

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
    streamSessionId: stream.readId(),
    ...counters,
    lastErrorMessage: counters.lastErrorMessage ?? link.readLookupError(),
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

  const link = createStructureLink({
    isWanted: isOn,
    openSocket,
    findAddress,
    onReady() {
      stream.doubt();
      enter(producer ? 'active' : 'awaiting-producer');
      if (producer) void greet().catch(reject);
    },
    onLost(error) {
      stopAsking();
      enter('recovering', readErrorMessage(error));
    },
    onAddressUnknown: () => enter('awaiting-producer'),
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

  const stream = createStructureStream({
    link,
    readUpdateRateHz: () => config.updateRateHz,
    randomUUID,
    now,
    counterLimit: clamp(Math.trunc(maxWireCounter) || 1, 1, MAX_WIRE_COUNTER),
  });

  /** Gives the receiver what it needs, and begins to ask for moments. */
  async function greet(): Promise<void> {
    if (await stream.greet()) startCadence();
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
    if (!isOn() || !link.isReady() || !producer) return;
    cadence = setInterval(requestSample, 1000 / config.updateRateHz);
    requestSample();
  }

  /** Ends the present stream. False when another change has overtaken this one meanwhile. */
  async function endStream(): Promise<boolean> {
    const own = ++transitions;
    stopAsking();
    await stream.sendClear();
    if (own !== transitions) return false;
    stream.drop();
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
    stream.begin();
    enter(link.isReady() ? 'active' : 'awaiting-producer');
    if (link.isReady()) await greet();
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
    if (!syncExpectedProducer() || !producer || !link.isReady()) return false;
    if (!stream.isOpen() || outstanding) return false;
    void stream.repeatTopology().catch(reject);
    const { role: producerRole, sink, sinkSessionId, bootstrapEpoch } = producer;
    const requestId = ++lastRequestId;
    const payload = { producerSessionId, requestId, ...stream.readKnown() };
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

  async function handleSampleResponse(message: Readonly<Record<string, unknown>>): Promise<void> {
    const payload = isRecord(message.payload) ? message.payload : {};
    if (!answersOutstanding(message, payload)) return reject();
    cancelRequest();
    patienceFactor = Math.max(1, patienceFactor / 1.1);
    const { kind, sampleIdentity: identity, state: moment, topologyKey, topology = null } = payload;
    if (kind === 'unchanged') return;
    if (kind === 'no-frame') return stream.revoke(publish);
    if (kind !== 'sample' || !isRecord(identity) || !isRecord(moment)) return reject();
    const known = { identity, state: moment, topologyKey: String(topologyKey), topology };
    if (!(await stream.send(known as unknown as StructureMoment))) reject();
  }

  // ------------------------------------------------------------------------------------------------------ settings

  async function turnOff(): Promise<void> {
    arrivingKey = null;
    await endStream();
    producer = producerSessionId = null;
    link.close();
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
      link.aim(next.targetHost, next.targetPort);
      link.open();
      syncExpectedProducer();
    } else if (isRetargeted) {
      config = next;
      stopAsking();
      await stream.sendClear();
      if (!isOn()) return getStatus();
      stream.begin();
      link.aim(next.targetHost, next.targetPort);
      publish();
    } else {
      config = next;
      clearInterval(cadence);
      cadence = undefined;
      publish();
      stream.tellRate();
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
        // A stage goes without a word. The main window withdraws by itself, and may have come back before this.
        registrations.delete('stage');
        if (isOn()) await deactivate();
      } else syncExpectedProducer();
      return getStatus();
    },
    requestSample,
    getConfig: () => ({ ...config }),
    getStatus,
    getDebugSnapshot: () => ({
      udpQueueDepth: link.readDepth(),
      maxObservedUdpQueueDepth: link.readMostHeld(),
      hasOutstandingRequest: outstanding !== null,
      ...stream.getDebugSnapshot(),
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
