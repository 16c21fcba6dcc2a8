/*
 * Puts two players behind one set of transport calls: one for decoded buffers, one for media
 * elements. Both share a timeline that holds the position, the duration and any pending start,
 * while the source tracker says which load is the current one. A load first halts and unloads what
 * was there, then fills one of the two players and describes it to the timeline. The transport
 * calls ask for an element first and turn to the buffer when there is none, so at most one player
 * should be loaded at a time.
 */
import { readErrorMessage } from '#engine';
import type { AudioOutput } from './audioOutput';
import { createBufferPlayback } from './bufferPlayback';
import type { PcmAnalysis } from './pcmAnalysis';
import type { PlaybackRecorder } from './playbackRecorder';
import { createPlaybackTimeline, type HaltOptions } from './playbackTimeline';
import { closeElement, createSoundDecoder } from './soundDecoder';
import type { SourceTracker } from './sourceTracker';
import type { StreamPlaybackOptions } from './streamPlayback';
import { createStreamPlayback } from './streamPlayback';
import { normalizeDuration } from './timingClock';

/** Loads, plays, pauses and seeks the page's one loaded source, be it a decoded file or a media element. */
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
  readonly onReposition: (seconds: number) => void;
}) {
  const timeline = createPlaybackTimeline({ output, source, recorder, onReposition });
  const buffers = createBufferPlayback({ output, analysis, recorder, timeline });
  const streams = createStreamPlayback({ output, analysis, recorder, timeline });

  const decoder = createSoundDecoder({
    readSampleRate: () => output.ensureContext().sampleRate,
    // Counts the decoded samples, not the size of the file: ten seconds of stereo at 48000 Hz are
    // 480000 * 2 * 4 = 3840000 bytes. A loaded element counts as 0.
    readLoadedBytes() {
      const loaded = buffers.read();
      return loaded ? loaded.length * loaded.numberOfChannels * Float32Array.BYTES_PER_ELEMENT : 0;
    },
    decode: (bytes) => output.ensureContext().decodeAudioData(bytes),
  });

  // A buffer node counts as playing even while the context stands still; playPause has to tell
  // these two cases apart.
  const isPlaying = () => buffers.readNode() !== null || streams.isPlaying();
  const isStarting = () => timeline.readStart()?.pending === true;

  // Cancels a pending start first, so that it can't begin to sound after the halt. A buffer that
  // is paused past 0 has no node but still goes through buffers.halt, or a rewind would leave its
  // offset where it was.
  function halt(options: HaltOptions = {}): void {
    timeline.cancelStart();
    const element = streams.readElement();
    if (element) streams.halt(element, options);
    else if (buffers.readNode() || timeline.readOffset() > 0) buffers.halt(options);
    else {
      if (options.endReason) timeline.finish(options.endReason, 0);
      timeline.reportHalt(options.endReason);
    }
  }

  function unload(): void {
    buffers.unload();
    streams.unload();
    timeline.describe('idle', 0);
  }

  // The order matters: halt finds the player through its element, node or offset, so it has to
  // come before unload takes these away. The request that is returned lets a slow load find out
  // whether another source has replaced it.
  function beginLoad() {
    output.ensureGain();
    recorder.reset();
    clearLiveInput();
    halt({ rewind: true });
    unload();
    return source.begin('file-load-started', 'loading');
  }

  function reportLoaded(): void {
    output.applyVolume();
    source.report('file-load-ready');
    analysis.prepareAhead();
  }

  // Resolves to false when another source took over meanwhile, and rejects only if the load that
  // failed is still the current one.
  async function loadAudio(address: string): Promise<boolean> {
    const request = beginLoad();
    const isCurrent = () => source.isCurrent(request);
    try {
      const sound = await decoder.read(address, isCurrent);
      // The source may have changed during the await; going on would put an outdated sound over
      // the newer one.
      if (!sound || !isCurrent()) return false;
      const { buffer, element } = sound;
      if (buffer) buffers.load(buffer);
      else streams.load(element, '', closeElement);
      timeline.describe('file', (buffer ?? element).duration);
      reportLoaded();
      return true;
    } catch (error) {
      // The failure of an outdated load must not be reported as an error of the source that
      // replaced it.
      if (!isCurrent()) return false;
      source.report('file-error', {
        reason: error instanceof Error ? readErrorMessage(error) : 'load-error',
      });
      throw error;
    }
  }

  async function loadStream({ element, label, duration, sourceKind }: StreamPlaybackOptions): Promise<void> {
    // Checked before beginLoad, so that a call without an element leaves the loaded source as it
    // is.
    if (!element) throw new Error('A media element is required for stream playback');
    // The request isn't kept, because nothing below awaits and no other load can come in between.
    beginLoad();
    try {
      streams.load(element, String(label ?? '').trim());
    } catch (error) {
      // The platform gives an element to one audio context, for good.
      source.report('file-error', { reason: readErrorMessage(error) });
      throw error;
    }
    // The element may come with a position of its own, which the timeline takes over instead of 0.
    const position = normalizeDuration(element.currentTime);
    // A duration of 0 from the caller is kept, as only null or undefined falls back to the
    // element; an empty sourceKind becomes 'stream'.
    timeline.describe(String(sourceKind || 'stream'), duration ?? element.duration, position);
    reportLoaded();
  }

  async function playPause(): Promise<boolean> {
    // A second press during a start takes the start back.
    if (isStarting()) {
      halt();
      return false;
    }
    // Has to come before the isPlaying check: the node exists though the context stands still, so
    // that check would pause what the user wants to hear.
    if (buffers.readNode() && output.readContext() && !output.isRunning()) {
      output.applyVolume();
      return output.resume('play-pause-resume');
    }
    if (isPlaying()) {
      halt({ synchronized: true });
      return false;
    }
    if (source.read().kind !== 'file') selectFiles();
    const element = streams.readElement();
    return element ? streams.start(element) : buffers.start();
  }

  /** Plays what is loaded; a start that is under way goes on. */
  const play = async (): Promise<boolean> => isPlaying() || isStarting() || playPause();

  /** Pauses what plays, or is about to. */
  const pause = async (): Promise<boolean> => (isPlaying() || isStarting()) && playPause();

  function stop(): void {
    timeline.cancelStart();
    // A source that isn't a file, with nothing loaded here, is left alone: without this test,
    // stopping would report an end for it.
    const isUnderWay = streams.readElement() || buffers.readNode() || timeline.readOffset() > 0;
    if (isUnderWay || source.read().kind === 'file') halt({ rewind: true, endReason: 'stopped' });
  }

  async function seek(seconds: unknown): Promise<boolean> {
    // Whoever has just pressed "Play" wants to hear it from the new place.
    const wasStarting = isStarting();
    // Comes after isStarting was read, since cancelling takes away the pending start that it looks
    // for.
    timeline.cancelStart();
    const target = timeline.clampTime(seconds);
    const reportMove = () => source.report('file-timeline-changed');
    const element = streams.readElement();
    if (element) {
      await streams.seek(element, target, reportMove);
      // An element that was playing isn't started again here; only a start that the seek cancelled
      // is made up for.
      return wasStarting ? streams.start(element) : true;
    }
    if (!buffers.read()) return false;
    // Read before interrupt, which ends the node that tells whether the buffer was playing.
    const wasPlaying = wasStarting || buffers.readNode() !== null;
    buffers.interrupt();
    timeline.reposition(target);
    reportMove();
    if (wasPlaying) return buffers.start(target);
    // No start follows for a paused buffer, so the halt is reported here, at the new position.
    timeline.reportHalt();
    return true;
  }

  return {
    loadAudio,
    prepareAudio: decoder.prepare,
    loadStream,
    play,
    pause,
    playPause,
    stop,
    seek,
    cancelStart: timeline.cancelStart,
    silenceRetiring: buffers.silenceRetiring,
    /** Keeps the position, for a source that takes the place of this one. */
    pauseIfPlaying(): void {
      if (isPlaying()) halt();
      else timeline.cancelStart();
    },
    setEndedCallback: timeline.setEndedCallback,
    readTime: () => timeline.clampTime(streams.readElement()?.currentTime ?? buffers.readTime()),
    readDuration: timeline.readDuration,
    readStart: timeline.readStart,
    readBufferSource: buffers.readNode,
    readElement: streams.readElement,
    readLabel: streams.readLabel,
    isLoaded: () => buffers.read() !== null || streams.readElement() !== null,
    isStreamPlaying: streams.isPlaying,
    isPlaying,
    readDecodedSampleRate: () => buffers.read()?.sampleRate ?? null,
    dispose(): void {
      decoder.forget();
      streams.release();
      unload();
    },
  };
}
