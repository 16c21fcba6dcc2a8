/*
 * Creates, publishes and ends the program session, and makes sure that two never overlap. A
 * creation waits for the disposal before it, loads the module, makes the session and installs it
 * together with a publish target. A disposal raises a shared number, by which a creation under way
 * notices after each wait that it has been given up and ends its own session. The current session
 * and target are kept by the caller and reached through the options, while the running creation,
 * the running disposal and the retiring sessions are kept here.
 */
import type {
  OutputBackend,
  ProgramFrame,
  ProgramSession,
  ProgramSessionOptions,
  PublicationResult,
  PublicationSelection,
  SharedHandleKind,
} from '@tessel/vexan';
import { createSupersededOutputConfigError, notifyMirrorObserver } from '#shared';

type OutputModule = typeof import('@tessel/vexan');

/** Where frames of the stage are submitted: one session's inlet, until the session or the stage changes. */
export interface NativePublishTarget {
  /** Never used again. */
  readonly id: number;
  readonly backend: OutputBackend;
  readonly handleKind: SharedHandleKind;
  readonly session: ProgramSession;
  /**
   * Switched off in place, so that whoever still holds the object can tell that it is no longer in
   * use.
   */
  active: boolean;
}

/** Owns the output helper's single program session. A new one is never made before the old one is gone. */
export interface ProgramSessionRuntime {
  /** Sessions on their way out, to which lent pictures still go back. */
  getRetiringSessions(): ReadonlySet<ProgramSession>;
  loadNativeOutputModule(): Promise<OutputModule | null>;
  prewarmNativeOutputModule(): Promise<OutputModule | null>;
  ensureActiveNativePublishTarget(): NativePublishTarget | null;
  deactivateNativePublishTarget(): void;
  /** Null without native output, or when the session was given up meanwhile. */
  ensureProgramSession(): Promise<ProgramSession | null>;
  /** Applies the selected publication; null without a session. */
  syncNativePublication(): { readonly revision: string; wait(): Promise<PublicationResult> } | null;
  waitForNativePublication(): Promise<PublicationResult | null>;
  disposeProgramSession(): Promise<void>;
}

interface ProgramSessionRuntimeOptions {
  readonly usingNativeOutput: boolean;
  readonly outputServerName: string;
  readonly outputBackend: OutputBackend;
  readonly outputHandleKind: SharedHandleKind;
  readonly importVexanOutputModule: () => Promise<OutputModule>;
  readonly getProgramSession: () => ProgramSession | null;
  readonly setProgramSession: (session: ProgramSession | null) => void;
  readonly getNativePublishTarget: () => NativePublishTarget | null;
  readonly setNativePublishTarget: (target: NativePublishTarget | null) => void;
  readonly getLastNativePublishTargetId: () => number;
  readonly setLastNativePublishTargetId: (id: number) => void;
  /** Switches frame submission on or off, after the session has changed. */
  readonly syncNativePublisher: () => void;
  readonly getPublicationSelection?: () => PublicationSelection;
  readonly getSessionOptions: () => Omit<ProgramSessionOptions, 'onProgramCompleted'>;
  readonly onProgramCompleted: (session: ProgramSession, program: ProgramFrame, submissionId: string) => void;
  readonly logDebug?: (event: string, details: Readonly<Record<string, unknown>>) => void;
}

export function createDesktopProgramSessionRuntime(
  options: ProgramSessionRuntimeOptions,
): ProgramSessionRuntime {
  const { usingNativeOutput, outputBackend, outputHandleKind, getProgramSession, logDebug } = options;
  // Read anew at each use, so a changed selection takes effect with the next publication. Without
  // one, the backend and server name from the options apply.
  const selection = (): PublicationSelection =>
    options.getPublicationSelection?.() ?? {
      destination: outputBackend,
      serverName: options.outputServerName,
    };

  let loading: Promise<OutputModule> | null = null;
  /** Rises with every creation and disposal: a creation under an older number is stale. */
  let generation = 0;
  let creating: { readonly promise: Promise<ProgramSession | null> } | null = null;
  /** The running disposal. A failed one stays for good, and nothing is created after it. */
  let stopping: Promise<void> | null = null;
  const retiring = new Set<ProgramSession>();

  async function loadNativeOutputModule() {
    if (!usingNativeOutput) return null;
    // Callers share one import, which is put off to a later turn of the event loop so that it does
    // not hold up the caller.
    loading ??= new Promise((resolve) => setImmediate(resolve)).then(options.importVexanOutputModule);
    const current = loading;
    try {
      return await current;
    } catch (error) {
      // A failed import is forgotten so that the next call can try again. Several callers may see
      // the same failure, and the comparison keeps a late one from erasing an attempt that another
      // has begun since.
      if (loading === current) loading = null;
      throw error;
    }
  }

  function deactivateNativePublishTarget() {
    const target = options.getNativePublishTarget();
    if (!target) return;
    target.active = false;
    options.setNativePublishTarget(null);
  }

  function ensureActiveNativePublishTarget(): NativePublishTarget | null {
    const session = getProgramSession();
    if (!usingNativeOutput || !session) return null;
    const current = options.getNativePublishTarget();
    // Fits only while it is active and belongs to this very session. Otherwise a new number is
    // given out, by which frames painted for the former target are recognised as outdated.
    if (current?.active && current.session === session) return current;
    deactivateNativePublishTarget();
    const id = options.getLastNativePublishTargetId() + 1;
    const target = { id, backend: outputBackend, handleKind: outputHandleKind, session, active: true };
    options.setLastNativePublishTargetId(id);
    options.setNativePublishTarget(target);
    return target;
  }

  function latch(failure: Promise<void>) {
    // Keeps a rejection from being reported as unhandled when nobody waits for it. Whoever awaits
    // the stored promise still gets the error.
    failure.catch(() => {});
    stopping = failure;
  }

  async function retire(session: ProgramSession) {
    // Listed before it is detached, so the session can be found in one place or the other
    // throughout.
    retiring.add(session);
    // A session that was given up during its creation was never installed, and the present one
    // must not be detached in its place.
    if (getProgramSession() === session) {
      options.setProgramSession(null);
      deactivateNativePublishTarget();
      options.syncNativePublisher();
    }
    try {
      await session.dispose();
      // Reached only when the session has really ended. One that failed to end stays listed, and
      // the disposal reads from this that nothing may follow.
      retiring.delete(session);
    } catch (error) {
      // Without a running disposal, as when a new session refuses its publication, the failure
      // itself blocks later creations. Otherwise the running disposal carries it.
      if (!stopping) latch(Promise.reject(error));
      throw error;
    }
  }

  async function create(own: number, stopped: Promise<void> | null): Promise<ProgramSession | null> {
    const isStale = () => own !== generation;
    // If the disposal before this one failed, its error ends the creation here.
    await stopped;
    if (isStale()) return null;
    const outputModule = await loadNativeOutputModule();
    if (isStale()) return null;
    const session: ProgramSession = await outputModule!.createProgramSession({
      ...options.getSessionOptions(),
      onProgramCompleted: (program, submissionId) =>
        notifyMirrorObserver(options.onProgramCompleted, session, program, submissionId),
    });
    // The publication is selected before the session is installed, so nobody finds a session
    // without one. If that fails, the session is ended before the error goes on.
    if (!isStale()) {
      try {
        session.setPublication(selection());
      } catch (error) {
        await retire(session);
        throw error;
      }
    }
    // The session exists by now but only this function knows it, so a creation that was given up
    // has to end it itself.
    if (isStale()) {
      await retire(session);
      return null;
    }
    options.setProgramSession(session);
    ensureActiveNativePublishTarget();
    logDebug?.('program session created', { sessionId: session.sessionId });
    return session;
  }

  async function waitForRevision(session: ProgramSession, revision: string): Promise<PublicationResult> {
    const result = await session.waitForPublication(revision);
    // The answer may come after the session was replaced or taken away, and is then worth nothing
    // even if it says attached.
    if (getProgramSession() !== session || result.state === 'superseded')
      throw createSupersededOutputConfigError();
    if (result.state === 'failed')
      throw Object.assign(new Error(result.error?.message), { code: result.error?.code });
    return result;
  }

  return {
    getRetiringSessions: () => retiring,
    loadNativeOutputModule,
    prewarmNativeOutputModule: () =>
      loadNativeOutputModule().catch((error) => {
        logDebug?.('native output module prewarm failed', { error });
        throw error;
      }),
    ensureActiveNativePublishTarget,
    deactivateNativePublishTarget,
    async ensureProgramSession() {
      const session = getProgramSession();
      if (session || !usingNativeOutput) {
        // Gives an existing session its target back if that was deactivated.
        ensureActiveNativePublishTarget();
        return usingNativeOutput ? session : null;
      }
      if (creating) return creating.promise;
      generation += 1;
      // Runs up to the wait for the disposal at once, with the number and the disposal of this
      // moment. The promise is wrapped in an object that stands for this one attempt.
      const own = { promise: create(generation, stopping) };
      creating = own;
      try {
        return await own.promise;
      } finally {
        // After a disposal a newer creation may have taken this place, and the end of the older
        // one must not clear it.
        if (creating === own) creating = null;
      }
    },
    syncNativePublication() {
      const session = getProgramSession();
      if (!session) return null;
      const { revision } = session.setPublication(selection());
      return { revision, wait: () => waitForRevision(session, revision) };
    },
    async waitForNativePublication() {
      // A creation under way is waited for first, and its error is passed on. Only then does a
      // missing session count as a failure, unless the output is switched off.
      await creating?.promise;
      const session = getProgramSession();
      if (session) return waitForRevision(session, session.getStatus().publication.revision);
      if (usingNativeOutput && selection().destination !== 'off')
        throw new Error('Native publication has no program session.');
      return null;
    },
    disposeProgramSession() {
      // Raised even when a disposal is already running. If creation 3 waits behind it, a second
      // disposal makes the number 4, and creation 3 gives up before it makes anything.
      generation += 1;
      const created = creating?.promise;
      creating = null;
      if (stopping) return stopping;
      const session = getProgramSession();
      if (!session && !created) return Promise.resolve();
      const stop = async () => {
        // Waits for both even if one fails, so that the disposal does not end while a session is
        // still on its way out.
        const ends = await Promise.allSettled([session && retire(session), created]);
        const failed = ends.find((end) => end.status === 'rejected');
        // A creation that failed with no session left over, for instance because the module did
        // not load, fails this disposal but does not block the creations after it.
        if (retiring.size === 0) stopping = null;
        if (failed) throw failed.reason;
        logDebug?.('program session disposed', { sessionId: session?.sessionId ?? null });
      };
      // Known to be stopping before anything ends: what is created meanwhile waits.
      let settle: (end: Promise<void>) => void;
      const stopped = new Promise<void>((resolve) => (settle = resolve));
      latch(stopped);
      // Started only after the promise has been stored, because retiring a session looks at it at
      // once. The stored promise then ends as this run does, with its error if it has one.
      settle!(stop());
      return stopped;
    },
  };
}
