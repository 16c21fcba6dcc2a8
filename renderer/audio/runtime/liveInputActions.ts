/*
 * Turns clicks on live inputs into starts and stops of the session, and keeps the UI state, the
 * undo entry and the remembered device in step with them. Device starts and native starts take
 * different ways of preparation but meet in one function that asks the session and reports the
 * outcome. All of them share a request counter: whoever has waited compares its number and gives
 * up when a later start or stop has raised it. A subscription to the state watches for a
 * remembered device that disappears or comes back.
 */
import {
  type AudioSourceKind,
  type AudioSourceSession,
  classifyLiveInputError,
  isNativeCaptureSelection,
  type LiveInputDeviceKind,
  type LiveInputErrorCode,
  type LiveInputSelection,
  type LiveInputUiState,
  type NativeLiveInputSelection,
  normalizeLiveInputSelection,
} from '#engine';
import { classifyAudioInputDevice, classifyAudioInputDeviceById } from '../deviceKinds';
import type { AudioSessionStatus } from '../session/audioSessionStatus';
import { createDeviceFinder } from '../session/deviceFinder';
import type { AudioRuntimeCore } from './audioRuntimeCore';
import { describeSelectedDevice, NO_FILE_LABEL } from './audioRuntimeState';
import type { InputDevices } from './inputDevices';
import type { NativeSources } from './nativeSources';
import type { Scrubbing } from './scrubbing';

/**
 * Names either a native selection or a device. When a selection is given, the device fields aren't
 * used.
 */
interface LiveInputChoice {
  readonly selection?: NativeLiveInputSelection;
  readonly deviceId?: string | null;
  readonly deviceLabel?: string;
  readonly deviceKind?: LiveInputDeviceKind;
}

/** Starts, stops and changes what the page listens to. Of several starts and stops, the latest wins. */
export function createLiveInputActions({
  core,
  scrubbing,
  devices,
  nativeSources,
}: {
  readonly core: AudioRuntimeCore;
  readonly scrubbing: Scrubbing;
  readonly devices: InputDevices;
  readonly nativeSources: NativeSources;
}) {
  const { session, applyUiState } = core;
  const findAgain = createDeviceFinder();
  // Raised by starts and stops alike. A number is taken before an await and compared after it; a
  // difference means that something newer has taken over.
  let requests = 0;

  const isLiveKind = () => session.getStatus().sourceSession.kind === 'live';
  const isActive = () => session.getStatus().isLiveInputActive;

  // Nothing in here raises the request counter, so a caller that has to invalidate an earlier
  // start must do that itself.
  function beginAction(): void {
    core.supersedeLoads();
    core.update({ absentProgram: null });
    scrubbing.end();
  }

  function selectKind(kind: AudioSourceKind): void {
    session.selectSource(kind);
    // The song that a live input has interrupted is still there, under its own name.
    if (kind === 'file') core.update({ fileName: core.read().currentLoadedLocalFile?.name ?? NO_FILE_LABEL });
    core.refresh();
  }

  // The last step of every start. It takes a number of its own, so callers compare theirs before
  // they call it, not after. It doesn't stop an input that is already running; callers that
  // replace one do that first.
  async function begin({ selection, ...device }: LiveInputChoice): Promise<boolean> {
    const request = ++requests;
    const { deviceId, deviceKind = 'live', deviceLabel } = device;
    if (!selection && !deviceId) {
      applyUiState('error', 'device-missing');
      return false;
    }
    applyUiState('starting');
    let errorCode: LiveInputErrorCode = 'start-failed';
    try {
      const started = selection
        ? await session.startLiveInput(selection)
        : await session.startLiveInputStream(deviceId, deviceKind, deviceLabel);
      // An overtaken start leaves the UI state alone, since that now belongs to the newer request.
      if (request !== requests) return false;
      const { terminalReason } = session.getStatus().sourceSession;
      // The session can also refuse without throwing; its terminal reason then tells the kind of
      // error. A start that is reported as successful but leaves no active input keeps
      // 'start-failed'.
      if (!started) errorCode = classifyLiveInputError({ code: terminalReason, message: terminalReason });
      if (started && isActive()) {
        core.refresh();
        applyUiState('active');
        core.update({ fileName: NO_FILE_LABEL });
        return true;
      }
    } catch (error) {
      if (request !== requests) return false;
      errorCode = classifyLiveInputError(error);
    }
    core.refresh();
    applyUiState('error', errorCode);
    return false;
  }

  async function stopLiveInput({
    nextUiState = 'idle',
    nextErrorCode = 'none',
  }: {
    readonly nextUiState?: LiveInputUiState;
    readonly nextErrorCode?: LiveInputErrorCode;
  } = {}): Promise<AudioSessionStatus> {
    // A start that is still waiting for the session finds another number and ends without a word.
    requests += 1;
    applyUiState('stopping');
    // The stop is begun but not awaited yet, so the next UI state is set before this function
    // first yields. Callers that don't wait can therefore set a state of their own right after the
    // call, and nothing here overwrites it later. The returned status is the one read at this
    // point, not one read after the stop has finished.
    const stopped = session.stopLiveInputStream();
    const status = core.refresh();
    applyUiState(nextUiState, nextErrorCode, status);
    await stopped;
    return status;
  }

  /** The application that was clicked, as it runs now; never another. */
  async function findApplication(
    selection: NativeLiveInputSelection & { type: 'application' },
  ): Promise<NativeLiveInputSelection | null> {
    // Read before the refresh, because the comparison below needs what was chosen before it.
    const { liveInputSelection: chosen } = core.read();
    const hasToken = ({ applicationToken }: { applicationToken: string }) =>
      applicationToken === selection.applicationToken;
    const refreshed = await nativeSources.refreshNativeSources();
    // Without a fresh list there is nothing to compare with, so the selection is tried as it is.
    if (!refreshed || refreshed.applications.some(hasToken)) return selection;
    // The token is gone from the list. The refreshed selection may stand in only if the clicked
    // application was the chosen one before; otherwise it could belong to a different program.
    return chosen?.type === 'application' && hasToken(chosen) ? refreshed.selection : null;
  }

  async function startNative(given: NativeLiveInputSelection): Promise<boolean> {
    // Taken before the search, so that a second click during the search makes this one give up.
    const asked = ++requests;
    const generation = core.readLoadGeneration();
    const selection = given.type === 'application' ? await findApplication(given) : given;
    // A device or a file that was chosen meanwhile is what people want now.
    if (asked !== requests || generation !== core.readLoadGeneration()) return false;
    // Nothing has been stopped up to here, which is why a program that can't be found doesn't
    // interrupt the current sound.
    if (!selection || !nativeSources.selectNativeInput(selection)) {
      // Whatever is heard goes on.
      core.update({ absentProgram: given.label });
      return false;
    }
    beginAction();
    const stopping = stopLiveInput();
    // Must be read after the call above, which has already raised the counter, and before the
    // await. If the search had number 4, the stop makes it 5 and 5 is kept; another click during
    // the wait makes it 6, and this start ends with false.
    const request = requests;
    await stopping;
    return request === requests ? begin({ selection }) : false;
  }

  async function startDevice(deviceId: string, recordUndo: boolean): Promise<boolean> {
    beginAction();
    const { queue, fileName } = core.read();
    const { sourceSession, isAudioLoaded } = session.getStatus();
    // Has to come before the switch to 'live', after which the source is no longer a file. Undo
    // finds the file by its place in the queue, so a file without an active entry gets no undo.
    if (recordUndo && sourceSession.kind === 'file' && isAudioLoaded && queue.activeIndex >= 0)
      core.update({
        sourceUndo: {
          stopped: { kind: 'file', label: fileName },
          restore: { kind: 'file', queueIndex: queue.activeIndex },
        },
      });
    // The counter goes up at once even though the stop isn't awaited, so the number taken below is
    // newer than the stop.
    if (isActive()) void stopLiveInput();
    if (!isLiveKind()) selectKind('live');
    const request = ++requests;
    // Only an unknown device costs a new query; the label and the kind below are looked up in that
    // list.
    if (!devices.findListed(deviceId)) await devices.refresh();
    if (request !== requests) return false;
    // Plugged in elsewhere, a remembered device is found again by its name.
    const deviceLabel = devices.remember(deviceId);
    const deviceKind = classifyAudioInputDevice({ deviceId, label: deviceLabel });
    return begin({ deviceId, deviceLabel, deviceKind });
  }

  async function startLiveInput(
    target: LiveInputSelection | string | null,
    { recordUndo = true }: { readonly recordUndo?: boolean } = {},
  ): Promise<boolean> {
    const selection = typeof target === 'string' ? null : normalizeLiveInputSelection(target);
    if (isNativeCaptureSelection(selection)) return startNative(selection);
    // A string is taken as a device id. A selection that is neither native nor a device leaves the
    // object itself here, which the type check below turns into false.
    const deviceId = selection?.type === 'device' ? selection.deviceId : target;
    return typeof deviceId === 'string' && deviceId !== '' ? startDevice(deviceId, recordUndo) : false;
  }

  function switchLiveInputToFile({ recordUndo = true }: { readonly recordUndo?: boolean } = {}): void {
    if (!isLiveKind()) return;
    // Taken before the stop, so that undo gets the device as it was described while it was still
    // heard.
    const selected = describeSelectedDevice(core.read());
    if (isActive()) {
      if (recordUndo && selected.selectedLiveDeviceId)
        core.update({
          sourceUndo: {
            stopped: {
              kind: 'live',
              deviceKind: selected.selectedLiveInputDeviceKind,
              label: selected.selectedLiveDeviceLabel,
            },
            restore: { kind: 'live', deviceId: selected.selectedLiveDeviceId },
          },
        });
      // Needn't be awaited: its UI states are set during the call, so the 'idle' at the end comes
      // after them.
      void stopLiveInput();
    }
    scrubbing.end();
    // A start that is still under way must not come back to life.
    requests += 1;
    selectKind('file');
    applyUiState('idle');
  }

  // Starts what the state describes as selected, without writing it to the preference.
  function beginSelectedDevice(): Promise<boolean> {
    const { selectedLiveDeviceId, describedLabel, selectedLiveInputDeviceKind } = describeSelectedDevice(
      core.read(),
    );
    core.supersedeLoads();
    return begin({
      deviceId: selectedLiveDeviceId,
      deviceLabel: describedLabel,
      deviceKind: selectedLiveInputDeviceKind,
    });
  }

  async function handleLiveInputToggle(): Promise<void> {
    beginAction();
    if (isActive()) {
      await stopLiveInput();
      // The stop has already shown 'idle', which would be wrong for an input that is still active.
      if (isActive()) applyUiState('error', 'start-failed');
      return;
    }
    const { selectedDevice } = core.read();
    // No device kind is passed, so the start falls back to 'live'.
    await begin({ deviceId: selectedDevice, deviceLabel: devices.readLabel(selectedDevice) });
  }

  async function handleSystemToggle(): Promise<void> {
    scrubbing.end();
    if (isActive()) await stopLiveInput();
    else await beginSelectedDevice();
  }

  async function handleLiveInputAction(): Promise<void> {
    scrubbing.end();
    if (isActive()) {
      await stopLiveInput();
      return;
    }
    if (!isLiveKind()) selectKind('live');
    const { selectedLiveDeviceId, describedLabel } = describeSelectedDevice(core.read());
    // A preference that exists, native or not, isn't replaced by the device that merely happens to
    // be selected.
    if (selectedLiveDeviceId && !core.read().inputPreference)
      devices.remember(selectedLiveDeviceId, describedLabel);
    await beginSelectedDevice();
  }

  // Anything but 'live' counts as a file. Loads are superseded even if the kind stays the same,
  // while scrubbing ends only on a real change.
  async function handleSourceChange(kind: AudioSourceKind): Promise<AudioSourceSession> {
    core.supersedeLoads();
    const wanted = kind === 'live' ? 'live' : 'file';
    if (wanted !== session.getStatus().sourceSession.kind) {
      scrubbing.end();
      selectKind(wanted);
      if (wanted === 'file') applyUiState('idle');
    }
    return session.getStatus().sourceSession;
  }

  async function setSelectedSystemDevice(given: string | null): Promise<void> {
    const deviceId = given || null;
    if (deviceId === describeSelectedDevice(core.read()).selectedSystemDevice) return;
    if (deviceId) devices.remember(deviceId);
    else core.update({ inputPreference: null });
    // The state from before the next line decides below whether a start was under way. An old
    // error is cleared, since it was about the previous device.
    const { liveInputUiState } = core.read();
    applyUiState(liveInputUiState === 'error' ? 'idle' : liveInputUiState);
    if (!isActive() && liveInputUiState !== 'starting') return;
    if (!deviceId) {
      await stopLiveInput({ nextUiState: 'error', nextErrorCode: 'device-missing' });
      return;
    }
    // Shows 'starting' instead of 'idle' between the two devices. As in a native start, the number
    // is read after the stop has raised it.
    const stopping = stopLiveInput({ nextUiState: 'starting' });
    const request = requests;
    await stopping;
    if (request !== requests) return;
    const deviceKind = classifyAudioInputDeviceById(core.read().listedDevices ?? [], deviceId);
    await begin({ deviceId, deviceLabel: devices.readLabel(deviceId), deviceKind });
  }

  /** A remembered device that was unplugged ends what it was used for, and says so. */
  function checkRememberedDevice(): void {
    const { inputPreference, listedDevices, isLiveInputActive, sourceSession, liveInputErrorCode } =
      core.read();
    // Until a first list has arrived, nothing can be said to be missing.
    if (!listedDevices || inputPreference?.type !== 'device') return;
    const { deviceId, label } = inputPreference;
    const foundId = findAgain(listedDevices, deviceId, label);
    if (foundId === deviceId) {
      // Only 'device-missing' is cleared when the device is listed under its old id;
      // 'device-disconnected' stays visible.
      if (liveInputErrorCode === 'device-missing') applyUiState('idle');
      return;
    }
    // What the session has found by its name is the one that is heard.
    const running = isLiveInputActive ? session.getStatus().selectedLiveInputDeviceId : null;
    // The running device goes first if it is listed, so that the preference follows what is heard;
    // the match by id and label is used otherwise.
    const newId = devices.findListed(running)?.deviceId ?? foundId;
    if (newId) devices.remember(newId);
    else if (isLiveInputActive)
      void stopLiveInput({ nextUiState: 'error', nextErrorCode: 'device-disconnected' });
    else if (sourceSession.kind === 'live' && liveInputErrorCode !== 'device-disconnected')
      applyUiState('error', 'device-missing');
  }

  core.subscribe((state, previous) => {
    // The error code is read by the check but isn't compared here, so a change of the error alone
    // doesn't set it off again.
    const changed =
      state.listedDevices !== previous.listedDevices ||
      state.isLiveInputActive !== previous.isLiveInputActive ||
      state.sourceSession.kind !== previous.sourceSession.kind ||
      state.inputPreference !== previous.inputPreference;
    if (changed) checkRememberedDevice();
  });

  return {
    actions: {
      startLiveInput,
      stopLiveInput,
      switchLiveInputToFile,
      handleLiveInputToggle,
      handleSystemToggle,
      handleLiveInputAction,
      handleSourceChange,
      setSelectedSystemDevice,
      dismissAbsentProgram: () => core.update({ absentProgram: null }),
    },
  };
}
