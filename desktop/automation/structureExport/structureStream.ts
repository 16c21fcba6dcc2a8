import {
  areStructureExportSampleIdentitiesEqual,
  type StructureExportEnvelope,
  type StructureExportSampleIdentity,
} from '#shared';
import type { StructureLink } from './structureLink';
import {
  encodeClearPacket,
  encodeHelloPacket,
  encodeStateWireBatch,
  encodeTopologyBatch,
} from './structureMessages';

/** A moment of the sound as the page tells it; its topology only when that is new. */
export interface StructureMoment {
  readonly identity: StructureExportSampleIdentity;
  readonly state: StructureExportEnvelope;
  readonly topologyKey: string;
  readonly topology: StructureExportEnvelope | null;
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

interface StructureStreamOptions {
  readonly link: StructureLink;
  readonly readUpdateRateHz: () => number;
  readonly randomUUID: () => string;
  readonly now: () => number;
  /** Sequences and revisions end here, and another stream begins. */
  readonly counterLimit: number;
}

const TOPOLOGY_RECOVERY_INTERVAL_MS = 2000;
/** A farewell is worth no longer wait. */
const CLEAR_PATIENCE_MS = 250;

/**
 * Keeps a receiver in step: it has been greeted, knows the topology, and gets each moment once, with a number. While
 * anything is being sent, the stream may be replaced by another; whoever waited then goes no further.
 */
export function createStructureStream({
  link,
  readUpdateRateHz,
  randomUUID,
  now,
  counterLimit,
}: StructureStreamOptions) {
  let stream: Stream | null = null;
  let cache: InstalledTopology | null = null;
  let lastTopologyAtMs = Number.NEGATIVE_INFINITY;
  let isRepeatingTopology = false;

  const begin = (): Stream =>
    (stream = {
      id: randomUUID(),
      nextSequence: 1,
      nextRevision: 1,
      lastAttemptedSequence: 0,
      candidate: null,
      topology: null,
      lastSentIdentity: null,
      sendingIdentity: null,
      isRevoked: false,
    });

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

  const sendHello = async ({ id }: Stream) =>
    link.send('control', [encodeHelloPacket(id, readUpdateRateHz())]);

  /** Tells the receiver that the stream has ended; whatever waited to be sent is discarded before. */
  async function sendClear(): Promise<void> {
    link.discard();
    if (!stream || !link.isReady()) return;
    const { id, topology, lastAttemptedSequence } = stream;
    let timer: NodeJS.Timeout | undefined;
    await Promise.race([
      link.send('control', [encodeClearPacket(id, topology?.revision, lastAttemptedSequence)]),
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
    const { key, topology, revision } = candidate;
    const isSent = await link.send('topology', encodeTopologyBatch(topology, own.id, revision));
    if (!isSent || stream !== own || own.candidate !== candidate) return false;
    cache = { key, topology };
    own.topology = { key, revision };
    own.candidate = null;
    lastTopologyAtMs = now();
    return true;
  }

  /** Greets the receiver and gives it the topology that is known; false when another stream has begun meanwhile. */
  async function greet(): Promise<boolean> {
    const own = stream ?? begin();
    await sendHello(own);
    if (stream !== own) return false;
    if (cache) {
      own.candidate = { ...cache, revision: allocateRevision(own) };
      await installCandidate(own);
    }
    return stream === own;
  }

  /** Goes on in a new stream, whose numbers begin anew. */
  async function rotate(): Promise<void> {
    const own = stream;
    await sendClear();
    if (stream !== own) return;
    begin();
    await greet();
  }

  return {
    begin,
    greet,
    sendClear,
    /** Forgets the stream, and what its receiver knew. */
    drop(): void {
      stream = cache = null;
    },
    /** Nobody knows what has arrived: the receiver gets everything once more. */
    doubt(): void {
      if (stream)
        stream.candidate = stream.topology = stream.lastSentIdentity = stream.sendingIdentity = null;
    },
    /** The sound is gone, and with it what the receiver holds. */
    async revoke(onBegun: () => void): Promise<void> {
      const own = stream;
      if (!own || !(own.lastSentIdentity || own.topology || own.candidate)) return;
      own.isRevoked = true;
      own.candidate = cache = null;
      await sendClear();
      if (stream !== own) return;
      const next = begin();
      onBegun();
      await sendHello(next);
    },
    tellRate(): void {
      if (stream) void link.sendLast('control', [encodeHelloPacket(stream.id, readUpdateRateHz())]);
    },
    /** A receiver that came late gets the topology within two seconds. */
    async repeatTopology(): Promise<void> {
      if (!stream?.topology || !cache || isRepeatingTopology) return;
      if (now() - lastTopologyAtMs < TOPOLOGY_RECOVERY_INTERVAL_MS) return;
      isRepeatingTopology = true;
      const messages = encodeTopologyBatch(cache.topology, stream.id, stream.topology.revision);
      if (await link.send('topology', messages)) lastTopologyAtMs = now();
      isRepeatingTopology = false;
    },
    /** Sends a moment, unless the receiver has it; false when it can't be understood without its topology. */
    async send({ identity, state, topologyKey, topology }: StructureMoment): Promise<boolean> {
      if (!stream) return true;
      const known = stream.sendingIdentity ?? stream.lastSentIdentity;
      if (areStructureExportSampleIdentitiesEqual(identity, known)) return true;
      if (stream.nextSequence > counterLimit || stream.nextRevision > counterLimit) await rotate();
      const own: Stream | null = stream;
      if (!own) return true;
      if (own.topology?.key !== topologyKey) {
        const matching = own.candidate?.key === topologyKey ? own.candidate : null;
        const arriving = topology ?? matching?.topology;
        if (!arriving) return false;
        const revision = matching?.revision ?? allocateRevision(own);
        own.candidate = { key: topologyKey, topology: arriving, revision };
        if (!(await installCandidate(own))) return true;
      }
      const installed = own.topology;
      if (stream !== own || installed?.key !== topologyKey) return true;
      const messages = encodeStateWireBatch(state, own.id, allocateSequence(own), installed.revision);
      own.sendingIdentity = identity;
      if (await link.send('state', messages)) own.lastSentIdentity = identity;
      if (own.sendingIdentity === identity) own.sendingIdentity = null;
      return true;
    },
    isOpen: () => stream !== null && !stream.isRevoked,
    readId: () => stream?.id ?? null,
    /** What the page need not send again. */
    readKnown: () => ({
      lastSentSampleIdentity: stream?.sendingIdentity ?? stream?.lastSentIdentity ?? null,
      knownTopologyKey: cache?.key ?? null,
    }),
    getDebugSnapshot: () => ({
      hasCandidateTopology: Boolean(stream?.candidate),
      hasNormalizedTopology: cache !== null,
      hasActiveStreamTopology: Boolean(stream?.topology),
      nextStateSequence: stream?.nextSequence ?? 1,
      nextExportRevision: stream?.nextRevision ?? 1,
    }),
  };
}
