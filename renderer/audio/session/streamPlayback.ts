import type { AudioOutput } from './audioOutput';
import { type PcmAnalysis, UNHURRIED_FRAMES } from './pcmAnalysis';
import type { PlaybackRecorder } from './playbackRecorder';
import type { HaltOptions, PlaybackTimeline } from './playbackTimeline';
import { createStreamBinding } from './streamBinding';
import { normalizeDuration } from './timingClock';

/** A media element whose sound is to be played through the session. */
export interface StreamPlaybackOptions {
  readonly element: HTMLMediaElement;
  readonly label?: string;
  readonly duration?: number;
  readonly sourceKind?: string;
}

/** So often an analysis is prepared anew before the sound starts without one. */
const PREPARATION_ATTEMPTS = 3;

function setElementTime(element: HTMLMediaElement, seconds: number): void {
  try {
    element.currentTime = seconds;
  } catch {
    // An element without a seekable source stays where it is.
  }
}

/** Reads what is played once more, from this place on: what couldn't be read may be there again. */
function reopen(element: HTMLMediaElement, seconds: number): void {
  element.load();
  setElementTime(element, seconds);
}

/** Plays a media element that the page owns. It starts only when its analysis listens already. */
export function createStreamPlayback({
  output,
  analysis,
  recorder,
  timeline,
}: {
  readonly output: AudioOutput;
  readonly analysis: PcmAnalysis;
  readonly recorder: PlaybackRecorder;
  readonly timeline: PlaybackTimeline;
}) {
  let loaded: {
    readonly element: HTMLMediaElement;
    readonly label: string;
    readonly discard: ((element: HTMLMediaElement) => void) | null;
  } | null = null;
  const binding = createStreamBinding({
    readTargets: () => ({
      context: output.ensureContext(),
      targets: [output.ensureGain(), analysis.ensureBus()],
    }),
    onEnded(element) {
      // One that breaks while it rests says so when it is to play.
      if (loaded?.element !== element || (element.paused && !element.ended)) return;
      analysis.readConsumer()?.end();
      const { error } = element;
      const endTime = normalizeDuration(error ? element.currentTime : element.duration);
      element.pause();
      // A song whose drive was pulled out goes on from here. What is damaged here would never get any further.
      const restart = error?.code === MediaError.MEDIA_ERR_NETWORK ? endTime : 0;
      if (error) reopen(element, restart);
      else setElementTime(element, 0);
      timeline.reposition(restart);
      timeline.finish(error ? 'premature' : 'natural', endTime, {
        playbackSessionId: recorder.readSessionId(),
      });
      timeline.reportEnd();
    },
    onDurationChange: (element) => timeline.setDuration(element.duration),
  });

  async function start(element: HTMLMediaElement): Promise<boolean> {
    output.ensureGain();
    const request = timeline.beginStart(element);
    const isOvertaken = () => timeline.readStart() !== request;
    try {
      if (!output.isRunning()) await output.resume('stream-playback');
      if (isOvertaken()) return false;
      output.applyVolume();
      if (element.error) reopen(element, element.currentTime);
      const duration = timeline.readDuration();
      if (duration > 0 && element.currentTime >= duration) setElementTime(element, 0);
      // A control that changes meanwhile takes the analysis away, and another one has to be prepared.
      for (let attempt = 0; attempt < PREPARATION_ATTEMPTS && analysis.readConsumer(); attempt++) {
        const isPrepared = await analysis.prepare();
        if (isOvertaken()) return false;
        if (!isPrepared) continue;
        analysis.begin(UNHURRIED_FRAMES);
        await analysis.readConsumer()?.waitUntilStarted();
        if (isOvertaken()) return false;
        if (analysis.readConsumer()?.hasStarted()) break;
      }
      await element.play();
      if (isOvertaken()) {
        if (timeline.readStart()?.element !== element) element.pause();
        return false;
      }
      timeline.reportStart(output.readTime(), timeline.clampTime(element.currentTime));
      request.pending = false;
      if (analysis.readConsumer()?.hasStarted() === false) void analysis.recover('worker-startup-timeout');
      return true;
    } catch (error) {
      if (isOvertaken()) return false;
      timeline.cancelStart();
      element.pause();
      throw error;
    } finally {
      request.pending = false;
    }
  }

  const isPlaying = () => loaded !== null && !loaded.element.paused && !loaded.element.ended;

  return {
    /** What nobody else has is discarded with its end; other elements stay bound, in case they are loaded again. */
    load(
      element: HTMLMediaElement,
      label: string,
      discard: ((element: HTMLMediaElement) => void) | null = null,
    ): void {
      binding.bind(element);
      loaded = { element, label, discard };
    },
    unload(): void {
      binding.read()?.pause();
      if (loaded?.discard) {
        binding.release();
        loaded.discard(loaded.element);
      }
      loaded = null;
    },
    release: binding.release,
    readElement: () => loaded?.element ?? null,
    readLabel: () => loaded?.label ?? '',
    isPlaying,
    start,
    halt(element: HTMLMediaElement, { rewind, endReason }: HaltOptions): void {
      analysis.readConsumer()?.pause();
      const reached = normalizeDuration(element.currentTime);
      element.pause();
      if (rewind) setElementTime(element, 0);
      const position = rewind ? 0 : reached;
      timeline.reposition(position);
      if (endReason) timeline.finish(endReason, position, { playbackSessionId: recorder.readSessionId() });
      timeline.reportHalt(endReason);
    },
    async seek(element: HTMLMediaElement, target: number, onMoved: () => void): Promise<void> {
      if (output.readContext() && !output.isRunning()) await output.resume('seek');
      setElementTime(element, target);
      timeline.reposition(target);
      onMoved();
      if (!isPlaying()) return;
      if (analysis.readConsumer()) await analysis.prepare();
      // Meanwhile it may have been paused, or moved once more.
      if (isPlaying() && timeline.readOffset() === target) analysis.begin(UNHURRIED_FRAMES);
    },
  };
}
