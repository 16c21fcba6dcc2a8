import type {
  AudioCaptureLease,
  AudioFeatureEpoch,
  FeatureWorkerConfiguration,
  FeatureWorkerMessage,
} from '#engine';
import { createDeferred, FEATURE_PROTOCOL_VERSION } from '#engine';

/** As much of a worker as the runtime uses, so that tests can stand in for it. */
export type FeatureWorker = Pick<
  Worker,
  'postMessage' | 'terminate' | 'onmessage' | 'onerror' | 'onmessageerror'
>;

const STARTUP_TIMEOUT_MS = 5000;
/** Counted in steps: a page that is blocked, as by its first shaders, hears nothing, and that is not the worker's fault. */
const STARTUP_STEP_MS = 250;

/** One worker in its short life: made for one source, and ended with it. */
export interface FeatureWorkerLink {
  /** Settles true when the worker is ready for samples, false when it was released before. */
  readonly ready: Promise<boolean>;
  start(): void;
  isReady(): boolean;
  markReady(): void;
  /** Gives the worker its end of a new channel for samples, and answers the producer's. */
  connectPcm(connection: {
    readonly recycleMode: 'transfer' | 'credit';
    readonly captureLease?: AudioCaptureLease;
  }): MessagePort;
  /** Stops listening at once; worker and channel end when `inputGone` settles, or without it right away. */
  release(inputGone: Promise<unknown> | null): void;
}

/** How long a released worker waits for an input that doesn't finish its own disposal. */
const DISPOSAL_TIMEOUT_MS = 2000;

export function createFeatureWorkerLink({
  createWorker,
  createPcmChannel,
  epoch,
  onMessage,
  onFailure,
}: {
  readonly createWorker: () => FeatureWorker;
  readonly createPcmChannel: () => MessageChannel;
  readonly epoch: FeatureWorkerConfiguration & AudioFeatureEpoch;
  readonly onMessage: (message: FeatureWorkerMessage) => void;
  readonly onFailure: (reason: string) => void;
}): FeatureWorkerLink {
  const worker = createWorker();
  const { promise: ready, resolve: settleReady } = createDeferred<boolean>();
  let channel: MessageChannel | null = null;
  let isReady = false;
  worker.onmessage = ({ data }: MessageEvent<FeatureWorkerMessage>) => onMessage(data);
  worker.onerror = () => onFailure('worker-error');
  worker.onmessageerror = () => onFailure('worker-message-error');
  let patienceMs = STARTUP_TIMEOUT_MS;
  const startupTimer = setInterval(() => {
    patienceMs -= STARTUP_STEP_MS;
    if (patienceMs === 0) onFailure('worker-startup-timeout');
  }, STARTUP_STEP_MS);

  function end(): void {
    channel?.port1.close();
    channel?.port2.close();
    worker.terminate();
  }

  return {
    ready,
    start() {
      const { workerGeneration, ...configuration } = epoch;
      const { sourceGeneration } = epoch;
      const protocolVersion = FEATURE_PROTOCOL_VERSION;
      worker.postMessage({
        type: 'init',
        protocolVersion,
        sourceGeneration,
        workerGeneration,
        configuration,
      });
    },
    isReady: () => isReady,
    markReady() {
      isReady = true;
      clearInterval(startupTimer);
      settleReady(true);
    },
    connectPcm({ recycleMode, captureLease }) {
      channel = createPcmChannel();
      const port = channel.port2;
      const message = {
        type: 'connect-pcm',
        ...epoch,
        port,
        recycleMode,
        ...(captureLease && { captureLease }),
      };
      worker.postMessage(message, [port]);
      return channel.port1;
    },
    release(inputGone) {
      clearInterval(startupTimer);
      settleReady(false);
      worker.onmessage = worker.onerror = worker.onmessageerror = null;
      if (!inputGone) {
        end();
        return;
      }
      const timer = setTimeout(end, DISPOSAL_TIMEOUT_MS);
      const endNow = () => {
        clearTimeout(timer);
        end();
      };
      inputGone.then(endNow, endNow);
    },
  };
}
