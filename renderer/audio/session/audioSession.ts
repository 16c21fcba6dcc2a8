import {
  type AudioSourceKind,
  type AudioSourceSession,
  cloneAudioSourceSession,
  isNativeCaptureSelection,
  type LiveInputAnalysisSettings,
  type LiveInputCaptureSettings,
  type LiveInputDeviceKind,
  type LiveInputSelection,
  normalizeLiveInputSelection,
} from '#engine';
import { type AudioFeatureRuntime, createAudioFeatureRuntime } from '../audioFeatureRuntime';
import type { PcmAnalysisConsumer, PcmAnalysisSession } from '../pcmAnalysisConsumer';
import { type AudioClockSnapshot, createAudioClock } from './audioClock';
import { createAudioOutput } from './audioOutput';
import type { AudioSessionStatus, AudioTransportState } from './audioSessionStatus';
import { createDeviceCapture } from './deviceCapture';
import { createFilePlayback } from './filePlayback';
import { type AudioLevelMeter, createAudioLevelMeter } from './levelMeter';
import {
  buildLiveInputTrackDiagnostics,
  cloneLiveInputInterruptionDiagnostics,
} from './liveInputDiagnostics';
import { createNativeCapture, type NativeInputProvider } from './nativeCapture';
import { type AudioSourceSnapshot, createPcmAnalysis } from './pcmAnalysis';
import { createPlaybackRecorder } from './playbackRecorder';
import { createSourceTracker } from './sourceTracker';
import type { StreamPlaybackOptions } from './streamPlayback';

/**
 * The page's one owner of sound: what it plays, what it captures, and what the analysis hears of both.
 * `dispose` resets it in place, and the page goes on using it.
 */
export interface AudioSession extends PcmAnalysisSession {
  /** The analysis of this session's sound. */
  readonly featureRuntime: AudioFeatureRuntime;
  resumeAudioContext(): Promise<boolean>;
  /** The address must stay valid as long as the file is loaded: a very long one is read while it plays. */
  loadAudio(address: string): Promise<boolean>;
  /** Decodes a file that is to be loaded next, while the present one goes on. Fails when it can't be played. */
  prepareAudio(address: string): Promise<void>;
  loadStream(options: StreamPlaybackOptions): Promise<void>;
  selectSource(kind: AudioSourceKind): AudioSourceSession;
  /** Plays what is loaded, unless it plays or starts already. */
  playAudio(): Promise<boolean>;
  /** Pauses what plays, or is about to; nothing else is touched. */
  pauseAudio(): Promise<boolean>;
  playPauseAudio(): Promise<boolean>;
  stopAudio(): void;
  /** A recording of what the listener hears; null where the platform can't record. */
  createCaptureStream(): { readonly stream: MediaStream; stop(): void } | null;
  setVolume(value: unknown): number;
  setMuted(value: unknown): boolean;
  setLiveInputSettings(settings: Partial<LiveInputCaptureSettings>): Promise<LiveInputCaptureSettings>;
  setLiveInputAnalysisSettings(settings: Partial<LiveInputAnalysisSettings>): LiveInputAnalysisSettings;
  startLiveInputStream(
    deviceId?: string | null,
    deviceKind?: LiveInputDeviceKind,
    deviceLabel?: string | null,
  ): Promise<boolean>;
  startLiveInput(selection: LiveInputSelection): Promise<boolean>;
  /** How the page hears other programs; null takes it away. */
  setNativeInputProvider(provider: NativeInputProvider | null): void;
  /** Settles when a capture outside the page has been released. */
  stopLiveInputStream(): Promise<unknown>;
  /** Called after a file has played to its natural end. */
  setAudioEndedCallback(callback: (() => void) | null): void;
  getStatus(): AudioSessionStatus;
  getTransportState(): AudioTransportState;
  getLiveInputSettings(): LiveInputCaptureSettings;
  getLiveInputAnalysisSettings(): LiveInputAnalysisSettings;
  /** `elapsedTime` is the caller's own monotonic clock, in seconds. */
  readClockSnapshot(elapsedTime: number): AudioClockSnapshot;
  bindPcmConsumer(consumer: PcmAnalysisConsumer): () => void;
  subscribeSource(listener: () => void): () => void;
  getAnalysisSampleRate(): number;
  readPcmSource(): AudioSourceSnapshot | null;
  createLevelMeter(): AudioLevelMeter;
  reconnectPcmAnalysis(
    consumer: PcmAnalysisConsumer,
    options?: { readonly reason?: string | null },
  ): Promise<boolean>;
  recoverPcmAnalysis(reason: string): Promise<boolean>;
  seekTo(timeSeconds: number): Promise<boolean>;
  dispose(): Promise<void>;
}

const DEFAULT_SAMPLE_RATE = 44100;

export function createAudioSession({
  createFeatureRuntime = createAudioFeatureRuntime,
}: {
  readonly createFeatureRuntime?: typeof createAudioFeatureRuntime;
} = {}): AudioSession {
  const recorder = createPlaybackRecorder({ readState: () => output.readState() });
  const output = createAudioOutput({
    onStateChange(change) {
      recorder.noteContextChange(change);
      // What is captured outside the page needs no context.
      if (!native.hasRequest() && !native.isWaiting()) capture.followContextState(change.to);
    },
    onResumeAttempt: recorder.noteResumeAttempt,
  });
  const source = createSourceTracker({
    onAnalysisVoid(reason) {
      playback.silenceRetiring();
      analysis.readConsumer()?.invalidate(reason);
    },
  });
  const analysis = createPcmAnalysis({
    output,
    source,
    readActive: () => ({
      bufferSource: playback.readBufferSource(),
      bufferEndTime: recorder.readOpen()?.expectedEndTimeSeconds ?? null,
      mediaElement: playback.readElement(),
      isStreamPlaying: playback.isStreamPlaying(),
      captureStream: capture.read()?.stream ?? null,
    }),
    readPlaybackStart: () => playback.readStart(),
    readNative: () => native,
  });
  const playback = createFilePlayback({
    output,
    source,
    analysis,
    recorder,
    selectFiles: () => selectSource('file'),
    clearLiveInput,
    onReposition: (seconds) => clock.reposition(seconds),
  });
  const capture = createDeviceCapture({
    output,
    source,
    analysis,
    pausePlayback: playback.pauseIfPlaying,
    releaseNative: () => native.giveWay(),
  });
  const native = createNativeCapture({
    source,
    analysis,
    clearLiveInput,
    pausePlayback: playback.pauseIfPlaying,
  });
  const clock = createAudioClock({
    readPlayback: () => ({
      isLiveInputActive: isLiveInputActive(),
      isPlaying: isPlaying(),
      isPausedMidway: playback.isLoaded() && isFileInPhase('paused') && playback.readTime() > 0,
      positionSeconds: playback.readTime(),
    }),
  });

  function clearLiveInput(): void {
    native.clear();
    capture.clear();
  }
  async function stopLiveInputStream(): Promise<unknown> {
    native.clear();
    capture.stop();
    return native.whenReleased();
  }

  const isFileInPhase = (phase: AudioSourceSession['phase']) =>
    source.read().kind === 'file' && source.read().phase === phase;
  const isPlaying = () => source.read().kind === 'file' && playback.isPlaying();
  const isLiveInputActive = () =>
    source.read().kind === 'live' &&
    (native.isWaiting() ||
      native.isRestarting() ||
      (source.read().phase === 'active' && (native.hasRequest() || capture.read()?.stream.active === true)));

  function selectSource(kind: AudioSourceKind): AudioSourceSession {
    const wanted = kind === 'live' ? 'live' : 'file';
    if (wanted !== source.read().kind) {
      playback.cancelStart();
      if (wanted === 'live') playback.pauseIfPlaying();
      clearLiveInput();
      source.transition(
        wanted === 'live'
          ? { type: 'select', kind: wanted, phase: 'ready' }
          : {
              type: 'select',
              kind: wanted,
              phase: playback.isLoaded() ? 'ready' : 'empty',
              timelineRevision: source.readFileTimelineRevision(),
            },
      );
    }
    return cloneAudioSourceSession(source.read());
  }

  async function startLiveInput(given: LiveInputSelection): Promise<boolean> {
    const selection = normalizeLiveInputSelection(given);
    if (!selection) throw new TypeError('Invalid live input selection');
    if (isNativeCaptureSelection(selection)) return native.start(selection);
    return capture.start(selection.deviceId, selection.deviceKind, selection.label);
  }

  function getTransportState(): AudioTransportState {
    const durationSeconds = playback.readDuration();
    return {
      currentTimeSeconds: playback.readTime(),
      durationSeconds,
      canSeek:
        playback.isLoaded() &&
        source.read().kind === 'file' &&
        !capture.read()?.stream.active &&
        durationSeconds > 0,
    };
  }

  function getStatus(): AudioSessionStatus {
    const live = isLiveInputActive();
    const captured = capture.read();
    const analysisSettings = capture.readAnalysisSettings();
    const playing = isPlaying();
    const outside = native.readSelection();
    const liveKind = outside ? 'system' : (captured?.deviceKind ?? null);
    return {
      sourceSession: source.read(),
      sampleRate:
        native.readFormat()?.sampleRate ??
        playback.readDecodedSampleRate() ??
        output.readContext()?.sampleRate ??
        DEFAULT_SAMPLE_RATE,
      isAudioLoaded: playback.isLoaded(),
      isPlaying: playing,
      isPlaybackPaused:
        playback.isLoaded() && !playing && isFileInPhase('paused') && recorder.readEndReason() === null,
      isLiveInputActive: live,
      liveInputSelection: outside ?? capture.readSelection(),
      liveInputWaiting: native.isWaiting(),
      volume: output.readVolume(),
      muted: output.isMuted(),
      liveInputSettings: capture.readSettings(),
      liveInputAnalysisClass: analysisSettings.analysisClass,
      liveInputAcousticIntent: analysisSettings.acousticIntent,
      resolvedLiveInputAnalysisClass: live ? capture.readResolvedAnalysisClass(liveKind) : null,
      liveInputDeviceKind: live ? liveKind : null,
      liveInputCalibrationVersion: capture.readCalibrationVersion(),
      selectedLiveInputDeviceId: captured?.deviceId ?? null,
      selectedLiveInputDeviceLabel: outside?.label ?? captured?.label ?? '',
      liveInputTrack: buildLiveInputTrackDiagnostics(capture.readTrack(), captured?.stream),
      sourceLabel: playback.readLabel(),
      playbackSessionId: recorder.readSessionId(),
      lastPlaybackEndReason: recorder.readEndReason(),
      lastPlaybackDiagnostics: recorder.read(),
      lastLiveInputInterruption: cloneLiveInputInterruptionDiagnostics(capture.readLastInterruption()),
    };
  }

  let disposal: Promise<void> | null = null;
  /** Two resets at once are one: the second must not throw away what came after the first. */
  function dispose(): Promise<void> {
    disposal ??= reset().finally(() => {
      disposal = null;
    });
    return disposal;
  }

  async function reset(): Promise<void> {
    // At once, so that whoever begins anew meanwhile keeps the callback that it sets.
    playback.setEndedCallback(null);
    playback.silenceRetiring();
    analysis.readConsumer()?.invalidate('audio-session-disposed');
    playback.cancelStart();
    await output.fadeOut();
    playback.stop();
    void stopLiveInputStream();
    playback.dispose();
    // Only now: a load that ends during the fade would make another bus in the context that goes.
    analysis.releaseBus();
    const closeContext = output.release();
    clock.reset();
    source.reset();
    await closeContext();
  }

  const session: AudioSession = {
    get featureRuntime() {
      return featureRuntime;
    },
    async resumeAudioContext() {
      output.ensureContext();
      return output.resume('playback-intent');
    },
    loadAudio: playback.loadAudio,
    prepareAudio: playback.prepareAudio,
    loadStream: playback.loadStream,
    selectSource,
    playAudio: playback.play,
    pauseAudio: playback.pause,
    playPauseAudio: playback.playPause,
    stopAudio: playback.stop,
    createCaptureStream: output.createCaptureStream,
    setVolume: output.setVolume,
    setMuted: output.setMuted,
    setLiveInputSettings: capture.setSettings,
    setLiveInputAnalysisSettings: capture.setAnalysisSettings,
    startLiveInputStream: capture.start,
    startLiveInput,
    stopLiveInputStream,
    setNativeInputProvider: (provider) => native.setProvider(provider, () => void stopLiveInputStream()),
    setAudioEndedCallback: playback.setEndedCallback,
    getStatus,
    getTransportState,
    getLiveInputSettings: capture.readSettings,
    getLiveInputAnalysisSettings: capture.readAnalysisSettings,
    readClockSnapshot: clock.read,
    bindPcmConsumer: analysis.bind,
    subscribeSource: source.subscribe,
    getAnalysisSampleRate: () =>
      native.hasRequest()
        ? (native.readFormat()?.sampleRate ?? DEFAULT_SAMPLE_RATE)
        : output.ensureContext().sampleRate,
    readPcmSource: analysis.readSource,
    createLevelMeter: () =>
      createAudioLevelMeter(() => {
        if (native.hasRequest()) return native.readLevel();
        const context = output.readContext();
        const bus = analysis.readBus();
        return context && bus ? { context, source: bus } : null;
      }),
    reconnectPcmAnalysis: analysis.reconnect,
    recoverPcmAnalysis: analysis.recover,
    async seekTo(timeSeconds) {
      return getTransportState().canSeek ? playback.seek(timeSeconds) : false;
    },
    dispose,
  };
  const featureRuntime = createFeatureRuntime({}, { audioSession: session });
  featureRuntime.start();
  return session;
}
