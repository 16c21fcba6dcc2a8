import type {
  AudioSourceKind,
  AudioSourceSession,
  LiveInputAnalysisSettings,
  LiveInputCaptureSettings,
  LiveInputDeviceKind,
  LiveInputSelection,
  PreparedPcmInput,
} from '#engine';
import type { PcmAnalysisConsumer, PcmSourceSnapshot } from '../pcmAnalysisConsumer';
import type { AudioClockSnapshot } from './audioClock';
import type { AudioSessionStatus, AudioTransportState } from './audioSessionStatus';

/** What opens the sound of an application or of the whole system, which no page can reach by itself. */
export interface NativeInputProvider {
  openInput(options: {
    readonly requestId: number;
    readonly selection: LiveInputSelection;
    readonly signal: AbortSignal;
  }): Promise<PreparedPcmInput>;
  cancel(requestId: number): unknown;
  isAvailable?(selection: LiveInputSelection): Promise<boolean>;
}

/** A media element whose sound is to be played through the session. */
export interface StreamPlaybackOptions {
  readonly element: HTMLMediaElement;
  readonly label?: string;
  readonly duration?: number;
  readonly sourceKind?: string;
}

/** Reads how loud the analysed signal is, and starts nothing by it. */
export interface AudioLevelMeter {
  /** The root mean square of the newest samples; null without a source. */
  readRms(): number | null;
  dispose(): void;
}

/**
 * The page's one owner of sound: what it plays, what it captures, and what the analysis hears of both.
 * `dispose` resets it in place, and the page goes on using it.
 */
export interface AudioSession {
  resumeAudioContext(): Promise<boolean>;
  loadAudio(address: string): Promise<boolean>;
  loadStream(options: StreamPlaybackOptions): Promise<void>;
  selectSource(kind: AudioSourceKind): AudioSourceSession;
  playPauseAudio(): Promise<boolean>;
  stopAudio(): void;
  /** A recording of what the listener hears; null where the platform can't record. */
  createCaptureStream(): { readonly stream: MediaStream; stop(): void } | null;
  setVolume(value: unknown): number;
  setMuted(value: unknown): boolean;
  setLiveInputSettings(settings: Partial<LiveInputCaptureSettings>): Promise<LiveInputCaptureSettings>;
  setLiveInputAnalysisSettings(settings: Partial<LiveInputAnalysisSettings>): LiveInputAnalysisSettings;
  startLiveInputStream(
    deviceId: string | null | undefined,
    deviceKind?: LiveInputDeviceKind,
    deviceLabel?: string | null,
  ): Promise<boolean>;
  startLiveInput(selection: LiveInputSelection): Promise<boolean>;
  setNativeInputProvider(provider: NativeInputProvider | null): void;
  /** Settles when a capture outside the page has been released. */
  stopLiveInputStream(): Promise<unknown>;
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
  readPcmSource(): PcmSourceSnapshot | null;
  createLevelMeter(): AudioLevelMeter;
  reconnectPcmAnalysis(
    consumer: PcmAnalysisConsumer,
    options?: { readonly reason?: string | null },
  ): Promise<boolean>;
  recoverPcmAnalysis(reason: string): Promise<boolean>;
  seekTo(timeSeconds: number): Promise<boolean>;
  dispose(): Promise<void>;
}
