/*
 * Sends painted frames to the program session, one submission at a time, and turns each result
 * into status, counters and trace. A frame that comes while another is under way is parked in a
 * single slot, and the end of the running submission empties that slot. Since session, target or
 * window can change during the wait, a frame is checked against the present show before a parked
 * submission and again before its result is applied. The sink state is shared with the rest of the
 * program output and changed in place. After disposal no parked frame is submitted and no result
 * is applied.
 */
import type { SubmissionOutcome } from '@tessel/vexan';
import { createEventRate, readErrorMessage } from '#engine';
import type { PixelSize } from '#shared';
import type { OffscreenWindow, SharedTexture } from '#shell';
import type { PushNativeOutputTrace } from '../watch/nativeDiagnostics';
import type { NativeRecovery } from '../watch/nativeRecovery';
import type { PaintContext } from './paintContext';
import { MISSING_SHARED_TEXTURE_HANDLE_ERROR, type NativePaintState } from './paintState';
import { PROGRAM_OUTPUT_KINDS, type ProgramDelivery, type ProgramDeliveryToken } from './programDelivery';
import type { ProgramFrameRuntime } from './programFrameRuntime';
import type { NativePublishTarget } from './programSessionRuntime';
import { incrementReasonCounter, type ReasonCounter } from './reasonCounter';
import type { SinkDeliveryState } from './sinkDeliveryState';
import type { SinkPublishState } from './sinkPublishState';

/** Texts that speak of a paint without a texture: such paints come and go, and are no fault of the output. */
const MISSING_SHARED_TEXTURE_ERRORS: readonly string[] = Object.freeze([
  MISSING_SHARED_TEXTURE_HANDLE_ERROR,
  'Shared texture missing from offscreen paint event.',
  'Shared texture info missing from offscreen paint event.',
]);

type PublicationOutcome = SubmissionOutcome['publication'];

/** A painted frame on its way to the program session, which gives the texture back. */
interface PublishRequest {
  readonly window: OffscreenWindow;
  readonly paint: PaintContext;
  readonly texture: SharedTexture;
  readonly size: PixelSize;
}

export interface ProgramPublishingOptions {
  readonly nativeSinkState: SinkDeliveryState;
  readonly getStageWindow: () => OffscreenWindow | null;
  readonly getPublishTarget: () => NativePublishTarget | null;
  readonly submitFrame: ProgramFrameRuntime<ProgramDeliveryToken>['submitFrame'];
  readonly publishState: SinkPublishState;
  readonly paintState: Pick<NativePaintState, 'noteProgramCompletion'>;
  readonly programDelivery: Pick<
    ProgramDelivery,
    'createToken' | 'isPending' | 'scheduleWatchdog' | 'noteDeliveredFrame'
  >;
  readonly recovery: Pick<NativeRecovery, 'scheduleSteadyStatePublishWatchdog'>;
  readonly getNativeOutputError: () => string | null;
  readonly setNativeOutputError: (error: string | null) => void;
  readonly emitStatusChange: () => void;
  readonly pushNativeOutputTrace: PushNativeOutputTrace;
}

export type ProgramPublishing = ReturnType<typeof createProgramPublishing>;

/** Hands one frame at a time to the program session. Of those that come meanwhile only the newest waits. */
export function createProgramPublishing({
  nativeSinkState: sink,
  getStageWindow,
  getPublishTarget,
  submitFrame,
  publishState,
  paintState,
  programDelivery,
  recovery,
  getNativeOutputError,
  setNativeOutputError,
  emitStatusChange,
  pushNativeOutputTrace,
}: ProgramPublishingOptions) {
  let active: PublishRequest | null = null;
  // Follows the latest submission, so that disposal has something to wait for.
  let finished: Promise<void> = Promise.resolve();
  let waiting: PublishRequest | null = null;
  let isDisposed = false;

  const trace = (event: string, { paint }: PublishRequest, details: Readonly<Record<string, unknown>>) =>
    pushNativeOutputTrace(event, {
      frameSequence: paint.frameSequence,
      renderCount: paint.renderCount,
      ...details,
    });

  /** Why a frame no longer belongs to the present show; null when it does. */
  function findMismatch({ window, paint }: PublishRequest): string | null {
    if (isDisposed) return 'runtime-disposed';
    if (window !== getStageWindow()) return 'stale-osr-window';
    if (paint.sinkSessionId !== sink.sessionId) return 'sink-session-changed';
    if (paint.publishTargetId !== (getPublishTarget()?.id ?? null)) return 'publish-target-changed';
    return null;
  }

  function findReasonToDrop(request: PublishRequest): string | null {
    const { paint } = request;
    const gate = sink.profileHandoffGate;
    const mismatch = findMismatch(request);
    if (mismatch) return mismatch;
    // A gate armed at render 12 turns away renders up to and including 12; render 13 may pass. A
    // gate left from another session has no say.
    if (gate?.sessionId === sink.sessionId && paint.renderCount <= gate.armedRenderCount) {
      return 'profile-handoff-stale';
    }
    return publishState.isPublishablePaintContext(paint) ? null : 'already-published';
  }

  // Hands the reason back, so that counting it and storing it as the latest fit in one statement.
  function countReason(counter: ReasonCounter, reason: string) {
    incrementReasonCounter(counter, reason);
    return reason;
  }

  // For parked frames only. They were never given to the session, so their texture has to be
  // released here.
  function drop(request: PublishRequest, reason: string) {
    sink.discardedPendingPublishCount += 1;
    sink.lastPendingPublishDiscardReason = countReason(sink.pendingPublishDiscardReasonCounts, reason);
    request.texture.release();
    trace('native-output-pending-publish-discarded', request, { reason });
  }

  // Empties the slot before anything else, so that the same frame cannot be submitted twice. If
  // the frame is dropped, nothing is under way and the next one to come is submitted directly.
  function submitWaiting() {
    const request = waiting;
    waiting = null;
    if (!request) return;
    const reason = findReasonToDrop(request);
    if (reason) drop(request, reason);
    else submit(request);
  }

  function submit(request: PublishRequest) {
    // The async function runs up to its first await before it returns, so the active request is
    // already set when this line is done. A frame handed in right after it is therefore parked.
    finished = publish(request);
  }

  async function publish(request: PublishRequest) {
    const { paint, texture, size } = request;
    const { frameSequence, renderCount, captureTimeNs } = paint;
    const frame = { frameSequence, renderCount };
    // The display token travels with the frame. The transport token stays here until the result
    // shows that the frame was delivered.
    const displayToken = programDelivery.createToken({
      outputKind: PROGRAM_OUTPUT_KINDS.directDisplay,
      ...frame,
    });
    const transportToken = programDelivery.createToken({
      outputKind: PROGRAM_OUTPUT_KINDS.transport,
      ...frame,
    });
    if (programDelivery.isPending()) programDelivery.scheduleWatchdog('source frame submission');

    const startedMs = performance.now();
    active = request;
    sink.publishInFlight = true;
    sink.activePublishStartedAt = sink.lastPublishStartedAt = Date.now();
    sink.publishAttemptCount += 1;
    // Marked before the await, so that a repeated paint of this render is recognised as a
    // duplicate in the meantime.
    publishState.markRenderCountInFlight(renderCount);
    const target = getPublishTarget();
    try {
      const { frameStatus, frameResult } = await submitFrame({
        ...size,
        texture,
        captureTimeNs,
        displayToken,
        target,
      });
      const publication = frameResult?.details?.publication ?? null;
      trace('native-publisher-result', request, {
        ...frameStatus,
        publishDurationMs: performance.now() - startedMs,
        publicationState: publication?.state ?? null,
      });
      // Checked after the await, because window, session, target or disposal may have overtaken
      // the frame. An outdated result must not clear or set an error of the present show.
      if (!canApply(request)) discardResult(request);
      else if (frameResult?.status === 'handled') applyHandled(request, publication, transportToken);
      else if (frameResult?.status === 'dropped') applyDropped(request, frameResult.error);
      else if (frameResult) applyFailed(request, frameResult.error);
    } catch (error) {
      if (canApply(request)) applyFailed(request, readErrorMessage(error));
      else discardResult(request);
    } finally {
      // Whatever became of this frame, the next one must not wait for it.
      noteDuration(performance.now() - startedMs);
      // The order matters. The marks of this frame are cleared before the parked one is submitted,
      // because that submission sets them anew before it returns. Cleared afterwards, they would
      // hide the new frame, and a third could be submitted beside it.
      publishState.clearRenderCountInFlight(renderCount);
      active = null;
      sink.publishInFlight = false;
      sink.activePublishStartedAt = null;
      submitWaiting();
    }
  }

  const canApply = (request: PublishRequest) =>
    findMismatch(request) === null && publishState.canApplyPublishResult(request.paint);

  // Mismatches are named first; the general reason is left for results that only the publish state
  // turned down.
  function discardResult(request: PublishRequest) {
    const reason = findMismatch(request) ?? 'publish-context-stale';
    sink.discardedPublishResultCount += 1;
    sink.lastPublishResultDiscardReason = countReason(sink.publishResultDiscardReasonCounts, reason);
    trace('native-output-publish-discarded', request, {
      reason,
      expectedSinkSessionId: request.paint.sinkSessionId,
      currentSinkSessionId: sink.sessionId,
      expectedPublishTargetId: request.paint.publishTargetId,
      currentPublishTargetId: getPublishTarget()?.id ?? null,
    });
  }

  function noteDuration(durationMs: number) {
    sink.lastPublishFinishedAt = Date.now();
    sink.lastPublishDurationMs = durationMs;
    sink.publishDurationSampleCount += 1;
    sink.totalPublishDurationMs += durationMs;
    // Durations of 8 and 12 ms give a total of 20 over 2 samples, so an average of 10 and a
    // maximum of 12.
    sink.averagePublishDurationMs = sink.totalPublishDurationMs / sink.publishDurationSampleCount;
    sink.maxPublishDurationMs = Math.max(sink.maxPublishDurationMs ?? 0, durationMs);
  }

  /** Whether the frame has reached the publication that is still attached, and whether it was the first to do so. */
  function noteDelivery({ paint, size }: PublishRequest, publication: PublicationOutcome | null) {
    const outcome = { isDelivered: false, isFirst: false };
    // In other states, or without a publication, the delivery record stays untouched.
    if (publication?.state !== 'published' && publication?.state !== 'dropped') return outcome;
    const { attachmentEpoch, revision } = publication;
    if (!attachmentEpoch || !revision) return outcome;
    // A frame may have gone to a publication that has since been replaced, and that one must not
    // count as delivery to the present one.
    if (!getPublishTarget()?.session.isPublicationAttached(attachmentEpoch, revision)) return outcome;

    const earlier = sink.publicationDelivery;
    const isSame = earlier?.attachmentEpoch === attachmentEpoch && earlier.revision === revision;
    // Another epoch or revision starts a new record, with its own rate and its own first delivery.
    const current = isSame ? earlier : null;
    const identity = { attachmentEpoch, revision };
    if (publication.state === 'dropped') {
      // Keeps the time and rate of earlier deliveries to the same publication, so a drop between
      // two published frames does not make the second one a first. If the drop opens the record,
      // no delivery time is set, and the next published frame still counts as the first.
      sink.publicationDelivery = { ...current, ...identity, dropReason: publication.reason ?? null };
      return outcome;
    }
    const nowMs = performance.now();
    const rate = current?.rate ?? createEventRate();
    rate.note(nowMs);
    sink.publicationDelivery = {
      ...identity,
      lastAt: Date.now(),
      lastElapsedMs: nowMs,
      rate,
      size,
      renderCount: paint.renderCount,
      handleAt: paint.handleAt,
      dropReason: null,
    };
    // Judged by the record as it was before this frame, since the new one already has a delivery
    // time.
    return { isDelivered: true, isFirst: current?.lastAt === undefined };
  }

  function applyHandled(
    request: PublishRequest,
    publication: PublicationOutcome | null,
    transportToken: ProgramDeliveryToken | null,
  ) {
    // The session can have handled a frame that did not reach the attached publication. That still
    // completes the program and clears an error, but no delivered frame is noted for transport.
    const { isDelivered, isFirst } = noteDelivery(request, publication);
    const phaseChanged = paintState.noteProgramCompletion(request.paint);
    const hadError = getNativeOutputError() !== null;
    if (hadError) setNativeOutputError(null);
    trace('native-output-publish-handled', request, {
      publicationState: publication?.state ?? null,
      publicationDelivered: isDelivered,
    });
    recovery.scheduleSteadyStatePublishWatchdog('completed program image');
    if (isDelivered && transportToken) programDelivery.noteDeliveredFrame(transportToken);
    // Ordinary frames change nothing that the status shows, so it is sent only on a change of
    // phase, a cleared error, a first delivery or a failed publication.
    if (phaseChanged || hadError || isFirst || publication?.state === 'failed') emitStatusChange();
  }

  function applyDropped(request: PublishRequest, reason: string | null) {
    // A known stall explains the drop better than the reason that came with the frame, so it goes
    // first.
    const error = sink.stallReason ?? reason ?? MISSING_SHARED_TEXTURE_HANDLE_ERROR;
    sink.lastProgramDropReason = error;
    trace('native-output-publish-dropped', request, { error });
    const isKnown = getNativeOutputError() === error;
    if (MISSING_SHARED_TEXTURE_ERRORS.includes(error)) {
      // A missing texture is not shown as an error, and if that very text is on show it is taken
      // away. An error with another text stays.
      if (isKnown) show(null);
    } else if (!isKnown || sink.phase === 'handle-missing') show(error);
  }

  function applyFailed(request: PublishRequest, reason: string | null) {
    const error = readErrorMessage(reason);
    sink.lastProgramDropReason = error;
    trace('native-output-publish-failed', request, { error });
    // The same failure on frame after frame changes the status only once.
    if (getNativeOutputError() !== error) show(error);
  }

  function show(error: string | null) {
    setNativeOutputError(error);
    emitStatusChange();
  }

  return {
    /** Takes over the texture. */
    publish(request: PublishRequest): void {
      if (!active) {
        submit(request);
        return;
      }
      const reason = 'native-publish-in-flight';
      sink.deferredPublishCount += 1;
      // If frame 10 is under way and 11 and 12 come, 11 is parked, then released in favour of 12,
      // and 12 follows when 10 ends. That makes two deferred frames and one coalesced.
      if (waiting) {
        sink.coalescedPublishCount += 1;
        waiting.texture.release();
        trace('native-output-publish-coalesced', waiting, {
          nextRenderCount: request.paint.renderCount,
          reason,
        });
      }
      waiting = request;
      trace('native-output-publish-deferred', request, {
        activeRenderCount: active.paint.renderCount,
        reason,
      });
    },
    /** Settles when the frame under way has been given back. */
    async dispose(): Promise<void> {
      // Set before the wait, so that the result of the running frame is discarded with this reason
      // instead of being applied.
      isDisposed = true;
      if (waiting) drop(waiting, 'runtime-disposed');
      waiting = null;
      // The slot is empty by now, so the running submission cannot start another, and this promise
      // is the last one.
      await finished;
    },
  };
}
