import { readErrorMessage } from '#engine';
import { nextWebAudioPcmFrame, scheduledFrame } from '../capture/audioFrames';
import { disconnectNode } from './audioGraph';
import type { AudioOutput } from './audioOutput';
import type { StreamPlaybackOptions } from './audioSession';
import { createBufferVoice } from './bufferVoice';
import { assertDecodable } from './decodedSize';
import { type PcmAnalysis, type PlaybackStart, UNHURRIED_FRAMES } from './pcmAnalysis';
import type { PlaybackEndReason } from './playbackDiagnostics';
import type { PlaybackRecorder } from './playbackRecorder';
import type { SourceTracker } from './sourceTracker';
import { createStreamBinding } from './streamBinding';
import { normalizeDuration } from './timingClock';

/** A buffer never starts later than this before its end, so that it always has an end to report. */
const LATEST_START_SECONDS = 0.0001;
/** An end this close to the expected one is the natural end. */
const END_TOLERANCE_SECONDS = 0.05;

type Loaded =
  | { readonly kind: 'none' }
  | { readonly kind: 'file'; readonly buffer: AudioBuffer }
  | { readonly kind: 'stream'; readonly element: HTMLMediaElement; readonly label: string };

interface HaltOptions {
  /** Back to the beginning, instead of staying where it is. */
  readonly rewind?: boolean;
  /** Why this is an end and not a pause. */
  readonly endReason?: PlaybackEndReason;
  /** Sound and analysis halt at one and the same frame, a little ahead. */
  readonly synchronized?: boolean;
}

/**
 * Plays the one loaded source, a decoded file or a media element, on one timeline. Starts, pauses and ends
 * fall on frames that are shared with the analysis, so that what is analysed is what sounds.
 */
export function createFilePlayback({
  output,
  source,
  analysis,
  recorder,
  selectFiles,
  clearLiveInput,
  onReposition,
}: {
  readonly output: AudioOutput;
  readonly source: SourceTracker;
  readonly analysis: PcmAnalysis;
  readonly recorder: PlaybackRecorder;
  readonly selectFiles: () => void;
  readonly clearLiveInput: () => void;
  /** The position was set, rather than reached. */
  readonly onReposition: (seconds: number) => void;
}) {
  const voice = createBufferVoice();
  let loaded: Loaded = { kind: 'none' };
  let sourceKind = 'idle';
  let durationSeconds = 0;
  /** Where playback starts next; while a buffer plays, where it started. */
  let offsetSeconds = 0;
  let startedAtSeconds = 0;
  let start: PlaybackStart | null = null;
  let onEnded: (() => void) | null = null;

  const binding = createStreamBinding({
    readTargets: () => ({
      context: output.ensureContext(),
      targets: [output.ensureGain(), analysis.ensureBus()],
    }),
    onEnded: endStream,
    onDurationChange(element) {
      durationSeconds = normalizeDuration(element.duration);
    },
  });

  const readElement = () => (loaded.kind === 'stream' ? loaded.element : null);

  function isStreamPlaying(): boolean {
    const element = readElement();
    return element !== null && !element.paused && !element.ended;
  }

  function clampTime(seconds: unknown): number {
    const time = normalizeDuration(seconds);
    return durationSeconds > 0 ? Math.min(time, durationSeconds) : time;
  }

  function readTime(contextTime = output.readTime()): number {
    const element = readElement();
    if (element) return normalizeDuration(element.currentTime);
    if (!voice.read()) return offsetSeconds;
    const time = offsetSeconds + Math.max(0, contextTime - startedAtSeconds);
    return durationSeconds > 0 ? Math.min(durationSeconds, time) : time;
  }

  function reposition(seconds = 0): void {
    offsetSeconds = seconds;
    onReposition(seconds);
  }

  function cancelStart(): void {
    start = null;
  }

  /** The start of a playback counts as long as no other request has taken its place. */
  function beginStart(element: HTMLMediaElement | null): PlaybackStart {
    start = { pending: true, element, recoveredAtSeconds: null };
    return start;
  }

  const endedAt = (playbackTime: number) => ({
    endedAtContextTimeSeconds: output.readTime(),
    endedAtPlaybackTimeSeconds: playbackTime,
  });

  function finish(reason: PlaybackEndReason, end: Parameters<PlaybackRecorder['finish']>[2]): void {
    recorder.finish(reason, { sourceKind, durationSeconds }, end);
  }

  function reportHalt(endReason: PlaybackEndReason | undefined): void {
    if (source.read().kind !== 'file') return;
    if (endReason === 'stopped') source.report('file-stopped', { reason: endReason });
    else source.report('file-paused');
  }

  async function startBuffer(from = offsetSeconds): Promise<boolean> {
    if (loaded.kind !== 'file') return false;
    const { buffer } = loaded;
    if (source.read().kind !== 'file') selectFiles();
    const context = output.ensureContext();
    const targets = [output.ensureGain(), analysis.ensureBus()];
    const request = beginStart(null);
    try {
      if (!output.isRunning()) await output.resume('start-buffer-playback');
      if (start !== request) return false;
      // A page that was hidden has silenced itself.
      output.applyVolume();

      const node = new AudioBufferSourceNode(context, { buffer });
      for (const target of targets) node.connect(target);
      node.onended = () => voice.read() === node && endBuffer();
      const latest = Math.max(0, durationSeconds - LATEST_START_SECONDS);
      // On a whole frame: between two of them the platform would blend their samples.
      const offset =
        Math.floor(Math.min(clampTime(from), latest) * context.sampleRate + 1e-3) / context.sampleRate;
      if (analysis.readConsumer()) await analysis.prepare();
      if (start !== request) {
        node.onended = null;
        disconnectNode(node);
        return false;
      }

      // The frame is a few milliseconds away: the buffer is told of it before anybody else is.
      const startTime = analysis.begin();
      voice.play(node, startTime, offset);
      const endFrame = Math.round((startTime + durationSeconds - offset) * context.sampleRate);
      analysis.readConsumer()?.scheduleEnd(scheduledFrame(endFrame));
      startedAtSeconds = startTime;
      reposition(offset);
      recorder.start({ sourceKind: 'file', startTime, offsetSeconds: offset, durationSeconds });
      source.report('file-play-started');
      return true;
    } finally {
      request.pending = false;
    }
  }

  async function startStream(element: HTMLMediaElement): Promise<boolean> {
    output.ensureContext();
    output.ensureGain();
    const request = beginStart(element);
    const overtaken = () => start !== request;
    try {
      if (!output.isRunning()) await output.resume('stream-playback');
      if (overtaken()) return false;
      output.applyVolume();
      if (durationSeconds > 0 && element.currentTime >= durationSeconds) setElementTime(element, 0);
      const consumer = analysis.readConsumer();
      if (consumer) await analysis.prepare();
      if (overtaken()) return false;
      analysis.begin(UNHURRIED_FRAMES);
      if (consumer) await consumer.waitUntilStarted();
      if (overtaken()) return false;
      await element.play();
      if (overtaken()) {
        if (start?.element !== element) element.pause();
        return false;
      }
      const offset = clampTime(element.currentTime);
      recorder.start({ sourceKind, startTime: output.readTime(), offsetSeconds: offset, durationSeconds });
      source.report('file-play-started');
      return true;
    } catch (error) {
      if (overtaken()) return false;
      cancelStart();
      element.pause();
      throw error;
    } finally {
      request.pending = false;
    }
  }

  function setElementTime(element: HTMLMediaElement, seconds: number): void {
    try {
      element.currentTime = seconds;
    } catch {
      // An element without a seekable source stays where it is.
    }
  }

  function haltStream(element: HTMLMediaElement, { rewind, endReason }: HaltOptions): void {
    analysis.readConsumer()?.pause();
    const reached = normalizeDuration(element.currentTime);
    element.pause();
    if (rewind) setElementTime(element, 0);
    const position = rewind ? 0 : reached;
    reposition(position);
    if (endReason) finish(endReason, { playbackSessionId: recorder.readSessionId(), ...endedAt(position) });
    reportHalt(endReason);
  }

  function haltBuffer({ rewind, endReason, synchronized }: HaltOptions): void {
    const context = output.readContext();
    const consumer = analysis.readConsumer();
    const scheduled = synchronized && consumer && voice.read() && context?.state === 'running';
    const pauseFrame = scheduled ? nextWebAudioPcmFrame(context) : null;
    const pauseTime = scheduled ? pauseFrame! / context.sampleRate : undefined;
    consumer?.pause(pauseFrame === null ? undefined : scheduledFrame(pauseFrame));
    const reached = clampTime(readTime(pauseTime));
    voice.stop(pauseTime);
    const position = rewind ? 0 : reached;
    reposition(position);
    if (endReason) {
      const startOffset = recorder.read()?.offsetSeconds ?? 0;
      finish(endReason, { ...endedAt(position), actualPlayedDurationSeconds: reached - startOffset });
    } else {
      recorder.pause();
    }
    reportHalt(endReason);
  }

  function halt(options: HaltOptions = {}): void {
    cancelStart();
    const element = readElement();
    if (element) haltStream(element, options);
    else if (voice.read() || offsetSeconds > 0) haltBuffer(options);
    else {
      if (options.endReason) finish(options.endReason, endedAt(options.rewind ? 0 : offsetSeconds));
      reportHalt(options.endReason);
    }
  }

  /** The playing buffer has come to its end, or was cut short by the platform. */
  function endBuffer(): void {
    const reached = clampTime(readTime());
    const record = recorder.readOpen();
    const offset = record?.offsetSeconds ?? offsetSeconds;
    const remaining = record?.expectedRemainingDurationSeconds ?? normalizeDuration(durationSeconds - offset);
    const expected = clampTime(offset + remaining);
    let reason: PlaybackEndReason = 'natural';
    if (remaining > 0 && reached < expected - END_TOLERANCE_SECONDS)
      reason = output.isRunning() ? 'premature' : 'interrupted';
    // A natural end was scheduled at the start, and the analysis drains by itself.
    if (reason !== 'natural') analysis.readConsumer()?.pause();
    voice.release();
    reposition(reason === 'natural' ? 0 : reached);
    finish(reason, {
      ...endedAt(reached),
      actualPlayedDurationSeconds: Math.max(0, reached - offset),
      expectedPlaybackTimeSeconds: expected,
      prematureBySeconds: Math.max(0, expected - reached),
    });
    if (reason === 'natural') {
      source.report('file-ended', { reason });
      onEnded?.();
    } else {
      source.report('file-paused');
    }
  }

  function endStream(element: HTMLMediaElement): void {
    if (readElement() !== element) return;
    analysis.readConsumer()?.end();
    const endTime = normalizeDuration(element.duration);
    element.pause();
    setElementTime(element, 0);
    reposition();
    finish('natural', { playbackSessionId: recorder.readSessionId(), ...endedAt(endTime) });
    source.report('file-ended', { reason: 'natural' });
    onEnded?.();
  }

  function unload(): void {
    voice.release();
    binding.read()?.pause();
    loaded = { kind: 'none' };
    sourceKind = 'idle';
    durationSeconds = 0;
    reposition();
  }

  function beginLoad() {
    output.ensureGain();
    recorder.reset();
    clearLiveInput();
    halt({ rewind: true });
    unload();
    return source.begin('file-load-started', 'loading');
  }

  function finishLoad(next: Loaded, kind: string, duration: unknown, position: number): void {
    loaded = next;
    sourceKind = kind;
    durationSeconds = normalizeDuration(duration);
    reposition(position);
    output.applyVolume();
    source.report('file-load-ready');
    analysis.prepareAhead();
  }

  async function loadAudio(address: string): Promise<boolean> {
    const request = beginLoad();
    try {
      const response = await fetch(address);
      if (!source.isCurrent(request)) return false;
      if (!response.ok) throw new Error(`Failed to load audio: ${response.status}`);
      const bytes = await response.arrayBuffer();
      if (!source.isCurrent(request)) return false;
      const context = output.ensureContext();
      await assertDecodable(address, bytes.byteLength, context.sampleRate);
      if (!source.isCurrent(request)) return false;
      const buffer = await context.decodeAudioData(bytes);
      if (!source.isCurrent(request)) return false;
      finishLoad({ kind: 'file', buffer }, 'file', buffer.duration, 0);
      return true;
    } catch (error) {
      if (!source.isCurrent(request)) return false;
      source.report('file-error', {
        reason: error instanceof Error ? readErrorMessage(error) : 'load-error',
      });
      throw error;
    }
  }

  async function loadStream({
    element,
    label,
    duration,
    sourceKind: kind,
  }: StreamPlaybackOptions): Promise<void> {
    if (!element) throw new Error('A media element is required for stream playback');
    beginLoad();
    binding.bind(element);
    finishLoad(
      { kind: 'stream', element, label: String(label ?? '').trim() },
      String(kind || 'stream'),
      duration ?? element.duration,
      normalizeDuration(element.currentTime),
    );
  }

  async function playPause(): Promise<boolean> {
    if (start?.pending) {
      halt();
      return false;
    }
    if (voice.read() && output.readContext() && !output.isRunning()) {
      output.applyVolume();
      return output.resume('play-pause-resume');
    }
    if (voice.read() || isStreamPlaying()) {
      halt({ synchronized: true });
      return false;
    }
    if (source.read().kind !== 'file') selectFiles();
    const element = readElement();
    return element ? startStream(element) : startBuffer();
  }

  function stop(): void {
    cancelStart();
    if (readElement() || voice.read() || offsetSeconds > 0) halt({ rewind: true, endReason: 'stopped' });
    else if (source.read().kind === 'file') {
      finish('stopped', endedAt(0));
      source.report('file-stopped', { reason: 'stopped' });
    }
  }

  async function seek(seconds: unknown): Promise<boolean> {
    cancelStart();
    const target = clampTime(seconds);
    const element = readElement();
    if (element) {
      if (output.readContext() && !output.isRunning()) await output.resume('seek');
      setElementTime(element, target);
      reposition(target);
      source.report('file-timeline-changed');
      if (isStreamPlaying()) {
        if (analysis.readConsumer()) await analysis.prepare();
        analysis.begin(UNHURRIED_FRAMES);
      }
      return true;
    }
    if (loaded.kind !== 'file') return false;
    const wasPlaying = voice.read() !== null;
    voice.stop();
    reposition(target);
    source.report('file-timeline-changed');
    if (wasPlaying) return startBuffer(target);
    if (source.read().kind === 'file') source.report('file-paused');
    return true;
  }

  return {
    loadAudio,
    loadStream,
    playPause,
    stop,
    seek,
    cancelStart,
    silenceRetiring: voice.silenceRetiring,
    /** Keeps the position, for a source that takes the place of this one. */
    pauseIfPlaying(): void {
      if (voice.read() || isStreamPlaying()) halt();
    },
    setEndedCallback(callback: (() => void) | null): void {
      onEnded = typeof callback === 'function' ? callback : null;
    },
    readTime: () => clampTime(readTime()),
    readDuration: () => durationSeconds,
    readStart: () => start,
    readBufferSource: voice.read,
    readElement,
    readLabel: () => (loaded.kind === 'stream' ? loaded.label : ''),
    isLoaded: () => loaded.kind !== 'none',
    isStreamPlaying,
    isPlaying: () => voice.read() !== null || isStreamPlaying(),
    readDecodedSampleRate: () => (loaded.kind === 'file' ? loaded.buffer.sampleRate : null),
    dispose(): void {
      binding.release();
      unload();
    },
  };
}

export type FilePlayback = ReturnType<typeof createFilePlayback>;
