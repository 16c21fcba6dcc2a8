import { nextWebAudioPcmFrame, scheduledFrame } from '../capture/audioFrames';
import { disconnectNode } from './audioGraph';
import type { AudioOutput } from './audioOutput';
import { createBufferVoice } from './bufferVoice';
import type { PcmAnalysis } from './pcmAnalysis';
import type { PlaybackEndReason } from './playbackDiagnostics';
import type { PlaybackRecorder } from './playbackRecorder';
import type { HaltOptions, PlaybackTimeline } from './playbackTimeline';
import { normalizeDuration } from './timingClock';

/** A buffer never starts later than this before its end, so that it always has an end to report. */
const LATEST_START_SECONDS = 0.0001;
/** An end this close to the expected one is the natural end. */
const END_TOLERANCE_SECONDS = 0.05;

/** Plays a decoded file. Its sound and its analysis start, pause and end at the same frames. */
export function createBufferPlayback({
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
  const voice = createBufferVoice();
  let buffer: AudioBuffer | null = null;
  let startedAtSeconds = 0;

  function readTime(contextTime = output.readTime()): number {
    const offset = timeline.readOffset();
    return voice.read() ? timeline.clampTime(offset + Math.max(0, contextTime - startedAtSeconds)) : offset;
  }

  /** The playing buffer has come to its end, or was cut short by the platform. */
  function end(): void {
    const reached = timeline.clampTime(readTime());
    const record = recorder.readOpen();
    const offset = record?.offsetSeconds ?? timeline.readOffset();
    const remaining =
      record?.expectedRemainingDurationSeconds ?? normalizeDuration(timeline.readDuration() - offset);
    const expected = timeline.clampTime(offset + remaining);
    let reason: PlaybackEndReason = 'natural';
    if (remaining > 0 && reached < expected - END_TOLERANCE_SECONDS)
      reason = output.isRunning() ? 'premature' : 'interrupted';
    // A natural end was scheduled at the start, and the analysis drains by itself.
    if (reason !== 'natural') analysis.readConsumer()?.pause();
    voice.release();
    timeline.reposition(reason === 'natural' ? 0 : reached);
    timeline.finish(reason, reached, {
      actualPlayedDurationSeconds: Math.max(0, reached - offset),
      expectedPlaybackTimeSeconds: expected,
      prematureBySeconds: Math.max(0, expected - reached),
    });
    if (reason === 'natural') timeline.reportEnd();
    else timeline.reportHalt();
  }

  async function start(from = timeline.readOffset()): Promise<boolean> {
    if (!buffer) return false;
    const context = output.ensureContext();
    const { sampleRate } = context;
    const targets = [output.ensureGain(), analysis.ensureBus()];
    const request = timeline.beginStart();
    try {
      if (!output.isRunning()) await output.resume('start-buffer-playback');
      if (timeline.readStart() !== request) return false;
      // A page that was hidden has silenced itself.
      output.applyVolume();

      const node = new AudioBufferSourceNode(context, { buffer });
      for (const target of targets) node.connect(target);
      node.onended = () => voice.read() === node && end();
      const duration = timeline.readDuration();
      const offset = Math.min(timeline.clampTime(from), Math.max(0, duration - LATEST_START_SECONDS));
      // On a whole frame: between two of them the platform would blend their samples.
      const offsetSeconds = Math.floor(offset * sampleRate + 1e-3) / sampleRate;
      const isAnalysed = analysis.readConsumer() ? await analysis.prepare() : true;
      if (timeline.readStart() !== request) {
        node.onended = null;
        disconnectNode(node);
        return false;
      }

      // The frame is a few milliseconds away: the buffer is told of it before anybody else is.
      startedAtSeconds = analysis.begin();
      voice.play(node, startedAtSeconds, offsetSeconds);
      const endFrame = Math.round((startedAtSeconds + duration - offsetSeconds) * sampleRate);
      analysis.readConsumer()?.scheduleEnd(scheduledFrame(endFrame));
      timeline.reposition(offsetSeconds);
      timeline.reportStart(startedAtSeconds, offsetSeconds);
      request.pending = false;
      // Sound doesn't wait for its picture any longer, but the picture may still come.
      if (!isAnalysed) void analysis.recover('worker-startup-timeout');
      return true;
    } finally {
      request.pending = false;
    }
  }

  function halt({ rewind, endReason, synchronized }: HaltOptions): void {
    const context = output.readContext();
    const consumer = analysis.readConsumer();
    let pauseTime: number | undefined;
    if (synchronized && consumer && voice.read() && context?.state === 'running') {
      const frame = nextWebAudioPcmFrame(context);
      consumer.pause(scheduledFrame(frame));
      pauseTime = frame / context.sampleRate;
    } else {
      consumer?.pause();
    }
    const reached = timeline.clampTime(readTime(pauseTime));
    voice.stop(pauseTime);
    const position = rewind ? 0 : reached;
    timeline.reposition(position);
    if (endReason) {
      const startOffset = recorder.read()?.offsetSeconds ?? 0;
      timeline.finish(endReason, position, { actualPlayedDurationSeconds: reached - startOffset });
    } else {
      recorder.pause();
    }
    timeline.reportHalt(endReason);
  }

  return {
    load(decoded: AudioBuffer): void {
      buffer = decoded;
    },
    unload(): void {
      voice.release();
      buffer = null;
    },
    read: () => buffer,
    readNode: voice.read,
    readTime,
    start,
    halt,
    /** Silences the buffer without a word to anybody. */
    interrupt: () => voice.stop(),
    silenceRetiring: voice.silenceRetiring,
  };
}
