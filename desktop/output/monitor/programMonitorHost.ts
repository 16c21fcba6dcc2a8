import {
  identifyMonitorProgram,
  MAX_PROGRAM_FRAME_SIZE,
  MONITOR_PROTOCOL_VERSION,
  type MonitorDemand,
  type MonitorImageFrame,
  type MonitorRegistration,
  type MonitorState,
  nextUint64,
  normalizeMonitorDelivery,
  normalizeMonitorFailure,
  normalizeMonitorProducerFailure,
  normalizeProgramFrame,
  OUTPUT_HELPER_MESSAGE_TYPES,
  type OutputHelperMessage,
  type PixelSize,
  resolveMonitorSize,
} from '#shared';
import type { Frame, SharedTextures } from '#shell';
import {
  createMonitorHostState,
  type MonitorConsumer,
  type MonitorProducer,
  type ProducerProcess,
} from './monitorHostState';
import { createMonitorImageSender, type MonitorImageSender } from './monitorImageSender';
import { createMonitorReconciler, type MonitorReconcilerOptions } from './monitorReconciler';
import {
  createWindowVisibility,
  type MonitorWindow,
  type WatchWindowVisibility,
  watchWindowVisibility,
} from './windowVisibility';

/** How a host of program pictures reaches the producer, the page, and everybody who wants to know of it. */
export interface ProgramMonitorHostOptions<Child extends ProducerProcess>
  extends Pick<MonitorReconcilerOptions<Child>, 'openTransport' | 'invokeProducer'> {
  /** Only the main frame of this window may register. */
  readonly getMainWindow: () => MonitorWindow | null;
  readonly sharedTextureApi: SharedTextures | null;
  readonly notifyProducer: (child: Child, message: OutputHelperMessage<'programMonitorRelease'>) => void;
  readonly resolveImageSize?: (program: PixelSize, demand: PixelSize) => PixelSize | null;
  readonly onState: (state: MonitorState) => void;
  readonly now?: () => number;
  readonly watchWindowVisibility?: WatchWindowVisibility;
}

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

/** Names a session within its process. */
const pairOf = ({ sessionId, producerEpoch }: { sessionId: string; producerEpoch: string }) =>
  `${sessionId}|${producerEpoch}`;

export function createProgramMonitorHost<Child extends ProducerProcess>(
  options: ProgramMonitorHostOptions<Child>,
): ProgramMonitorHost<Child> {
  const { getMainWindow, sharedTextureApi, notifyProducer } = options;
  const consumers = new Map<string, MonitorConsumer>();
  const exited = new WeakSet<Child>();
  /** Sessions that have ended: a late word of theirs must not bring them back. */
  const stoppedPairs = new WeakMap<Child, Set<string>>();
  let lastConsumerEpoch = 0n;

  const visibility = createWindowVisibility({
    getWindow: getMainWindow,
    watch: options.watchWindowVisibility ?? watchWindowVisibility,
    onChange() {
      if (state.disposed) return;
      state.advanceDelivery();
      if (!visibility.isVisible()) {
        deactivate();
        state.publish('hidden');
      } else if (state.consumer && state.demand) reconcile();
    },
  });
  const state = createMonitorHostState<Child>({
    resolveImageSize: options.resolveImageSize ?? resolveMonitorSize,
    isWindowVisible: visibility.isVisible,
    now: options.now ?? (() => performance.now()),
    onState: options.onState,
  });
  const reconciler = createMonitorReconciler<Child>({
    state,
    isWindowVisible: visibility.isVisible,
    canShow: sharedTextureApi !== null,
    openTransport: options.openTransport,
    invokeProducer: options.invokeProducer,
    dropHeldImage: () => images.dropHeld(),
  });
  const { reconcile, deactivate, retire } = reconciler;
  const images: MonitorImageSender<Child> = createMonitorImageSender({
    state,
    isWindowVisible: visibility.isVisible,
    sharedTextureApi,
    reconciler,
    release({ live, child }, lease) {
      if (live) notifyProducer(child, { type: OUTPUT_HELPER_MESSAGE_TYPES.programMonitorRelease, lease });
    },
    onReaderGone: ({ epoch }) => consumers.delete(epoch),
  });

  function dropConsumer(dropped: MonitorConsumer) {
    state.ledger.deactivateConsumer(dropped);
    dropped.active = false;
    if (dropped.reads === 0) consumers.delete(dropped.epoch);
  }

  /** A page whose GPU was lost may come back once while a producer lasts. */
  function countRecovery(frame: Frame, epoch: unknown): number | null {
    const { consumer, producer } = state;
    if (consumer?.frame !== frame || consumer.epoch !== epoch) return null;
    if ((producer ? producer.receiverRecoveries : consumer.recoveries) > 0) return null;
    if (producer) producer.receiverRecoveries = 1;
    return consumer.recoveries + 1;
  }

  const findProducer = (child: Child, value: unknown) => {
    const { sessionId, producerEpoch } = (value ?? {}) as Partial<MonitorProducer<Child>>;
    return [...state.producers].find(
      (known) =>
        known.child === child && known.sessionId === sessionId && known.producerEpoch === producerEpoch,
    );
  };

  /** Its pictures are wanted no more, and nobody will ask it for any. */
  function letGo(producer: MonitorProducer<Child>) {
    producer.transport?.close();
    producer.transport = null;
    producer.generations.forEach(retire);
  }

  function loseProducer() {
    state.producer = state.generation = null;
    state.resetPresentation();
    state.advanceDelivery();
  }

  return {
    registerConsumer(frame, { recover = false, consumerEpoch } = {}) {
      const window = getMainWindow();
      if (state.disposed || !window || frame !== window.page.mainFrame) return null;
      const recoveries = recover === true ? countRecovery(frame, consumerEpoch) : 0;
      if (recoveries === null) return null;
      visibility.follow(window);
      if (state.consumer) {
        deactivate();
        dropConsumer(state.consumer);
      }
      const next = nextUint64(lastConsumerEpoch);
      if (next === null) return null;
      lastConsumerEpoch = next;
      const epoch = String(next);
      const consumer: MonitorConsumer = {
        frame,
        epoch,
        recoveries,
        forceGeneration: recover === true,
        watermark: null,
        active: true,
        paused: false,
        pauseVersion: 0,
        reads: 0,
      };
      consumers.set(epoch, consumer);
      state.ledger.activateConsumer(consumer);
      state.consumer = consumer;
      state.demand = null;
      state.resetPresentation();
      state.advanceDelivery();
      state.publish('hidden');
      return { consumerEpoch: epoch, protocolVersion: MONITOR_PROTOCOL_VERSION };
    },

    async setDemand(frame, value) {
      const { consumer, demand } = state;
      const { width = 0, height = 0, visible, consumerEpoch } = (value ?? {}) as Partial<MonitorDemand>;
      if (!consumer || consumer.frame !== frame || consumer.epoch !== consumerEpoch) return false;
      const next = { width, height, visible: visible === true, recover: consumer.forceGeneration };
      const isSame =
        demand?.width === width &&
        demand.height === height &&
        demand.visible === next.visible &&
        demand.recover === next.recover;
      if (isSame) await reconciler.whenIdle();
      else {
        state.demand = next;
        state.advanceDelivery();
        await reconcile();
      }
      return true;
    },

    unregisterConsumer(frame, epoch) {
      const { consumer } = state;
      if (!consumer || consumer.frame !== frame || consumer.epoch !== epoch) return false;
      deactivate();
      dropConsumer(consumer);
      state.consumer = state.demand = null;
      visibility.follow(null);
      state.resetPresentation();
      state.advanceDelivery();
      state.publish('hidden');
      return true;
    },

    producerReady(child, descriptor) {
      const program = normalizeProgramFrame(descriptor, MAX_PROGRAM_FRAME_SIZE);
      if (!program || state.disposed || exited.has(child)) return false;
      if (stoppedPairs.get(child)?.has(pairOf(program))) return false;
      const known = findProducer(child, program);
      if (known) {
        if (known.stopped || known.retired || !known.live) return false;
        const age = BigInt(program.resourceEpoch) - BigInt(known.program.resourceEpoch);
        if (age < 0n) return false;
        if (age === 0n && known === state.producer) return true;
      }
      const { sessionId, producerEpoch, width, height } = program;
      const programSize = { width, height };
      const next: MonitorProducer<Child> = known ?? {
        child,
        sessionId,
        producerEpoch,
        program,
        programSize,
        live: true,
        stopped: false,
        retired: false,
        receiverRecoveries: 0,
        generations: new Set(),
        transport: null,
      };
      Object.assign(next, { program, programSize });
      state.producers.add(next);
      const previous = state.producer;
      if (previous && previous !== next) {
        previous.retired = true;
        previous.generations.forEach(retire);
      }
      state.producer = next;
      if (state.consumer) state.consumer.watermark = null;
      state.resetPresentation();
      state.advanceDelivery();
      if (state.consumer && state.demand) reconcile();
      return true;
    },

    producerStopped(child, identity) {
      const stopped = findProducer(child, identity);
      if (!stopped) return false;
      stopped.stopped = true;
      stoppedPairs.set(child, (stoppedPairs.get(child) ?? new Set()).add(pairOf(stopped)));
      letGo(stopped);
      for (const { id, imageEpoch } of stopped.generations)
        if (imageEpoch === null) state.ledger.confirmNoAllocation(id, stopped);
      if (stopped === state.producer) {
        loseProducer();
        state.publish(state.demand?.visible ? 'waiting' : 'hidden');
      }
      reconciler.collect();
      return true;
    },

    producerExited(child) {
      exited.add(child);
      for (const lost of state.producers) {
        if (lost.child !== child) continue;
        lost.live = false;
        letGo(lost);
      }
      if (state.producer?.child !== child) return;
      loseProducer();
      state.publish('unavailable', 'Output helper disconnected.');
    },

    producerError(child, value) {
      const failure = normalizeMonitorProducerFailure(value);
      const isOfCurrent =
        failure !== null &&
        state.producer !== null &&
        findProducer(child, failure) === state.producer &&
        failure.imageEpoch === state.generation?.imageEpoch &&
        state.isCurrentDelivery(failure);
      if (isOfCurrent) reconciler.fail(state.getIntent(), failure.error);
      return isOfCurrent;
    },

    receiveFrame(child, value) {
      const frame = value as MonitorImageFrame;
      const from = findProducer(child, frame?.program);
      if (from) images.send(from, frame);
      else notifyProducer(child, { type: OUTPUT_HELPER_MESSAGE_TYPES.programMonitorRelease, lease: frame });
      return from !== undefined;
    },

    notePresented(frame, value) {
      const { consumer, producer, demand, generation } = state;
      const delivery = normalizeMonitorDelivery(value);
      if (!delivery || !consumer || consumer.paused || consumer.frame !== frame || !producer) return false;
      if (!demand?.visible || !visibility.isVisible() || state.resourceWait) return false;
      if (!state.matchesDemand(generation) || !state.isCurrentDelivery(delivery)) return false;
      if (identifyMonitorProgram(delivery.program) !== identifyMonitorProgram(producer.program)) return false;
      if (delivery.imageEpoch !== generation.imageEpoch) return false;
      const { imageEpoch } = delivery;
      const frameSequence = BigInt(delivery.program.frameSequence);
      const leaseId = BigInt(delivery.leaseId);
      const { watermark } = consumer;
      if (watermark && frameSequence < watermark.frameSequence) return false;
      if (watermark?.imageEpoch === imageEpoch && leaseId <= watermark.leaseId) return false;
      consumer.watermark = { frameSequence, imageEpoch, leaseId };
      state.notePresentation(delivery);
      state.publish('presenting');
      return true;
    },

    noteFailure(frame, value) {
      const report = normalizeMonitorFailure(value);
      const reporter = report && consumers.get(report.consumerEpoch);
      if (!reporter || reporter.frame !== frame) return false;
      const { lease, unconfirmed, deliveryEpoch, error } = report;
      if (unconfirmed && !state.ledger.quarantineRead(lease!, reporter)) return false;
      const isOfCurrent =
        !lease ||
        (identifyMonitorProgram(lease.program) === identifyMonitorProgram(state.producer?.program) &&
          lease.imageEpoch === state.generation?.imageEpoch);
      if (reporter === state.consumer && isOfCurrent)
        reconciler.endDelivery({ ...state.getIntent(), deliveryEpoch }, error);
      return true;
    },

    getState: state.getState,

    dispose() {
      if (state.disposed) return;
      visibility.follow(null);
      state.advanceDelivery();
      deactivate();
      state.disposed = true;
      state.producers.forEach(letGo);
      if (state.consumer) dropConsumer(state.consumer);
      state.consumer = state.demand = state.producer = state.generation = null;
    },
  };
}
