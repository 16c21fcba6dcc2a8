/*
 * Takes the paints of offscreen windows and sorts out which frames go on to publishing. A paint is
 * checked in turn for its window, its size, its texture, an earlier publication and the profile
 * handoff, and the first check that turns it down ends the matter. The paint state, the repaint
 * logic and the trace are kept informed on the way, also about frames that fail a later check. A
 * texture has one owner throughout: the handler here releases it unless publishing has taken it
 * over. A window must be attached with its size before its paints can be judged.
 */
import { readErrorMessage } from '#engine';
import type { PixelSize } from '#shared';
import type { OffscreenWindow, SharedTexture } from '#shell';
import type { NativeInvalidate } from '../watch/nativeInvalidate';
import type { PaintContext } from './paintContext';
import type { NativePaintState, RequestedPaintContext } from './paintState';
import { consumeProfileHandoffWarmupPaint } from './profileHandoffGate';
import {
  createProgramPublishing,
  type ProgramPublishing,
  type ProgramPublishingOptions,
} from './programPublishing';
import { describeSharedTexture, inspectSharedTexture } from './sharedTextureHandle';
import type { SinkDeliveryState } from './sinkDeliveryState';

export interface ProgramPaintOptions extends ProgramPublishingOptions {
  readonly paintState: NativePaintState;
  readonly repaint: Pick<
    NativeInvalidate,
    | 'shouldConsumePendingRequestedPaintContext'
    | 'shouldDropUnsolicitedSteadyStatePaint'
    | 'handleSteadyStatePaintOutcome'
  >;
  readonly debugLog: (...values: readonly unknown[]) => void;
}

export type ProgramPaint = ReturnType<typeof createProgramPaintRuntime>;

const isSameSize = (left: PixelSize, right: PixelSize) =>
  left.width === right.width && left.height === right.height;

/** The render that a paint shows: the one it was asked for, even when the stage is further on by now. */
function attribute(sink: SinkDeliveryState, pending: RequestedPaintContext | null) {
  const newest = { renderCount: sink.renderCount, frameSequence: sink.lastRenderedFrameSequence };
  const requested = pending?.renderCount ?? null;
  // With render 7 done and render 5 asked for, the paint counts as render 5. With render 5 done
  // and 5 or 7 asked for, or with no count in the request, it counts as the newest render, 5.
  if (requested === null || newest.renderCount <= requested) return newest;
  return { renderCount: requested, frameSequence: pending?.frameSequence ?? newest.frameSequence };
}

/** A request under the names that the trace has for it; all null without one. */
const describeRequest = (
  name: 'requestedPaint' | 'pendingRequestedPaint',
  request: RequestedPaintContext | null,
) => ({
  [name]: request !== null,
  [`${name}Category`]: request?.category ?? null,
  [`${name}Reason`]: request?.reason ?? null,
  [`${name}RenderCount`]: request?.renderCount ?? null,
  [`${name}FrameSequence`]: request?.frameSequence ?? null,
  [`${name}RequestedAt`]: request?.requestedAt ?? null,
});

/** Judges every paint of the stage window, and hands on what is news to the outputs. */
export function createProgramPaintRuntime(options: ProgramPaintOptions) {
  const { nativeSinkState: sink, publishState, paintState, repaint, pushNativeOutputTrace } = options;
  const publishing: ProgramPublishing = createProgramPublishing(options);
  /** What each window is to paint. After a change its first frames may still have another size. */
  const sizes = new WeakMap<OffscreenWindow, { readonly size: PixelSize; isChanging: boolean }>();
  // Messages already logged, so that a failure which comes back with every frame reaches the
  // console once.
  const reportedFailures = new Set<string>();
  let isDisposed = false;

  /** True when publishing has taken the texture over. */
  function judge(window: OffscreenWindow, texture: SharedTexture | null): boolean {
    // Read before any other work, so that the time lies as close to the paint as possible.
    const captureTimeNs = String(process.hrtime.bigint());
    if (isDisposed) return false;
    if (window !== options.getStageWindow()) {
      pushNativeOutputTrace('sink-paint-discarded', { reason: 'stale-osr-window' });
      return false;
    }
    // Present for every window that gets here, because the size is stored before the listener is
    // added.
    const expected = sizes.get(window)!;
    // After a change from 1920x1080 to 1280x720, frames of 1920x1080 are turned away until the
    // first one of 1280x720 comes. From then on sizes are no longer compared. A paint without a
    // texture skips the check and leaves the flag as it is.
    if (texture && expected.isChanging) {
      expected.isChanging = !isSameSize(texture.textureInfo.codedSize, expected.size);
      if (expected.isChanging) {
        pushNativeOutputTrace('sink-paint-discarded', { reason: 'former-size' });
        return false;
      }
    }
    const now = Date.now();
    const { textureState, carrier } = inspectSharedTexture(texture);
    const pending = paintState.getPendingRequestedPaintContext();
    const paint: PaintContext = {
      captureTimeNs,
      sinkSessionId: sink.sessionId,
      publishTargetId: options.getPublishTarget()?.id ?? null,
      ...attribute(sink, pending),
      renderRequestReason: sink.lastRenderRequestReason,
      textureState,
      handleAt: textureState === 'ok' ? now : null,
    };
    // Classified before the request is cleared below; null when nothing was asked for.
    const outcome = pending && paintState.classifyRequestedPaintOutcome(paint);
    // A request that this paint does not answer stays pending for a later one, and the paint is
    // then noted as unsolicited.
    const claimed = repaint.shouldConsumePendingRequestedPaintContext(pending, paint) ? pending : null;
    if (claimed) paintState.clearPendingRequestedPaintContext();
    paintState.noteSinkPaint(now);
    if (claimed && outcome) paintState.noteRequestedPaintOutcome(claimed.category, outcome, now);
    else paintState.noteUnsolicitedPaint(now);

    const { renderCount, frameSequence } = paint;
    const trace = (event: string, details: Readonly<Record<string, unknown>> = {}) =>
      pushNativeOutputTrace(event, { frameSequence, renderCount, textureState, ...details });
    const requests = {
      ...describeRequest('pendingRequestedPaint', pending),
      ...describeRequest('requestedPaint', claimed),
    };
    const paintTextureDetails = textureState === 'ok' ? null : describeSharedTexture(texture);
    trace('sink-paint-received', {
      ...requests,
      requestedPaintOutcome: outcome,
      paintCount: sink.paintCount,
      paintTextureDetails,
      // Frames are always painted whole.
      dirtyRect: texture?.textureInfo?.visibleRect ?? null,
      hasImage: texture !== null,
      lastStageRenderCompletedAtMs: sink.lastStageRenderCompletedAtMs,
      lastStageRenderLeadMs: sink.lastStageRenderLeadMs,
      lastRenderCompletedToPaintMs: sink.lastRenderCompletedToPaintMs,
      lastInvalidateToPaintMs: sink.lastInvalidateToPaintMs,
      lastStageRenderCoalescedRequestCount: sink.lastStageRenderCoalescedRequestCount,
    });
    // A paint dropped here never reaches settle; every regular way out further down calls it once.
    if (repaint.shouldDropUnsolicitedSteadyStatePaint(pending, paint)) {
      trace('native-output-paint-not-publishable', { ...requests, reason: 'unsolicited-steady-state-paint' });
      return false;
    }
    // Reports the outcome to the repaint logic. Whether a steady-state paint was asked for is read
    // from the pending request, even if this paint did not claim it.
    const settle = () =>
      repaint.handleSteadyStatePaintOutcome({
        renderCount,
        frameSequence,
        textureState,
        requestedPaintOutcome: outcome,
        wasRequestedSteadyStatePaint: pending?.category === 'steady-state',
      });

    if (!texture || textureState !== 'ok') {
      const details = { ...requests, paintTextureDetails };
      options.debugLog('native output paint not publishable', { ...details, textureState, renderCount });
      if (textureState !== 'ok') paintState.noteMissingTexture(textureState, claimed ?? pending);
      settle();
      trace('native-output-paint-not-publishable', { ...details, requestedPaintOutcome: outcome });
      return false;
    }
    paintState.noteSinkHandle(carrier?.handlePath ?? 'textureInfo.handle');

    // One check finds renders whose publication is over, the other those still under way. Without
    // the second, a repeated paint of a render could be queued while its first frame is being
    // submitted.
    const isCompleted = publishState.isAlreadyCompletedPaintContext(paint);
    if (isCompleted || publishState.isRenderCountInFlight(renderCount)) {
      paintState.noteDuplicatePublishablePaint();
      settle();
      trace('native-output-paint-duplicate', {
        reason: isCompleted ? 'already-published' : 'publish-in-flight',
      });
      return false;
    }
    const decision = consumeProfileHandoffWarmupPaint(sink, paint);
    // Comes before the suppression check, so that the repaint logic also hears of a frame that the
    // handoff holds back.
    settle();
    if (decision?.shouldSuppress) {
      trace('profile-handoff-paint-suppressed', { ...decision });
      return false;
    }
    if (decision) trace('profile-handoff-publish-resumed', { ...decision });
    paintState.notePublishablePaint(now);
    // The size handed on is the one set for the window, not one read from the texture.
    publishing.publish({ window, paint, texture, size: expected.size });
    return true;
  }

  function handlePaint(window: OffscreenWindow, texture: SharedTexture | null) {
    // Stays false when judging throws, so the texture is released below in that case too.
    let isTaken = false;
    try {
      isTaken = judge(window, texture);
    } catch (error) {
      // In the middle of a show the next frame counts, not this one.
      const message = readErrorMessage(error);
      if (!reportedFailures.has(message))
        console.error('[Tessel output] a paint could not be handled', error);
      reportedFailures.add(message);
    }
    if (!isTaken) texture?.release();
  }

  return {
    /** Frames of that window have this size from now on. */
    attachProgramPaintHandler(window: OffscreenWindow, size: PixelSize): void {
      const known = sizes.get(window);
      if (known && isSameSize(known.size, size)) return;
      // Only a window seen before is marked as changing. The first frames of a new window are
      // accepted whatever size they have.
      sizes.set(window, { size, isChanging: known !== undefined });
      // The listener is added once per window, however often the size changes, since it looks the
      // size up at each paint. A second listener would judge and release the same texture twice.
      if (!known) window.on('paint', (texture) => handlePaint(window, texture));
    },
    /** Settles when the frame under way has been given back. */
    dispose(): Promise<void> {
      // The flag goes up first: paints that still come are released at once, and none of them
      // starts a new submission while publishing winds down.
      isDisposed = true;
      return publishing.dispose();
    },
  };
}
