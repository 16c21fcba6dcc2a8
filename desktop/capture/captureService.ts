/*
 * Runs one audio capture at a time as a lease, whose phases go from 'waiting-for-utility' to
 * 'stopped' or 'faulted'. open creates a utility, waits until it is ready, resolves the selection
 * and returns a grant; prepare and then start need that grant. Requests to the utility are
 * numbered, and listen and settle match its replies to the promises waiting for them. A step that
 * fails goes to revoke, which rejects what is still waiting and ends the utility. The place
 * becomes free in release, reached when the utility exits or when there was none to end. A
 * revocation can arrive during any wait, so steps check the lease again before they go on.
 */
import { randomUUID } from 'node:crypto';
import {
  type AudioCaptureLease,
  createDeferred,
  isPositiveProtocolInteger,
  isRecord,
  PCM_INPUT_SAMPLE_RATES,
} from '#engine';
import {
  type CaptureFailure,
  type CaptureGrant,
  type CapturePhase,
  type CaptureProgress,
  type CaptureStateSnapshot,
  createCaptureError,
  describeCaptureFailure,
} from '#shared';
import type { Port } from '#shell';
import type { CaptureUtilityHandle, FromCaptureUtility } from './captureUtilityHandle';
import type { CaptureDiscoveryContext, CaptureSourceResolution } from './sourceCatalog';

const REQUEST_TIMEOUT_MS = 5000;
const READINESS_TIMEOUT_MS = 5000;
const PREPARATION_TIMEOUT_MS = 5000;
/**
 * Limits how long a caller waits for the end, not how long the lease keeps its place.
 */
const CLEANUP_TIMEOUT_MS = 2000;

type CaptureError = Error & CaptureFailure;

interface AudioCaptureServiceOptions<Host extends object> {
  createUtility(request: {
    readonly host: Host;
    readonly leaseId: string;
    readonly requestId: number;
  }): CaptureUtilityHandle;
  isAuthorizedHost(host: Host): boolean;
  resolveSelection(selection: unknown, context: CaptureDiscoveryContext): Promise<CaptureSourceResolution>;
  createLeaseId?(): string;
  /** How many times slower this machine may be than others. */
  readonly patienceScale?: () => number;
  onState?(host: Host, snapshot: CaptureStateSnapshot): void;
  setTimer?(expire: () => void, delayMs: number): unknown;
  clearTimer?(timer: unknown): void;
}

interface PendingRequest {
  readonly type: string;
  readonly timer: unknown;
  resolve(value: unknown): void;
  reject(error: CaptureError): void;
}

/** The one capture of the whole application, from the page's request to the end of its utility. */
interface Lease<Host> {
  readonly host: Host;
  readonly requestId: number;
  readonly leaseId: string;
  readonly ready: ReturnType<typeof createDeferred<void>>;
  /** Only ever fails: with the reason for which the lease was revoked. */
  readonly cancelled: ReturnType<typeof createDeferred<never>>;
  /**
   * Resolves once the utility has ended cleanly. It rejects early if clean-up takes too long,
   * while the lease is still active.
   */
  readonly closed: ReturnType<typeof createDeferred<void>>;
  readonly pending: Map<number, PendingRequest>;
  phase: CapturePhase;
  reason: string | null;
  /**
   * Goes from false to true and never back. A revoked lease still blocks new ones until release.
   */
  revoked: boolean;
  utility: CaptureUtilityHandle | null;
  /**
   * Chooses the way to end: after 'open' the utility is asked to stop first, before it the utility
   * is killed at once.
   */
  openSent: boolean;
  killRequested: boolean;
  /**
   * Separates an expected exit from a crash: an exit while this is false is recorded as
   * 'utility-exited'.
   */
  cleanupAcknowledged: boolean;
  /**
   * The first clean-up failure wins, because it is set with ??=. It replaces the reason and makes
   * `closed` reject.
   */
  cleanupError: CaptureError | null;
  readinessTimer: unknown;
  preparationTimer: unknown;
  cleanupTimer: unknown;
  capture: CaptureProgress | null;
  source: CaptureSourceResolution | null;
  started: Promise<void> | null;
  /**
   * Numbers the messages to the utility 1, 2, 3 and so on. It is unrelated to requestId, which the
   * host chose for its open call.
   */
  requests: number;
}

/**
 * Grants the sound of other programs to one page at a time. A lease keeps its place until its utility has ended, also
 * after a clean-up that took too long: two captures never run side by side.
 */
export function createAudioCaptureService<Host extends object>({
  createUtility,
  isAuthorizedHost,
  resolveSelection,
  createLeaseId = randomUUID,
  patienceScale = () => 1,
  onState = () => {},
  setTimer = setTimeout,
  clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
}: AudioCaptureServiceOptions<Host>) {
  interface HostRecord {
    /**
     * Highest number accepted from this host. After 5, another 5 or a 4 is refused as
     * 'stale-request' and 6 passes.
     */
    lastRequestId: number;
    snapshot: CaptureStateSnapshot | null;
    /**
     * Lets a stop that arrives after the end receive the outcome of that lease instead of
     * 'stale-lease'.
     */
    completed: { readonly leaseId: string; readonly closed: Promise<void> } | null;
  }
  // The scale is read when a timer starts: with a scale of 3, a limit of 5000 becomes 15000 ms,
  // and timers already running keep their length.
  const startWatchdog = (expire: () => void, delayMs: number) => setTimer(expire, delayMs * patienceScale());
  // Weak keys, so a record doesn't keep a host that is otherwise gone in memory.
  const hosts = new WeakMap<Host, HostRecord>();
  let active: Lease<Host> | null = null;
  let isDisposed = false;

  function recordOf(host: Host): HostRecord {
    let record = hosts.get(host);
    if (!record) hosts.set(host, (record = { lastRequestId: 0, snapshot: null, completed: null }));
    return record;
  }

  const isAuthorized = (host: Host) => typeof host === 'object' && host !== null && isAuthorizedHost(host);
  function assertAuthorized(host: Host): void {
    if (!isAuthorized(host)) throw createCaptureError('unauthorized-host');
  }
  // Needed after each wait and after each published phase, since both give room for a revocation.
  // It also notices a host that has lost its authorization meanwhile.
  function assertCurrent(lease: Lease<Host>): void {
    if (active !== lease || lease.revoked || !isAuthorized(lease.host)) throw createCaptureError('cancelled');
  }
  /** Whatever takes its time ends at once when the lease does. */
  const whileWanted = <Value>(lease: Lease<Host>, work: Promise<Value>) =>
    Promise.race([work, lease.cancelled.promise]);

  function publish(lease: Lease<Host>): void {
    const { host, leaseId, requestId, phase, reason, capture } = lease;
    const snapshot = Object.freeze({ version: 1, leaseId, requestId, phase, reason, capture } as const);
    // Stored before onState is called, so readProgress gives the new state even if the delivery
    // throws.
    recordOf(host).snapshot = snapshot;
    try {
      onState(host, snapshot);
    } catch {
      // A host that can't be told loses its lease. Once revoked, a failed delivery is ignored, so
      // the end still runs to completion.
      if (!lease.revoked) revoke(lease, 'status-delivery-failed');
    }
  }

  function enter(lease: Lease<Host>, phase: CapturePhase): void {
    lease.phase = phase;
    publish(lease);
  }

  function stopTimers(lease: Lease<Host>): void {
    clearTimer(lease.readinessTimer);
    clearTimer(lease.preparationTimer);
  }

  function kill(lease: Lease<Host>): void {
    // Sends at most one kill, and none after release, when the utility has already gone.
    if (lease.killRequested || active !== lease) return;
    lease.killRequested = true;
    try {
      lease.utility?.kill();
    } catch {
      // Its end tells, or the watchdog.
    }
  }

  // Rejects everything that waits on the lease but leaves its place taken. It runs again on exit,
  // because revoke adds a 'stop' request after the first run and that one must not hang if the
  // utility dies without answering.
  function cancel(lease: Lease<Host>, error: CaptureError): void {
    lease.revoked = true;
    lease.cancelled.reject(error);
    lease.ready.reject(error);
    stopTimers(lease);
    for (const request of lease.pending.values()) {
      clearTimer(request.timer);
      request.reject(error);
    }
    lease.pending.clear();
  }

  function release(lease: Lease<Host>): void {
    stopTimers(lease);
    clearTimer(lease.cleanupTimer);
    // Cleared before the last state is published, so a host that reacts to it finds the place
    // free.
    active = null;
    const { cleanupError, closed } = lease;
    if (cleanupError) lease.reason = cleanupError.code;
    recordOf(lease.host).completed = { leaseId: lease.leaseId, closed: closed.promise };
    // Only a plain stop without a clean-up error ends as 'stopped'. A lease revoked for
    // 'worker-preparation-timeout' ends as 'faulted', although `closed` resolves if its clean-up
    // went well.
    enter(lease, cleanupError || lease.reason !== 'stopped' ? 'faulted' : 'stopped');
    if (cleanupError) closed.reject(cleanupError);
    else closed.resolve();
  }

  /** Settles when its utility has ended. */
  function revoke(lease: Lease<Host>, reason = 'stopped'): Promise<void> {
    // Later calls share the first one's promise, and the first reason stands.
    if (lease.revoked) return lease.closed.promise;
    lease.reason = reason;
    lease.phase = 'stopping';
    cancel(lease, createCaptureError(reason === 'stopped' ? 'cancelled' : reason));
    // No utility means no exit to wait for, so the place is freed here.
    if (!lease.utility) {
      release(lease);
      return lease.closed.promise;
    }
    // Reports the failure and kills the utility but leaves `active` set: a new open is still
    // refused as 'capture-busy' until the exit arrives.
    lease.cleanupTimer = startWatchdog(() => {
      lease.cleanupError ??= createCaptureError('cleanup-timeout');
      lease.reason = lease.cleanupError.code;
      kill(lease);
      enter(lease, 'faulted');
      lease.closed.reject(lease.cleanupError);
    }, CLEANUP_TIMEOUT_MS);
    publish(lease);
    if (!lease.openSent) {
      lease.cleanupAcknowledged = true;
      kill(lease);
    } else {
      // Has no time limit of its own, since the clean-up watchdog already covers it.
      request(lease, 'stop').then(
        () => {
          // Must be set before the kill, or the exit that follows would count as a crash.
          lease.cleanupAcknowledged = true;
          kill(lease);
        },
        (error) => {
          const { code, message } = describeCaptureFailure(error, 'cleanup-failed');
          lease.cleanupError ??= createCaptureError(code, message);
          kill(lease);
        },
      );
    }
    return lease.closed.promise;
  }

  function request(
    lease: Lease<Host>,
    type: string,
    {
      fields,
      ports = [],
      timeoutMs,
    }: {
      readonly fields?: Readonly<Record<string, unknown>>;
      readonly ports?: readonly Port[];
      readonly timeoutMs?: number;
    } = {},
  ): Promise<unknown> {
    // Sends one message and returns a promise that settle, the timer, a failed send or cancel will
    // end. It doesn't check whether the lease is revoked, which is what lets 'stop' through.
    const requestId = ++lease.requests;
    const { promise, resolve, reject } = createDeferred<unknown>();
    const timer =
      timeoutMs === undefined
        ? undefined
        : startWatchdog(() => {
            // Removed first, so a late reply finds no entry and is dropped by settle.
            lease.pending.delete(requestId);
            reject(createCaptureError('utility-request-timeout'));
            revoke(lease, 'utility-request-timeout');
          }, timeoutMs);
    lease.pending.set(requestId, { type, timer, resolve, reject });
    try {
      const { leaseId } = lease;
      // The extra fields are spread first, so they can't replace the version, lease, number or
      // type.
      lease.utility!.postMessage({ ...fields, version: 1, leaseId, requestId, type }, ports);
    } catch (error) {
      lease.pending.delete(requestId);
      clearTimer(timer);
      reject(error);
    }
    return promise;
  }

  function settle(lease: Lease<Host>, message: FromCaptureUtility & { type: 'response' }): void {
    // A reply that is late, repeated or unknown has no entry here and changes nothing.
    const pending = lease.pending.get(message.requestId);
    if (!pending) return;
    lease.pending.delete(message.requestId);
    clearTimer(pending.timer);
    if (!message.ok) {
      const { code, message: sentence } = describeCaptureFailure(message.error);
      pending.reject(createCaptureError(code, sentence));
      return;
    }
    const { value } = message;
    // Stored before the promise resolves, because refreshProgress reads lease.capture right after
    // its wait. The reply to 'stop' thus also puts the last counters in the final snapshot.
    if ((pending.type === 'stop' || pending.type === 'progress') && isRecord(value)) {
      lease.capture = Object.freeze({ ...value }) as unknown as CaptureProgress;
      publish(lease);
    }
    pending.resolve(value);
  }

  function listen(lease: Lease<Host>, utility: CaptureUtilityHandle): void {
    // 'ready' is handled before the lease comparison, as such a message may lack a leaseId. Of the
    // rest, those for another lease are ignored, while a wrong version ends the capture.
    const hear = (data: unknown) => {
      const message = data as FromCaptureUtility | null;
      if (message?.version !== 1) revoke(lease, 'invalid-utility-protocol');
      else if (message.type === 'ready') {
        clearTimer(lease.readinessTimer);
        lease.ready.resolve();
      } else if (message.leaseId !== lease.leaseId) return;
      else if (message.type === 'response') settle(lease, message);
      else if (message.type === 'event') {
        const { phase, reason } = message.event ?? {};
        if (phase === 'stopping' || phase === 'stopped' || phase === 'faulted')
          revoke(lease, reason || 'capture-interrupted');
      }
    };
    const exit = () => {
      utility.off('message', hear);
      utility.off('exit', exit);
      // Covers an exit nobody asked for and one that came before 'stop' was answered. An error
      // recorded earlier is kept.
      if (!lease.revoked || !lease.cleanupAcknowledged)
        lease.cleanupError ??= createCaptureError('utility-exited');
      cancel(lease, lease.cleanupError ?? createCaptureError('cancelled'));
      release(lease);
    };
    utility.on('message', hear);
    utility.on('exit', exit);
  }

  /** The lease that a grant names, for the page that it was given to. */
  function findLease(host: Host, grant: AudioCaptureLease | null | undefined): Lease<Host> {
    // Worked out before the authorization check, so that a host without authorization ends its own
    // lease but can't touch another host's.
    const isOwn = active?.host === host && active.leaseId === grant?.leaseId;
    if (!isAuthorized(host)) {
      if (active && isOwn) revoke(active, 'unauthorized-host');
      throw createCaptureError('unauthorized-host');
    }
    if (!active || !isOwn || grant?.version !== 1) throw createCaptureError('stale-lease');
    return active;
  }

  /** A step of a lease; its failure ends the lease. */
  async function endingOnFailure<Value>(
    lease: Lease<Host>,
    defaultCode: string,
    step: () => Promise<Value>,
  ): Promise<Value> {
    try {
      return await step();
    } catch (error) {
      // The end isn't awaited: the caller gets the original error at once, while clean-up goes on.
      // If the lease was already revoked, this call changes nothing.
      revoke(lease, describeCaptureFailure(error, defaultCode).code);
      throw error;
    }
  }

  async function openLease(lease: Lease<Host>, selection: unknown): Promise<CaptureGrant> {
    const { host, leaseId, requestId } = lease;
    // Publishing the first phase may already have revoked the lease, and then no utility should be
    // created.
    assertCurrent(lease);
    const utility = createUtility({ host, leaseId, requestId });
    // Set before anything can fail, so that revoke finds a utility to kill instead of freeing the
    // place at once.
    lease.utility = utility;
    listen(lease, utility);
    lease.readinessTimer = startWatchdog(
      () => revoke(lease, 'utility-readiness-timeout'),
      READINESS_TIMEOUT_MS,
    );
    await lease.ready.promise;
    assertCurrent(lease);
    enter(lease, 'resolving');
    const resolution = resolveSelection(selection, {
      utilityPid: utility.pid,
      // The resolver can list sources through this utility, within the request limit.
      discover: () => request(lease, 'discover', { timeoutMs: REQUEST_TIMEOUT_MS }),
    });
    lease.source = await whileWanted(lease, resolution);
    assertCurrent(lease);
    if (!lease.source?.selection || typeof lease.source.revalidate !== 'function')
      throw createCaptureError('invalid-source-resolution');
    enter(lease, 'opening');
    assertCurrent(lease);
    // Set before sending, so a revocation during 'open' takes the way through 'stop'.
    lease.openSent = true;
    // No time limit here: this waits for the reply, or for a revocation to reject it.
    const given = await request(lease, 'open', { fields: { selection: lease.source.selection } });
    assertCurrent(lease);
    // The reply is unchecked data. The rate must be one of PCM_INPUT_SAMPLE_RATES and there must
    // be exactly two channels, otherwise the lease ends.
    const { sampleRate, channelCount } = (given ?? {}) as Partial<CaptureGrant['format']>;
    const rate = PCM_INPUT_SAMPLE_RATES.find((candidate) => candidate === sampleRate);
    if (rate === undefined || channelCount !== 2) throw createCaptureError('invalid-capture-format');
    // Runs through prepare and into start, so a host that takes its grant and then does nothing
    // loses it.
    lease.preparationTimer = startWatchdog(
      () => revoke(lease, 'worker-preparation-timeout'),
      PREPARATION_TIMEOUT_MS,
    );
    enter(lease, 'opened');
    assertCurrent(lease);
    return Object.freeze({ version: 1, leaseId, format: Object.freeze({ sampleRate: rate, channelCount }) });
  }

  async function startLease(lease: Lease<Host>): Promise<void> {
    enter(lease, 'starting');
    // The source may have changed since it was resolved, so it is checked again before sound
    // flows. The preparation timer keeps running during this check.
    await whileWanted(lease, lease.source!.revalidate());
    assertCurrent(lease);
    clearTimer(lease.preparationTimer);
    await request(lease, 'start', { timeoutMs: REQUEST_TIMEOUT_MS });
    assertCurrent(lease);
    enter(lease, 'running');
  }

  return {
    async open(
      host: Host,
      { requestId, selection }: { readonly requestId: number; readonly selection: unknown },
    ): Promise<CaptureGrant> {
      assertAuthorized(host);
      if (isDisposed) throw createCaptureError('service-disposed');
      // Refused before the number is recorded, so the host may try again later with the same
      // requestId.
      if (active) throw createCaptureError('capture-busy');
      const record = recordOf(host);
      if (!isPositiveProtocolInteger(requestId) || requestId <= record.lastRequestId)
        throw createCaptureError('stale-request');
      record.lastRequestId = requestId;
      const lease: Lease<Host> = {
        host,
        requestId,
        leaseId: createLeaseId(),
        ready: createDeferred(),
        cancelled: createDeferred<never>(),
        closed: createDeferred(),
        pending: new Map(),
        phase: 'waiting-for-utility',
        reason: null,
        revoked: false,
        utility: null,
        openSent: false,
        killRequested: false,
        cleanupAcknowledged: false,
        cleanupError: null,
        readinessTimer: undefined,
        preparationTimer: undefined,
        cleanupTimer: undefined,
        capture: null,
        source: null,
        started: null,
        requests: 0,
      };
      // Not everybody waits for each of them.
      for (const { promise } of [lease.ready, lease.cancelled, lease.closed]) promise.catch(() => {});
      // Set before the first await, so a second open in the meantime is refused.
      active = lease;
      publish(lease);
      return endingOnFailure(lease, 'capture-open-failed', () => openLease(lease, selection));
    },

    /** The port goes to the capture, or is closed. */
    async prepare(
      host: Host,
      grant: AudioCaptureLease & { readonly epoch?: unknown },
      port: Port,
    ): Promise<void> {
      try {
        const lease = findLease(host, grant);
        assertCurrent(lease);
        // Outside endingOnFailure on purpose of effect: a call in the wrong phase is refused, but
        // the lease lives on.
        if (lease.phase !== 'opened') throw createCaptureError('invalid-state');
        await endingOnFailure(lease, 'capture-prepare-failed', async () => {
          enter(lease, 'preparing');
          assertCurrent(lease);
          const fields = { epoch: grant.epoch };
          await request(lease, 'prepare', { fields, ports: [port], timeoutMs: REQUEST_TIMEOUT_MS });
          assertCurrent(lease);
          enter(lease, 'prepared');
        });
      } catch (error) {
        port.close();
        throw error;
      }
    },

    async start(host: Host, grant: AudioCaptureLease): Promise<void> {
      const lease = findLease(host, grant);
      assertCurrent(lease);
      // Repeated calls share one start, and 'start' is sent to the utility once.
      if (lease.started) return lease.started;
      if (lease.phase !== 'prepared') throw createCaptureError('invalid-state');
      lease.started = endingOnFailure(lease, 'capture-start-failed', () => startLease(lease));
      return lease.started;
    },

    async stop(host: Host, grant: AudioCaptureLease): Promise<void> {
      // Looked up only while nothing is active. A late stop then resolves or rejects just as the
      // lease itself ended.
      const completed = active ? null : hosts.get(host)?.completed;
      if (completed && grant?.version === 1 && completed.leaseId === grant.leaseId) {
        assertAuthorized(host);
        return completed.closed;
      }
      return revoke(findLease(host, grant));
    },

    async cancelOpen(host: Host, requestId: number): Promise<void> {
      assertAuthorized(host);
      // Works by requestId, because the host has no grant until open returns. A number that
      // doesn't match is ignored without an error.
      if (active?.host === host && active.requestId === requestId) return revoke(active);
    },

    async refreshProgress(host: Host, grant: AudioCaptureLease): Promise<CaptureProgress | null> {
      const lease = findLease(host, grant);
      assertCurrent(lease);
      return endingOnFailure(lease, 'capture-progress-failed', async () => {
        await whileWanted(lease, lease.source!.revalidate({ active: lease.phase === 'running' }));
        assertCurrent(lease);
        await request(lease, 'progress', { timeoutMs: REQUEST_TIMEOUT_MS });
        return lease.capture;
      });
    },

    async revokeHost(host: Host): Promise<void> {
      // Asks for no authorization, so it also works for a host that has just lost it.
      if (active?.host === host) return revoke(active);
    },

    readProgress(host: Host): CaptureStateSnapshot | { readonly phase: 'stopped'; readonly reason: null } {
      assertAuthorized(host);
      // The last snapshot stays readable after the end; the default is for a host that never had a
      // lease.
      return hosts.get(host)?.snapshot ?? { phase: 'stopped', reason: null };
    },

    async dispose(): Promise<void> {
      // Set first, so no new capture can begin while the last one ends.
      isDisposed = true;
      if (active) return revoke(active);
    },
  };
}
