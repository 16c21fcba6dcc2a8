/*
 * Copies blocks of captured sound into a fixed pool of slots and sends each full slot as a loan.
 * Push fills the current slot and lends it when full; recycle takes the matching credit and frees
 * the slot for new sound. While running, a slot is free, being filled or in flight, and too slow a
 * return shows as a missed deadline or an empty pool. Start has to come before both, and after a
 * stop or fault nothing is taken any more.
 */
import {
  isPositiveProtocolInteger,
  nonnegativeInteger,
  PCM_INPUT_SAMPLE_RATES,
  PCM_LOAN_FRAMES,
  PCM_RETURN_STALL_MS,
  type PcmLoanMessage,
  type PcmMessageEpoch,
  pcmSlotCapacity,
} from '#engine';

const DEFAULT_CALLBACK_FRAMES = 2048;

type PcmProducerFault =
  | 'loan-deadline'
  | 'invalid-capture-time'
  | 'invalid-pcm-callback'
  | 'loan-pool-exhausted'
  | 'asynchronous-pcm-send'
  | 'transport-failed'
  | 'invalid-credit'
  | 'worker-rejected';

/** The room for one loan. Its arrays are made once, and filled again after the loan has come back. */
interface Slot {
  readonly slot: number;
  readonly channels: readonly [Float32Array<ArrayBuffer>, Float32Array<ArrayBuffer>];
  /**
   * Number of the latest loan from this slot, -1 before the first. A credit has to name it.
   */
  sequence: number;
  /** When the oldest of its frames was captured. */
  queuedAt: number;
  inFlight: boolean;
}

export interface PcmBlock {
  /** One channel goes to both sides. */
  readonly channels: readonly Float32Array[];
  /**
   * Must equal the frames taken so far, so blocks join without gap or overlap.
   */
  readonly startSample: number;
  readonly sampleRate: number;
  readonly capturedAt?: number;
}

interface PcmLoanProducerOptions {
  readonly epoch: PcmMessageEpoch;
  /** Copies the samples before it returns. */
  send(packet: PcmLoanMessage): unknown;
  onFault?(reason: PcmProducerFault): void;
  now?(): number;
  readonly maxCallbackFrames?: number;
}

function isValidEpoch(epoch: PcmMessageEpoch): boolean {
  return (
    epoch?.protocolVersion === 3 &&
    PCM_INPUT_SAMPLE_RATES.some((rate) => rate === epoch.sampleRate) &&
    epoch.channelCount === 2 &&
    [epoch.sourceGeneration, epoch.workerGeneration].every(isPositiveProtocolInteger) &&
    [epoch.timelineRevision, epoch.processingRevision].every(nonnegativeInteger)
  );
}

/** Cuts captured sound into loans for the feature worker. The first thing that isn't right ends it for good. */
export function createPcmLoanProducer({
  epoch,
  send,
  onFault = () => {},
  now = () => performance.now(),
  maxCallbackFrames = DEFAULT_CALLBACK_FRAMES,
}: PcmLoanProducerOptions) {
  // The last condition limits one block to a second of sound.
  const isValid =
    isValidEpoch(epoch) &&
    typeof send === 'function' &&
    isPositiveProtocolInteger(maxCallbackFrames) &&
    maxCallbackFrames <= epoch.sampleRate;
  if (!isValid) throw new TypeError('Invalid PCM producer configuration');
  const { sampleRate, sourceGeneration, workerGeneration, timelineRevision, processingRevision } = epoch;
  const identity = {
    protocolVersion: 3,
    sourceGeneration,
    workerGeneration,
    timelineRevision,
    processingRevision,
    sampleRate,
    channelCount: 2,
  } as const;

  const capacity = pcmSlotCapacity(sampleRate);
  let slots: readonly Slot[] = Array.from({ length: capacity }, (_, slot) => ({
    slot,
    channels: [new Float32Array(PCM_LOAN_FRAMES), new Float32Array(PCM_LOAN_FRAMES)],
    sequence: -1,
    queuedAt: 0,
    inFlight: false,
  }));
  // Used as a stack: the slot that came back last is filled next.
  let free = [...slots];
  let current: Slot | null = null;
  let used = 0;
  let phase: 'prepared' | 'running' | 'stopped' | 'faulted' = 'prepared';
  let reason: PcmProducerFault | 'stopped' | null = null;
  let sequence = 0;
  let capturedFrames = 0;
  let dispatchedFrames = 0;
  let acceptedFrames = 0;
  let cancelledFrames = 0;
  let inFlight = 0;

  const isRunning = () => phase === 'running';

  // The first ending stands. Frames captured but not dispatched become cancelled, a partly filled
  // slot among them, while the in-flight count stays as it was.
  function end(nextPhase: 'stopped' | 'faulted', nextReason: NonNullable<typeof reason>): void {
    if (phase === 'stopped' || phase === 'faulted') return;
    phase = nextPhase;
    reason = nextReason;
    cancelledFrames = capturedFrames - dispatchedFrames;
    current = null;
    used = 0;
    slots = free = [];
  }

  // Returns false so that callers can report and leave in one step. The phase changes before
  // onFault runs, so a stop called from there finds the producer already ended.
  function fault(code: PcmProducerFault): false {
    if (isRunning()) {
      end('faulted', code);
      onFault(code);
    }
    return false;
  }

  function checkDeadline(): boolean {
    if (!isRunning()) return false;
    const oldest = now() - PCM_RETURN_STALL_MS;
    // Free slots keep an old queuedAt and must be left out. The slot being filled counts too, so
    // sound can't wait in it unnoticed.
    const isLate = slots.some((slot) => (slot.inFlight || slot === current) && slot.queuedAt < oldest);
    return isLate ? fault('loan-deadline') : true;
  }

  // All counts change before send is called. If sending fails, these frames count as dispatched
  // and not as cancelled.
  function lend(slot: Slot): void {
    current = null;
    used = 0;
    slot.sequence = sequence++;
    slot.inFlight = true;
    inFlight += 1;
    // The start is the dispatched total before this loan is added, so the third loan starts at
    // twice PCM_LOAN_FRAMES.
    const packet: PcmLoanMessage = {
      ...identity,
      type: 'pcm',
      slot: slot.slot,
      sequence: slot.sequence,
      startSample: dispatchedFrames,
      frameCount: PCM_LOAN_FRAMES,
      postSourceSilence: false,
      buffers: slot.channels.map(({ buffer }) => buffer),
    };
    dispatchedFrames += PCM_LOAN_FRAMES;
    try {
      const outcome = send(packet) as PromiseLike<unknown> | undefined;
      // A promise would mean that samples may still be read after send returns, when the slot
      // could be filled again. Its rejection is silenced, as the fault already tells of it.
      if (typeof outcome?.then !== 'function') return;
      outcome.then(undefined, () => {});
      fault('asynchronous-pcm-send');
    } catch {
      fault('transport-failed');
    }
  }

  function isValidBlock({ channels, startSample, sampleRate: rate }: PcmBlock): boolean {
    // No channels, or an empty first one, gives 0 frames and fails below.
    const frames = channels?.[0]?.length ?? 0;
    return (
      startSample === capturedFrames &&
      rate === sampleRate &&
      channels.length <= 2 &&
      frames >= 1 &&
      frames <= maxCallbackFrames &&
      Number.isSafeInteger(capturedFrames + frames) &&
      channels.every(
        (samples) =>
          samples instanceof Float32Array && samples.length === frames && samples.every(Number.isFinite),
      )
    );
  }

  function push(block: PcmBlock): boolean {
    if (!checkDeadline()) return false;
    const { channels, capturedAt = now() } = block;
    const ageMs = now() - capturedAt;
    // Put as a negation so that NaN is refused along with negative and infinite ages.
    if (!(ageMs >= 0 && ageMs < Number.POSITIVE_INFINITY)) return fault('invalid-capture-time');
    if (ageMs > PCM_RETURN_STALL_MS) return fault('loan-deadline');
    if (!isValidBlock(block)) return fault('invalid-pcm-callback');
    const left = channels[0]!;
    const right = channels[1] ?? left;
    // Counted before copying: if the pool runs out midway, the rest of the block shows up as
    // cancelled.
    capturedFrames += left.length;
    // Lending may end the producer inside the loop, hence the check on each turn.
    for (let taken = 0; taken < left.length && isRunning(); ) {
      if (!current) {
        current = free.pop() ?? null;
        if (!current) return fault('loan-pool-exhausted');
        current.queuedAt = capturedAt;
      }
      // A later block can carry an earlier capture time, and the deadline goes by the oldest.
      current.queuedAt = Math.min(current.queuedAt, capturedAt);
      // Takes what still fits. If a loan held 1000 frames with 700 used, a block of 500 would give
      // it 300 and begin the next with 200.
      const end = Math.min(left.length, taken + PCM_LOAN_FRAMES - used);
      current.channels[0].set(left.subarray(taken, end), used);
      current.channels[1].set(right.subarray(taken, end), used);
      used += end - taken;
      taken = end;
      if (used === PCM_LOAN_FRAMES) lend(current);
    }
    return isRunning();
  }

  function recycle(message: unknown): void {
    // A credit that comes after the deadline doesn't rescue the loan; the fault comes first.
    if (!checkDeadline()) return;
    const credit = message as {
      type?: unknown;
      slot?: unknown;
      sequence?: unknown;
      accepted?: { accepted?: unknown };
    } | null;
    const slot =
      credit?.type === 'recycle' && nonnegativeInteger(credit.slot) ? slots[credit.slot] : undefined;
    // The sequence tells this loan from earlier ones of the same slot, and a second credit fails
    // because the slot is no longer in flight.
    if (!slot?.inFlight || credit?.sequence !== slot.sequence) fault('invalid-credit');
    else if (credit.accepted?.accepted !== true) fault('worker-rejected');
    else {
      slot.inFlight = false;
      inFlight -= 1;
      acceptedFrames += PCM_LOAN_FRAMES;
      free.push(slot);
    }
  }

  return {
    start(): void {
      if (phase !== 'prepared') throw new Error('PCM producer cannot restart');
      phase = 'running';
    },
    push,
    recycle,
    checkDeadline: () => void checkDeadline(),
    stop: () => end('stopped', 'stopped'),
    readProgress: () => ({
      phase,
      reason,
      capturedFrames,
      dispatchedFrames,
      acceptedFrames,
      pendingFrames: used,
      cancelledFrames,
      inFlight,
      capacity,
    }),
  };
}

export type PcmLoanProducer = ReturnType<typeof createPcmLoanProducer>;
