import type { AudioRuntimeCore } from './audioRuntimeCore';

/** One drag along the timeline, which belongs to the file it began on. */
interface Scrub {
  readonly fileSessionId: number;
  readonly resumeAfter: boolean;
}

function clampSeekSeconds(value: unknown, durationSeconds: number): number {
  const seconds = Number(value);
  if (!Number.isFinite(seconds) || seconds < 0) return 0;
  return durationSeconds > 0 ? Math.min(seconds, durationSeconds) : seconds;
}

/** Lets people drag through the playing file: it pauses, seeks once, and goes on if it played before. */
export function createScrubbing(core: AudioRuntimeCore) {
  const { session } = core;
  let current: Scrub | null = null;
  let tasks: Promise<void> = Promise.resolve();

  function end(): void {
    current = null;
    core.update({ isScrubbing: false, scrubPreviewSeconds: null });
  }

  function open(): Scrub {
    const { sourceSession, isPlaying } = session.getStatus();
    const same = current?.fileSessionId === sourceSession.sessionId ? current : null;
    current = { fileSessionId: sourceSession.sessionId, resumeAfter: same?.resumeAfter ?? isPlaying };
    core.update({ isScrubbing: true });
    return current;
  }

  function isCurrent(scrub: Scrub): boolean {
    const { kind, sessionId } = session.getStatus().sourceSession;
    return current === scrub && kind === 'file' && sessionId === scrub.fileSessionId;
  }

  /** Steps of a scrub follow one another, so that a seek never lands on another file. */
  function run(scrub: Scrub, step: () => Promise<unknown>, { settle }: { settle: boolean }): Promise<void> {
    const task = async () => {
      let done = false;
      try {
        if (isCurrent(scrub)) {
          await step();
          done = isCurrent(scrub);
        }
      } catch {
        // A step that failed leaves the file where it is.
      }
      if (current !== scrub || (done && !settle)) return;
      end();
      core.refresh();
    };
    tasks = tasks.then(task);
    return tasks;
  }

  async function begin(seconds?: number): Promise<void> {
    const { canSeek, durationSeconds, currentTimeSeconds } = session.getTransportState();
    if (!canSeek) return;
    const scrub = open();
    core.update({
      seekDurationSeconds: durationSeconds,
      canSeek,
      scrubPreviewSeconds: clampSeekSeconds(seconds ?? currentTimeSeconds, durationSeconds),
    });
    const pause = async () => {
      if (session.getStatus().isPlaying) await session.playPauseAudio();
      core.refresh();
    };
    await run(scrub, pause, { settle: false });
  }

  function preview(seconds: number): void {
    const { seekDurationSeconds } = core.read();
    core.update({ scrubPreviewSeconds: clampSeekSeconds(seconds, seekDurationSeconds) });
  }

  async function commit(seconds?: number): Promise<void> {
    const { canSeek, durationSeconds, currentTimeSeconds } = session.getTransportState();
    if (!canSeek) {
      end();
      core.update({ seekDurationSeconds: durationSeconds, canSeek });
      return;
    }
    const wanted = seconds ?? core.read().scrubPreviewSeconds ?? currentTimeSeconds;
    const target = clampSeekSeconds(wanted, durationSeconds);
    const scrub = open();
    core.update({ scrubPreviewSeconds: target });
    const seek = async () => {
      const landed = await session.seekTo(target);
      if (landed !== false && isCurrent(scrub) && scrub.resumeAfter) await core.startPlayback();
    };
    await run(scrub, seek, { settle: true });
  }

  async function cancel(): Promise<void> {
    const scrub = current;
    if (!scrub) return;
    await run(scrub, async () => scrub.resumeAfter && core.startPlayback(), { settle: true });
  }

  // What can't be sought any more can't be dragged through either.
  core.subscribe(({ canSeek }, previous) => {
    if (!canSeek && previous.canSeek) end();
  });

  return { end, begin, preview, commit, cancel };
}

export type Scrubbing = ReturnType<typeof createScrubbing>;
