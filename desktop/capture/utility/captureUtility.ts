/*
 * Answers numbered requests from the main process over one connection. A message goes through
 * answer to perform, which checks it and either lists processes or drives a single bridge; the
 * result or the failure is posted back under the same request id. A capture is opened once, then
 * prepared with a port, then started. The lease, once set, and the revoked flag are never cleared,
 * so after an end only discovery, progress and a repeated stop still get through.
 */
import type * as nativeModule from '@tessel/audio-capture';
import type { CaptureTarget } from '@tessel/audio-capture';
import { type AudioCaptureLease, isAudioCaptureLease, isRecord, type PcmMessageEpoch } from '#engine';
import { createCaptureError, describeCaptureFailure } from '#shared';
import type { ParentConnection, Port } from '#shell';
import { createNativeAudioCaptureBridge, type NativeCaptureBridge } from './nativeCaptureBridge';

/**
 * A claim, not a check: answer casts whatever arrived to this, so perform has to test the fields
 * before it relies on them.
 */
interface Request extends AudioCaptureLease {
  readonly type: string;
  readonly requestId: number;
  readonly selection?: unknown;
  readonly epoch?: unknown;
}

const refuse = (code: string, sentence: string) => createCaptureError(code, sentence);

/** Answers the main process: what plays on this computer, and one single capture for one lease. */
export function bindAudioCaptureUtility({
  parent,
  native,
}: {
  readonly parent: Pick<ParentConnection, 'on' | 'off' | 'postMessage'>;
  readonly native: typeof nativeModule;
}): { dispose(): Promise<void> } {
  let lease: AudioCaptureLease | null = null;
  let bridge: NativeCaptureBridge | null = null;
  let isRevoked = false;
  let lastRequestId = 0;

  // The flag is set before the wait, so an open or start still under way finds it on its next
  // assertGoingOn.
  async function stop(): Promise<void> {
    isRevoked = true;
    await bridge?.stop();
  }

  function post(message: Readonly<Record<string, unknown>>): void {
    try {
      parent.postMessage({ ...message, version: 1 });
    } catch {
      // Stopping posts events that may fail as well. That ends by itself, since the bridge hands
      // back the closing already begun.
      stop().catch(() => {});
    }
  }

  function discover() {
    const availability = native.getNativeCaptureAvailability();
    return {
      ...availability,
      processes: availability.available ? native.discoverNativeAudioProcesses() : [],
    };
  }

  const assertGoingOn = () => {
    if (isRevoked) throw refuse('cancelled', 'Capture lease was revoked');
  };

  async function open({ leaseId, selection }: Request) {
    // Taken before anything can fail, so a failed open also uses up the only chance.
    lease = { version: 1, leaseId };
    const capture = native.createNativeCapture(selection as CaptureTarget);
    bridge = createNativeAudioCaptureBridge({
      capture,
      lease,
      onEvent(event) {
        if (['stopping', 'stopped', 'faulted'].includes(event.phase)) isRevoked = true;
        post({ type: 'event', leaseId, event });
      },
    });
    const format = await bridge.open();
    assertGoingOn();
    return format;
  }

  async function perform(request: Request, ports: readonly Port[]): Promise<unknown> {
    const { type, requestId } = request;
    // Ids must rise but may skip: after 5, both 5 and 4 are refused and 9 passes. A request
    // refused further down has still used its id.
    if (request.version !== 1 || !Number.isSafeInteger(requestId) || requestId <= lastRequestId)
      throw refuse('invalid-request', 'Invalid capture control request');
    lastRequestId = requestId;
    if (type === 'discover') {
      if (ports.length > 0) throw refuse('invalid-port', 'Discovery cannot own a PCM port');
      return discover();
    }
    if (!isAudioCaptureLease(request)) throw refuse('invalid-lease', 'Invalid capture lease');
    if (type === 'open') {
      if (lease || isRevoked || ports.length > 0)
        throw refuse('invalid-state', 'Capture utility cannot reopen');
      return open(request);
    }
    if (!bridge || request.leaseId !== lease?.leaseId)
      throw refuse('stale-lease', 'Capture request belongs to another lease');
    // Stop and progress remain allowed after the end, so the last counts can still be read.
    if (type !== 'stop' && type !== 'progress') assertGoingOn();
    if (type === 'prepare') {
      const [port] = ports;
      if (!port || ports.length > 1)
        throw refuse('invalid-port', 'Preparation requires one dedicated PCM port');
      bridge.prepare({ epoch: request.epoch as PcmMessageEpoch, port });
    } else {
      if (ports.length > 0) throw refuse('invalid-port', 'Unexpected PCM port');
      if (type === 'start') {
        await bridge.start();
        assertGoingOn();
      } else if (type === 'stop') await stop();
      else if (type !== 'progress') throw refuse('invalid-request', 'Unknown capture control request');
    }
    return bridge.readProgress();
  }

  async function answer({ data, ports }: { readonly data: unknown; readonly ports: readonly Port[] }) {
    const request = (isRecord(data) ? data : {}) as unknown as Request;
    const reply = { type: 'response', requestId: request.requestId, leaseId: request.leaseId ?? null };
    try {
      const value = await perform(request, ports);
      post({ ...reply, ok: true, value });
    } catch (error) {
      // Ports that came with a refused request are closed here, or they would stay open without a
      // user.
      for (const port of ports) port.close();
      post({ ...reply, ok: false, error: describeCaptureFailure(error) });
    }
  }

  parent.on('message', answer);
  // Sent only once the listener is in place.
  post({ type: 'ready' });
  return {
    dispose() {
      parent.off('message', answer);
      return stop();
    },
  };
}
