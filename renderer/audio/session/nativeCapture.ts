import {
  type AudioSourceSession,
  createDeferred,
  type Deferred,
  type NativeLiveInputSelection,
  type PcmInputFormat,
  type PreparedPcmInput,
} from '#engine';
import { createCaptureError } from '#shared';
import type { LevelSource } from './levelMeter';
import type { AudioSourceSnapshot, PcmAnalysis } from './pcmAnalysis';
import { RETURN_PAUSES_MS } from './returnPauses';
import type { SourceRequest, SourceTracker } from './sourceTracker';

/** After these, the source may well come back, and the session waits for it. The last is a line that was cut. */
const NATIVE_RECONNECT_REASONS = ['source-changed', 'source-unavailable', 'pcm-port-closed'];
/** An overloaded machine gives samples back too late. After a rest it may keep up, as with input devices. */
const OVERLOAD_REASONS = ['loan-deadline', 'loan-pool-exhausted'];
/** A source that goes away more often within this time is given up. */
const MOST_LOSSES = 3;
const BREAKS_WINDOW_MS = 60_000;
const NATIVE_RECONNECT_POLL_MS = 1000;
/** A program that is only just starting, or ending, is seen once and gone. */
const NEEDED_SIGHTINGS = 2;

/** What a page gives its session, so that it can hear other programs. */
export interface NativeInputProvider {
  openInput(request: {
    readonly requestId: number;
    readonly selection: NativeLiveInputSelection;
    readonly signal: AbortSignal;
  }): Promise<PreparedPcmInput>;
  /** Releases whatever the request opened, or is still opening. */
  cancel(requestId: number): unknown;
  /** Whether the source is there now. Without it, no source is ever waited for. */
  isAvailable?(selection: NativeLiveInputSelection): Promise<boolean>;
}

/** A source that was heard, is gone, and is waited for. */
interface NativeRouteWait {
  readonly selection: NativeLiveInputSelection;
  readonly provider: NativeInputProvider;
  sightings: number;
  timer: ReturnType<typeof setTimeout> | undefined;
}

/** One capture outside the page, from the wish for it until it is dropped. */
interface NativeInputRequest {
  readonly id: number;
  readonly provider: NativeInputProvider;
  readonly sourceRequest: SourceRequest;
  readonly selection: NativeLiveInputSelection;
  readonly start: Deferred<boolean>;
  /** The wait that it is to end. */
  readonly wait: NativeRouteWait | null;
  input: PreparedPcmInput | null;
  started: boolean;
}

function assertProvider(provider: NativeInputProvider): void {
  const { openInput, cancel, isAvailable = () => {} } = provider;
  if ([openInput, cancel, isAvailable].some((operation) => typeof operation !== 'function'))
    throw new TypeError('Native input provider requires Open and request cancellation');
}

/**
 * Listens to one other program, or to all. Its sound goes straight to the analysis; the session only begins it, ends it,
 * and waits for a source that has gone away.
 */
export function createNativeCapture({
  source,
  analysis,
  clearLiveInput,
  pausePlayback,
}: {
  readonly source: SourceTracker;
  readonly analysis: Pick<PcmAnalysis, 'readConsumer' | 'prepare'>;
  /** Drops every live input, this one's included. */
  readonly clearLiveInput: () => void;
  readonly pausePlayback: () => void;
}) {
  let provider: NativeInputProvider | null = null;
  let selection: NativeLiveInputSelection | null = null;
  let current: NativeInputRequest | null = null;
  let held: NativeRouteWait | null = null;
  let requests = 0;
  let cleanup: Promise<unknown> = Promise.resolve();
  /** What has cut the sound off within the last minute. */
  let breaks: { readonly atMs: number; readonly isOverload: boolean }[] = [];
  let restart: Promise<boolean> | null = null;

  function clearRequest(): void {
    if (!current) return;
    const { id, provider: asked, start } = current;
    current = null;
    start.resolve(false);
    cleanup = Promise.resolve()
      .then(() => asked.cancel(id))
      .catch(() => {});
  }

  function clearWait(): void {
    clearTimeout(held?.timer);
    held = null;
  }

  function clear(): void {
    clearWait();
    clearRequest();
  }

  function schedulePoll(wait: NativeRouteWait, pauseMs = NATIVE_RECONNECT_POLL_MS): void {
    wait.timer = setTimeout(async () => {
      const isThere = await wait.provider.isAvailable!(wait.selection).catch(() => false);
      if (held !== wait) return;
      wait.sightings = isThere === true ? wait.sightings + 1 : 0;
      if (wait.sightings < NEEDED_SIGHTINGS) {
        schedulePoll(wait);
        return;
      }
      wait.sightings = 0;
      start(wait.selection, wait).catch(() => {});
    }, pauseMs);
  }

  /** Whether the session now waits for the source, in place of ending as an error. */
  function hold(request: NativeInputRequest, reason: string): boolean {
    const atMs = performance.now();
    breaks = breaks.filter((earlier) => atMs - earlier.atMs < BREAKS_WINDOW_MS);
    const wasHeard = request.started || request.wait !== null;
    // What was heard can be heard again: if its helpers don't answer in time now, that is the machine, too.
    const isOverload = OVERLOAD_REASONS.includes(reason) || (wasHeard && reason.endsWith('-timeout'));
    const alike = breaks.filter((earlier) => earlier.isOverload === isOverload).length;
    const mayReturn =
      isOverload || (wasHeard && NATIVE_RECONNECT_REASONS.includes(reason) && alike < MOST_LOSSES);
    if (!mayReturn || !request.provider.isAvailable) return false;
    breaks.push({ atMs, isOverload });
    const { selection: lost, provider: asked, sourceRequest } = request;
    const wait = request.wait ?? { selection: lost, provider: asked, sightings: 0, timer: undefined };
    // It was there a moment ago.
    if (isOverload) wait.sightings = NEEDED_SIGHTINGS - 1;
    // Whoever has just started it sees it waiting, not failed.
    request.start.resolve(isOverload);
    clearRequest();
    held = wait;
    if (source.read().phase === 'active') source.notify();
    else source.report('live-active', { sessionId: sourceRequest.sessionId, capture: lost });
    schedulePoll(wait, isOverload ? (RETURN_PAUSES_MS[alike] ?? RETURN_PAUSES_MS.at(-1)) : undefined);
    return true;
  }

  function fail(request: NativeInputRequest, reason: string): void {
    if (current !== request || hold(request, reason)) return;
    clear();
    source.report('live-error', { sessionId: request.sourceRequest.sessionId, reason });
  }

  function handleStarted(request: NativeInputRequest): void {
    if (current !== request) return;
    request.started = true;
    const { sourceRequest, wait } = request;
    source.report('live-active', { sessionId: sourceRequest.sessionId, capture: request.selection });
    if (wait && held === wait) {
      clearWait();
      source.notify();
    }
    request.start.resolve(true);
  }

  async function openInput(request: NativeInputRequest, signal: AbortSignal): Promise<PreparedPcmInput> {
    const { id, selection: wanted } = request;
    const input = await request.provider.openInput({ requestId: id, selection: wanted, signal });
    if (current !== request || signal.aborted) {
      await input.dispose();
      throw createCaptureError('cancelled');
    }
    request.input = input;
    return {
      ...input,
      async start(boundary) {
        await input.start(boundary);
        handleStarted(request);
      },
    };
  }

  async function start(
    wanted: NativeLiveInputSelection,
    wait: NativeRouteWait | null = null,
  ): Promise<boolean> {
    if (!provider || !analysis.readConsumer()) {
      if (wait) endWait();
      throw createCaptureError('unsupported', 'Native audio capture is unavailable');
    }
    if (!wait) {
      pausePlayback();
      clearLiveInput();
      breaks = [];
    } else if (held !== wait) return false;
    const sourceRequest = source.begin('live-starting', 'starting');
    selection = wanted;
    const request: NativeInputRequest = {
      id: ++requests,
      provider,
      sourceRequest,
      selection: wanted,
      start: createDeferred(),
      wait,
      input: null,
      started: false,
    };
    await cleanup;
    if (!source.isCurrent(sourceRequest) || (wait && held !== wait)) return false;
    current = request;
    try {
      if (!(await analysis.prepare())) fail(request, 'capture-prepare-failed');
      if (current !== request) return await request.start.promise;
      if (!source.isCurrent(sourceRequest)) return false;
      if (analysis.readConsumer()?.begin() !== true) fail(request, 'capture-start-failed');
      return (await request.start.promise) && (current !== null || held !== null);
    } catch (error) {
      const { code, message } = error as { code?: string; message?: string };
      fail(request, code || message || 'capture-failed');
      return false;
    }
  }

  /** Nobody is left who could find the source again. */
  function endWait(): void {
    clearWait();
    source.report('live-error', { reason: 'unsupported' });
  }

  return {
    start: (wanted: NativeLiveInputSelection) => start(wanted),
    clear,
    /** Settles when the last capture has been released. */
    whenReleased: () => cleanup,
    /** Makes room for an input device. */
    giveWay(): Promise<unknown> {
      clear();
      selection = null;
      return cleanup;
    },
    hasRequest: () => current !== null,
    isWaiting: () => held !== null,
    readSelection: () => selection,
    readFormat: (): PcmInputFormat | null => current?.input?.format ?? null,
    readLevel(): LevelSource {
      const { rms } = (current?.input?.readProgress() ?? {}) as { rms?: number | null };
      return { rms: rms ?? null };
    },
    readSource(readSession: () => AudioSourceSession): AudioSourceSnapshot | null {
      const request = current;
      if (!request) return null;
      const sourceSession = readSession();
      return {
        sourceSession,
        active: sourceSession.phase === 'active',
        openInput: ({ signal }) => openInput(request, signal),
        onFailure: (reason) => fail(request, reason),
      };
    },
    async restart(): Promise<boolean> {
      if (!current) return false;
      const wasHeard = source.read().phase === 'active';
      const restarted = createDeferred<boolean>();
      // Whoever still waits for the first start is told what becomes of this one.
      current.start.resolve(restarted.promise);
      if (wasHeard) restart = restarted.promise;
      start(current.selection).then(restarted.resolve, restarted.reject);
      try {
        return await restarted.promise;
      } finally {
        if (restart === restarted.promise) restart = null;
      }
    },
    /** It was heard, and is again in a moment. */
    isRestarting: () => restart !== null && source.read().phase === 'starting',
    /** `stopLiveInput` ends what the former provider has opened. */
    setProvider(next: NativeInputProvider | null, stopLiveInput: () => void): void {
      if (next === provider) return;
      if (next) assertProvider(next);
      if (current) stopLiveInput();
      provider = next;
      if (!next && held) endWait();
    },
  };
}

export type NativeCapture = ReturnType<typeof createNativeCapture>;
