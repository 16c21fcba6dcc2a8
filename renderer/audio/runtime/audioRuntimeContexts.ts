import { type ChangeEvent, createContext, useContext } from 'react';
import type {
  AudioSourceKind,
  AudioSourceSession,
  LiveInputAcousticIntent,
  LiveInputAnalysisClass,
  LiveInputDeviceKind,
  LiveInputErrorCode,
  LiveInputRuntimeStatus,
  LiveInputSelection,
  LiveInputUiState,
  NativeLiveInputSelection,
  ResolvedLiveInputAnalysisClass,
} from '#engine';
import type { CaptureApplication, CaptureSourceList } from '#shared';
import type { AudioSessionStatus } from '../session/audioSessionStatus';
import type { LocalFileEntry, LocalFileQueue } from './localFiles';

const MIC_PERMISSION_STATES = Object.freeze({
  unknown: 'unknown',
  requesting: 'requesting',
  granted: 'granted',
  denied: 'denied',
  unsupported: 'unsupported',
} as const);
export type MicPermissionState = keyof typeof MIC_PERMISSION_STATES;

/** The last change of source that one press can take back: what it stopped, and how that is found again. */
export type SourceUndo =
  | {
      readonly stopped: {
        readonly kind: 'live';
        readonly deviceKind: LiveInputDeviceKind;
        readonly label: string;
      };
      readonly restore: { readonly kind: 'live'; readonly deviceId: string };
    }
  | {
      readonly stopped: { readonly kind: 'file'; readonly label: string };
      readonly restore: { readonly kind: 'file'; readonly queueIndex: number };
    };

export type DemoAudioResult =
  | {
      readonly ok: true;
      readonly fileName: string;
      readonly isAudioLoaded: boolean;
      readonly isPlaying: boolean;
    }
  | {
      readonly ok: false;
      /** A later choice of source overtook the demo. */
      readonly cancelled: boolean;
      readonly error: string;
      readonly isAudioLoaded: boolean;
      readonly isPlaying: boolean;
    };

export type ProbeAudioResult =
  | {
      readonly ok: true;
      readonly fileName?: string;
      readonly isAudioLoaded: boolean;
      readonly isPlaying: boolean;
    }
  | { readonly ok: false; readonly error: string };

/** What a development probe asks to have played: a file itself, an address, or the file already chosen. */
export type ProbeAudioRequest =
  File | { readonly useSelectedFile?: boolean; readonly fileUrl?: string; readonly name?: string };

/** Everything the interface knows of the page's sound, and everything it can ask of it. */
export interface AudioRuntime {
  readonly platform: 'desktop' | 'web';

  readonly nativeSources: CaptureSourceList;
  /** Why the stored system or application source can't be used, in words for people. */
  readonly nativeSelectionIssue: string | null;
  /** The name of a program that was chosen but isn't running, until people have read it. */
  readonly absentProgram: string | null;
  /** The system or application source in use. */
  readonly liveInputSelection: NativeLiveInputSelection | null;
  readonly liveInputWaiting: boolean;
  refreshNativeSources(): Promise<
    | {
        readonly applications: readonly CaptureApplication[];
        readonly selection: NativeLiveInputSelection | null;
      }
    | undefined
  >;
  selectNativeInput(selection: LiveInputSelection, applications?: readonly CaptureApplication[]): boolean;

  /** Nobody has heard anything yet: the interface offers the demo track. */
  readonly showDemoIntroduction: boolean;
  readonly lastSourceKind: AudioSourceKind | null;
  readonly sourceSession: AudioSourceSession;
  readonly sourceUndo: SourceUndo | null;
  handleSourceChange(kind: AudioSourceKind): Promise<AudioSourceSession>;
  undoSourceChange(): Promise<boolean>;
  dismissSourceUndo(): void;
  dismissUnplayableFiles(): void;
  dismissAbsentProgram(): void;

  readonly isLiveInputActive: boolean;
  readonly liveInputUiState: LiveInputUiState;
  readonly liveInputErrorCode: LiveInputErrorCode;
  readonly liveInputRuntimeStatus: LiveInputRuntimeStatus;
  readonly liveInputPermissionState: MicPermissionState;
  readonly liveInputDeviceKind: LiveInputDeviceKind | null;
  readonly liveInputKind: LiveInputDeviceKind | null;
  readonly liveInputAnalysisClass: LiveInputAnalysisClass;
  readonly liveInputAcousticIntent: LiveInputAcousticIntent;
  readonly resolvedLiveInputAnalysisClass: ResolvedLiveInputAnalysisClass | null;
  /** `target` is a system or application selection, or a device's id. */
  startLiveInput(
    target: LiveInputSelection | string | null,
    options?: { readonly recordUndo?: boolean },
  ): Promise<boolean>;
  stopLiveInput(options?: {
    readonly nextUiState?: LiveInputUiState;
    readonly nextErrorCode?: LiveInputErrorCode;
  }): Promise<AudioSessionStatus>;
  switchLiveInputToFile(options?: { readonly recordUndo?: boolean }): void;
  handleLiveInputToggle(): Promise<void>;
  handleSystemToggle(): Promise<void>;
  handleLiveInputAction(): Promise<void>;
  requestLiveInputPermission(): Promise<boolean>;

  readonly audioDevices: readonly MediaDeviceInfo[];
  /** The device chosen in the device list. */
  readonly selectedDevice: string | null;
  readonly showDeviceMenu: boolean;
  /** The device that is remembered from one start to the next. */
  readonly selectedSystemDevice: string | null;
  readonly selectedLiveDeviceId: string | null;
  readonly selectedLiveDeviceLabel: string;
  readonly selectedLiveInputDeviceKind: LiveInputDeviceKind;
  readonly selectedLiveInputKind: LiveInputDeviceKind;
  readonly selectedLiveInputDeviceKindOverride: LiveInputDeviceKind | null;
  readonly selectedLiveInputAnalysisOverride: LiveInputAnalysisClass;
  readonly selectedResolvedLiveInputAnalysisClass: ResolvedLiveInputAnalysisClass;
  setSelectedDevice(deviceId: string | null): void;
  setShowDeviceMenu(shown: boolean): void;
  setSelectedSystemDevice(deviceId: string | null): Promise<void>;
  setSelectedLiveInputAnalysisClass(analysisClass: LiveInputAnalysisClass): void;
  setLiveInputAnalysisClass(analysisClass: LiveInputAnalysisClass): void;
  setLiveInputAcousticIntent(intent: LiveInputAcousticIntent): void;
  saveDeviceKindOverride(deviceId: string, kind: LiveInputDeviceKind): void;
  clearDeviceKindOverride(deviceId: string): void;

  readonly fileName: string;
  readonly displayName: string;
  /** The names of files that couldn't be played, the newest last, until people have read them. */
  readonly unplayableFiles: readonly string[];
  readonly currentLoadedLocalFile: LocalFileEntry | null;
  readonly localFileQueue: LocalFileQueue['entries'];
  readonly activeLocalFileQueueIndex: number;
  readonly hasPreviousLocalFile: boolean;
  readonly hasNextLocalFile: boolean;
  readonly isLocalFileQueueAutoplayEnabled: boolean;
  readonly recentUploads: readonly LocalFileEntry[];
  readonly isPlaying: boolean;
  /** Between two songs: the next one is on its way, and will be heard once it is there. */
  readonly isPlayExpected: boolean;
  readonly isAudioLoaded: boolean;
  readonly isEngineReady: boolean;
  openAudioFiles(files: Iterable<File | null | undefined>): Promise<boolean>;
  handleFileChange(event: ChangeEvent<HTMLInputElement>): Promise<boolean>;
  handleRecentUploadSelect(id: string): Promise<boolean>;
  handlePlayPause(): Promise<void>;
  handleStop(): Promise<void>;
  playLocalFileAtQueueIndex(index: number): Promise<boolean>;
  playNextLocalFile(): Promise<boolean>;
  /** Back to the start of the file, or from there to the file before it. */
  restartOrLoadPreviousLocalFile(): Promise<boolean>;
  toggleLocalFileQueueAutoplay(): void;
  loadDemoAudioFile(options?: { readonly autoPlay?: boolean }): Promise<DemoAudioResult>;
  loadProbeAudioFile(request: ProbeAudioRequest | null | undefined): Promise<ProbeAudioResult>;
  stopProbeAudio(): Promise<ProbeAudioResult>;

  readonly isScrubbing: boolean;
  readonly scrubPreviewSeconds: number | null;
  beginScrub(seconds?: number): Promise<void>;
  previewScrub(seconds: number): void;
  commitScrub(seconds?: number): Promise<void>;
  cancelScrub(): Promise<void>;

  resetAudioSession(): Promise<void>;

  /** In a show: the stage can't take a live input yet. */
  readonly liveInputPreparing?: boolean;
  /** In a show: since when it has been on air, in milliseconds of the page's own clock. */
  readonly liveInputOnAirSince?: number | null;
}

/** The small part of the audio runtime that the picture needs, and writes back to. */
export interface LiveInputRuntime {
  setIsEngineReady(ready: boolean): void;
  readonly liveInputUiState: LiveInputUiState;
  readonly liveInputErrorCode: LiveInputErrorCode;
  readonly liveInputRuntimeStatus: LiveInputRuntimeStatus;
  /** Takes the status that was derived with the newest analysis result. */
  setLiveInputRuntimeStatus(
    status: LiveInputRuntimeStatus | ((previous: LiveInputRuntimeStatus) => LiveInputRuntimeStatus),
  ): void;
  resetAudioSession(): Promise<void>;
}

export const AudioRuntimeContext = createContext<AudioRuntime | null>(null);
export const LiveInputRuntimeContext = createContext<LiveInputRuntime | null>(null);

/** Null outside the provider. */
export const useAudioRuntime = () => useContext(AudioRuntimeContext);
export const useLiveInputRuntime = () => useContext(LiveInputRuntimeContext);
