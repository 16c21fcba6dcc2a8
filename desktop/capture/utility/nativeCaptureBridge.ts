/*
 * Carries sound from a native capture to a message port. Open, prepare and start must be called in
 * that order; from then on a timer and the native callback both run drain, which reads blocks,
 * checks them against the native counters and pushes them into the loan producer. Credits return
 * through the port to that producer. Whatever goes wrong on the way leads to terminate, which runs
 * once and closes timer, producer, port and native capture in turn.
 */
import type { NativeCapture } from '@tessel/audio-capture';
import {
  type AudioCaptureLease,
  createPcmInputFormat,
  isAudioCaptureLease,
  PCM_INPUT_SAMPLE_RATES,
  type PcmInputFormat,
  type PcmMessageEpoch,
} from '#engine';
import { type CaptureProgress, createCaptureError, describeCaptureFailure } from '#shared';
import type { Port, PortEvents } from '#shell';
import { createPcmLoanProducer, type PcmLoanProducer } from './pcmLoanProducer';

/**
 * At 48000 Hz, for example, one interval brings 1920 frames, less than half of one native read.
 */
const DRAIN_INTERVAL_MS = 40;
const NATIVE_READ_FRAMES = 4096;
/** Above twice what any rate brings in one interval, so that a late drain catches up. */
const MAX_DRAIN_FRAMES = 8192;
/**
 * Measured from the time of capture, not of reading. Silence that arrives as frames is no stall.
 */
const STALL_MS = 2000;
const HIGHEST_UINT64 = 2n ** 64n - 1n;

type BridgePhase =
  'new' | 'opening' | 'opened' | 'prepared' | 'starting' | 'running' | 'stopping' | 'stopped' | 'faulted';

type CaptureStateEvent = CaptureProgress & { readonly type: 'state' };

interface NativeCaptureBridgeOptions {
  readonly capture: NativeCapture;
  readonly lease: AudioCaptureLease;
  onEvent?(event: CaptureStateEvent): void;
  now?(): number;
  setTimer?(tick: () => void, intervalMs: number): unknown;
  clearTimer?(timer: unknown): void;
}

const isUint64 = (value: unknown): value is bigint =>
  typeof value === 'bigint' && value >= 0n && value <= HIGHEST_UINT64;

function isPort(port: unknown): port is Port {
  const operations = ['on', 'off', 'postMessage', 'start', 'close'] as const;
  return operations.every((name) => typeof (port as Port | null)?.[name] === 'function');
}

/** Brings one native capture to one port: opened, prepared, started, and ended for good by the first failure. */
export function createNativeAudioCaptureBridge({
  capture,
  lease,
  onEvent = () => {},
  now = () => performance.now(),
  setTimer = setInterval,
  clearTimer = (timer) => clearInterval(timer as NodeJS.Timeout),
}: NativeCaptureBridgeOptions) {
  if (!isAudioCaptureLease(lease)) throw createCaptureError('invalid-capture-lease');
  const identity: AudioCaptureLease = Object.freeze({ version: 1, leaseId: lease.leaseId });
  // Filled anew by each read. That works because the producer copies the samples within push.
  const left = new Float32Array(NATIVE_READ_FRAMES);
  const right = new Float32Array(NATIVE_READ_FRAMES);
  let phase: BridgePhase = 'new';
  let reason: string | null = null;
  let format: PcmInputFormat | null = null;
  let port: Port | null = null;
  let producer: PcmLoanProducer | null = null;
  let timer: unknown;
  // Set by the first ending and never cleared, so it also tells whether the bridge is over.
  let closing: Promise<void> | null = null;
  let lastAudioAt = 0;
  let hostTimeNs = 0n;
  let rms: number | null = null;
  // The last counters that passed the check. The zeros are the lower bound for the first ones
  // read.
  let native = {
    phase: 'new',
    reason: 'none',
    capturedFrames: 0n,
    readFrames: 0n,
    initialDiscontinuity: false,
  };

  const isRunning = () => phase === 'running';

  // Once closing has begun, what was never dispatched counts as cancelled: of 10000 captured
  // frames with 9600 dispatched, 400 are cancelled and none are queued any more.
  function readProgress(): CaptureProgress {
    const isOver = closing !== null;
    const sent = producer?.readProgress();
    const dispatchedFrames = sent?.dispatchedFrames ?? 0;
    return {
      phase,
      reason,
      hostTimeNs,
      rms: isOver ? null : rms,
      initialDiscontinuity: native.initialDiscontinuity === true,
      capturedFrames: native.capturedFrames,
      nativeQueuedFrames: isOver ? 0n : native.capturedFrames - native.readFrames,
      pendingFrames: sent?.pendingFrames ?? 0,
      acceptedFrames: sent?.acceptedFrames ?? 0,
      inFlightFrames: dispatchedFrames - (sent?.acceptedFrames ?? 0),
      cancelledFrames: isOver ? native.capturedFrames - BigInt(dispatchedFrames) : 0n,
    };
  }

  function enter(next: BridgePhase, isAnnounced = true): void {
    phase = next;
    if (!isAnnounced) return;
    try {
      onEvent({ type: 'state', ...readProgress() });
    } catch {
      // This may change the phase to stopping inside the call, so callers check again after an
      // announced phase. It can't go round forever, as terminate returns early once closing is
      // set.
      fault('status-transport-failed');
    }
  }

  // Counters may only grow, and no more can be read than was captured. Bad ones throw before they
  // replace the last good ones.
  function refreshNativeProgress(): void {
    const next = capture.progress();
    const isValid =
      isUint64(next.capturedFrames) &&
      isUint64(next.readFrames) &&
      next.capturedFrames >= native.capturedFrames &&
      next.readFrames >= native.readFrames &&
      next.readFrames <= next.capturedFrames;
    if (!isValid) throw createCaptureError('invalid-native-progress');
    native = next;
  }

  // The first caller decides outcome and reason. Later ones get the same promise, so a stop after
  // a fault waits for that fault's cleanup.
  function terminate(outcome: 'stopped' | 'faulted', code: string): Promise<void> {
    if (closing) return closing;
    // Before anything is told: whoever hears of it may ask to stop once more.
    let begin!: () => void;
    // Close waits for begin, so the native capture is closed only after timer, producer and port
    // have been dealt with.
    closing = new Promise<void>((resolve) => {
      begin = resolve;
    }).then(close);
    // Fault drops the promise, and a failed close would then be an unhandled rejection. Whoever
    // awaits stop still gets the failure.
    closing.catch(() => {});
    reason = code;
    enter('stopping');
    clearTimer(timer);
    producer?.stop();
    port?.off('message', credit);
    port?.off('close', losePort);
    closePort(port);
    port = null;
    begin();
    return closing;

    async function close() {
      try {
        await capture.close();
        // Read once more after closing, so the final event has the final counts.
        refreshNativeProgress();
      } catch (error) {
        const failure = describeCaptureFailure(error, 'capture-cleanup-failed');
        reason = failure.code;
        // Even a stop that was asked for ends as faulted when the native side can't be closed.
        enter('faulted');
        throw createCaptureError(failure.code);
      }
      enter(outcome);
    }
  }

  const fault = (code: string) => void terminate('faulted', code);
  /** Ends with what has failed, and passes it on. */
  function fail(error: unknown, defaultCode: string): never {
    const wasOver = closing !== null;
    const { code } = describeCaptureFailure(error, defaultCode);
    if (!wasOver) fault(code);
    throw createCaptureError(code);
  }
  const assertGoingOn = () => {
    if (closing) throw createCaptureError('cancelled');
  };
  function expectPhase(expected: BridgePhase): void {
    if (phase !== expected) throw createCaptureError('invalid-state');
  }

  function credit({ data }: PortEvents['message'][0]): void {
    // The port is already open from prepare on, and messages outside the running phase are
    // ignored.
    if (!isRunning()) return;
    const { capture: given } = (data ?? {}) as { capture?: unknown };
    if (isAudioCaptureLease(given) && given.leaseId === identity.leaseId) producer?.recycle(data);
    else fault('invalid-capture-credit');
  }
  const losePort = () => fault('pcm-port-closed');

  /** Whether the native capture still runs; else it has just ended this one. */
  function checkNative(): boolean {
    refreshNativeProgress();
    if (native.phase !== 'running')
      fault(native.reason && native.reason !== 'none' ? native.reason : 'capture-stopped');
    return isRunning();
  }

  /** Takes the oldest block that waits. False when there is no more for now. */
  function drainBlock(): boolean {
    const readAt = now();
    const block = capture.read(left, right);
    const { frameCount, startSample, ageNs } = block;
    // The counters are refreshed after the read and so include this block: one of 1920 frames from
    // sample 8192 must leave readFrames at 10112. A gap or a repeat breaks that sum.
    if (!checkNative() || frameCount === 0) return false;
    const isValid =
      Number.isInteger(frameCount) &&
      frameCount >= 1 &&
      frameCount <= NATIVE_READ_FRAMES &&
      isUint64(startSample) &&
      startSample <= BigInt(Number.MAX_SAFE_INTEGER) &&
      native.readFrames === startSample + BigInt(frameCount) &&
      isUint64(block.hostTimeNs) &&
      block.hostTimeNs > 0n &&
      Number.isFinite(ageNs) &&
      ageNs >= 0;
    if (!isValid) throw createCaptureError('invalid-native-pcm');
    const channels = [left.subarray(0, frameCount), right.subarray(0, frameCount)];
    let energy = 0;
    for (const samples of channels) for (const sample of samples) energy += sample * sample;
    // The energy covers both sides, hence twice the frames. A steady 0.5 on the left with a silent
    // right gives the root of 0.125, about 0.35.
    rms = Math.sqrt(energy / (2 * frameCount));
    hostTimeNs = block.hostTimeNs;
    // Nanoseconds to milliseconds: read at 5000 with an age of 12000000 gives 4988. As readAt was
    // taken before the read, the producer never sees a time ahead of its clock.
    const capturedAt = readAt - ageNs / 1e6;
    lastAudioAt = Math.max(lastAudioAt, capturedAt);
    const { sampleRate } = format!;
    const isTaken = producer!.push({ channels, startSample: Number(startSample), sampleRate, capturedAt });
    // A full block suggests that more is waiting; a shorter one ends the round.
    return isTaken && frameCount === NATIVE_READ_FRAMES;
  }

  function drain(): void {
    if (!isRunning()) return;
    try {
      producer?.checkDeadline();
      // The deadline check may just have ended the bridge through onFault, so the phase is looked
      // at again.
      if (!isRunning() || !checkNative()) return;
      // Each turn counts as a full read, so one drain makes two reads at most.
      for (let frames = 0; frames < MAX_DRAIN_FRAMES && drainBlock(); ) frames += NATIVE_READ_FRAMES;
      if (isRunning() && now() - lastAudioAt > STALL_MS) fault('capture-stalled');
    } catch (error) {
      fault(describeCaptureFailure(error, 'native-read-failed').code);
    }
  }

  return {
    async open(): Promise<PcmInputFormat> {
      // Outside the try on purpose: a call in the wrong phase is refused without ending the
      // capture.
      expectPhase('new');
      enter('opening');
      try {
        const { sampleRate, channels, maxCallbackFrames } = await capture.open();
        assertGoingOn();
        const isSupported =
          PCM_INPUT_SAMPLE_RATES.some((rate) => rate === sampleRate) &&
          (channels === 1 || channels === 2) &&
          Number.isInteger(maxCallbackFrames) &&
          maxCallbackFrames >= 1 &&
          maxCallbackFrames <= 16384;
        if (!isSupported) throw createCaptureError('unsupported-native-format');
        format = createPcmInputFormat({ sampleRate, channelCount: 2 });
        refreshNativeProgress();
        enter('opened');
        assertGoingOn();
        return format;
      } catch (error) {
        // Closing can make the pending open fail in its own way; the caller is told of the
        // cancelling instead.
        return fail(closing ? createCaptureError('cancelled') : error, 'native-open-failed');
      }
    },

    prepare({ epoch, port: offered }: { readonly epoch: PcmMessageEpoch; readonly port: Port }): void {
      if (phase !== 'opened') {
        closePort(offered);
        throw createCaptureError('invalid-state');
      }
      try {
        if (!isPort(offered) || epoch?.sampleRate !== format?.sampleRate)
          throw createCaptureError('invalid-pcm-connection');
        producer = createPcmLoanProducer({
          epoch,
          now,
          maxCallbackFrames: NATIVE_READ_FRAMES,
          onFault: fault,
          // No transfer list is passed, so the buffers stay here for reuse. The host time is that
          // of the block read last, set just before its push.
          send: (packet) => offered.postMessage({ ...packet, capture: { ...identity, hostTimeNs } }),
        });
        port = offered;
        port.on('message', credit);
        port.on('close', losePort);
        port.start();
        enter('prepared');
      } catch (error) {
        // Once port is set, terminate closes it. Before that nobody else would.
        if (!port) closePort(offered);
        fail(error, 'invalid-pcm-connection');
      }
    },

    async start(): Promise<void> {
      expectPhase('prepared');
      // Neither this nor running is announced until the first drain has gone well.
      enter('starting', false);
      try {
        producer?.start();
        await capture.start(drain);
        assertGoingOn();
        enter('running', false);
        // Without this the stall check would measure from 0 and could fail at the first drain.
        lastAudioAt = now();
        timer = setTimer(drain, DRAIN_INTERVAL_MS);
        drain();
        // Drain reports its failures through fault and doesn't throw, so they are picked up here.
        if (closing) throw createCaptureError(reason ?? 'cancelled');
        enter('running');
      } catch (error) {
        fail(error, 'native-start-failed');
      }
    },

    /** Fails when the native capture can't be closed in good order. */
    stop: () => terminate('stopped', 'stopped'),
    readProgress,
  };
}

/**
 * Also takes a value that was offered as a port but has no close; the error is swallowed.
 */
function closePort(port: Pick<Port, 'close'> | null): void {
  try {
    port?.close();
  } catch {
    // It is gone already.
  }
}

export type NativeCaptureBridge = ReturnType<typeof createNativeAudioCaptureBridge>;
