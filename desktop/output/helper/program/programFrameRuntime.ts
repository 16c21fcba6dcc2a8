/*
 * Lends stage textures to the program session, with at most one submission under way, and keeps
 * count of the results. A frame is inspected, checked, numbered and handed over; its texture is
 * released once the session's promise has settled or the frame was refused. While that promise is
 * open, the session can report the finished program through `noteProgramCompleted`, which is
 * matched against the one active submission. A report that comes after the promise has settled
 * finds nothing to match and is turned away.
 */
import type { ProgramFrame, ProgramSession, SharedHandleKind, SubmissionOutcome } from '@tessel/vexan';
import { readErrorMessage } from '#engine';
import { nextUint64, notifyMirrorObserver, type PixelSize } from '#shared';
import type { NativePublishTarget } from './programSessionRuntime';
import { inspectSharedTexture, type SharedTextureState } from './sharedTextureHandle';

/** What a submitted texture had to offer. */
interface ProgramFrameStatus {
  readonly textureState: SharedTextureState;
  readonly pixelFormat: string | null;
  readonly sharedHandleKind: SharedHandleKind | null;
  readonly sharedHandlePath: string | null;
}

/** What became of a submitted frame. */
interface ProgramFrameResult {
  readonly status: 'handled' | 'dropped' | 'failed';
  readonly error: string | null;
  /**
   * Null when the frame was refused here, when the session threw, or when its answer had no known
   * program state.
   */
  readonly details: SubmissionOutcome | null;
}

/** A finished frame of the stage on its way to the program session, lent until it is released. */
interface ProgramFrameRequest<Token> extends PixelSize {
  readonly texture: unknown;
  readonly captureTimeNs: string;
  /** Goes to `onProgramCompleted` when the Display output can show this very frame. */
  readonly displayToken: Token | null;
  readonly target: NativePublishTarget | null;
}

/** How the frames fared so far. */
export interface NativePublisherStatus {
  readonly alive: boolean;
  readonly enabled: boolean;
  /**
   * Also counts frames that arrive while disabled, so it can exceed handled, dropped and failed
   * together.
   */
  readonly totalFrameCount: number;
  readonly lastFrameTimestamp: number | null;
  /**
   * Counts completed programs, whatever became of their publication. The three publication
   * counters divide this number, except for frames whose publication was 'off', which appear in
   * none of them.
   */
  readonly handledFrameCount: number;
  readonly publishedFrameCount: number;
  readonly publicationDroppedFrameCount: number;
  readonly publicationFailureCount: number;
  readonly droppedFrameCount: number;
  readonly failureCount: number;
  readonly lastStatus: ProgramFrameResult['status'] | null;
  readonly lastError: string | null;
  /**
   * Describes the latest result only: it turns null again as soon as a later frame is handled or
   * dropped.
   */
  readonly lastFailureError: string | null;
  readonly lastDroppedError: string | null;
}

/** Gives the stage's textures to the program session, one at a time, and gives each back whatever happens. */
export interface ProgramFrameRuntime<Token> {
  setEnabled(value: boolean): void;
  /** What the session completes; true when it was the frame on its way. */
  noteProgramCompleted(session: ProgramSession, program: ProgramFrame, submissionId: string): boolean;
  submitFrame(request: ProgramFrameRequest<Token>): Promise<{
    readonly frameStatus: ProgramFrameStatus;
    /** Null while nothing is published. */
    readonly frameResult: ProgramFrameResult | null;
  }>;
  getStatus(): NativePublisherStatus;
  dispose(): void;
}

interface ProgramFrameRuntimeOptions<Token> {
  readonly onProgramCompleted: (program: ProgramFrame, displayToken: Token | null) => void;
  readonly missingSharedTextureHandleError: string;
  readonly now?: () => number;
}

/**
 * The submission that the session holds now. It keeps the display token until the completion
 * report asks for it.
 */
interface ActiveSubmission<Token> {
  readonly target: NativePublishTarget;
  readonly displayToken: Token | null;
  readonly submissionId: string;
  completed: boolean;
}

/**
 * Maps the publication state of a completed program to the counter that it raises; null raises
 * none.
 */
const PUBLICATION_COUNTERS = {
  published: 'publishedFrameCount',
  dropped: 'publicationDroppedFrameCount',
  failed: 'publicationFailureCount',
  off: null,
} as const;

/**
 * Both rectangles must equal the frame, and the visible one must start at the origin, because the
 * submission declares a region from 0,0 over the full size. For a 64 by 36 frame, a visible
 * rectangle of that size at x = 1 fails. Missing texture information fails too, as undefined
 * equals no number.
 */
function hasExactSize(textureInfo: Readonly<Record<string, unknown>> | null, { width, height }: PixelSize) {
  const { codedSize, visibleRect } = (textureInfo ?? {}) as {
    codedSize?: PixelSize;
    visibleRect?: PixelSize & { x: number; y: number };
  };
  const fits = (size?: PixelSize) => size?.width === width && size.height === height;
  return fits(codedSize) && fits(visibleRect) && visibleRect?.x === 0 && visibleRect.y === 0;
}

/**
 * Turns an unknown or absent program state into a failure instead of throwing. Its details are
 * null, which is allowed because only 'handled' results have their details read later.
 */
function readOutcome(outcome: SubmissionOutcome): ProgramFrameResult {
  const program = outcome?.program;
  if (program?.state === 'completed') return { status: 'handled', error: null, details: outcome };
  if (program?.state === 'dropped') return { status: 'dropped', error: program.reason, details: outcome };
  if (program?.state === 'failed')
    return { status: 'failed', error: program.error.message, details: outcome };
  return { status: 'failed', error: 'Program session returned an invalid completion result.', details: null };
}

export function createProgramFrameRuntime<Token>({
  onProgramCompleted,
  missingSharedTextureHandleError,
  now = Date.now,
}: ProgramFrameRuntimeOptions<Token>): ProgramFrameRuntime<Token> {
  let alive = true;
  let enabled = false;
  // The last number given out. Refused frames do not use one up.
  let lastSubmission = 0n;
  let active: ActiveSubmission<Token> | null = null;
  const counts = {
    totalFrameCount: 0,
    handledFrameCount: 0,
    publishedFrameCount: 0,
    publicationDroppedFrameCount: 0,
    publicationFailureCount: 0,
    droppedFrameCount: 0,
    failureCount: 0,
  };
  let lastFrameTimestamp: number | null = null;
  let last: ProgramFrameResult | null = null;

  function count(result: ProgramFrameResult) {
    last = result;
    if (result.status === 'dropped') counts.droppedFrameCount += 1;
    else if (result.status === 'failed') counts.failureCount += 1;
    else {
      counts.handledFrameCount += 1;
      // The assertion holds because 'handled' comes only from `readOutcome`, which then always
      // attaches the outcome.
      const counter = PUBLICATION_COUNTERS[result.details!.publication.state];
      if (counter) counts[counter] += 1;
    }
    return result;
  }

  async function submit(
    { width, height, captureTimeNs, displayToken, target }: ProgramFrameRequest<Token>,
    { textureInfo, carrier }: ReturnType<typeof inspectSharedTexture>,
  ): Promise<ProgramFrameResult> {
    const refuse = (status: 'dropped' | 'failed', error: string) => ({ status, error, details: null });
    if (!target?.active || !target.session) return refuse('dropped', 'Program session unavailable.');
    // Nothing is awaited between this check and the assignment to `active`, so two overlapping
    // calls can not both get past it. An await added in between would break that.
    if (active) return refuse('dropped', 'Program submission busy.');
    // Also catches a texture without a carrier, whose kind is undefined.
    if (carrier?.handleKind !== target.handleKind) return refuse('dropped', missingSharedTextureHandleError);
    if (!hasExactSize(textureInfo, { width, height }))
      return refuse('dropped', 'Native carrier dimensions do not match the output frame.');
    const next = nextUint64(lastSubmission);
    // `lastSubmission` stays as it is, so later frames are refused in the same way and no number
    // is used twice.
    if (next === null) return refuse('failed', 'Program submission identity exhausted.');
    lastSubmission = next;
    const submission = { target, displayToken, submissionId: String(next), completed: false };
    // Set before the session is called, since the completion report may arrive while the call is
    // still open.
    active = submission;
    try {
      const outcome = await target.session.submitFrame({
        submissionId: submission.submissionId,
        handleKind: carrier.handleKind,
        handle: carrier.handle,
        region: { x: 0, y: 0, width, height },
        size: { width, height },
        flipped: true,
        outputMode: 'opaque',
        captureTimeNs,
      });
      return readOutcome(outcome);
    } catch (error) {
      return refuse('failed', readErrorMessage(error));
    } finally {
      // Frees the slot on success and on error alike; left taken, it would make all later frames
      // 'busy'.
      if (active === submission) active = null;
    }
  }

  return {
    setEnabled(value) {
      enabled = alive && value;
    },
    noteProgramCompleted(session, program, submissionId) {
      // A report is also refused once the target has been deactivated, even if session and number
      // still match.
      if (!alive || !active || active.completed || !active.target.active) return false;
      if (active.target.session !== session || active.submissionId !== submissionId) return false;
      // Marked before the observer is told, so a repeated report from within it is already
      // refused.
      active.completed = true;
      notifyMirrorObserver(onProgramCompleted, program, active.displayToken);
      return true;
    },
    // Counts and stamps the frame before inspecting it. If the inspection throws, the frame
    // appears in the total alone, and the error reaches the caller after the release.
    async submitFrame(request) {
      counts.totalFrameCount += 1;
      lastFrameTimestamp = now();
      const { texture } = request;
      try {
        const inspected = inspectSharedTexture(texture);
        const { textureInfo, carrier, textureState } = inspected;
        const frameStatus: ProgramFrameStatus = {
          textureState,
          pixelFormat: typeof textureInfo?.pixelFormat === 'string' ? textureInfo.pixelFormat : null,
          sharedHandleKind: carrier?.handleKind ?? null,
          sharedHandlePath: carrier?.handlePath ?? null,
        };
        // The await has to stay inside this `try`: without it, `finally` would release the texture
        // while the session still uses it. `enabled` is read once here, so disabling later does
        // not stop a frame under way.
        return { frameStatus, frameResult: enabled ? count(await submit(request, inspected)) : null };
      } finally {
        (texture as { release?: () => void } | null)?.release?.();
      }
    },
    getStatus() {
      const lastStatus = last?.status ?? null;
      const lastError = last?.error ?? null;
      return {
        alive,
        enabled,
        ...counts,
        lastFrameTimestamp,
        lastStatus,
        lastError,
        lastFailureError: lastStatus === 'failed' ? lastError : null,
        lastDroppedError: lastStatus === 'dropped' ? lastError : null,
      };
    },
    // Does not cancel a submission under way. Its result is still counted and its texture
    // released, but its completion is no longer reported.
    dispose() {
      alive = enabled = false;
    },
  };
}
