import {
  PCM_LOAN_FRAMES,
  type PcmLifecycleEvent,
  type PcmLoanMessage,
  pcmSlotCapacity,
  readErrorMessage,
} from '#engine';
import workletAddress from './audioPcmCapture.worklet?worker&url';
import type {
  PcmCaptureConfiguration,
  PcmCaptureInterval,
  PcmCaptureOptions,
  PcmCapturePhase,
} from './pcmCaptureTap';

/**
 * Where pictures are drawn without a GPU they take every core, and the analysis waits its turn now and then. The
 * blocks wait with it: a source whose slots run out has to be analysed anew from the start.
 */
const BUSY_MACHINE_STALL_MS = 2000;

/** One block as a consumer on the page's own thread gets it; its buffers go back through `release`. */
export interface PcmCaptureBlock extends PcmLoanMessage {
  /** The samples alone, one view a channel. */
  readonly channels: readonly Float32Array[];
  /** Null keeps the buffers, and with them the slot. */
  release(buffers?: readonly ArrayBuffer[] | null): void;
}

/** A change in the tap's life, or the end of it as the page's own side found it. */
type PcmCaptureEvent = PcmLifecycleEvent | (PcmCaptureConfiguration & { type: 'fault'; reason: string });

interface AudioPcmCaptureRequest {
  readonly context: BaseAudioContext;
  readonly source: AudioNode;
  readonly configuration: PcmCaptureConfiguration;
  /** Takes every block on this thread, in place of a worker behind `pcmPort`. */
  readonly onBlock?: (block: PcmCaptureBlock) => void;
  readonly pcmPort?: MessagePort;
  readonly onEvent?: (event: PcmCaptureEvent) => void;
  readonly signal?: AbortSignal;
  readonly initialInterval?: PcmCaptureInterval;
}

interface PcmCaptureTiming {
  readonly contextFrame?: number;
  readonly startSample?: number;
}

interface AudioPcmCaptureState {
  readonly phase: PcmCapturePhase;
  readonly failure: string | null;
  readonly disposed: boolean;
  readonly deliveredFrames: number;
  readonly inFlight: number;
}

/** The page's handle on a tap that runs on the audio thread. */
export interface AudioPcmCapture {
  start(timing?: PcmCaptureTiming): void;
  pause(timing?: PcmCaptureTiming): void;
  resume(timing?: PcmCaptureTiming): void;
  end(timing?: PcmCaptureTiming): void;
  dispose(): void;
  read(): AudioPcmCaptureState;
}

const installations = new WeakMap<BaseAudioContext, Promise<void>>();

/** Loads the tap into the context once; a failed load may be tried again. */
export function install(context: BaseAudioContext): Promise<void> {
  let installation = installations.get(context);
  if (!installation) {
    installation = context.audioWorklet.addModule(workletAddress);
    installations.set(context, installation);
    installation.catch(() => installations.delete(context));
  }
  return installation;
}

export async function createAudioPcmCapture({
  context,
  source,
  configuration,
  onBlock,
  pcmPort,
  onEvent,
  signal,
  initialInterval,
}: AudioPcmCaptureRequest): Promise<AudioPcmCapture> {
  if (Boolean(onBlock) === Boolean(pcmPort))
    throw new TypeError('PCM capture requires exactly one block consumer or port');
  const { workerGeneration, protocolVersion } = configuration;
  if (
    pcmPort &&
    !(
      Number.isSafeInteger(workerGeneration) &&
      workerGeneration! >= 1 &&
      Number.isSafeInteger(protocolVersion)
    )
  )
    throw new TypeError('Direct PCM capture requires a worker epoch');
  signal?.throwIfAborted();
  await install(context);
  signal?.throwIfAborted();

  const processorOptions: PcmCaptureOptions = {
    ...configuration,
    initialInterval,
    slotCount: pcmSlotCapacity(context.sampleRate, BUSY_MACHINE_STALL_MS),
    slotFrames: PCM_LOAN_FRAMES,
  };
  const node = new AudioWorkletNode(context, 'tessel-pcm-capture', {
    numberOfInputs: 1,
    numberOfOutputs: 1,
    outputChannelCount: [1],
    channelCountMode: 'max',
    channelInterpretation: 'discrete',
    processorOptions,
  });

  let phase: PcmCapturePhase = 'idle';
  let failure: string | null = null;
  let disposed = false;
  let deliveredFrames = 0;
  let inFlight = 0;

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    if (phase !== 'faulted') phase = 'closed';
    signal?.removeEventListener('abort', dispose);
    node.port.onmessage = null;
    node.onprocessorerror = null;
    node.port.postMessage({ type: 'close' });
    node.port.close();
    try {
      source.disconnect(node);
    } catch {
      // It was never connected, or its graph is gone already.
    }
    node.disconnect();
  }

  function fail(reason: string): void {
    phase = 'faulted';
    failure = reason;
    dispose();
  }

  function fault(reason: string): void {
    if (disposed) return;
    fail(reason);
    onEvent?.({ ...configuration, type: 'fault', reason });
  }

  function takeEvent(event: PcmLifecycleEvent): void {
    if (event.type === 'fault') fail(event.reason ?? 'capture-fault');
    else if (event.type === 'paused') phase = 'paused';
    else if (event.type === 'ended') phase = event.phase === 'paused' ? 'paused' : 'draining';
    else phase = event.postSourceSilence ? 'draining' : 'running';
    try {
      onEvent?.(event);
    } catch (error) {
      fail(`event-consumer-error: ${readErrorMessage(error)}`);
    }
  }

  function takeBlock(loan: PcmLoanMessage): void {
    if (!onBlock) {
      fault('unexpected-main-thread-pcm');
      return;
    }
    inFlight += 1;
    deliveredFrames += loan.frameCount;
    let released = false;
    const release = (buffers: readonly ArrayBuffer[] | null = loan.buffers) => {
      if (released) return;
      released = true;
      inFlight -= 1;
      if (disposed || !buffers) return;
      try {
        const { slot, sequence } = loan;
        node.port.postMessage({ type: 'recycle', slot, sequence, buffers }, [...buffers]);
      } catch {
        fault('buffer-return-failed');
      }
    };
    try {
      const channels = loan.buffers.map((buffer) => new Float32Array(buffer, 0, loan.frameCount));
      const result: unknown = onBlock({ ...loan, channels, release });
      if (result instanceof Promise) throw new TypeError('PCM block dispatch must return synchronously');
    } catch (error) {
      release();
      fault(`consumer-error: ${readErrorMessage(error)}`);
    }
  }

  const command = (type: 'start' | 'pause' | 'resume' | 'end') => (timing?: PcmCaptureTiming) => {
    if (disposed) throw new Error('PCM capture is disposed');
    node.port.postMessage({ ...timing, type });
  };

  node.port.onmessage = ({ data }: MessageEvent<PcmLoanMessage | PcmLifecycleEvent>) => {
    if (data.type === 'pcm') takeBlock(data);
    else takeEvent(data);
  };
  node.onprocessorerror = () => fault('processor-error');
  signal?.addEventListener('abort', dispose);
  try {
    if (pcmPort) node.port.postMessage({ type: 'connect-pcm', port: pcmPort }, [pcmPort]);
    source.connect(node);
    node.connect(context.destination);
  } catch (error) {
    dispose();
    throw error;
  }

  return {
    start: command('start'),
    pause: command('pause'),
    resume: command('resume'),
    end: command('end'),
    dispose,
    read: () => ({ phase, failure, disposed, deliveredFrames, inFlight }),
  };
}
