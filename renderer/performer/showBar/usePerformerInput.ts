/*
 * Gathers the audio runtime's state into the one model from which the show bar draws its input and
 * calls its actions. The build is a plain function of the runtime and keeps no state, while the
 * hook memoizes it and has the list of native sources refreshed. On-air phase and chosen device
 * are worked out early, because the slot, the locks and the live button rest on them.
 */
import { useEffect, useMemo } from 'react';
import { isLiveInputTransitioning } from '#engine';
import { classifyAudioInputDevice } from '../../audio/deviceKinds';
import { type AudioRuntime, useAudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { resolveLiveSourceId } from '../../operator/sources/liveSource';
import { buildSourceSections } from '../../operator/sources/sourceSections';
import {
  describeInputSlot,
  lockNativeSourcesOnAir,
  type PerformerInputModel,
  resolveLiveButtonState,
  resolveOnAirPhase,
  resolveShowBarLiveStatus,
  type ShowSourceOption,
} from './inputModel';

/**
 * The pause in milliseconds between the end of one look and the start of the next.
 */
const LOOK_MS = 1000;

export function buildPerformerInput(audio: AudioRuntime): PerformerInputModel {
  const { liveInputSelection: selection, isLiveInputActive, liveInputPermissionState, audioDevices } = audio;
  const status = resolveShowBarLiveStatus(audio.liveInputRuntimeStatus, isLiveInputActive);
  const preparing = audio.liveInputPreparing === true;
  const onAirPhase = resolveOnAirPhase({ status, isLiveInputActive, preparing });
  // An unsupported permission counts as denied. With 'granted', all three flags are false.
  const permission = {
    requesting: liveInputPermissionState === 'requesting',
    needed: liveInputPermissionState === 'unknown',
    denied: liveInputPermissionState === 'denied' || liveInputPermissionState === 'unsupported',
  };
  const isListed = (id: string | null) => audioDevices.some(({ deviceId }) => deviceId === id);
  const liveDeviceId = audio.selectedLiveDeviceId || null;
  // Takes the first label with any text, from the selection down to the remembered one. The status
  // is asked only if it speaks of the same device. `||` also passes over empty labels, which
  // browsers give for devices before permission is granted.
  const deviceLabel =
    selection?.label ||
    audioDevices.find(({ deviceId }) => deviceId === liveDeviceId)?.label ||
    (liveDeviceId === status.selectedDeviceId && status.selectedDeviceLabel) ||
    audio.selectedLiveDeviceLabel ||
    '';
  // An unlisted device is missing only once permission is granted, as the browser's list needn't
  // be complete before. With 'mic' chosen and only 'mixer' listed, 'granted' gives true and
  // 'unknown' gives false.
  const missing =
    Boolean(audio.nativeSelectionIssue) ||
    (Boolean(audio.selectedSystemDevice) &&
      liveInputPermissionState === 'granted' &&
      !isListed(audio.selectedSystemDevice));
  const deviceId = resolveLiveSourceId(selection, liveDeviceId);
  // Permission counts only where no selection is set. One that is merely needed doesn't block, so
  // the button can still be pressed before anybody was asked.
  const isUnusable = !deviceId || missing || (!selection && (permission.requesting || permission.denied));
  // An unusable source blocks the start but not the end: with the input active, only a transition
  // or a preparation disables the button.
  const liveButtonDisabled =
    isLiveInputTransitioning(status) || onAirPhase === 'preparing' || (!isLiveInputActive && isUnusable);

  const { system, apps, processes, devices } = buildSourceSections({
    nativeSources: audio.nativeSources,
    devices: audioDevices,
    classify: classifyAudioInputDevice,
    selectedId: deviceId,
  });
  const lock = (options: readonly ShowSourceOption[]) =>
    lockNativeSourcesOnAir(options, { onAirPhase, deviceId });
  // The system source is one option or none. As a list it goes through the same lock as the
  // others, and the default turns an empty result back into null.
  const [lockedSystem = null] = lock(system ? [system] : []);
  const sections = { system: lockedSystem, apps: lock(apps), processes: lock(processes), devices };
  const natives: readonly (ShowSourceOption | null)[] = [
    lockedSystem,
    ...sections.apps,
    ...sections.processes,
  ];

  return {
    status,
    selectionIssue: audio.nativeSelectionIssue,
    onAirPhase,
    onAirSince: audio.liveInputOnAirSince ?? null,
    permission,
    missing,
    slot: describeInputSlot({
      deviceId,
      liveInputSelection: selection,
      deviceKind: audio.selectedLiveInputDeviceKind,
      deviceLabel,
      onAirPhase,
      missing,
      silent: audio.liveInputWaiting,
    }),
    waiting: audio.liveInputWaiting,
    deviceId,
    deviceLabel,
    sections,
    refreshSources: audio.refreshNativeSources,
    nativeSwitchHint: natives.some((option) => option?.locked)
      ? 'Stop to change to an app or system source'
      : null,
    liveButtonDisabled,
    liveButtonState: resolveLiveButtonState({ disabled: liveButtonDisabled, onAirPhase }),
    async toggleLive() {
      // Checked here as well as on the button, so no other caller gets through while it is
      // disabled.
      if (!liveButtonDisabled) await audio.handleLiveInputAction();
    },
    selectSource(option) {
      if (option.locked) return;
      if (option.selection) audio.selectNativeInput(option.selection);
      else void audio.setSelectedSystemDevice(option.deviceId);
    },
    requestPermission: () => void audio.requestLiveInputPermission(),
  };
}

/** The show's input, from the sound that the page says it hears. */
export function usePerformerInput(): PerformerInputModel {
  const audio = useAudioRuntime()!;
  const { refreshNativeSources } = audio;
  const isUnfound = audio.nativeSelectionIssue !== null;
  // A program that was chosen may start at any moment, and nobody should have to look for it then.
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let hasEnded = false;
    async function look() {
      await refreshNativeSources();
      // The next look is set only after the refresh has finished, so a slow one isn't overtaken by
      // the next. If no selection is unfound, one look is enough.
      if (isUnfound && !hasEnded) timer = setTimeout(look, LOOK_MS);
    }
    void look();
    return () => {
      // Clearing the timer isn't enough: a look may still be waiting for its refresh, and would
      // set a new timer after the cleanup.
      hasEnded = true;
      clearTimeout(timer);
    };
  }, [refreshNativeSources, isUnfound]);
  // The model, with its functions, keeps its identity until the runtime object itself changes.
  return useMemo(() => buildPerformerInput(audio), [audio]);
}
