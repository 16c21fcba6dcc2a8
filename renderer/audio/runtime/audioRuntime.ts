/*
 * Builds the runtime behind the sound controls by joining one core store with helpers for
 * scrubbing, devices, live input, playlist and provided tracks. Actions write into the core, the
 * session's own changes come in through `core.refresh`, and readers get a plain description made
 * from the state. Nothing is followed until `start` is called; the function it returns ends the
 * following and resets the session. The playback position takes another path: an animation frame
 * loop publishes it to the transport clock, so that state listeners aren't called on every frame.
 */
import {
  areLiveInputRuntimeStatusesEqual,
  type LiveInputRuntimeStatus,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import { getPageStorage, type PageStorage } from '../../page/pageStorage';
import { subscribeControlsChange } from '../../state/controlsEvents';
import { readStoredAnalysisOverrides } from '../../state/storedSettings';
import type { AudioSession } from '../session/audioSession';
import type { AudioRuntime, LiveInputRuntime } from './audioRuntimeContexts';
import { createAudioRuntimeCore } from './audioRuntimeCore';
import { type AudioRuntimeState, describeAudioRuntime, NO_FILE_LABEL } from './audioRuntimeState';
import { createComingFile } from './comingFile';
import { createFilePlaylist } from './filePlaylist';
import { createInputDevices } from './inputDevices';
import { createLiveInputActions } from './liveInputActions';
import { createLiveInputSettings } from './liveInputSettings';
import { EMPTY_LOCAL_FILE_QUEUE } from './localFiles';
import { createNativeSources, type NativeAudioCapture } from './nativeSources';
import { createProvidedTracks } from './providedTracks';
import { createScrubbing } from './scrubbing';
import { publishTransportClock, resetTransportClock } from './transportClock';

export interface AudioRuntimeOptions {
  readonly session: AudioSession;
  readonly platform?: 'desktop' | 'web';
  readonly nativeAudioCapture?: NativeAudioCapture | null;
  readonly demoAudioFileLoader?: (() => Promise<File | null | undefined>) | null;
  /**
   * Left out, it becomes the page's storage; an explicit null stays null, because a default only
   * replaces undefined.
   */
  readonly storage?: PageStorage | null;
}

/** Outside a secure page there is nothing to capture with, whatever the user says. */
function isCaptureUnsupportedError(error: unknown): boolean {
  // The thrown value may lack either field, so a missing message is tested as empty text. A
  // `NotAllowedError` with the message "Permission denied" matches nothing here and ends as
  // 'denied'.
  const { name, message } = error as Partial<Error>;
  return (
    name === 'SecurityError' || name === 'NotSupportedError' || /secure context|https/i.test(message ?? '')
  );
}

/**
 * Everything the interface knows and can do about the page's sound. It keeps what the session doesn't: the
 * queue, the recent files, what was chosen and what can be undone.
 */
export function createAudioRuntime({
  session,
  platform = 'desktop',
  nativeAudioCapture,
  demoAudioFileLoader,
  storage = getPageStorage(),
}: AudioRuntimeOptions) {
  // The order of creation is the order of dependence: each helper takes those made before it, and
  // all of them write to this one core.
  const core = createAudioRuntimeCore({ session, platform, storage });
  const scrubbing = createScrubbing(core);
  const nativeSources = createNativeSources({ core, nativeAudioCapture });
  const devices = createInputDevices(core, nativeSources);
  const liveInput = createLiveInputActions({ core, scrubbing, devices, nativeSources });
  // The playlist gets only this one action of the live input, to let go of it when a file takes
  // over.
  const leaveLiveInput = liveInput.actions.switchLiveInputToFile;
  const comingFile = createComingFile(core);
  const playlist = createFilePlaylist({ core, scrubbing, comingFile, leaveLiveInput });
  const tracks = createProvidedTracks({
    core,
    scrubbing,
    comingFile,
    playlist,
    loadDemoFile: demoAudioFileLoader,
  });
  // The handle of the one pending frame, shared by `followPosition`, its loop and the stop
  // function.
  let animationFrame = 0;

  // On the desktop this answers true at once and leaves the state alone. On the web it opens a
  // stream just to make the browser ask, and tells the outcome both by its result and by
  // `liveInputPermissionState`; a refusal resolves to false and doesn't reject.
  async function requestLiveInputPermission(): Promise<boolean> {
    if (platform === 'desktop') return true;
    core.update({ liveInputPermissionState: 'requesting' });
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      // Only the permission was wanted; a track left running would keep the microphone in use.
      for (const track of stream.getTracks()) track.stop();
      // Browsers hold back device labels until access is granted, so the list is read again now.
      await devices.refresh();
      core.update({ liveInputPermissionState: 'granted' });
      return true;
    } catch (error) {
      // Without `mediaDevices` the call above throws a plain TypeError, which the error check
      // wouldn't recognise; hence the separate test.
      const unsupported = !navigator.mediaDevices || isCaptureUnsupportedError(error);
      core.update({ liveInputPermissionState: unsupported ? 'unsupported' : 'denied' });
      return false;
    }
  }

  async function undoSourceChange(): Promise<boolean> {
    const undo = core.read().sourceUndo;
    // Cleared before anything is awaited, so a second press finds null and returns false instead
    // of restoring twice. Both ways back pass `recordUndo: false`, so that taking a change back
    // isn't recorded as a change of its own.
    core.update({ sourceUndo: null });
    if (!undo) return false;
    if (undo.restore.kind === 'live')
      return liveInput.actions.startLiveInput(undo.restore.deviceId, { recordUndo: false });
    leaveLiveInput({ recordUndo: false });
    return playlist.loadQueued(undo.restore.queueIndex, { autoPlay: true });
  }

  // Everything down to the wait for the disposal runs synchronously within the call. The stop
  // function of `start` relies on that when it takes the callback away right afterwards.
  async function resetAudioSession(): Promise<void> {
    // Comes first, so that a load still on its way already counts as overtaken when the state is
    // emptied.
    core.supersedeLoads();
    tracks.reset();
    scrubbing.end();
    core.update({
      fileName: NO_FILE_LABEL,
      currentLoadedLocalFile: null,
      queue: EMPTY_LOCAL_FILE_QUEUE,
      isPlaying: false,
      isLiveInputActive: false,
      isAudioLoaded: false,
      liveInputUiState: 'idle',
      liveInputErrorCode: 'none',
      liveInputRuntimeStatus: normalizeLiveInputRuntimeStatus(),
      showDeviceMenu: false,
      isEngineReady: false,
      liveInputPermissionState: 'granted',
      liveInputAnalysisClass: 'auto',
      liveInputAcousticIntent: 'ambient',
      resolvedLiveInputAnalysisClass: null,
      analysisOverrides: readStoredAnalysisOverrides(storage),
      seekDurationSeconds: 0,
      canSeek: false,
    });
    // The clock is kept outside the state, so the zeroes above don't reach it.
    resetTransportClock();
    // The wait comes only after the callback is set again, so a session used meanwhile already has
    // its follower.
    const disposal = session.dispose();
    // The session has forgotten who follows its songs, and the next ones are a queue as well.
    session.setAudioEndedCallback(playlist.handleEnded);
    await disposal;
  }

  /** The position moves by itself only while it can be shown: a file is loaded, and nobody drags. */
  function followPosition({ canSeek, isScrubbing }: AudioRuntimeState): void {
    // Each call drops the pending frame first, so there is at most one loop. Beginning a drag
    // therefore ends it, and ending the drag on a seekable file starts a new one.
    cancelAnimationFrame(animationFrame);
    if (!canSeek || isScrubbing) return;
    const publish = () => {
      publishTransportClock(session.getTransportState());
      animationFrame = requestAnimationFrame(publish);
    };
    // Every frame has a new handle, and the loop stores it each time; cancelling an old one would
    // stop nothing.
    animationFrame = requestAnimationFrame(publish);
  }

  /** Follows the session, the devices and the controls until it is told to stop, which resets the session. */
  function start(): () => void {
    const { liveInputAcousticIntent: acousticIntent, analysisOverrides: overrides } = core.read();
    // The session gets the stored settings before the first refresh below, which copies the
    // session's acoustic intent back into the state.
    session.setLiveInputAnalysisSettings({ acousticIntent, overrides });
    // One signal removes both DOM listeners, whichever of them were added.
    const following = new AbortController();
    const { signal } = following;
    const refreshDevices = () => void devices.refresh();
    const refreshNativeSources = () => {
      // Coming back to the window asks for the native sources only while one of them is selected.
      if (core.read().liveInputSelection) void nativeSources.refreshNativeSources();
    };
    navigator.mediaDevices?.addEventListener('devicechange', refreshDevices, { signal });
    if (nativeSources.isAvailable) addEventListener('focus', refreshNativeSources, { signal });
    const stops = [
      session.subscribeSource(core.refresh),
      // The picture hands the session its controls, and may hear of them later than this does.
      subscribeControlsChange(() => queueMicrotask(core.refresh)),
      core.subscribe((state, previous) => {
        // This listener hears every update, so each reaction compares with the previous state.
        // Without that, any change at all would restart the loop or list the devices again.
        if (state.canSeek !== previous.canSeek || state.isScrubbing !== previous.isScrubbing)
          followPosition(state);
        if (state.selectedDevice !== previous.selectedDevice) refreshDevices();
        // Only the step from false to true counts. A reset sets it back to false, so the next
        // ready engine prepares the demo again.
        if (state.isEngineReady && !previous.isEngineReady) tracks.prepareDemoSoon();
      }),
    ];
    session.setAudioEndedCallback(playlist.handleEnded);
    refreshDevices();
    // Subscriptions report later changes only; this takes in what the session already is.
    core.refresh();
    return () => {
      following.abort();
      void resetAudioSession();
      // Must follow the reset, which has just set the playlist's callback again. The state
      // listeners below go after it too, so the reset's changes still reach them.
      session.setAudioEndedCallback(null);
      for (const stop of stops) stop();
      cancelAnimationFrame(animationFrame);
    };
  }

  // Made once, so each function keeps its identity however often the state is described. On equal
  // names the later entry wins.
  const actions = {
    refreshNativeSources: nativeSources.refreshNativeSources,
    selectNativeInput: nativeSources.selectNativeInput,
    ...liveInput.actions,
    ...createLiveInputSettings(core),
    ...playlist.actions,
    ...tracks.actions,
    beginScrub: scrubbing.begin,
    previewScrub: scrubbing.preview,
    commitScrub: scrubbing.commit,
    cancelScrub: scrubbing.cancel,
    setSelectedDevice: (selectedDevice: string | null) => core.update({ selectedDevice }),
    setShowDeviceMenu: (showDeviceMenu: boolean) => core.update({ showDeviceMenu }),
    requestLiveInputPermission,
    undoSourceChange,
    dismissSourceUndo: () => core.update({ sourceUndo: null }),
    resetAudioSession,
  };

  const pictureActions = {
    setIsEngineReady: (isEngineReady: boolean) => core.update({ isEngineReady }),
    setLiveInputRuntimeStatus(
      next: LiveInputRuntimeStatus | ((previous: LiveInputRuntimeStatus) => LiveInputRuntimeStatus),
    ): void {
      // An updater function gets the status held now. `update` compares by identity, so a new
      // record that says the same has to be held back here, or every analysis result would notify
      // the listeners.
      const previous = core.read().liveInputRuntimeStatus;
      const status = typeof next === 'function' ? next(previous) : next;
      if (!areLiveInputRuntimeStatusesEqual(status, previous))
        core.update({ liveInputRuntimeStatus: status });
    },
    resetAudioSession,
  };

  return {
    start,
    subscribe: core.subscribe,
    readState: core.read,
    describe: (state: AudioRuntimeState): AudioRuntime => ({ ...describeAudioRuntime(state), ...actions }),
    describeForPicture: ({
      liveInputUiState,
      liveInputErrorCode,
      liveInputRuntimeStatus,
    }: Pick<
      AudioRuntimeState,
      'liveInputUiState' | 'liveInputErrorCode' | 'liveInputRuntimeStatus'
    >): LiveInputRuntime => ({
      liveInputUiState,
      liveInputErrorCode,
      liveInputRuntimeStatus,
      ...pictureActions,
    }),
  };
}
