/*
 * Defines the flat record that the core holds, builds its first version from storage and defaults,
 * and derives from it what the interface reads. `describeSelectedDevice` settles which input
 * device is meant, with its label and kind, and `describeAudioRuntime` adds that to the state
 * along with the queue's neighbours and the analysis class. The derived values are worked out anew
 * on each call and never written back. Apart from the device kind override, which is looked up
 * outside the record, they follow from the state alone.
 */
import {
  type AudioSourceKind,
  type AudioSourceSession,
  type LiveInputAcousticIntent,
  type LiveInputAnalysisClass,
  type LiveInputAnalysisOverrides,
  type LiveInputDeviceKind,
  type LiveInputErrorCode,
  type LiveInputRuntimeStatus,
  type LiveInputUiState,
  type NativeLiveInputSelection,
  normalizeLiveInputRuntimeStatus,
  type ResolvedLiveInputAnalysisClass,
  resolveLiveInputAnalysisClass,
} from '#engine';
import { STORAGE_NAME } from '#identity';
import type { CaptureSourceList } from '#shared';
import { type PageStorage, readStoredJson } from '../../page/pageStorage';
import { readStoredAcousticIntent, readStoredAnalysisOverrides } from '../../state/storedSettings';
import { classifyAudioInputDevice, readDeviceKindOverride } from '../deviceKinds';
import { type AudioInputPreference, readAudioInputPreference } from './audioInputPreference';
import type { MicPermissionState, SourceUndo } from './audioRuntimeContexts';
import { EMPTY_LOCAL_FILE_QUEUE, type LocalFileEntry, type LocalFileQueue } from './localFiles';

/**
 * What was stored is found under exactly this text; another key would show the introduction again
 * to people who have completed it.
 */
export const INTRODUCTION_KEY = `${STORAGE_NAME}.audio.introductionCompleted.v1`;
export const LAST_SOURCE_KIND_KEY = `${STORAGE_NAME}.audio.lastSourceKind.v1`;
/**
 * Stands in `fileName` while there is no file, so that field is never null; `isAudioLoaded` tells
 * whether there is one.
 */
export const NO_FILE_LABEL = 'Upload Audio';

/** Everything the interface is shown of the page's sound, before anything is concluded from it. */
export interface AudioRuntimeState {
  readonly platform: 'desktop' | 'web';
  /**
   * Stays the same object while the session reports an equal one, so it can be compared by
   * identity.
   */
  readonly sourceSession: AudioSourceSession;
  readonly isPlaying: boolean;
  /** Between two songs: the next one is on its way, and will be heard once it is there. */
  readonly isPlayExpected: boolean;
  readonly isAudioLoaded: boolean;
  readonly isLiveInputActive: boolean;
  /**
   * Written by the picture, not by the session; turning true is what sets off the preparation of
   * the demo.
   */
  readonly isEngineReady: boolean;
  /**
   * Set at the first loaded file or active live input and stored; a reset of the session leaves it
   * as it is.
   */
  readonly isIntroductionCompleted: boolean;
  readonly lastSourceKind: AudioSourceKind | null;
  /**
   * A single step, not a history: taking it back or dismissing it sets null.
   */
  readonly sourceUndo: SourceUndo | null;

  readonly fileName: string;
  readonly unplayableFiles: readonly string[];
  readonly recentUploads: readonly LocalFileEntry[];
  readonly currentLoadedLocalFile: LocalFileEntry | null;
  readonly queue: LocalFileQueue;
  readonly isLocalFileQueueAutoplayEnabled: boolean;
  /**
   * Zero whenever a file isn't the current source. The moving position isn't in this record but in
   * the transport clock.
   */
  readonly seekDurationSeconds: number;
  readonly canSeek: boolean;
  readonly isScrubbing: boolean;
  readonly scrubPreviewSeconds: number | null;

  /** Null until the platform has listed them for the first time. */
  readonly listedDevices: readonly MediaDeviceInfo[] | null;
  /**
   * Lasts only as long as this state; it yields to a device in `inputPreference`, which is read
   * from storage.
   */
  readonly selectedDevice: string | null;
  readonly showDeviceMenu: boolean;
  readonly inputPreference: AudioInputPreference | null;
  /** Rises when the user says what a device is, which is read from storage. */
  readonly deviceKindRevision: number;

  readonly nativeSources: CaptureSourceList;
  readonly nativeSelectionIssue: string | null;
  readonly absentProgram: string | null;
  readonly liveInputSelection: NativeLiveInputSelection | null;
  readonly liveInputWaiting: boolean;
  readonly liveInputPermissionState: MicPermissionState;
  readonly liveInputDeviceKind: LiveInputDeviceKind | null;
  readonly liveInputUiState: LiveInputUiState;
  /**
   * Outlives a refresh of the core, and is replaced by a new failure, an applied UI state or a
   * reset.
   */
  readonly liveInputErrorCode: LiveInputErrorCode;
  readonly liveInputRuntimeStatus: LiveInputRuntimeStatus;
  readonly liveInputAnalysisClass: LiveInputAnalysisClass;
  readonly liveInputAcousticIntent: LiveInputAcousticIntent;
  readonly resolvedLiveInputAnalysisClass: ResolvedLiveInputAnalysisClass | null;
  /**
   * Keyed by device id; a device without an entry counts as 'auto'.
   */
  readonly analysisOverrides: LiveInputAnalysisOverrides;
}

/**
 * Stored values are checked before use: the introduction counts as completed only for exactly
 * true. On the desktop the permission begins as 'granted', since nothing is asked there; on the
 * web it is 'unknown' until a request is made.
 */
export function createAudioRuntimeState(
  platform: 'desktop' | 'web',
  sourceSession: AudioSourceSession,
  storage: PageStorage | null,
): AudioRuntimeState {
  // Storage may hold anything, so whatever isn't 'live' or 'file' becomes null below.
  const lastSourceKind = readStoredJson(storage, LAST_SOURCE_KIND_KEY);
  return {
    platform,
    sourceSession,
    isPlaying: false,
    isPlayExpected: false,
    isAudioLoaded: false,
    isLiveInputActive: false,
    isEngineReady: false,
    isIntroductionCompleted: readStoredJson(storage, INTRODUCTION_KEY) === true,
    lastSourceKind: lastSourceKind === 'live' || lastSourceKind === 'file' ? lastSourceKind : null,
    sourceUndo: null,
    fileName: NO_FILE_LABEL,
    unplayableFiles: [],
    recentUploads: [],
    currentLoadedLocalFile: null,
    queue: EMPTY_LOCAL_FILE_QUEUE,
    isLocalFileQueueAutoplayEnabled: true,
    seekDurationSeconds: 0,
    canSeek: false,
    isScrubbing: false,
    scrubPreviewSeconds: null,
    listedDevices: null,
    selectedDevice: null,
    showDeviceMenu: false,
    inputPreference: readAudioInputPreference(storage),
    deviceKindRevision: 0,
    nativeSources: { available: false, applications: [], reason: null },
    nativeSelectionIssue: null,
    absentProgram: null,
    liveInputSelection: null,
    liveInputWaiting: false,
    liveInputPermissionState: platform === 'desktop' ? 'granted' : 'unknown',
    liveInputDeviceKind: null,
    liveInputUiState: 'idle',
    liveInputErrorCode: 'none',
    liveInputRuntimeStatus: normalizeLiveInputRuntimeStatus(),
    liveInputAnalysisClass: 'auto',
    liveInputAcousticIntent: readStoredAcousticIntent(storage),
    resolvedLiveInputAnalysisClass: null,
    analysisOverrides: readStoredAnalysisOverrides(storage),
  };
}

/** Which device a live input would use, and how it would be taken. */
export function describeSelectedDevice(state: AudioRuntimeState) {
  const { inputPreference: preference, liveInputRuntimeStatus: status, selectedDevice } = state;
  const devices = state.listedDevices ?? [];
  // System and application sound have no device id, so for them the id below is null and no listed
  // device is looked for.
  const isNative = preference?.type === 'system' || preference?.type === 'application';
  const selectedSystemDevice = preference?.type === 'device' ? preference.deviceId : null;
  // The remembered device wins over the one chosen in the list, and that over the one the runtime
  // status names. With 'a' remembered and 'b' chosen, the answer is 'a'.
  const selectedLiveDeviceId = isNative
    ? null
    : (selectedSystemDevice ?? selectedDevice ?? status.selectedDeviceId);

  const listed = devices.find(({ deviceId }) => deviceId === selectedLiveDeviceId);
  let device: { deviceId: string; label: string } | null = listed ?? null;
  // A chosen device may be unplugged or not listed yet. Its label then comes from the status if
  // that names the same id, else from the stored preference; if neither knows it, the device stays
  // null and its label is empty.
  if (!device && selectedLiveDeviceId) {
    if (selectedLiveDeviceId === status.selectedDeviceId)
      device = { deviceId: selectedLiveDeviceId, label: status.selectedDeviceLabel };
    else if (preference && selectedLiveDeviceId === selectedSystemDevice)
      device = { deviceId: selectedLiveDeviceId, label: preference.label };
  }

  // Comes from outside the state, so saving an override changes nothing here by itself;
  // `deviceKindRevision` has to rise for the state to count as changed.
  const override = readDeviceKindOverride(selectedLiveDeviceId);
  let deviceKind: LiveInputDeviceKind = 'system';
  // What the user said comes first, then a judgement of the listed device, then the kind in the
  // status, and last a judgement of the id and label put together above. Native sources skip all
  // this and stay 'system'.
  if (!isNative)
    deviceKind =
      override ??
      (listed && classifyAudioInputDevice(listed)) ??
      status.liveInputDeviceKind ??
      classifyAudioInputDevice(device);

  // There are two labels: `describedLabel` is the device's alone and is empty for native sources,
  // while `selectedLiveDeviceLabel` puts the native selection in use first.
  return {
    selectedSystemDevice,
    selectedLiveDeviceId,
    describedLabel: device?.label ?? '',
    selectedLiveDeviceLabel:
      state.liveInputSelection?.label ?? (isNative ? preference.label : (device?.label ?? '')),
    selectedLiveInputDeviceKindOverride: override,
    selectedLiveInputDeviceKind: deviceKind,
    selectedLiveInputKind: deviceKind,
  };
}

/** What the interface reads: the state, and what follows from it. */
export function describeAudioRuntime(state: AudioRuntimeState) {
  const { queue, analysisOverrides, liveInputAnalysisClass } = state;
  // `describedLabel` is taken out so that it serves the analysis class below without reaching the
  // interface.
  const { describedLabel, ...selected } = describeSelectedDevice(state);
  const { selectedLiveDeviceId } = selected;
  // The flags for the neighbours check both ends of the queue. With three entries, index 0 has
  // only a next file and index 2 only a previous one; an index of -1 has neither, and an index
  // past the end has neither as well.
  return {
    ...state,
    ...selected,
    audioDevices: state.listedDevices ?? [],
    displayName: state.fileName,
    liveInputKind: state.liveInputDeviceKind,
    showDemoIntroduction: !state.isIntroductionCompleted && !state.isAudioLoaded && !state.isLiveInputActive,
    localFileQueue: queue.entries,
    activeLocalFileQueueIndex: queue.activeIndex,
    hasPreviousLocalFile: queue.activeIndex > 0 && queue.activeIndex < queue.entries.length,
    hasNextLocalFile: queue.activeIndex >= 0 && queue.activeIndex < queue.entries.length - 1,
    selectedLiveInputAnalysisOverride:
      (selectedLiveDeviceId ? analysisOverrides[selectedLiveDeviceId] : undefined) ?? 'auto',
    selectedResolvedLiveInputAnalysisClass: resolveLiveInputAnalysisClass({
      liveInputDeviceKind: selected.selectedLiveInputDeviceKind,
      selectedDeviceId: selectedLiveDeviceId,
      selectedDeviceLabel: describedLabel,
      analysisClass: liveInputAnalysisClass,
      overrides: analysisOverrides,
    }),
  } as const;
}
