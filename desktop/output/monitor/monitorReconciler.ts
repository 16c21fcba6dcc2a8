import type { MonitorCapabilityTransport } from '@tessel/vexan';
import { readErrorMessage } from '#engine';
import { MONITOR_PROTOCOL_VERSION, type MonitorPhase, OUTPUT_HELPER_COMMANDS } from '#shared';
import type {
  HeldBacking,
  MonitorGeneration,
  MonitorHostState,
  MonitorIntent,
  MonitorProducer,
  ProducerProcess,
} from './monitorHostState';

export type ProducerCommand = (typeof OUTPUT_HELPER_COMMANDS)[
  | 'configureProgramMonitor'
  | 'activateProgramMonitor'
  | 'deactivateProgramMonitor'];

/** Brings the producer to send what the page wants: in its size, and only while somebody sees it. */
export interface MonitorReconciler<Child> {
  /** Settles when the producer has been brought to what is wanted. */
  reconcile(): Promise<void>;
  /** Settles when nothing is being done about an earlier wish. */
  whenIdle(): Promise<void>;
  /** Settles with true once the producer sends nothing more. */
  deactivate(consumer?: MonitorHostState<Child>['consumer']): Promise<boolean>;
  /** Ends the delivery that this was about, if it is still the current one. Another one follows by itself. */
  fail(intent: MonitorIntent<Child>, failure: unknown): void;
  /** The same for a page that can't show pictures: it comes back with a renderer of its own. */
  endDelivery(intent: MonitorIntent<Child>, failure: unknown): void;
  retire(generation: MonitorGeneration<Child>): void;
  /** Forgets what nobody holds any more, and goes on where a place was awaited. */
  collect(): void;
}

export interface MonitorReconcilerOptions<Child extends ProducerProcess> {
  readonly state: MonitorHostState<Child>;
  readonly isWindowVisible: () => boolean;
  /** Whether pictures can be sent to pages at all. */
  readonly canShow: boolean;
  readonly openTransport: (options: {
    readonly helperPid: number;
  }) => MonitorCapabilityTransport | Promise<MonitorCapabilityTransport>;
  readonly invokeProducer: (child: Child, command: ProducerCommand, payload: unknown) => Promise<unknown>;
  /** Gives back a picture that was about to be sent. */
  readonly dropHeldImage: () => void;
}

/** What fails once, as with a page whose connection has broken, may succeed soon after. */
const RETRY_DELAY_MS = 500;

export function createMonitorReconciler<Child extends ProducerProcess>({
  state,
  isWindowVisible,
  canShow,
  openTransport,
  invokeProducer,
  dropHeldImage,
}: MonitorReconcilerOptions<Child>): MonitorReconciler<Child> {
  const { ledger, producers } = state;
  let reconciling: Promise<void> | null = null;
  let isDue = false;

  async function deactivate(consumer = state.consumer): Promise<boolean> {
    state.deliveryActive = false;
    dropHeldImage();
    if (!state.producer?.live) return false;
    const { child, sessionId, producerEpoch } = state.producer;
    const identity = { sessionId, producerEpoch, consumerEpoch: consumer?.epoch ?? null };
    try {
      const answer = await invokeProducer(child, OUTPUT_HELPER_COMMANDS.deactivateProgramMonitor, identity);
      return answer === true;
    } catch {
      return false;
    }
  }

  /** What it has brought goes with it. The next delivery opens another one, and has its pictures made anew. */
  function closeTransport(owner: MonitorProducer<Child>) {
    owner.transport?.close();
    owner.transport = null;
  }

  function fail(intent: MonitorIntent<Child>, failure: unknown) {
    if (!state.isCurrent(intent)) return;
    endDelivery(intent, failure);
    // The pictures themselves may be at fault, or the place where they lie.
    if (intent.producer) closeTransport(intent.producer);
    setTimeout(() => {
      if (!state.isCurrent(intent)) return;
      state.advanceDelivery();
      reconcile();
    }, RETRY_DELAY_MS).unref();
  }

  function endDelivery(intent: MonitorIntent<Child>, failure: unknown) {
    if (!state.isCurrent(intent)) return;
    state.resourceWait = null;
    state.consumer!.paused = true;
    state.consumer!.pauseVersion += 1;
    deactivate();
    state.publish('unavailable', readErrorMessage(failure));
  }

  function retire(generation: MonitorGeneration<Child>) {
    const { id, owner } = generation;
    generation.retiring = true;
    ledger.retire(id, owner);
    if (owner.stopped || !owner.live) ledger.confirmProducerDone(id, owner);
  }

  function collect() {
    const ids = new Set(ledger.snapshot().generations.map(({ id }) => id));
    for (const owner of producers) {
      for (const generation of owner.generations)
        if (!ids.has(generation.id)) owner.generations.delete(generation);
      if ((!owner.live || owner.stopped) && owner.generations.size === 0) producers.delete(owner);
    }
    if (!state.isCurrent(state.resourceWait) || !ledger.hasCapacity() || state.consumer!.paused) return;
    if (!state.demand?.visible || !isWindowVisible()) return;
    state.resourceWait = null;
    reconcile();
  }

  async function activate(generation: MonitorGeneration<Child>) {
    const { consumer } = state;
    const { owner, imageEpoch } = generation;
    const isWanted = () => generation === state.generation && state.matchesDemand(generation);
    if (!consumer || !owner.live || state.disposed || !isWanted()) return;
    const intent = state.getIntent();
    const { pauseVersion } = consumer;
    const accepted = await invokeProducer(owner.child, OUTPUT_HELPER_COMMANDS.activateProgramMonitor, {
      sessionId: owner.sessionId,
      producerEpoch: owner.producerEpoch,
      imageEpoch,
      consumerEpoch: consumer.epoch,
      deliveryEpoch: intent.deliveryEpoch,
    });
    if (accepted !== true) throw new Error('Preview activation was rejected.');
    if (!state.isCurrent(intent) || !isWanted() || consumer.pauseVersion !== pauseVersion) return;
    consumer.paused = false;
    state.deliveryActive = true;
    state.publish('waiting');
  }

  /** Null when the producer has gone meanwhile. */
  async function findTransport(owner: MonitorProducer<Child>) {
    if (owner.transport) return owner.transport;
    const opened = await openTransport({ helperPid: owner.child.pid! });
    if (state.disposed || !owner.live || owner.stopped || owner.retired) {
      opened.close();
      return null;
    }
    owner.transport = opened;
    return opened;
  }

  /** Takes over what the producer has made; its answer says that it no longer touches what it made before. */
  function adopt(
    generation: MonitorGeneration<Child>,
    transport: MonitorCapabilityTransport,
    result: { readonly imageEpoch: string },
  ) {
    const { id, owner } = generation;
    const previous = state.generation;
    state.generation = null;
    if (previous) {
      retire(previous);
      if (previous.owner === owner) ledger.confirmProducerDone(previous.id, owner);
    }
    const backings = transport
      .adopt(result)
      .map((backing): HeldBacking => ({ ...backing, nativeId: { transport, id: backing.nativeId } }));
    if (!ledger.register(id, owner, { imageEpoch: result.imageEpoch, backings })) {
      for (const { nativeId } of backings) transport.release(nativeId.id);
      throw new Error('Monitor backing registration rejected');
    }
    generation.imageEpoch = result.imageEpoch;
    for (const backing of backings) generation.backings.set(backing.allocationId, backing);
  }

  /** Has the producer make pictures of another size. */
  async function makeGeneration(generation: MonitorGeneration<Child>, intent: MonitorIntent<Child>) {
    const { id, owner, width, height } = generation;
    const isWanted = () => state.isCurrent(intent) && owner.live;
    const giveUp = () => void ledger.confirmNoAllocation(id, owner);
    try {
      const transport = await findTransport(owner);
      if (!transport || !isWanted()) return giveUp();
      ledger.markRequested(id, owner);
      generation.transport = transport;
      const result = await invokeProducer(owner.child, OUTPUT_HELPER_COMMANDS.configureProgramMonitor, {
        sessionId: owner.sessionId,
        producerEpoch: owner.producerEpoch,
        protocolVersion: MONITOR_PROTOCOL_VERSION,
        reservationId: id,
        width,
        height,
        channel: transport.channel,
        token: transport.token,
        forceNewGeneration: state.demand!.recover,
      });
      if ((result ?? null) === null) return giveUp();
      adopt(generation, transport, result as { imageEpoch: string });
      if (!isWanted()) {
        retire(generation);
        ledger.confirmProducerDone(id, owner);
        return;
      }
      state.generation = generation;
      state.demand = { ...state.demand!, recover: false };
      state.consumer!.forceGeneration = false;
      state.publish('waiting');
      await activate(generation);
    } catch (failure) {
      retire(generation);
      if (generation.imageEpoch === null) {
        closeTransport(owner);
        // Nothing that the producer may have made can arrive any more.
        giveUp();
      }
      throw failure;
    } finally {
      collect();
    }
  }

  /**
   * Pictures that a lost GPU may still read keep their place for good. Where none is left, the current ones make room
   * themselves, or a new size would never come. False: none will ever be free.
   */
  async function makeRoom(): Promise<boolean> {
    const { generations, outstandingReadLeases: reads } = ledger.snapshot();
    const isStuck = (id: string) =>
      reads.some(({ reservationId, quarantined }) => quarantined && reservationId === id);
    const isRoomComing = generations.some(({ id, retiring }) => retiring && !isStuck(id));
    const { generation } = state;
    if (isRoomComing || !generation || generation.owner !== state.producer) return isRoomComing;
    state.generation = null;
    retire(generation);
    if (await deactivate()) ledger.confirmProducerDone(generation.id, generation.owner);
    return true;
  }

  async function act(intent: MonitorIntent<Child>) {
    state.resourceWait = null;
    const stop = (phase: MonitorPhase, error: string | null = null) => {
      deactivate();
      state.publish(phase, error);
    };
    if (state.isExhausted()) return stop('unavailable', 'Preview delivery identity exhausted.');
    if (state.disposed || !state.consumer || !state.demand?.visible || !isWindowVisible())
      return stop('hidden');
    const owner = state.producer;
    if (!owner?.live) return state.publish('waiting');
    if (!canShow) return state.publish('unavailable', 'GPU preview is unavailable in this runtime.');
    const size = state.resolveSize();
    if (!size) return stop('hidden');
    if (state.matchesDemand(state.generation)) return activate(state.generation);

    let reservation = ledger.reserve({ owner, ...size });
    if (!reservation) {
      const isRoomComing = await makeRoom();
      if (!state.isCurrent(intent)) return;
      reservation = ledger.reserve({ owner, ...size });
      if (!reservation) {
        state.resourceWait = intent;
        return isRoomComing
          ? stop('waiting-resources')
          : stop('unavailable', 'Preview resources remain quarantined.');
      }
    }
    const unmade = { owner, backings: new Map(), imageEpoch: null, retiring: false, transport: null };
    const generation: MonitorGeneration<Child> = { ...reservation, ...unmade };
    owner.generations.add(generation);
    await makeGeneration(generation, intent);
  }

  /** One at a time; whatever is asked for meanwhile is done by one more afterwards. */
  function reconcile(): Promise<void> {
    if (reconciling) {
      isDue = true;
      return reconciling;
    }
    const intent = state.getIntent();
    reconciling = act(intent)
      .catch((failure) => fail(intent, failure))
      .finally(() => {
        reconciling = null;
        if (isDue) {
          isDue = false;
          reconcile();
        }
      });
    return reconciling;
  }

  return {
    reconcile,
    whenIdle: async () => void (await reconciling),
    deactivate,
    fail,
    endDelivery,
    retire,
    collect,
  };
}
