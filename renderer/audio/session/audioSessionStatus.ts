import type {
  AudioSourceSession,
  LiveInputAcousticIntent,
  LiveInputAnalysisClass,
  LiveInputCaptureSettings,
  LiveInputDeviceKind,
  LiveInputSelection,
  ResolvedLiveInputAnalysisClass,
} from '#engine';
import type { LiveInputInterruptionDiagnostics, LiveInputTrackDiagnostics } from './liveInputDiagnostics';
import type { PlaybackDiagnostics, PlaybackEndReason } from './playbackDiagnostics';

/** Everything the page's audio session says about itself; built afresh at every reading. */
export interface AudioSessionStatus {
  readonly sourceSession: AudioSourceSession;
  readonly sampleRate: number;
  /** A file or stream is loaded. */
  readonly isAudioLoaded: boolean;
  readonly isPlaying: boolean;
  readonly isPlaybackPaused: boolean;
  readonly isLiveInputActive: boolean;
  /** The last live input chosen; kept after it has stopped. */
  readonly liveInputSelection: LiveInputSelection | null;
  /** The native source is gone, and the session waits for it to come back. */
  readonly liveInputWaiting: boolean;
  readonly volume: number;
  readonly muted: boolean;
  readonly liveInputSettings: LiveInputCaptureSettings;
  readonly liveInputAnalysisClass: LiveInputAnalysisClass;
  readonly liveInputAcousticIntent: LiveInputAcousticIntent;
  /** Null while no live input is active. */
  readonly resolvedLiveInputAnalysisClass: ResolvedLiveInputAnalysisClass | null;
  /** Null while no live input is active. */
  readonly liveInputDeviceKind: LiveInputDeviceKind | null;
  /** Rises with every new acoustic capture, and with every change of its analysis settings. */
  readonly liveInputCalibrationVersion: number;
  readonly selectedLiveInputDeviceId: string | null;
  readonly selectedLiveInputDeviceLabel: string;
  readonly liveInputTrack: LiveInputTrackDiagnostics;
  readonly sourceLabel: string;
  readonly playbackSessionId: number | null;
  readonly lastPlaybackEndReason: PlaybackEndReason | null;
  readonly lastPlaybackDiagnostics: PlaybackDiagnostics | null;
  readonly lastLiveInputInterruption: LiveInputInterruptionDiagnostics | null;
}

/** Where the loaded source stands, for position displays and seeking. */
export interface AudioTransportState {
  readonly currentTimeSeconds: number;
  readonly durationSeconds: number;
  readonly canSeek: boolean;
}
