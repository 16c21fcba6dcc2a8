/*
 * Leads one capture through opening, preparing and starting by way of the bridge, and closes it
 * once whatever ends it. The steps must come in that order, and the phase is checked before each.
 * A stop, an abort, a failing step and a fault reported by a snapshot all meet in the same
 * closing, whose promise also serves as the mark that the capture is over. Samples don't pass
 * through here: the port is handed to the bridge, and only state comes back.
 */
import {
  createDeferred,
  createPcmInputFormat,
  isAudioCaptureLease,
  isPositiveProtocolInteger,
  type NativeLiveInputSelection,
  type PcmInputEvent,
  type PcmInputProgress,
  type PreparedPcmInput,
} from '#engine';
import {
  type AudioCapturePageBridge,
  type CaptureGrant,
  type CaptureProgress,
  createCaptureError,
} from '#shared';

/** The page's whole way to native capture: the desktop's bridge, and the port's way out of the page. */
export interface NativeCaptureBridge extends Omit<AudioCapturePageBridge, 'list'> {
  prepare(grant: CaptureGrant & { readonly epoch: unknown }, port: MessagePort): Promise<void>;
}

interface NativeCaptureRequest {
  readonly bridge: NativeCaptureBridge;
  readonly requestId: number;
  readonly selection: NativeLiveInputSelection;
  readonly signal: AbortSignal;
  readonly now?: () => number;
}

/** A capture outside the page, with how far it has come. */
interface NativeCaptureInput extends PreparedPcmInput {
  readProgress(): PcmInputProgress & Partial<Omit<CaptureProgress, 'phase' | 'reason'>>;
}

type Phase =
  | 'opening'
  | 'opened'
  | 'preparing'
  | 'prepared'
  | 'starting'
  | 'running'
  | 'stopping'
  | 'closed'
  | 'faulted';

/**
 * Prefers a non-empty code to the message, and falls back to the error as text. A code of
 * source-changed with the message Resolved source changed gives source-changed.
 */
function readCode(error: unknown): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return typeof code === 'string' && code !== '' ? code : String(message || error);
}

/** Opens one capture outside the page. Its samples go straight to the worker whose port it is given. */
export async function openNativeCaptureInput({
  bridge,
  requestId,
  selection,
  signal,
  now = () => performance.now(),
}: NativeCaptureRequest): Promise<NativeCaptureInput> {
  signal.throwIfAborted();
  if (!isPositiveProtocolInteger(requestId)) throw createCaptureError('invalid-request');
  let phase: Phase = 'opening';
  let reason: string | null = null;
  let grant: CaptureGrant | null = null;
  let capture: CaptureProgress | null = null;
  // Does nothing until prepare supplies a listener, so a fault before that shows only as a
  // rejection and in the progress.
  let onEvent: (event: PcmInputEvent) => void = () => {};
  let closing: Promise<void> | null = null;
  const cancelled = createDeferred<never>();
  // The rejection often comes when nobody is waiting for it any more, and would otherwise be
  // reported as unhandled.
  cancelled.promise.catch(() => {});

  // Later calls get the first one's promise, so the grant is given back once. Without a grant, the
  // request is cancelled instead.
  function close(): Promise<void> {
    if (closing) return closing;
    phase = 'stopping';
    signal.removeEventListener('abort', abort);
    unsubscribe();
    // Starting from a settled promise turns even a bridge call that throws at once into a
    // rejection.
    closing = Promise.resolve()
      .then(() => (grant ? bridge.stop(grant) : bridge.cancelOpen(requestId)))
      .then(
        () => void (phase = 'closed'),
        (error) => {
          // A failed closing is told to those who wait for it, and its code replaces any earlier
          // reason.
          phase = 'faulted';
          reason = readCode(error);
          throw error;
        },
      );
    // Not everybody who ends it waits for the end.
    closing.catch(() => {});
    return closing;
  }

  // Ends the wait for a grant with the signal's own reason. A capture already running closes
  // without a fault event, since the end was asked for.
  function abort(): void {
    cancelled.reject(signal.reason ?? createCaptureError('cancelled'));
    void close();
  }

  function fault(error: unknown): void {
    // Only the first fault counts. What fails afterwards because of the closing must not replace
    // its reason or send a second event.
    if (closing) return;
    reason = readCode(error);
    cancelled.reject(error);
    void close();
    onEvent({ type: 'fault', reason });
  }

  // Needed after each wait, since the capture may have been closed meanwhile; going on would
  // overwrite the closing phase with an earlier one.
  const assertGoingOn = () => {
    if (closing) throw createCaptureError('cancelled');
  };
  function expectPhase(expected: Phase): void {
    assertGoingOn();
    if (phase !== expected) throw createCaptureError('invalid-state');
  }
  // A step called in the wrong phase fails in here too, and so ends the capture: preparing twice
  // closes it.
  async function faultingOnFailure(step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      fault(error);
      // The analysis passes on messages alone.
      throw createCaptureError(readCode(error));
    }
  }

  // Listens before the opening begins, so no snapshot is missed. Until the lease is known, the
  // request number alone tells whether one belongs here.
  const unsubscribe = bridge.subscribe((snapshot) => {
    const isOwn =
      snapshot.requestId === requestId &&
      (!grant || (snapshot.leaseId === grant.leaseId && snapshot.version === grant.version));
    if (closing || !isOwn) return;
    // A snapshot without figures keeps the last ones.
    capture = snapshot.capture ?? capture;
    if (['stopping', 'stopped', 'faulted'].includes(snapshot.phase))
      fault(createCaptureError(snapshot.reason || 'capture-interrupted'));
  });
  signal.addEventListener('abort', abort, { once: true });

  async function open() {
    const opening = bridge.open({ requestId, selection }).then((given) => {
      // A grant that comes too late is given back.
      if (closing && isAudioCaptureLease(given)) bridge.stop(given).catch(() => {});
      return given;
    });
    // An abort or fault needn't wait for the bridge's answer; the grant that may still come is
    // dealt with above.
    const given = await Promise.race([opening, cancelled.promise]);
    assertGoingOn();
    if (!isAudioCaptureLease(given)) throw createCaptureError('invalid-capture-lease');
    // Kept before the format is read, so that if this throws, the closing has a grant to give
    // back.
    grant = given;
    const format = createPcmInputFormat(given.format ?? {});
    phase = 'opened';
    return { given, format };
  }

  const { given, format } = await open().catch((error) => {
    void close();
    // An abort reaches the caller with its own reason, any other failure as a capture error with
    // its code.
    throw signal.aborted ? error : createCaptureError(readCode(error));
  });
  const { version, leaseId } = given;

  return {
    format,
    connection: Object.freeze({
      recycleMode: 'credit',
      captureLease: Object.freeze({ version, leaseId }),
    }),
    prepare: ({ epoch, pcmPort, onEvent: hear }) =>
      faultingOnFailure(async () => {
        expectPhase('opened');
        if (epoch.sampleRate !== format.sampleRate || epoch.channelCount !== format.channelCount)
          throw createCaptureError('capture-format-changed');
        // Taken over only after the checks, so a format that doesn't match rejects without an
        // event.
        onEvent = hear;
        phase = 'preparing';
        await bridge.prepare({ ...given, epoch }, pcmPort);
        assertGoingOn();
        phase = 'prepared';
      }),
    planStart: () => ({ boundary: { type: 'next-callback' } }),
    start: (boundary) =>
      faultingOnFailure(async () => {
        expectPhase('prepared');
        if (boundary.type !== 'next-callback')
          throw createCaptureError('native-input-requires-next-callback');
        phase = 'starting';
        await bridge.start(given);
        assertGoingOn();
        phase = 'running';
        // Sent only once the bridge has started and the capture wasn't closed in the meantime.
        onEvent({ type: 'started' });
      }),
    stop: close,
    dispose: close,
    // Phase and reason stand after the bridge's figures, so this input's own state prevails. The
    // liveness time is that of the reading, not of the last snapshot.
    readProgress: () => ({ ...capture, phase, reason, livenessTimeMs: now() }),
  };
}
