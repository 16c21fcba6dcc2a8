import { type AudioSourceSession, cloneAudioSourceSession } from '#engine';
import { nextWebAudioPcmFrame, scheduledFrame } from '../capture/audioFrames';
import { openWebAudioPcmInput } from '../capture/webAudioPcmInput';
import type { PcmAnalysisConsumer, PcmSourceSnapshot } from '../pcmAnalysisConsumer';
import { disconnectNode } from './audioGraph';
import type { AudioOutput } from './audioOutput';
import type { SourceTracker } from './sourceTracker';

/** What sounds or is captured right now, by identity: another value means another source. */
interface ActiveAudio {
  readonly bufferSource: AudioBufferSourceNode | null;
  /** The context's time at which the playing buffer will end. */
  readonly bufferEndTime: number | null;
  readonly mediaElement: HTMLMediaElement | null;
  readonly isStreamPlaying: boolean;
  readonly captureStream: MediaStream | null;
}

/** The source as it stands, with the way to its samples. */
export interface AudioSourceSnapshot extends PcmSourceSnapshot {
  readonly sourceSession: AudioSourceSession;
  /** It is sounding, or being captured, right now. */
  readonly active: boolean;
}

/** A capture outside the page, which is the source for as long as it is asked for. */
interface OutsideCapture {
  hasRequest(): boolean;
  readSource(readSession: () => AudioSourceSession): AudioSourceSnapshot | null;
  /** The analysis runs with other settings: what is heard is heard anew. */
  restart(): Promise<boolean>;
}

/** The start of a playback, while it is the latest one. */
export interface PlaybackStart {
  pending: boolean;
  readonly element: HTMLMediaElement | null;
}

/**
 * On an overloaded machine the analysis doesn't begin in time, or the audio thread skips frames, or gets its
 * buffers or its commands too late. What is still to sound can be analysed all the same.
 */
const RECOVERABLE_FAILURES = [
  'worker-startup-timeout',
  'context-frame-gap',
  'pool-exhausted',
  'late-start',
  'late-or-invalid-command',
];
const RECOVERY_INTERVAL_MS = 5000;

/** Where no sound waits for the analysis, its start can leave an overloaded machine more time. */
export const UNHURRIED_FRAMES = 2048;

/**
 * Feeds the one analysis of the page. Everything that plays or is captured also runs into a silent bus; the
 * session tells the consumer from which frame to which that bus carries the source.
 */
export function createPcmAnalysis({
  output,
  source,
  readActive,
  readPlaybackStart,
  readNative,
}: {
  readonly output: AudioOutput;
  readonly source: SourceTracker;
  readonly readActive: () => ActiveAudio;
  readonly readPlaybackStart: () => PlaybackStart | null;
  readonly readNative: () => OutsideCapture;
}) {
  let consumer: PcmAnalysisConsumer | null = null;
  let bus: GainNode | null = null;
  let keepAlive: ConstantSourceNode | null = null;
  let recoveredAtMs = Number.NEGATIVE_INFINITY;

  function ensureBus(): GainNode {
    const context = output.ensureContext();
    if (!bus) {
      // The analysis hears two channels, mixed from more as they are for the speakers.
      bus = new GainNode(context, { channelCount: 2, channelCountMode: 'clamped-max' });
      // The platform stops feeding a tap whose sources are all silent yet, which looks like a missing input.
      keepAlive = new ConstantSourceNode(context, { offset: 0 });
      keepAlive.connect(bus);
      keepAlive.start();
    }
    return bus;
  }

  function releaseBus(): void {
    keepAlive?.stop();
    disconnectNode(keepAlive);
    disconnectNode(bus);
    keepAlive = null;
    bus = null;
  }

  function readSource(): AudioSourceSnapshot | null {
    const native = readNative().readSource(() => cloneAudioSourceSession(source.read()));
    if (native) return native;
    const context = output.readContext();
    const analysed = bus;
    if (!context || !analysed) return null;
    const active = readActive();
    const sourceSession = cloneAudioSourceSession(source.read());
    return {
      sourceSession,
      active: Boolean(active.bufferSource || active.isStreamPlaying || active.captureStream?.active),
      openInput: async ({ signal }) =>
        openWebAudioPcmInput({
          context,
          source: analysed,
          endTime: active.bufferSource ? active.bufferEndTime : null,
          signal,
          recover,
        }),
    };
  }

  /** Resolves false when there is nothing to analyse it, or the source was refused. */
  async function prepare(): Promise<boolean> {
    return consumer ? consumer.prepare(readSource()) : false;
  }

  /** Begins at the next frame that can be exact, or later, and answers the context's time of that frame. */
  function begin(spareFrames = 0): number {
    const context = output.ensureContext();
    if (!consumer) return context.currentTime;
    const frame = nextWebAudioPcmFrame(context) + spareFrames;
    consumer.begin({ boundary: scheduledFrame(frame) });
    return frame / context.sampleRate;
  }

  const isSameAudio = (a: ActiveAudio, b: ActiveAudio) =>
    a.bufferSource === b.bufferSource &&
    a.captureStream === b.captureStream &&
    a.mediaElement === b.mediaElement;

  async function reconnect(
    asking: PcmAnalysisConsumer,
    { reason = null }: { readonly reason?: string | null } = {},
  ): Promise<boolean> {
    const native = readNative();
    if (native.hasRequest())
      return asking === consumer && reason === 'configuration-change' ? native.restart() : false;
    const snapshot = readSource();
    if (asking !== consumer || !snapshot?.active) return false;
    const audio = readActive();
    if (!(await asking.prepare(snapshot))) return false;
    const now = readSource();
    const session = snapshot.sourceSession;
    const unchanged =
      asking === consumer &&
      now?.active &&
      isSameAudio(audio, readActive()) &&
      now.sourceSession.kind === session.kind &&
      now.sourceSession.sessionId === session.sessionId &&
      now.sourceSession.timelineRevision === session.timelineRevision;
    return unchanged ? asking.begin() !== false : false;
  }

  /** Analyses what is still to sound after its tap has failed; the sound itself is never touched. */
  async function recover(reason: string): Promise<boolean> {
    const asked = consumer;
    const start = readPlaybackStart();
    const audio = readActive();
    const isSounding = audio.bufferSource || audio.isStreamPlaying || audio.captureStream;
    if (!asked || !isSounding || start?.pending || !RECOVERABLE_FAILURES.includes(reason)) return false;
    // A machine that has just failed needs rest more than another worker.
    const restMs = recoveredAtMs + RECOVERY_INTERVAL_MS - performance.now();
    if (restMs > 0) await new Promise((resolve) => setTimeout(resolve, restMs));
    if (readPlaybackStart() !== start || !isSameAudio(audio, readActive())) return false;
    recoveredAtMs = performance.now();
    return reconnect(asked).catch(() => false);
  }

  return {
    readConsumer: () => consumer,
    readBus: () => bus,
    ensureBus,
    releaseBus,
    readSource,
    prepare,
    /** Opens the input of a source that was just loaded, so that its start finds everything ready. */
    prepareAhead(): void {
      if (!consumer) return;
      ensureBus();
      prepare().catch(() => {});
    },
    begin,
    reconnect,
    recover,
    bind(next: PcmAnalysisConsumer): () => void {
      if (consumer) throw new Error('The audio session already has a PCM consumer');
      consumer = next;
      return () => {
        if (consumer !== next) return;
        consumer = null;
        next.invalidate('pcm-consumer-detached');
      };
    },
  };
}

export type PcmAnalysis = ReturnType<typeof createPcmAnalysis>;
