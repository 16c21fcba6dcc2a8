/*
 * Joins a page, a PCM port and the analysis state. An init on the page's line builds the topology
 * and starts a rehearsal; connect-pcm then hands over the port on which blocks and lifecycle
 * events arrive. There consume checks the envelope, lets the state process the message, returns a
 * loan as a credit and posts an observation to the page if there is one. Errors on either line end
 * in failure, which invalidates the analysis and posts a status. The port, its recycle mode and
 * its lease are set together by the one connection that succeeds.
 */
import type { AudioCaptureLease } from '../contracts/audioCaptureLease';
import { isAudioCaptureLease } from '../contracts/audioCaptureLease';
import type { AudioFeatureObservationPacket } from '../contracts/featureProtocol';
import { readErrorMessage } from '../contracts/readErrorMessage';
import type {
  FeatureWorkerConnectPcmMessage,
  FeatureWorkerInitMessage,
  FeatureWorkerMessage,
} from './featureWorkerMessages';
import { rehearseFeatureWorker } from './featureWorkerRehearsal';
import type { FeatureWorkerState } from './featureWorkerState';
import {
  belongsToEpoch,
  createFeatureWorkerState,
  initializeFeatureWorker,
  processFeatureWorkerLifecycle,
  processFeatureWorkerPcm,
} from './featureWorkerState';
import type {
  AudioCaptureEnvelope,
  PcmAdmissionResult,
  PcmLifecycleEvent,
  PcmLoanMessage,
  PcmRecycleCredit,
} from './pcmPortMessages';

/** A worker's own end of the line to its page. */
interface FeatureWorkerEndpoint {
  postMessage(message: FeatureWorkerMessage, transfer: ArrayBuffer[]): void;
  addEventListener(type: 'message', listener: (event: Event) => void): void;
}

/**
 * The largest unsigned 64-bit value. It has to be a bigint, since numbers are exact only up to 2
 * ** 53 - 1.
 */
const HIGHEST_HOST_TIME = 2n ** 64n - 1n;

/**
 * Accepts only the lease that the connection was made with, and a host time from 1 up to the
 * limit; zero and plain numbers are refused.
 */
export function isAudioCaptureEnvelope(value: unknown, leaseId: string): value is AudioCaptureEnvelope {
  if (!isAudioCaptureLease(value) || value.leaseId !== leaseId) return false;
  const { hostTimeNs } = value as Partial<AudioCaptureEnvelope>;
  return typeof hostTimeNs === 'bigint' && hostTimeNs >= 1n && hostTimeNs <= HIGHEST_HOST_TIME;
}

/**
 * Runs the analysis of one source for a page. It takes every message as it comes, to the end, and never repairs
 * anything: whatever can't be right ends the analysis, is told to the page, and is for the page to begin anew.
 * The state it answers is for inspection only.
 */
export function installFeatureWorkerHost(host: FeatureWorkerEndpoint): FeatureWorkerState {
  const state = createFeatureWorkerState();
  // Also serves as the mark of being connected: once it is set, a further init or connection is
  // refused.
  let port: MessagePort | null = null;
  let recycleMode: 'transfer' | 'credit' = 'transfer';
  // While this is null, a message on the port may not even have a capture key.
  let captureLease: AudioCaptureLease | null = null;
  // Does nothing until the first rehearsal starts, so callers needn't ask whether one is running.
  let stopRehearsal = () => {};

  // Covers refusals that the state hasn't invalidated itself, such as a bad envelope. Before the
  // first successful init there is nothing to invalidate, and the generations told are 0.
  function failure(error: unknown): void {
    state.acoustic?.invalidate('processing-failed');
    const { sourceGeneration, workerGeneration } = state;
    const reason = readErrorMessage(error);
    const status = { sourceGeneration, workerGeneration, state: 'failed', reason } as const;
    host.postMessage({ type: 'status', status }, []);
  }

  function connect(message: FeatureWorkerConnectPcmMessage): void {
    const { recycleMode: mode = 'transfer' } = message;
    // The presence of the key counts, not its value: a captureLease of undefined is still checked
    // as a lease.
    const hasValidLease =
      !('captureLease' in message) || (mode === 'credit' && isAudioCaptureLease(message.captureLease));
    const isValid =
      state.acoustic &&
      !port &&
      message.port &&
      (mode === 'transfer' || mode === 'credit') &&
      hasValidLease &&
      belongsToEpoch(state, message);
    // Throws before anything is assigned, so a refused connection leaves port, mode and lease as
    // they were.
    if (!isValid) throw new Error('Invalid PCM port connection');
    recycleMode = mode;
    if (message.captureLease) {
      // Copies just the two fields that credits repeat, and freezes them because every credit
      // shares this object.
      const { version, leaseId } = message.captureLease;
      captureLease = Object.freeze({ version, leaseId });
    }
    port = message.port;
    port.addEventListener('message', (event: Event) => consume((event as MessageEvent).data));
    port.addEventListener('messageerror', () => failure('pcm-message-error'));
    // A port with listeners added this way delivers nothing until it is started. Starting it last
    // means that messages already queued find both listeners.
    port.start();
  }

  function assertEnvelope(message: Partial<PcmLoanMessage>): void {
    if (captureLease) {
      // Under a lease the port carries loans alone, so a lifecycle event fails here as well.
      if (message.type !== 'pcm' || !isAudioCaptureEnvelope(message.capture, captureLease.leaseId))
        throw new TypeError('Invalid capture envelope');
    } else if ('capture' in message) throw new TypeError('Unexpected capture envelope');
  }

  function consume(message: unknown): void {
    const startedAtMs = performance.now();
    stopRehearsal();
    // The answer a loan gets when something throws before the state has judged it.
    let admission: PcmAdmissionResult = { accepted: false, reason: 'processing-failed' };
    let observation: AudioFeatureObservationPacket | null = null;
    try {
      if (typeof message !== 'object' || message === null) throw new TypeError('Invalid PCM message');
      assertEnvelope(message);
      const { type } = message as PcmLoanMessage | PcmLifecycleEvent;
      if (type === 'pcm') {
        // The envelope has served its purpose once checked, and the state receives the loan
        // without it.
        const { capture, ...loan } = message as PcmLoanMessage;
        ({ admission, observation } = processFeatureWorkerPcm(state, loan));
        // A refusal comes back as a value, not as an exception, so it has to be turned into a
        // failure here.
        if (!admission.accepted) failure(admission.reason || 'pcm-rejected');
      } else if (type !== 'started') {
        const event = message as PcmLifecycleEvent;
        observation = processFeatureWorkerLifecycle(state, event);
        // Reported even when the event belongs to another epoch, for which the state does nothing.
        if (type === 'fault') failure(event.reason ?? 'capture-fault');
      }
    } catch (error) {
      failure(error);
    }
    // Stands after the catch, so that a loan is answered on success and failure alike, and before
    // the observation is posted.
    recycle(message as PcmLoanMessage | null, admission);
    if (observation) {
      const processingMs = performance.now() - startedAtMs;
      const message = { type: 'observation-packet', packet: observation, processingMs } as const;
      host.postMessage(message, transfers(observation));
    }
  }

  /** Gives a loan back whatever became of it: without its credit the producer runs dry. */
  function recycle(loan: PcmLoanMessage | null, accepted: PcmAdmissionResult): void {
    // Lifecycle events stop here, and so do lists with repeated buffers or views: transferring
    // those would throw, and nothing catches an error at this point.
    if (loan?.type !== 'pcm' || !isListOfBuffers(loan.buffers)) return;
    const { slot, sequence, buffers } = loan;
    const credit: PcmRecycleCredit = {
      type: 'recycle',
      slot,
      sequence,
      accepted,
      ...(captureLease && { capture: captureLease }),
      ...(recycleMode === 'transfer' && { buffers }),
    };
    port?.postMessage(credit, recycleMode === 'transfer' ? [...buffers] : []);
  }

  host.addEventListener('message', (event) => {
    try {
      const message = (event as MessageEvent).data as
        | FeatureWorkerInitMessage
        | FeatureWorkerConnectPcmMessage
        | null;
      if (message?.type === 'init') {
        // Checked ahead of the epoch, so even a newer epoch is refused once samples have a port.
        if (port) throw new Error('Connected PCM epoch cannot be reinitialized');
        const packet = initializeFeatureWorker(state, message);
        if (packet) {
          host.postMessage({ type: 'topology-packet', packet }, []);
          // Only the latest stop function is kept, so the earlier rehearsal has to end before the
          // next one replaces it.
          stopRehearsal();
          stopRehearsal = rehearseFeatureWorker(message);
        }
      } else if (message?.type === 'connect-pcm') connect(message);
      else throw new Error('Worker input requires the ordered PCM port');
    } catch (error) {
      failure(error);
    }
  });
  return state;
}

/**
 * The set drops repeats, so a smaller size reveals a buffer that is listed twice. An empty list
 * passes.
 */
function isListOfBuffers(value: unknown): value is readonly ArrayBuffer[] {
  return (
    Array.isArray(value) &&
    value.every((buffer) => buffer instanceof ArrayBuffer) &&
    new Set(value).size === value.length
  );
}

/** The storage that an observation takes along to the page. */
function transfers({
  pressure,
  velocity,
  pressureMoments,
  velocityMoments,
  spectrum,
}: AudioFeatureObservationPacket): ArrayBuffer[] {
  const { inputSpectrum, boundaryDelta } = spectrum;
  // Transferring detaches these arrays in the worker, so the packet can't be read here once it is
  // posted.
  return [pressure, velocity, pressureMoments, velocityMoments, inputSpectrum, boundaryDelta].map(
    ({ buffer }) => buffer as ArrayBuffer,
  );
}
