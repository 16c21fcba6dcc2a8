import type { PcmLifecycleEvent, PcmLifecycleType, PcmLoanMessage, PcmRecycleCredit } from '#engine';

// Only types come from the engine: this module runs on the audio thread, where hardly any of the page exists.

export type PcmCapturePhase = 'idle' | 'armed' | 'running' | 'draining' | 'paused' | 'faulted' | 'closed';

/** The epoch that a tap works for; the generations of a worker are only needed to talk to one. */
export interface PcmCaptureConfiguration {
  readonly protocolVersion?: number;
  readonly workerGeneration?: number;
  readonly sourceGeneration: number;
  readonly timelineRevision: number;
  readonly processingRevision: number;
  readonly channelCount: number;
  readonly sampleRate?: number;
  readonly startSample?: number;
}

/** An interval known before rendering begins, in frames of the audio clock. */
export interface PcmCaptureInterval {
  readonly startFrame: number;
  readonly endFrame: number;
  readonly pauseFrame?: number;
}

export interface PcmCaptureOptions extends PcmCaptureConfiguration {
  readonly initialInterval?: PcmCaptureInterval;
  readonly slotCount: number;
  readonly slotFrames: number;
}

export type PcmCaptureCommand =
  | { readonly type: 'connect-pcm'; readonly port: MessagePort }
  | { readonly type: 'start' | 'resume'; readonly contextFrame?: number; readonly startSample?: number }
  | { readonly type: 'pause' | 'end'; readonly contextFrame?: number }
  | Pick<PcmRecycleCredit, 'type' | 'slot' | 'sequence' | 'buffers'>
  | { readonly type: 'close' };

type Mutable<T> = { -readonly [Field in keyof T]: T[Field] };

/** Room for one block of samples, with the one message that carries it there and back, again and again. */
interface Slot {
  inFlight: boolean;
  views: Float32Array[];
  readonly loan: Mutable<PcmLoanMessage>;
}

const isCount = (value: unknown, least = 0): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least;

/**
 * Copies what passes on the audio thread into slots and lends them out, from one commanded frame to another.
 * Everything it needs is made here, once: rendering allocates nothing of its own. A violation of any kind
 * ends the tap for good, since what was missed can't be captured any more.
 */
export function createPcmCaptureTap({
  options,
  sampleRate,
  readFrame,
  nodePort,
}: {
  readonly options: PcmCaptureOptions;
  readonly sampleRate: number;
  /** The audio clock; it may lag behind what has been rendered. */
  readonly readFrame: () => number;
  /** The way to the page's own thread. */
  readonly nodePort: { postMessage(message: object, transfer?: Transferable[]): void };
}) {
  const { protocolVersion, workerGeneration, sourceGeneration, timelineRevision, processingRevision } =
    options;
  const { channelCount, startSample = 0, slotFrames, slotCount, initialInterval } = options;
  const valid =
    isCount(sourceGeneration, 1) &&
    isCount(timelineRevision) &&
    isCount(processingRevision) &&
    (channelCount === 1 || channelCount === 2) &&
    isCount(startSample) &&
    (options.sampleRate === undefined || options.sampleRate === sampleRate);
  if (!valid) throw new RangeError('invalid PCM capture configuration');

  const identity = {
    protocolVersion: protocolVersion as 3,
    workerGeneration: workerGeneration as number,
    sourceGeneration,
    timelineRevision,
    processingRevision,
    sampleRate,
    channelCount,
  };
  const slotBytes = slotFrames * Float32Array.BYTES_PER_ELEMENT;
  const slots: Slot[] = Array.from({ length: slotCount }, (_, slot) => {
    const buffers = Array.from({ length: channelCount }, () => new ArrayBuffer(slotBytes));
    const loan: Slot['loan'] = {
      ...identity,
      type: 'pcm',
      slot,
      sequence: 0,
      startSample: 0,
      frameCount: 0,
      postSourceSilence: false,
      contextFrame: 0,
      buffers,
    };
    return { inFlight: false, views: buffers.map((buffer) => new Float32Array(buffer)), loan };
  });
  const freeSlots = slots.map((_, index) => index);

  let phase: PcmCapturePhase = 'idle';
  let pcmPort: MessagePort | null = null;
  let startFrame = 0;
  let startEvent: 'started' | 'resumed' = 'started';
  let pauseFrame: number | null = null;
  let sourceEndFrame: number | null = null;
  /** The same as it was given, before it turned out to be too late. */
  let commandedEndFrame: number | null = null;
  let sourceEnded = false;
  let expectedFrame: number | null = null;
  /** Where the next quantum begins, counted here: between two quanta the clock still tells the last one. */
  let nextFrame = 0;
  let nextSample = startSample;
  let nextSequence = 0;
  let current: Slot | null = null;
  let usedFrames = 0;

  function postEvent(type: PcmLifecycleType, contextFrame: number, reason: string | null = null): void {
    const event: PcmLifecycleEvent = {
      ...identity,
      type,
      reason,
      contextFrame,
      startSample: nextSample,
      nextSequence,
      phase,
      postSourceSilence: sourceEnded,
    };
    pcmPort?.postMessage(event);
    nodePort.postMessage(event);
  }

  const readNextFrame = () => Math.max(readFrame(), nextFrame);

  /** Always false, which is what a processor answers that has finished. */
  function fault(reason: string, frame = readNextFrame()): false {
    if (phase !== 'faulted' && phase !== 'closed') {
      phase = 'faulted';
      postEvent('fault', frame, reason);
    }
    return false;
  }

  function connect(port: MessagePort): void {
    if (
      phase !== 'idle' ||
      pcmPort ||
      !isCount(workerGeneration, 1) ||
      !Number.isSafeInteger(protocolVersion)
    ) {
      fault('invalid-pcm-connection');
      return;
    }
    pcmPort = port;
    port.onmessage = ({ data }: MessageEvent<Partial<PcmRecycleCredit> | null>) => {
      if (phase === 'faulted' || phase === 'closed') return;
      if (data?.type !== 'recycle') fault('invalid-pcm-return');
      else if (data.accepted?.accepted !== true) fault(data.accepted?.reason || 'pcm-rejected');
      else takeBack(data);
    };
    port.onmessageerror = () => fault('pcm-message-error');
    port.start();
  }

  function takeBack({ slot, sequence, buffers }: Partial<PcmRecycleCredit>): void {
    const returned = isCount(slot) ? slots[slot] : undefined;
    const whole =
      returned?.inFlight &&
      returned.loan.sequence === sequence &&
      Array.isArray(buffers) &&
      buffers.length === channelCount &&
      new Set(buffers).size === channelCount &&
      buffers.every((buffer) => buffer instanceof ArrayBuffer && buffer.byteLength === slotBytes);
    if (!whole) {
      fault('invalid-recycle');
      return;
    }
    returned.loan.buffers = buffers;
    returned.views = buffers.map((buffer) => new Float32Array(buffer));
    returned.inFlight = false;
    freeSlots.push(returned.loan.slot);
  }

  function command(message: PcmCaptureCommand): void {
    if (message.type === 'close') {
      pcmPort?.close();
      phase = 'closed';
      return;
    }
    // Ends are repeated by whoever isn't sure that the first one arrived.
    if (message.type === 'end' && sourceEndFrame !== null && message.contextFrame === commandedEndFrame)
      return;
    if (phase === 'faulted' || phase === 'closed') return;
    if (message.type === 'connect-pcm') {
      connect(message.port);
      return;
    }
    if (message.type === 'recycle') {
      if (pcmPort) fault('unexpected-main-thread-recycle');
      else takeBack(message);
      return;
    }

    const now = readNextFrame();
    const given = message.contextFrame ?? now;
    if (!isCount(given)) {
      fault('late-or-invalid-command');
      return;
    }
    // On a crowded machine a frame may have passed before its command arrives. It then takes effect at once:
    // a moment of sound is less to lose than the picture of all that follows.
    const frame = Math.max(given, now, phase === 'armed' ? startFrame : 0);
    if ((message.type === 'start' && phase === 'idle') || (message.type === 'resume' && phase === 'paused')) {
      const sample = message.startSample ?? nextSample;
      if (!isCount(sample, nextSample) || pauseFrame !== null) {
        fault('invalid-resume');
        return;
      }
      startEvent = message.type === 'start' ? 'started' : 'resumed';
      startFrame = frame;
      nextSample = sample;
      expectedFrame = null;
      phase = 'armed';
    } else if (
      message.type === 'pause' &&
      (phase === 'armed' || phase === 'running' || phase === 'draining') &&
      pauseFrame === null
    ) {
      pauseFrame = frame;
    } else if (
      message.type === 'end' &&
      sourceEndFrame === null &&
      (phase === 'armed' || phase === 'running' || phase === 'paused')
    ) {
      if (phase === 'paused' && frame !== now) {
        fault('invalid-paused-end');
        return;
      }
      sourceEndFrame = frame;
      commandedEndFrame = given;
      if (phase === 'paused') {
        sourceEnded = true;
        postEvent('ended', frame);
      }
    } else {
      fault('invalid-command');
    }
  }

  function lend(): void {
    if (!current || usedFrames === 0) return;
    const { loan } = current;
    loan.frameCount = usedFrames;
    current.inFlight = true;
    (pcmPort ?? nodePort).postMessage(loan, loan.buffers as ArrayBuffer[]);
    nextSequence += 1;
    current = null;
    usedFrames = 0;
  }

  /** Copies the frames from `from` to `to` of the quantum that begins at `quantumFrame`. */
  function capture(
    input: readonly Float32Array[],
    quantumFrame: number,
    from: number,
    to: number,
    length: number,
  ) {
    if (!sourceEnded) {
      if (input.length === 0) return fault('missing-input', from);
      if (input.length !== channelCount && input.length !== 1) return fault('channel-layout', from);
      for (let channel = 0; channel < input.length; channel++) {
        const samples = input[channel]!;
        if (samples.length !== length) return fault('channel-layout', from);
        for (let index = from - quantumFrame; index < to - quantumFrame; index++)
          if (!Number.isFinite(samples[index])) return fault('invalid-pcm', from);
      }
    }
    let cursor = from;
    while (cursor < to) {
      if (!current) {
        const index = freeSlots.pop();
        if (index === undefined) return fault('pool-exhausted', cursor);
        current = slots[index]!;
        const { loan } = current;
        loan.startSample = nextSample;
        loan.contextFrame = cursor;
        loan.sequence = nextSequence;
        loan.postSourceSilence = sourceEnded;
      }
      const count = Math.min(to - cursor, slotFrames - usedFrames);
      if (!Number.isSafeInteger(nextSample + count) || !Number.isSafeInteger(nextSequence + 1))
        return fault('cursor-overflow', cursor);
      for (let channel = 0; channel < channelCount; channel++) {
        const target = current.views[channel]!;
        if (sourceEnded) {
          target.fill(0, usedFrames, usedFrames + count);
          continue;
        }
        const samples = input[input.length === 1 ? 0 : channel]!;
        const first = cursor - quantumFrame;
        for (let index = 0; index < count; index++) target[usedFrames + index] = samples[first + index]!;
      }
      usedFrames += count;
      nextSample += count;
      cursor += count;
      if (usedFrames === slotFrames) lend();
    }
    return true;
  }

  /** Takes one render quantum; false once the processor may be released. */
  function render(input: readonly Float32Array[], length: number): boolean {
    // While the page changes the audio graph, browsers may not get to advance the clock before a quantum. Then
    // it tells the last one's frame again, although nothing was missed; a gap always shows as a frame too late.
    const frame = readNextFrame();
    const end = frame + length;
    nextFrame = end;
    if (phase === 'closed' || phase === 'faulted') return false;
    if (phase === 'idle' || phase === 'paused') return true;
    let cursor = frame;
    if (phase === 'armed') {
      if (startFrame >= end) return true;
      cursor = Math.max(startFrame, frame);
      phase = sourceEnded ? 'draining' : 'running';
      postEvent(startEvent, cursor);
    } else if (expectedFrame !== frame) {
      return fault('context-frame-gap', frame);
    }

    while (true) {
      if (sourceEndFrame !== null && cursor >= sourceEndFrame && !sourceEnded) {
        lend();
        sourceEnded = true;
        phase = 'draining';
        postEvent('ended', cursor);
      }
      if (pauseFrame !== null && cursor >= pauseFrame) {
        lend();
        phase = 'paused';
        if (!sourceEnded) sourceEndFrame = null;
        pauseFrame = null;
        postEvent('paused', cursor);
        return true;
      }
      if (cursor === end) break;
      let next = end;
      if (pauseFrame !== null) next = Math.min(next, pauseFrame);
      if (sourceEndFrame !== null && !sourceEnded) next = Math.min(next, sourceEndFrame);
      if (!capture(input, frame, cursor, next, length)) return false;
      cursor = next;
    }
    expectedFrame = end;
    return true;
  }

  if (initialInterval) {
    command({ type: 'start', contextFrame: initialInterval.startFrame });
    command({ type: 'end', contextFrame: initialInterval.endFrame });
    if (initialInterval.pauseFrame !== undefined)
      command({ type: 'pause', contextFrame: initialInterval.pauseFrame });
  }

  return { command, render };
}
