import type { MonitorBacking, MonitorCapabilityTransport } from '@tessel/vexan';
import { readErrorMessage } from '#engine';
import {
  hasCurrentMonitorDeliveryIdentity,
  type ImageLease,
  identifyMonitorProgram,
  MAX_PROGRAM_FRAME_SIZE,
  MONITOR_PROTOCOL_VERSION,
  type MonitorDelivery,
  type MonitorDemand,
  type MonitorImageFrame,
  type MonitorPhase,
  type MonitorRegistration,
  type MonitorState,
  nextUint64,
  normalizeImageLease,
  normalizeMonitorDelivery,
  normalizeMonitorFailure,
  normalizeMonitorProducerFailure,
  normalizeProgramFrame,
  OUTPUT_HELPER_COMMANDS,
  OUTPUT_HELPER_MESSAGE_TYPES,
  type OutputHelperMessage,
  type PixelSize,
  type ProgramFrameDescriptor,
  resolveMonitorHealth,
  resolveMonitorSize,
} from '#shared';
import type { Frame, SharedTextures } from '#shell';
import { createMonitorRetirementLedger } from './monitorRetirementLedger';
import {
  createWindowVisibility,
  type MonitorWindow,
  type WatchWindowVisibility,
  watchWindowVisibility,
} from './windowVisibility';

/** The process whose sessions make pictures. */
export interface ProducerProcess {
  readonly pid?: number | undefined;
}

/** How a host of program pictures reaches the producer, the page, and everybody who wants to know of it. */
export interface ProgramMonitorHostOptions<Child extends ProducerProcess> {
  /** Only the main frame of this window may register. */
  readonly getMainWindow: () => MonitorWindow | null;
  readonly sharedTextureApi: SharedTextures | null;
  readonly openTransport: (options: {
    readonly helperPid: number;
  }) => MonitorCapabilityTransport | Promise<MonitorCapabilityTransport>;
  readonly invokeProducer: (child: Child, command: ProducerCommand, payload: unknown) => Promise<unknown>;
  readonly notifyProducer: (child: Child, message: OutputHelperMessage<'programMonitorRelease'>) => void;
  readonly resolveImageSize?: (program: PixelSize, demand: PixelSize) => PixelSize | null;
  readonly onState: (state: MonitorState) => void;
  readonly now?: () => number;
  readonly watchWindowVisibility?: WatchWindowVisibility;
}

export type ProducerCommand = (typeof OUTPUT_HELPER_COMMANDS)[
  | 'configureProgramMonitor'
  | 'activateProgramMonitor'
  | 'deactivateProgramMonitor'];

/**
 * Brings the program's pictures to one page: the newest one, in the size that the page shows, and only while somebody
 * sees it. What comes late, for an earlier wish, changes nothing. Refused operations answer false or null.
 */
export interface ProgramMonitorHost<Child extends ProducerProcess> {
  registerConsumer(
    frame: Frame,
    request?: { readonly recover?: unknown; readonly consumerEpoch?: unknown },
  ): MonitorRegistration | null;
  /** Settles once the host has acted on it. */
  setDemand(frame: Frame, demand: unknown): Promise<boolean>;
  unregisterConsumer(frame: Frame, consumerEpoch: unknown): boolean;
  producerReady(child: Child, program: unknown): boolean;
  producerStopped(child: Child, identity: unknown): boolean;
  producerExited(child: Child): void;
  producerError(child: Child, failure: unknown): boolean;
  /** False: the picture went straight back. */
  receiveFrame(child: Child, frame: unknown): boolean;
  notePresented(frame: Frame, delivery: unknown): boolean;
  noteFailure(frame: Frame, report: unknown): boolean;
  getState(): MonitorState;
  dispose(): void;
}

/** A producer's backing, which goes back the way it came. */
interface HeldBacking extends Omit<MonitorBacking, 'nativeId'> {
  readonly nativeId: { readonly transport: MonitorCapabilityTransport; readonly id: string };
}

interface Producer<Child> {
  readonly child: Child;
  readonly sessionId: string;
  readonly producerEpoch: string;
  program: ProgramFrameDescriptor;
  programSize: PixelSize;
  live: boolean;
  stopped: boolean;
  retired: boolean;
  receiverRecoveries: number;
  readonly entries: Set<Generation<Child>>;
  transport: MonitorCapabilityTransport | null;
}

interface Consumer {
  readonly frame: Frame;
  readonly epoch: string;
  readonly recoveries: number;
  forceGeneration: boolean;
  watermark: { readonly frameSequence: bigint; readonly imageEpoch: string; readonly leaseId: bigint } | null;
  active: boolean;
  /** After a failure, until the producer has been activated again. */
  paused: boolean;
  pauseVersion: number;
  reads: number;
}

/** Three backings of one size, from the reservation on. */
interface Generation<Child> extends PixelSize {
  readonly id: string;
  readonly owner: Producer<Child>;
  readonly backings: Map<string, HeldBacking>;
  imageEpoch: string | null;
  retiring: boolean;
  transport: MonitorCapabilityTransport | null;
}

/** What the host was about when it began something that takes time. */
interface Intent<Child> {
  readonly producer: Producer<Child> | null;
  readonly consumer: Consumer | null;
  readonly deliveryEpoch: string;
}

interface Demand extends PixelSize {
  readonly visible: boolean;
  readonly recover: boolean;
}

const COLOR_SPACE = { primaries: 'bt709', transfer: 'srgb', matrix: 'rgb', range: 'full' } as const;

export function createProgramMonitorHost<Child extends ProducerProcess>(
  options: ProgramMonitorHostOptions<Child>,
): ProgramMonitorHost<Child> {
  const { getMainWindow, sharedTextureApi, invokeProducer, notifyProducer, onState } = options;
  const resolveImageSize = options.resolveImageSize ?? resolveMonitorSize;
  const now = options.now ?? (() => performance.now());

  const ledger = createMonitorRetirementLedger<Producer<Child>, Consumer, HeldBacking['nativeId']>({
    releaseBacking: ({ transport, id }) => transport.release(id),
  });
  const producers = new Set<Producer<Child>>();
  const consumers = new Map<string, Consumer>();
  const exited = new WeakSet<Child>();
  const stoppedPairs = new WeakMap<Child, Set<string>>();

  let producer: Producer<Child> | null = null;
  let consumer: Consumer | null = null;
  let demand: Demand | null = null;
  let generation: Generation<Child> | null = null;

  let lastConsumerEpoch = 0n;
  let deliveryEpoch = 0n;
  let isExhausted = false;
  let deliveryActive = false;
  let disposed = false;

  let phase: MonitorPhase = 'hidden';
  let error: string | null = null;
  let lastPresentedAt: number | null = null;
  let lastPresentedFrame: MonitorDelivery | null = null;
  let presentedFrameCount = 0;
  let lastPublished = '';

  let reconciling: Promise<void> | null = null;
  let isReconcileDue = false;
  /** Waits for a place that earlier generations still hold. */
  let resourceWait: Intent<Child> | null = null;
  let isSending = false;
  let heldImage: { readonly from: Producer<Child>; readonly frame: MonitorImageFrame } | null = null;

  const visibility = createWindowVisibility({
    getWindow: getMainWindow,
    watch: options.watchWindowVisibility ?? watchWindowVisibility,
    onChange() {
      if (disposed) return;
      advanceDelivery();
      if (!visibility.isVisible()) {
        deactivate();
        publish('hidden');
      } else if (consumer && demand) reconcile();
    },
  });

  // ------------------------------------------------------------------------------------------ what is wanted and told

  const intentNow = (): Intent<Child> => ({ producer, consumer, deliveryEpoch: String(deliveryEpoch) });
  const isCurrent = (intent: Intent<Child> | null) =>
    intent !== null &&
    !disposed &&
    !isExhausted &&
    intent.consumer !== null &&
    intent.producer === producer &&
    intent.consumer === consumer &&
    intent.deliveryEpoch === String(deliveryEpoch);

  function advanceDelivery() {
    const next = nextUint64(deliveryEpoch);
    if (next === null) isExhausted = true;
    else deliveryEpoch = next;
    deliveryActive = false;
    resourceWait = null;
    lastPresentedAt = null;
  }

  function resetPresentation() {
    lastPresentedAt = lastPresentedFrame = null;
    presentedFrameCount = 0;
  }

  const getState = (): MonitorState => ({
    phase: resolveMonitorHealth({ phase, now: now(), completedAt: lastPresentedAt }),
    deliveryEpoch: String(deliveryEpoch),
    deliveryActive,
    error,
    lastPresentedAt,
    lastPresentedFrame,
    presentedFrameCount,
    windowVisible: visibility.isVisible(),
    consumerEpoch: consumer?.epoch ?? null,
    program: producer?.program ?? null,
    width: generation?.width ?? null,
    height: generation?.height ?? null,
    resources: ledger.snapshot(),
    nativeTransports: [...producers].flatMap(({ sessionId, producerEpoch, transport }) =>
      transport ? [{ sessionId, producerEpoch, ...transport.getStats() }] : [],
    ),
  });

  function publish(nextPhase: MonitorPhase, nextError: string | null = null) {
    phase = nextPhase;
    error = nextError;
    const key = JSON.stringify([
      phase,
      error,
      String(deliveryEpoch),
      consumer?.epoch,
      producer?.program.resourceEpoch,
      generation?.imageEpoch,
      deliveryActive,
    ]);
    if (key === lastPublished) return;
    lastPublished = key;
    onState(getState());
  }

  // -------------------------------------------------------------------------------------------- the producer's pictures

  function releaseToProducer({ live, child }: Producer<Child>, lease: ImageLease) {
    if (live) notifyProducer(child, { type: OUTPUT_HELPER_MESSAGE_TYPES.programMonitorRelease, lease });
  }

  /** Settles with true once the producer sends nothing more. */
  async function deactivate(forConsumer = consumer): Promise<boolean> {
    deliveryActive = false;
    if (heldImage) releaseToProducer(heldImage.from, heldImage.frame);
    heldImage = null;
    if (!producer?.live) return false;
    const { child, sessionId, producerEpoch } = producer;
    const identity = { sessionId, producerEpoch, consumerEpoch: forConsumer?.epoch ?? null };
    try {
      return (
        (await invokeProducer(child, OUTPUT_HELPER_COMMANDS.deactivateProgramMonitor, identity)) === true
      );
    } catch {
      return false;
    }
  }

  function fail(intent: Intent<Child>, failure: unknown) {
    if (!isCurrent(intent)) return;
    resourceWait = null;
    consumer!.paused = true;
    consumer!.pauseVersion += 1;
    deactivate();
    publish('unavailable', readErrorMessage(failure));
  }

  function matchesDemand(candidate: Generation<Child> | null): candidate is Generation<Child> {
    if (!candidate || candidate.retiring || candidate.owner !== producer || !demand || demand.recover)
      return false;
    const size = resolveImageSize(producer.programSize, demand);
    return size !== null && size.width === candidate.width && size.height === candidate.height;
  }

  function retire(candidate: Generation<Child>) {
    candidate.retiring = true;
    ledger.retire(candidate.id, candidate.owner);
    if (candidate.owner.stopped) ledger.confirmProducerDone(candidate.id, candidate.owner);
  }

  function closeTransport(owner: Producer<Child>) {
    owner.transport?.close();
    owner.transport = null;
  }

  /** Forgets what has left the ledger, and goes on where a place was awaited. */
  function collectOwners() {
    const ids = new Set(ledger.snapshot().generations.map(({ id }) => id));
    for (const owner of producers) {
      for (const entry of owner.entries) if (!ids.has(entry.id)) owner.entries.delete(entry);
      if ((!owner.live || owner.stopped) && owner.entries.size === 0) producers.delete(owner);
    }
    if (!isCurrent(resourceWait) || !ledger.hasCapacity() || consumer!.paused) return;
    if (!demand?.visible || !visibility.isVisible()) return;
    resourceWait = null;
    reconcile();
  }

  async function activate(chosen: Generation<Child>) {
    const asked = consumer;
    const { owner, imageEpoch } = chosen;
    if (!asked || !owner.live || disposed || chosen !== generation || !matchesDemand(chosen)) return;
    const intent = intentNow();
    const { pauseVersion } = asked;
    const accepted = await invokeProducer(owner.child, OUTPUT_HELPER_COMMANDS.activateProgramMonitor, {
      sessionId: owner.sessionId,
      producerEpoch: owner.producerEpoch,
      imageEpoch,
      consumerEpoch: asked.epoch,
      deliveryEpoch: intent.deliveryEpoch,
    });
    if (accepted !== true) throw new Error('Preview activation was rejected.');
    if (!isCurrent(intent) || chosen !== generation || !matchesDemand(chosen)) return;
    if (asked.pauseVersion !== pauseVersion) return;
    asked.paused = false;
    deliveryActive = true;
    publish('waiting');
  }

  /** Has the producer make pictures of another size, and takes them over. */
  async function makeGeneration(entry: Generation<Child>, intent: Intent<Child>, recover: boolean) {
    const { id, owner, width, height } = entry;
    const isWanted = () => isCurrent(intent) && owner.live;
    let isConfiguring = false;
    const giveUp = () => {
      ledger.confirmNoAllocation(id, owner);
      owner.entries.delete(entry);
    };
    try {
      if (!owner.transport) {
        const opened = await options.openTransport({ helperPid: owner.child.pid! });
        if (disposed || !owner.live || owner.stopped || owner.retired) {
          opened.close();
          return giveUp();
        }
        owner.transport = opened;
      }
      if (!isWanted()) return giveUp();
      const { transport } = owner;
      ledger.markRequested(id, owner);
      entry.transport = transport;
      isConfiguring = true;
      const result = await invokeProducer(owner.child, OUTPUT_HELPER_COMMANDS.configureProgramMonitor, {
        sessionId: owner.sessionId,
        producerEpoch: owner.producerEpoch,
        protocolVersion: MONITOR_PROTOCOL_VERSION,
        reservationId: id,
        width,
        height,
        channel: transport.channel,
        token: transport.token,
        forceNewGeneration: recover,
      });
      isConfiguring = false;
      if ((result ?? null) === null) return giveUp();

      // The answer says that the producer has let go of what it made before.
      const previous = generation;
      generation = null;
      if (previous) {
        retire(previous);
        if (previous.owner === owner) ledger.confirmProducerDone(previous.id, owner);
      }
      const backings = transport
        .adopt(result)
        .map((backing): HeldBacking => ({ ...backing, nativeId: { transport, id: backing.nativeId } }));
      const { imageEpoch } = result as { imageEpoch: string };
      if (!ledger.register(id, owner, { imageEpoch, backings })) {
        for (const { nativeId } of backings) transport.release(nativeId.id);
        throw new Error('Monitor backing registration rejected');
      }
      entry.imageEpoch = imageEpoch;
      for (const backing of backings) entry.backings.set(backing.allocationId, backing);
      if (!isWanted()) {
        retire(entry);
        ledger.confirmProducerDone(id, owner);
        return;
      }
      generation = entry;
      demand = { ...demand!, recover: false };
      consumer!.forceGeneration = false;
      publish('waiting');
      await activate(entry);
    } catch (failure) {
      retire(entry);
      if (entry.imageEpoch === null) {
        entry.transport?.close();
        if (owner.transport === entry.transport) owner.transport = null;
        if (!isConfiguring) ledger.confirmNoAllocation(id, owner);
      }
      throw failure;
    } finally {
      collectOwners();
    }
  }

  /**
   * Pictures of a helper that died without a word keep their place for good. Where none is left, the current ones make
   * room themselves, or a new size would never come.
   */
  async function makeRoom() {
    const held = new Map(ledger.snapshot().generations.map((one) => [one.id, one]));
    const isRoomComing = [...producers].some(({ live, entries }) =>
      [...entries].some(({ id, retiring }) => retiring && (live || held.get(id)?.producerDone)),
    );
    const given = generation;
    if (isRoomComing || !given || given.owner !== producer) return isRoomComing;
    generation = null;
    retire(given);
    if (await deactivate()) ledger.confirmProducerDone(given.id, given.owner);
    return true;
  }

  async function act(intent: Intent<Child>) {
    resourceWait = null;
    const show = (next: MonitorPhase, reason: string | null = null) => {
      deactivate();
      publish(next, reason);
    };
    if (isExhausted) return show('unavailable', 'Preview delivery identity exhausted.');
    if (disposed || !consumer || !demand?.visible || !visibility.isVisible()) return show('hidden');
    const owner = producer;
    if (!owner?.live) return publish('waiting');
    if (!sharedTextureApi) return publish('unavailable', 'GPU preview is unavailable in this runtime.');
    const size = resolveImageSize(owner.programSize, demand);
    if (!size) return show('hidden');
    if (generation && matchesDemand(generation)) return activate(generation);

    let reservation = ledger.reserve({ owner, ...size });
    if (!reservation) {
      const isRoomComing = await makeRoom();
      if (!isCurrent(intent)) return;
      reservation = ledger.reserve({ owner, ...size });
      if (!reservation) {
        resourceWait = intent;
        if (isRoomComing) show('waiting-resources');
        else show('unavailable', 'Preview resources remain quarantined.');
        return;
      }
    }
    const entry: Generation<Child> = {
      ...reservation,
      owner,
      backings: new Map(),
      imageEpoch: null,
      retiring: false,
      transport: null,
    };
    owner.entries.add(entry);
    await makeGeneration(entry, intent, demand.recover);
  }

  /** One at a time; whatever is asked for meanwhile is done by one more afterwards. */
  function reconcile(): Promise<void> {
    if (reconciling) {
      isReconcileDue = true;
      return reconciling;
    }
    const intent = intentNow();
    reconciling = act(intent)
      .catch((failure) => fail(intent, failure))
      .finally(() => {
        reconciling = null;
        if (isReconcileDue) {
          isReconcileDue = false;
          reconcile();
        }
      });
    return reconciling;
  }

  // ------------------------------------------------------------------------------------------- pictures on their way

  function completeRead(from: Producer<Child>, reader: Consumer, lease: ImageLease) {
    ledger.settleCompletedRead(lease, reader);
    releaseToProducer(from, lease);
    reader.reads -= 1;
    if (!reader.active && reader.reads === 0) consumers.delete(reader.epoch);
    collectOwners();
  }

  async function send(from: Producer<Child>, frame: MonitorImageFrame) {
    const [target, reader, intent] = [generation, consumer, intentNow()];
    const lease = normalizeImageLease(frame, from.programSize);
    const isWanted =
      lease !== null &&
      isCurrent(intent) &&
      from === producer &&
      from.live &&
      demand?.visible &&
      visibility.isVisible() &&
      !reader!.paused &&
      !resourceWait &&
      matchesDemand(target) &&
      lease.program.resourceEpoch === from.program.resourceEpoch &&
      ledger.admit(target.id, from, lease, frame.allocationId, reader!);
    if (!isWanted) return releaseToProducer(from, frame);

    reader!.reads += 1;
    const { handle, width, height } = target!.backings.get(frame.allocationId)!;
    let isComplete = false;
    const complete = () => {
      if (!isComplete) completeRead(from, reader!, lease);
      isComplete = true;
    };
    const failCurrent = (failure: unknown) => {
      if (target === generation) fail(intent, failure);
    };
    let imported: ReturnType<SharedTextures['importSharedTexture']>;
    try {
      imported = sharedTextureApi!.importSharedTexture({
        handle,
        pixelFormat: 'bgra',
        codedSize: { width, height },
        colorSpace: COLOR_SPACE,
        allReferencesReleased: complete,
      });
    } catch (failure) {
      complete();
      return failCurrent(failure);
    }
    try {
      const delivery: MonitorDelivery = { ...lease, deliveryEpoch: intent.deliveryEpoch };
      await sharedTextureApi!.sendSharedTexture(reader!.frame, imported, delivery);
    } catch (failure) {
      ledger.quarantineRead(lease, reader!);
      failCurrent(failure);
    } finally {
      imported.release();
    }
  }

  async function sendNewest(from: Producer<Child>, frame: MonitorImageFrame) {
    isSending = true;
    await send(from, frame);
    isSending = false;
    const next = heldImage;
    heldImage = null;
    if (next) sendNewest(next.from, next.frame);
  }

  // ------------------------------------------------------------------------------------------ consumers and producers

  function dropConsumer(dropped: Consumer) {
    ledger.deactivateConsumer(dropped);
    dropped.active = false;
    if (dropped.reads === 0) consumers.delete(dropped.epoch);
  }

  /** A page whose GPU was lost may come back once while a producer lasts. */
  function countRecovery(frame: Frame, epoch: unknown): number | null {
    if (consumer?.frame !== frame || consumer.epoch !== epoch) return null;
    const recoveries = producer ? producer.receiverRecoveries : consumer.recoveries;
    if (recoveries > 0) return null;
    if (producer) producer.receiverRecoveries = 1;
    return consumer.recoveries + 1;
  }

  const findProducer = (child: Child, value: unknown) => {
    const { sessionId, producerEpoch } = (value ?? {}) as Partial<Producer<Child>>;
    return [...producers].find(
      (known) =>
        known.child === child && known.sessionId === sessionId && known.producerEpoch === producerEpoch,
    );
  };
  const pairOf = ({ sessionId, producerEpoch }: { sessionId: string; producerEpoch: string }) =>
    `${sessionId}|${producerEpoch}`;

  function loseProducer() {
    producer = generation = null;
    resetPresentation();
    advanceDelivery();
  }

  return {
    registerConsumer(frame, { recover = false, consumerEpoch } = {}) {
      const window = getMainWindow();
      if (disposed || !window || frame !== window.page.mainFrame) return null;
      const recoveries = recover === true ? countRecovery(frame, consumerEpoch) : 0;
      if (recoveries === null) return null;
      visibility.follow(window);
      const previous = consumer;
      if (previous) {
        deactivate(previous);
        dropConsumer(previous);
      }
      const epoch = nextUint64(lastConsumerEpoch);
      if (epoch === null) return null;
      lastConsumerEpoch = epoch;
      consumer = {
        frame,
        epoch: String(epoch),
        recoveries,
        forceGeneration: recover === true,
        watermark: null,
        active: true,
        paused: false,
        pauseVersion: 0,
        reads: 0,
      };
      consumers.set(consumer.epoch, consumer);
      ledger.activateConsumer(consumer);
      resetPresentation();
      demand = null;
      advanceDelivery();
      publish('hidden');
      return { consumerEpoch: consumer.epoch, protocolVersion: MONITOR_PROTOCOL_VERSION };
    },

    async setDemand(frame, value) {
      const wanted = (value ?? {}) as Partial<MonitorDemand>;
      if (!consumer || consumer.frame !== frame || consumer.epoch !== wanted.consumerEpoch) return false;
      const { width = 0, height = 0 } = wanted;
      const next: Demand = {
        width,
        height,
        visible: wanted.visible === true,
        recover: consumer.forceGeneration,
      };
      const isSame =
        demand?.width === width &&
        demand.height === height &&
        demand.visible === next.visible &&
        demand.recover === next.recover;
      if (isSame) {
        await reconciling;
        return true;
      }
      demand = next;
      advanceDelivery();
      await reconcile();
      return true;
    },

    unregisterConsumer(frame, epoch) {
      if (!consumer || consumer.frame !== frame || consumer.epoch !== epoch) return false;
      const dropped = consumer;
      deactivate(dropped);
      dropConsumer(dropped);
      consumer = demand = null;
      visibility.follow(null);
      resetPresentation();
      advanceDelivery();
      publish('hidden');
      return true;
    },

    producerReady(child, descriptor) {
      const program = normalizeProgramFrame(descriptor, MAX_PROGRAM_FRAME_SIZE);
      if (!program || disposed || exited.has(child) || stoppedPairs.get(child)?.has(pairOf(program)))
        return false;
      const { sessionId, producerEpoch, width, height } = program;
      const known = findProducer(child, program);
      if (known && (known.stopped || known.retired || !known.live)) return false;
      if (known) {
        const age = BigInt(program.resourceEpoch) - BigInt(known.program.resourceEpoch);
        if (age < 0n) return false;
        if (age === 0n && known === producer) return true;
      }
      const next: Producer<Child> = known ?? {
        child,
        sessionId,
        producerEpoch,
        program,
        programSize: { width, height },
        live: true,
        stopped: false,
        retired: false,
        receiverRecoveries: 0,
        entries: new Set(),
        transport: null,
      };
      producers.add(next);
      if (producer && producer !== next) {
        producer.retired = true;
        producer.entries.forEach(retire);
      }
      next.program = program;
      next.programSize = { width, height };
      producer = next;
      if (consumer) consumer.watermark = null;
      resetPresentation();
      advanceDelivery();
      if (consumer && demand) reconcile();
      return true;
    },

    producerStopped(child, identity) {
      const stopped = findProducer(child, identity);
      if (!stopped) return false;
      stopped.stopped = true;
      stoppedPairs.set(child, (stoppedPairs.get(child) ?? new Set()).add(pairOf(stopped)));
      closeTransport(stopped);
      for (const entry of stopped.entries) {
        retire(entry);
        if (entry.imageEpoch === null) ledger.confirmNoAllocation(entry.id, stopped);
      }
      if (stopped === producer) {
        loseProducer();
        publish(demand?.visible ? 'waiting' : 'hidden');
      }
      collectOwners();
      return true;
    },

    producerExited(child) {
      exited.add(child);
      for (const lost of producers) {
        if (lost.child !== child) continue;
        lost.live = false;
        closeTransport(lost);
        lost.entries.forEach(retire);
      }
      if (producer?.child !== child) return;
      loseProducer();
      publish('unavailable', 'Output helper disconnected.');
    },

    producerError(child, value) {
      const failure = normalizeMonitorProducerFailure(value);
      const isOurs =
        failure !== null &&
        producer?.child === child &&
        findProducer(child, failure) === producer &&
        failure.imageEpoch === generation?.imageEpoch &&
        hasCurrentMonitorDeliveryIdentity(failure, {
          consumerEpoch: consumer?.epoch ?? null,
          deliveryEpoch: String(deliveryEpoch),
        });
      if (isOurs) fail(intentNow(), failure.error);
      return isOurs;
    },

    receiveFrame(child, value) {
      const frame = value as MonitorImageFrame;
      const from = findProducer(child, frame?.program);
      if (!from) {
        notifyProducer(child, { type: OUTPUT_HELPER_MESSAGE_TYPES.programMonitorRelease, lease: frame });
        return false;
      }
      if (!isSending) sendNewest(from, frame);
      else {
        if (heldImage) releaseToProducer(heldImage.from, heldImage.frame);
        heldImage = { from, frame };
      }
      return true;
    },

    notePresented(frame, value) {
      const delivery = normalizeMonitorDelivery(value);
      if (!delivery || !consumer || consumer.paused || consumer.frame !== frame || !producer) return false;
      if (!demand?.visible || !visibility.isVisible() || resourceWait || !matchesDemand(generation))
        return false;
      const current = { consumerEpoch: consumer.epoch, deliveryEpoch: String(deliveryEpoch) };
      if (!hasCurrentMonitorDeliveryIdentity(delivery, current)) return false;
      if (identifyMonitorProgram(delivery.program) !== identifyMonitorProgram(producer.program)) return false;
      if (delivery.imageEpoch !== generation.imageEpoch) return false;
      const { imageEpoch } = delivery;
      const frameSequence = BigInt(delivery.program.frameSequence);
      const leaseId = BigInt(delivery.leaseId);
      const { watermark } = consumer;
      if (watermark && frameSequence < watermark.frameSequence) return false;
      if (watermark?.imageEpoch === imageEpoch && leaseId <= watermark.leaseId) return false;
      consumer.watermark = { frameSequence, imageEpoch, leaseId };
      lastPresentedAt = now();
      lastPresentedFrame = delivery;
      presentedFrameCount += 1;
      publish('presenting');
      return true;
    },

    noteFailure(frame, value) {
      const report = normalizeMonitorFailure(value);
      const reporter = report && consumers.get(report.consumerEpoch);
      if (!reporter || reporter.frame !== frame) return false;
      const { lease, unconfirmed, deliveryEpoch: reported } = report;
      if (unconfirmed && !ledger.quarantineRead(lease!, reporter)) return false;
      const isOfCurrent =
        !lease ||
        (identifyMonitorProgram(lease.program) === identifyMonitorProgram(producer?.program) &&
          lease.imageEpoch === generation?.imageEpoch);
      if (reporter === consumer && isOfCurrent)
        fail({ ...intentNow(), deliveryEpoch: reported }, report.error);
      return true;
    },

    getState,

    dispose() {
      if (disposed) return;
      visibility.follow(null);
      advanceDelivery();
      deactivate();
      disposed = true;
      for (const owner of producers) {
        closeTransport(owner);
        owner.entries.forEach(retire);
      }
      if (consumer) dropConsumer(consumer);
      consumer = demand = producer = generation = null;
    },
  };
}
