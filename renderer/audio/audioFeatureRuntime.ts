/*
 * Leads a page's sound through its analysis, one source at a time. The audio session hands over a
 * source through the consumer. Its input is opened, a worker is started for it and a port connects
 * the two. The worker's packets are joined into complete models, which go to the subscribers and
 * can be read until they are stale. A revocation releases what belongs to the source and raises a
 * number, by which late callbacks know that they no longer count. State says how the analysis
 * stands, while phase follows the input's playback.
 */
import {
  AUDIO_FEATURE_AUTHORITY_ROLES,
  type AudioFeatureAuthorityRole,
  type AudioFeatureBasis,
  type CompleteAudioFeatureModel,
  createAudioFeaturePacketJoiner,
  createDeferred,
  type Deferred,
  FEATURE_PROTOCOL_VERSION,
  type FeaturePacketJoinResult,
  type FeatureWorkerMessage,
  type PcmInputEvent,
  type PreparedPcmInput,
  readErrorMessage,
  validatePcmInput,
} from '#engine';
import {
  type AudioFeatureConfigurationInput,
  resolveAudioFeatureConfiguration,
  signature,
} from './audioFeatureConfiguration';
import {
  type AudioFeatureRuntimeSettings,
  normalizeAudioFeatureRuntimeSettings,
} from './audioFeatureRuntimeSettings';
import type {
  AudioFeatureRuntimePhase,
  AudioFeatureRuntimeState,
  AudioFeatureRuntimeStatus,
} from './audioFeatureRuntimeStatus';
import { createFeatureBasisCache } from './featureBasisCache';
import { createFeatureObservers, type FeatureObservers } from './featureObservers';
import { createFeatureWorkerLink, type FeatureWorker, type FeatureWorkerLink } from './featureWorkerLink';
import type { PcmAnalysisConsumer, PcmAnalysisSession, PcmSourceSnapshot } from './pcmAnalysisConsumer';

/**
 * What the runtime takes from its surroundings. Without an audio session it can still be started,
 * but nothing is bound and no basis can be prepared.
 */
interface AudioFeatureRuntimeDependencies {
  readonly audioSession?: PcmAnalysisSession | null;
  readonly now?: () => number;
  readonly createPcmChannel?: () => MessageChannel;
  readonly createWorker?: () => FeatureWorker;
}

/**
 * The analysis of a page's own sound. Only the audio session's commands start, stop or revoke it; reading and
 * subscribing never do. Whatever fails ends the worker and everything with it, and only a new source begins anew.
 */
export interface AudioFeatureRuntime {
  start(): boolean;
  /**
   * Fields that are left out go back to their defaults, not to their current values. Throws on
   * invalid values; answers false if nothing changes or the runtime is disposed.
   */
  configure(input?: AudioFeatureConfigurationInput): boolean;
  setAuthorityRole(role: AudioFeatureAuthorityRole): boolean;
  subscribeObservations: FeatureObservers['subscribe'];
  /**
   * Null if there is no model yet, if it is stale, after a failure, after disposal, or in a page
   * that isn't the producer.
   */
  readLatestFeatureModel(): CompleteAudioFeatureModel | null;
  /** Builds the static apparatus, for a renderer that needs it before any sound. */
  prepareBasis(): boolean;
  readBasis(): AudioFeatureBasis | null;
  getStatus(): AudioFeatureRuntimeStatus;
  dispose(): void;
}

/**
 * The URL is written inside the constructor call because bundlers recognise a worker's file by
 * this form.
 */
const startWorker = () =>
  new Worker(new URL('./audioFeatureEngine.worker.ts', import.meta.url), { type: 'module' });

/** Long enough for a source that has just begun, which needs the machine more. */
const SPARE_WORKER_DELAY_MS = 1000;
/**
 * Shared by all runtimes of the page.
 */
let spareWorker: Worker | null = null;
let spareTimer: ReturnType<typeof setTimeout> | undefined;

/** Every source, and every seek, takes a new worker; the next one stands ready, with its code loaded. */
function createFeatureWorker(): Worker {
  const worker = spareWorker ?? startWorker();
  // Whoever takes the spare must leave none behind, or the next source would get the same worker.
  spareWorker = null;
  // Each taking starts the wait afresh. With seeks at 0, 300 and 600 ms, a single spare is made,
  // at 1600 ms.
  clearTimeout(spareTimer);
  spareTimer = setTimeout(() => {
    spareWorker = startWorker();
  }, SPARE_WORKER_DELAY_MS);
  return worker;
}

/** Far below anything that shows, also after the longest persistence of the picture. */
const RUNG_DOWN_ENERGY = 1e-25;

/** A source that has ended goes on as silence. Once its waves are gone, nothing is left to analyse or to draw. */
const hasRungDown = ({ observation }: CompleteAudioFeatureModel) =>
  observation.sourcePhase === 'draining' && observation.normalizationEnergy < RUNG_DOWN_ENERGY;

/**
 * Everything below lives in this closure. The consumer is the only part that the session gets; the
 * object returned at the end is for the page.
 */
export function createAudioFeatureRuntime(
  settings?: Partial<AudioFeatureRuntimeSettings>,
  {
    audioSession = null,
    now = () => performance.now(),
    createPcmChannel = () => new MessageChannel(),
    createWorker = createFeatureWorker,
  }: AudioFeatureRuntimeDependencies = {},
): AudioFeatureRuntime {
  const { staleObservationTimeoutMs } = normalizeAudioFeatureRuntimeSettings(settings);
  const observers = createFeatureObservers();
  // The rate is looked up when a basis needs it, since it can change during the life of the
  // runtime.
  const basisCache = createFeatureBasisCache(() => {
    if (!audioSession) throw new Error('No audio session to prepare a basis for');
    return audioSession.getAnalysisSampleRate();
  });

  let configuration = resolveAudioFeatureConfiguration();
  let authorityRole: AudioFeatureAuthorityRole = AUDIO_FEATURE_AUTHORITY_ROLES.localProducer;
  let started = false;
  let disposed = false;
  let unbind: (() => void) | null = null;

  let state: AudioFeatureRuntimeState = 'idle';
  let reason = 'not-started';
  let phase: AudioFeatureRuntimePhase = 'idle';

  // Source and worker generation together name one attempt: the first grows with each revocation,
  // the second with each worker. The processing revision grows with each change of configuration.
  let sourceGeneration = 1;
  let workerGeneration = 0;
  let processingRevision = 0;
  let sourceBootstrapCount = 0;
  /** Grows with every revocation: whatever began under an older number has nothing more to say. */
  let requestRevision = 0;

  // What belongs to the current source, and goes with it.
  let joiner = createAudioFeaturePacketJoiner();
  // Set from opening to release. During a pause it may be null while the picture is still shown,
  // and then beginning is refused.
  let input: PreparedPcmInput | null = null;
  let link: FeatureWorkerLink | null = null;
  let abort: AbortController | null = null;
  let preparation: Promise<boolean> | null = null;
  let startWait: Deferred<void> | null = null;
  let pauseWait: Deferred<void> | null = null;
  // Kind, session and timeline revision of the source, to recognise a second request for the same
  // one.
  let sourceIdentity: string | null = null;
  let onSourceFailure: PcmSourceSnapshot['onFailure'];
  let lastObservationAtMs: number | null = null;
  // The input's own time at the last observation, start or resumption. Staleness is measured from
  // here, not from the page's clock.
  let progressMarkMs: number | null = null;
  // A doubt about the observation after that mark. It starts as not missing and is confirmed after
  // a turn of the event loop.
  let overdue: { readonly sinceMarkMs: number; isMissing: boolean } | null = null;
  let workerProcessingMs: number | null = null;

  // Left alone by revocations, because a disposal may fail long after its source has gone.
  let inputCleanupError: string | null = null;

  function enter(nextState: AudioFeatureRuntimeState, nextReason: string): void {
    state = nextState;
    reason = nextReason;
  }

  function recordCleanupError(error: unknown): void {
    inputCleanupError = readErrorMessage(error);
  }

  /** Answers when the input is gone, if that takes longer than this call. Its failures go no further. */
  function disposeInput(disposable: PreparedPcmInput | null): Promise<unknown> | null {
    // A disposal may throw at once or reject later. Both end in the same record, so a broken input
    // can't stop the release of the rest.
    try {
      const disposal = disposable?.dispose?.();
      return isPending(disposal) ? Promise.resolve(disposal).catch(recordCleanupError) : null;
    } catch (error) {
      recordCleanupError(error);
      return null;
    }
  }

  // Aborts first, so that an opening or preparation under way can stop. The worker's link then
  // gets the promise of the input's disposal, to let the worker outlast its input.
  function releaseResources(): void {
    abort?.abort();
    const inputGone = disposeInput(input);
    link?.release(inputGone);
    // Those who wait are let go and not rejected. They must look for themselves whether the input
    // is still there.
    startWait?.resolve();
    pauseWait?.resolve();
    input = link = abort = preparation = startWait = pauseWait = null;
  }

  // Ends the current source, if there is one. Numbers move first, so that anything called during
  // the release already counts as outdated. Subscribers come last, when all is cleared, since they
  // may bring a new source at once.
  function revoke(revocationReason: string): void {
    requestRevision += 1;
    sourceGeneration += 1;
    releaseResources();
    joiner.clear();
    lastObservationAtMs = progressMarkMs = workerProcessingMs = sourceIdentity = null;
    onSourceFailure = undefined;
    phase = 'idle';
    enter('idle', revocationReason);
    observers.revoke(Object.freeze({ reason: revocationReason, sourceGeneration }));
  }

  /** Whatever happens during a pause, its picture stays, and the next start prepares anew. */
  function keepPausedPicture(newReason: string): boolean {
    // Without a model there is no picture to keep, and the caller revokes or fails as usual.
    if ((phase !== 'pausing' && phase !== 'paused') || !joiner.readLatestModel()) return false;
    releaseResources();
    // An input that was still pausing is gone now and can't report the pause itself.
    phase = 'paused';
    reason = newReason;
    return true;
  }

  // Ends the source with a reason, unless a paused picture can be kept. The order is fixed:
  // subscribers, source, then the input's own recovery.
  function fail(failureReason: string): void {
    if (keepPausedPicture(failureReason)) return;
    // Both are copied because the revocation clears them.
    const failedInput = input;
    const notifySource = onSourceFailure;
    revoke(failureReason);
    ignoreFailure(() => notifySource?.(failureReason));
    // One of those just told may have brought the next source; that one has not failed.
    if (preparation || disposed) return;
    // Set after the revocation, which has put both state and phase to idle.
    phase = 'faulted';
    enter('failed', failureReason);
    ignoreFailure(() => failedInput?.recover?.(failureReason));
  }

  function publish(result: FeaturePacketJoinResult): void {
    if (!result.published) return;
    lastObservationAtMs = now();
    // The mark moves before subscribers are told, so one that reads the model in its callback
    // doesn't find it stale.
    progressMarkMs = input?.readProgress().livenessTimeMs ?? null;
    enter('ready', 'observation-accepted');
    observers.publish(result.model);
    // Checked after publishing, so that subscribers still get the last, quiet model before the
    // revocation.
    if (hasRungDown(result.model)) revoke('source-rang-down');
  }

  function handleWorkerMessage(message: FeatureWorkerMessage): void {
    if (message.type === 'topology-packet') {
      const result = joiner.acceptTopology(message.packet);
      // The first topology has to be accepted, as nothing can be analysed without it. A later one
      // that is refused is merely not published.
      if (!link?.isReady() && !result.accepted) {
        fail('invalid-initial-topology');
        return;
      }
      link?.markReady();
      if (result.accepted) basisCache.keep(message.packet, configuration);
      publish(result);
    } else if (message.type === 'observation-packet') {
      const { processingMs } = message;
      // A time that isn't a finite number of at least 0 is reported as unknown; the observation
      // itself still counts.
      workerProcessingMs = Number.isFinite(processingMs) && processingMs >= 0 ? processingMs : null;
      publish(joiner.acceptObservation(message.packet));
    } else if (message.type === 'status') {
      const { status } = message;
      // Both numbers must match, or the report of another worker would fail the present source.
      const isCurrent =
        status.sourceGeneration === sourceGeneration && status.workerGeneration === workerGeneration;
      if (isCurrent && status.state === 'failed') fail(status.reason ?? 'worker-processing-failed');
    }
  }

  function handleInputEvent(event: PcmInputEvent): void {
    // A fault goes through the same path as a failed worker, so whichever reports first decides
    // the reason.
    if (event.type === 'fault') fail(event.reason ?? 'capture-fault');
    else if (event.type === 'started' || event.type === 'resumed') {
      // The wait for an observation begins anew here; otherwise the length of a pause would count
      // as delay.
      progressMarkMs = input?.readProgress().livenessTimeMs ?? null;
      phase = event.postSourceSilence === true ? 'draining' : 'running';
      startWait?.resolve();
    } else if (event.type === 'paused') {
      phase = 'paused';
      // Lets go a second preparation of the same source that is waiting for the pause to be
      // complete.
      pauseWait?.resolve();
    } else if (event.type === 'ended') phase = event.phase === 'paused' ? 'paused' : 'draining';
  }

  // Opens the input, starts the worker and connects them, without starting any sound. Each wait is
  // followed by a check whether the source is still current. Answers false if it was overtaken or
  // has failed, and doesn't reject.
  async function prepareSource(snapshot: PcmSourceSnapshot): Promise<boolean> {
    const revision = requestRevision;
    const isCurrent = () => !disposed && revision === requestRevision;
    /** Lets a callback speak only for as long as its source is the current one. */
    const whileCurrent =
      <Values extends unknown[]>(callback: (...values: Values) => void) =>
      (...values: Values) => {
        if (!isCurrent()) return;
        try {
          callback(...values);
        } catch (error) {
          // An error in a callback fails the source, unless the callback itself has already ended
          // it.
          if (isCurrent()) fail(readErrorMessage(error));
        }
      };
    const { signal } = (abort = new AbortController());
    try {
      enter('starting', 'input-opening');
      const opened = await snapshot.openInput({ signal });
      if (!isCurrent()) {
        // Nobody else knows of this input yet, so releasing the source couldn't have disposed it.
        disposeInput(opened);
        return false;
      }
      // Stored before it is validated: if the validation throws, the failure finds it here and
      // disposes it.
      input = opened;
      const { format, connection } = validatePcmInput(opened);
      workerGeneration += 1;
      // The same epoch goes to the joiner, the worker and the input, so that packets can be
      // matched to this very attempt.
      const epoch = {
        ...configuration,
        sourceGeneration,
        workerGeneration,
        timelineRevision: snapshot.sourceSession.timelineRevision,
        processingRevision,
        ...format,
        startSample: 0,
      };
      // Must be there before the worker starts, whose first packet is checked against this epoch.
      joiner = createAudioFeaturePacketJoiner(epoch);
      link = createFeatureWorkerLink({
        createWorker,
        createPcmChannel,
        epoch,
        onMessage: whileCurrent(handleWorkerMessage),
        onFailure: whileCurrent(fail),
      });
      enter('starting', 'worker-initializing');
      link.start();
      sourceBootstrapCount += 1;
      if (!(await link.ready) || !isCurrent()) return false;

      // The port is connected only once the worker is ready for it.
      const pcmPort = link.connectPcm(connection);
      enter('starting', 'capture-installing');
      await opened.prepare({
        epoch: { ...epoch, protocolVersion: FEATURE_PROTOCOL_VERSION },
        pcmPort,
        signal,
        onEvent: whileCurrent(handleInputEvent),
      });
      if (!isCurrent()) return false;
      phase = 'idle';
      enter('ready', 'capture-prepared');
      return true;
    } catch (error) {
      if (isCurrent()) fail(readErrorMessage(error));
      return false;
    } finally {
      // An overtaken preparation must not clear the promise of the one that replaced it.
      if (isCurrent()) preparation = null;
    }
  }

  const isProducer = () => !disposed && authorityRole === AUDIO_FEATURE_AUTHORITY_ROLES.localProducer;

  const consumer: PcmAnalysisConsumer = {
    async prepare(snapshot) {
      if (!started || !isProducer() || !snapshot) return false;
      const { kind, sessionId, timelineRevision, phase: sourcePhase } = snapshot.sourceSession;
      // Session 1 of a file at timeline revision 0 gives 'file:1:0'. A seek that raises the
      // revision makes it another source.
      const identity = [kind, sessionId, timelineRevision].join(':');
      // A repeated request joins the source that is there or on its way. One that has ended, or
      // whose input is gone, is prepared from the start.
      if (identity === sourceIdentity && sourcePhase !== 'ended' && (input || preparation)) {
        await preparation;
        // Beginning is refused while the input is still pausing, so the answer waits until the
        // pause is complete.
        await pauseWait?.promise;
        return input !== null;
      }
      // Has to come before the next two lines, since it clears both fields.
      revoke('source-prepared');
      sourceIdentity = identity;
      onSourceFailure = snapshot.onFailure;
      const revision = requestRevision;
      const answer = prepareSource(snapshot);
      // An input that can't even be asked for has failed by now.
      if (revision === requestRevision) preparation = answer;
      return answer;
    },

    // Starts a prepared input or resumes a paused one. True means that the input was told to;
    // whether it runs is known only from its started or resumed event.
    begin(plan) {
      // While another input is being prepared, the one that is still there belongs to nobody.
      if (!input || preparation || (phase !== 'idle' && phase !== 'paused')) return false;
      // Kept aside, because a pending start may end when another input is already in place.
      const begun = input;
      const revision = requestRevision;
      const isResuming = phase === 'paused';
      // This and the phase are set before the call, so that an input which reports its start at
      // once isn't overwritten.
      startWait = createDeferred();
      phase = 'armed';
      try {
        const { boundary, endBoundary } = plan ?? begun.planStart();
        const scheduleEnd = () => {
          if (revision === requestRevision && endBoundary) return begun.end?.(endBoundary);
        };
        const start = isResuming ? begun.resume?.(boundary) : begun.start(boundary);
        // The end is scheduled only after the start has succeeded, and only if the source is still
        // the same.
        const outcome = isPending(start) ? start.then(scheduleEnd) : scheduleEnd();
        if (isPending(outcome))
          outcome.then(undefined, (error: unknown) => {
            if (revision === requestRevision) fail(readErrorMessage(error));
          });
        return true;
      } catch (error) {
        if (revision === requestRevision) fail(readErrorMessage(error));
        return false;
      }
    },

    invalidate: revoke,
    // Returns at once if nothing was begun. It also returns when the source is released, so the
    // caller should ask hasStarted afterwards.
    waitUntilStarted: async () => startWait?.promise,
    hasStarted: () => phase === 'running' || phase === 'draining',
    scheduleEnd: (boundary) => void input?.end?.(boundary),

    end() {
      // An input that is paused or draining is left as it is.
      if (!input || (phase !== 'armed' && phase !== 'running')) return;
      if (input.end) input.end();
      else revoke('input-ended');
    },

    pause(boundary) {
      if (!input || !['armed', 'running', 'draining'].includes(phase)) return;
      // An input that can't pause is let go, and has to be prepared again to go on.
      if (!input.pause) {
        revoke('input-paused');
        return;
      }
      // Set before the call, for an input that reports its pause immediately.
      pauseWait = createDeferred();
      phase = 'pausing';
      input.pause(boundary);
    },
  };

  function reconnect(
    reconnectReason: Parameters<PcmAnalysisSession['reconnectPcmAnalysis']>[1]['reason'],
  ): void {
    if (started)
      ignoreFailure(() => audioSession?.reconnectPcmAnalysis(consumer, { reason: reconnectReason }));
  }

  /** What came while the page was busy, as with a slow frame, is heard only after this turn: it isn't missing yet. */
  function isObservationStale(): boolean {
    // Without an input, as with a picture kept through a pause, nothing more is expected and
    // nothing can be late.
    if (!input || progressMarkMs === null || (phase !== 'running' && phase !== 'draining')) return false;
    if (input.readProgress().livenessTimeMs - progressMarkMs <= staleObservationTimeoutMs) return false;
    // Repeated reads for the same mark share one doubt and one timer. A new observation moves the
    // mark and leaves the old doubt without effect.
    if (overdue?.sinceMarkMs !== progressMarkMs) {
      const awaited = { sinceMarkMs: progressMarkMs, isMissing: false };
      overdue = awaited;
      setTimeout(() => {
        awaited.isMissing = true;
      }, 0);
    }
    return overdue.isMissing;
  }

  return {
    start() {
      if (disposed) throw new Error('Audio feature runtime is disposed');
      if (started) return false;
      // Set before binding, since the consumer refuses sources as long as the runtime isn't
      // started.
      started = true;
      unbind = audioSession?.bindPcmConsumer(consumer) ?? null;
      enter('idle', 'awaiting-source');
      reconnect('startup');
      return true;
    },

    configure(change) {
      if (disposed) return false;
      const next = resolveAudioFeatureConfiguration(change);
      // Compared as text, so the same values in another object or order don't disturb a running
      // source.
      if (signature(next) === signature(configuration)) return false;
      configuration = next;
      // Done before the revocation, so that subscribers who react to it can already read the new
      // basis.
      if (isProducer() && basisCache.wasRequested()) basisCache.prepare(configuration);
      processingRevision += 1;
      if (!keepPausedPicture('apparatus-changed')) revoke('apparatus-changed');
      reconnect('configuration-change');
      return true;
    },

    setAuthorityRole(role) {
      if (!Object.values(AUDIO_FEATURE_AUTHORITY_ROLES).includes(role))
        throw new TypeError('Invalid audio feature authority role');
      if (disposed || role === authorityRole) return false;
      // Changed before the revocation, so that those told of it already meet the new role.
      authorityRole = role;
      revoke('authority-role-changed');
      if (isProducer()) reconnect('authority-role-change');
      return true;
    },

    subscribeObservations: observers.subscribe,

    readLatestFeatureModel: () =>
      isProducer() && state !== 'failed' && !isObservationStale() ? joiner.readLatestModel() : null,

    // False also means that there was nothing to do. Whether it failed is told by
    // basisPreparationError in the status.
    prepareBasis: () => isProducer() && basisCache.prepare(configuration),
    readBasis: () => (isProducer() ? basisCache.read(configuration) : null),

    getStatus() {
      // Asking for the status can raise the doubt about a late observation too, just as reading
      // the model does.
      const latestObservationStale = isObservationStale();
      const observation = joiner.readLatestModel()?.observation;
      // Divided by the sample rate for the time: sample 24000 at 48000 Hz is 0.5 seconds.
      const endSample = observation?.endSample;
      return {
        ...joiner.getStatus(),
        sourceGeneration,
        workerGeneration,
        // The picture of a pause is still that of the apparatus before.
        processingRevision: observation?.processingRevision ?? processingRevision,
        state,
        reason,
        phase,
        authorityRole,
        sourceBootstrapCount,
        workerProcessingMs,
        observerNotificationFailure: observers.readNotificationFailure(),
        inputCleanupError,
        basisPreparationError: basisCache.readError(),
        latestObservationAgeMs:
          lastObservationAtMs === null ? null : Math.max(0, now() - lastObservationAtMs),
        latestObservationStale,
        latestObservationTimeSeconds:
          endSample === undefined || !input ? null : endSample / input.format.sampleRate,
        naturalRingdownActive: phase === 'draining',
        renderAuthorityRevoked: state === 'failed' || latestObservationStale,
      };
    },

    dispose() {
      if (disposed) return;
      // Revoked while the subscribers are still there, so they hear of it. They are cleared only
      // after the unbinding, which may revoke once more.
      revoke('disposed');
      disposed = true;
      started = false;
      unbind?.();
      observers.clear();
      // Comes last, because a revocation during the unbinding puts the state back to idle.
      enter('terminated', 'disposed');
    },
  };
}

/**
 * True for anything with a then method, even a promise that is already settled.
 */
function isPending(value: unknown): value is PromiseLike<unknown> {
  return typeof (value as PromiseLike<unknown> | null | undefined)?.then === 'function';
}

/** For calls whose outcome is the other side's affair. */
function ignoreFailure(call: () => unknown): void {
  try {
    const outcome = call();
    // Without a handler, a later rejection would surface as unhandled, beyond the reach of the
    // catch below.
    if (isPending(outcome)) outcome.then(undefined, () => {});
  } catch {
    // See above.
  }
}
