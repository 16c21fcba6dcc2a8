import {
  hasCurrentMonitorDeliveryIdentity,
  identifyMonitorProgram,
  isMonitorDeliveryIdentity,
  MONITOR_PROTOCOL_VERSION,
  type MonitorConsumerState,
  type MonitorDelivery,
  type MonitorHostOperations,
  type MonitorState,
  type MonitorViewport,
  normalizeMonitorDelivery,
  normalizeUint64,
  type PageContract,
  PROGRAM_MONITOR_CHANNELS,
  type ProgramMonitor,
  resolveMonitorHealth,
} from '#shared';
import type { PageShell, ReceivedTexture } from '#shell/page';
import { connectContract } from '../connectContract';
import { createProgramMonitorCanvasRenderer } from './canvasRenderer';
import { createProgramMonitorGpuRenderer } from './gpuRenderer';
import {
  createProgramMonitorPresenter,
  type ProgramMonitorPresenter,
  type ProgramMonitorRenderer,
} from './programMonitorPresenter';

const HEALTH_CHECK_MS = 100;

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

interface ProgramMonitorConsumerOptions {
  readonly page: Pick<PageShell, 'invoke' | 'send' | 'subscribe' | 'receiveTextures' | 'hasGpu'>;
  readonly channels?: PageContract<MonitorHostOperations>;
  readonly createRenderer?: (
    canvas: HTMLCanvasElement,
    onDeviceLost: () => void,
  ) => ProgramMonitorRenderer | Promise<ProgramMonitorRenderer>;
}

/**
 * Shows the program in a canvas of this page. Its host names every wish with a number, and pictures carry the number
 * that they were sent for: what belongs to an earlier wish is never shown.
 */
export function createProgramMonitorConsumer({
  page,
  channels = PROGRAM_MONITOR_CHANNELS,
  createRenderer = page.hasGpu ? createProgramMonitorGpuRenderer : createProgramMonitorCanvasRenderer,
}: ProgramMonitorConsumerOptions): ProgramMonitor {
  const host = connectContract(page, channels);
  const listeners = new Set<(state: MonitorConsumerState) => void>();
  let state: MonitorConsumerState = { phase: 'hidden', error: null, width: null, height: null };

  /** Rises with every attach and detach: what an earlier one has begun is dropped. */
  let generation = 0;
  let attachedCanvas: string | null = null;
  let consumerEpoch: string | null = null;
  let presenter: ProgramMonitorPresenter | null = null;
  let viewport: MonitorViewport | null = null;
  let mayRecover = false;
  let healthTimer: ReturnType<typeof setInterval> | undefined;

  let program: string | null = null;
  let deliveryEpoch = 0n;
  let isWindowVisible = true;
  /** The current delivery has failed. */
  let blocked = false;
  let lastPresentation: { readonly lease: MonitorDelivery; readonly completedAtMs: number } | null = null;
  let presentedFrameCount = 0;
  let firstReceivedAt: number | null = null;
  let activatedAt: number | null = null;
  /** Of the current delivery; `lastPresentation` may be older. */
  let completedAt: number | null = null;

  function emit(patch: Partial<MonitorConsumerState>) {
    const isNews = Object.entries(patch).some(
      ([field, value]) => state[field as keyof MonitorConsumerState] !== value,
    );
    if (!isNews) return;
    state = { ...state, ...patch };
    for (const listener of listeners) tell(listener);
  }
  function tell(listener: (state: MonitorConsumerState) => void) {
    try {
      listener(state);
    } catch {
      // Its failure is its own affair.
    }
  }

  function restartDelivery() {
    blocked = false;
    completedAt = firstReceivedAt = activatedAt = null;
  }
  function forgetPresentation() {
    lastPresentation = null;
    presentedFrameCount = 0;
  }

  const isCurrent = (value: unknown) =>
    hasCurrentMonitorDeliveryIdentity(value, { consumerEpoch, deliveryEpoch: String(deliveryEpoch) });
  const isOfProgram = (lease: MonitorDelivery) => identifyMonitorProgram(lease.program) === program;
  const isShowing = () => isWindowVisible && viewport?.visible === true;

  /** Takes up the host's newest wish. False for an earlier one, or one of another program. */
  function adoptDelivery(epoch: unknown, nextProgram: string | null, fromImage: boolean): boolean {
    const text = normalizeUint64(epoch, true);
    if (text === null || BigInt(text) < deliveryEpoch) return false;
    if (BigInt(text) === deliveryEpoch)
      return program === null || nextProgram === null || program === nextProgram;
    deliveryEpoch = BigInt(text);
    if (nextProgram !== program) forgetPresentation();
    program = nextProgram;
    restartDelivery();
    if (fromImage) isWindowVisible = true;
    return true;
  }

  async function sendDemand(): Promise<boolean> {
    if (consumerEpoch === null || !viewport) return false;
    const asked = [generation, consumerEpoch, viewport] as const;
    try {
      return await host.demand({ ...viewport, consumerEpoch });
    } catch (error) {
      const isStillAsked = asked[0] === generation && asked[1] === consumerEpoch && asked[2] === viewport;
      if (isStillAsked) emit({ phase: 'unavailable', error: messageOf(error) });
      return false;
    }
  }

  function checkHealth() {
    const hasBegun = completedAt !== null || firstReceivedAt !== null || activatedAt !== null;
    if (!hasBegun || blocked || state.phase === 'hidden' || state.error !== null) return;
    emit({ phase: healthOf(state.phase) });
  }
  const healthOf = (phase: MonitorConsumerState['phase']) =>
    resolveMonitorHealth({ phase, now: performance.now(), completedAt, firstReceivedAt, activatedAt });

  const createPresenter = (renderer: ProgramMonitorRenderer, own: number) =>
    createProgramMonitorPresenter({
      renderer,
      onPresented(lease) {
        if (own !== generation || blocked || !isShowing() || !isCurrent(lease) || !isOfProgram(lease)) return;
        completedAt = performance.now();
        lastPresentation = { lease, completedAtMs: completedAt };
        presentedFrameCount += 1;
        emit({ phase: 'presenting', error: null, width: lease.width, height: lease.height });
        host.presented(lease);
      },
      onError(error, lease) {
        const unconfirmed = error.gpuReadUnconfirmed === true;
        host.failure({ lease, unconfirmed, error: messageOf(error) });
        if (own !== generation || !isCurrent(lease) || !isOfProgram(lease)) return;
        blocked = true;
        emit({ phase: 'unavailable', error: 'Preview GPU presentation failed.' });
      },
    });

  async function attach(canvasId: string, recover: boolean) {
    if (!recover) mayRecover = true;
    generation += 1;
    const own = generation;
    const previousEpoch = consumerEpoch;
    attachedCanvas = canvasId;
    consumerEpoch = program = null;
    deliveryEpoch = 0n;
    isWindowVisible = true;
    forgetPresentation();
    restartDelivery();
    if (!recover && previousEpoch !== null) host.unregister(previousEpoch);
    presenter?.dispose();
    presenter = null;
    emit({ phase: 'waiting', error: null });

    let renderer: ProgramMonitorRenderer | null = null;
    /** Whom the host serves for this attempt; a recovery begins with the consumer that it is to replace. */
    let servedEpoch = recover ? previousEpoch : null;
    function giveUp() {
      renderer?.dispose();
      if (servedEpoch !== null) host.unregister(servedEpoch);
      return null;
    }
    try {
      const canvas = document.getElementById(canvasId);
      if (!(canvas instanceof HTMLCanvasElement)) throw new Error('Preview canvas is unavailable.');
      renderer = await createRenderer(canvas, () => {
        if (own !== generation) return;
        emit({ phase: 'unavailable', error: 'Preview GPU connection was lost.' });
        if (!mayRecover || consumerEpoch === null) return;
        mayRecover = false;
        attach(canvasId, true);
      });
      if (own !== generation) return giveUp();
      const registration = await host.register({
        protocolVersion: MONITOR_PROTOCOL_VERSION,
        ...(recover && previousEpoch !== null && { recover, consumerEpoch: previousEpoch }),
      });
      servedEpoch = registration?.consumerEpoch ?? servedEpoch;
      if (own !== generation) return giveUp();
      if (registration?.protocolVersion !== MONITOR_PROTOCOL_VERSION)
        throw new Error('Preview image consumer protocol mismatch.');
      consumerEpoch = registration.consumerEpoch;
      presenter = createPresenter(renderer, own);
      healthTimer ??= setInterval(checkHealth, HEALTH_CHECK_MS);
      sendDemand();
      return { consumerEpoch };
    } catch (error) {
      if (own === generation) emit({ phase: 'unavailable', error: messageOf(error) });
      return giveUp();
    }
  }

  function receive(texture: ReceivedTexture, metadata: unknown) {
    const lease = normalizeMonitorDelivery(metadata);
    const current = presenter;
    const isOurs = lease !== null && consumerEpoch !== null && lease.consumerEpoch === consumerEpoch;
    if (!isOurs || !current) return;
    if (!adoptDelivery(lease.deliveryEpoch, identifyMonitorProgram(lease.program), true)) return;
    if (blocked || !isShowing()) return;
    try {
      const picture = texture.getPicture();
      firstReceivedAt ??= performance.now();
      if (completedAt === null && state.phase !== 'stale') emit({ phase: 'waiting', error: null });
      current.accept(picture, lease);
    } catch (error) {
      current.dispose();
      host.failure({ lease, unconfirmed: false, error: messageOf(error) });
      if (!isCurrent(lease)) return;
      if (presenter === current) presenter = null;
      blocked = true;
      emit({ phase: 'unavailable', error: 'Preview frame is unavailable.' });
    }
  }

  function hearHost(pushed: MonitorState) {
    if (!isMonitorDeliveryIdentity(pushed) || pushed.consumerEpoch !== consumerEpoch) return;
    const { phase, error, program: described, windowVisible, deliveryActive } = pushed;
    if (!adoptDelivery(pushed.deliveryEpoch, identifyMonitorProgram(described), false)) return;
    if (typeof windowVisible === 'boolean') isWindowVisible = windowVisible;
    if (deliveryActive === false) activatedAt = null;
    else if (deliveryActive === true && isShowing()) activatedAt ??= performance.now();

    const isWaiting = phase === 'waiting' || phase === 'waiting-resources';
    if (isWaiting && (blocked || completedAt !== null)) return;
    if (phase === 'waiting-resources' && firstReceivedAt !== null) return;
    if (phase === 'unavailable' && error) blocked = true;
    // Whether pictures are shown, and how old they are, the page itself knows best.
    if (phase !== 'presenting' && phase !== 'stale') emit({ phase: healthOf(phase), error: error ?? null });
  }

  page.receiveTextures((texture, metadata) => {
    try {
      receive(texture, metadata);
    } finally {
      texture.release();
    }
  });
  host.subscribeState(hearHost);

  return {
    attach: (canvasId) => attach(canvasId, false),
    retry: async () => (attachedCanvas === null ? null : attach(attachedCanvas, false)),
    setViewport({ width, height, visible: given }) {
      const visible = given === true;
      const isNew = viewport?.width !== width || viewport.height !== height || viewport.visible !== visible;
      if (isNew) {
        restartDelivery();
        emit({ phase: visible ? 'waiting' : 'hidden', error: null });
      }
      viewport = { width, height, visible };
      if (!visible) emit({ phase: 'hidden' });
      return sendDemand();
    },
    detach(canvasId) {
      if (canvasId !== attachedCanvas) return;
      generation += 1;
      attachedCanvas = null;
      if (consumerEpoch !== null) host.unregister(consumerEpoch);
      consumerEpoch = null;
      presenter?.dispose();
      presenter = viewport = null;
      clearInterval(healthTimer);
      healthTimer = undefined;
      forgetPresentation();
      restartDelivery();
      emit({ phase: 'hidden', error: null });
    },
    subscribe(listener) {
      if (typeof listener !== 'function') return () => {};
      listeners.add(listener);
      tell(listener);
      return () => void listeners.delete(listener);
    },
    getState: () => ({ ...state, lastPresentation, presentedFrameCount }),
  };
}
