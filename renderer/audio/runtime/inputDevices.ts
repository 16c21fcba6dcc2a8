/*
 * Keeps the list of audio inputs in the shared state up to date, and writes the chosen device to
 * storage together with its label. The list is also where labels are looked up, so a device that
 * isn't listed has only the label that was stored with it.
 */
import { normalizeAudioDeviceLabel } from '#engine';
import { writeAudioInputPreference } from './audioInputPreference';
import type { AudioRuntimeCore } from './audioRuntimeCore';
import type { NativeSources } from './nativeSources';

/** Follows the input devices that are plugged in, and remembers the one that was chosen. */
export function createInputDevices(core: AudioRuntimeCore, nativeSources: NativeSources) {
  const findListed = (deviceId: string | null | undefined) =>
    core.read().listedDevices?.find((device) => device.deviceId === deviceId);

  async function refresh(): Promise<readonly MediaDeviceInfo[]> {
    if (!navigator.mediaDevices?.enumerateDevices) {
      core.update({ listedDevices: [] });
      return [];
    }
    try {
      const devices = await navigator.mediaDevices.enumerateDevices();
      const inputs = devices.filter(({ kind }) => kind === 'audioinput');
      const { selectedDevice } = core.read();
      const isListed = inputs.some(({ deviceId }) => deviceId === selectedDevice);
      // A selection that is still listed stays, otherwise the first input takes its place. With no
      // inputs at all the old selection is kept.
      core.update({
        listedDevices: inputs,
        selectedDevice: isListed ? selectedDevice : (inputs[0]?.deviceId ?? selectedDevice),
      });
      return inputs;
    } catch {
      // The state isn't touched here: after a failed query the earlier list still stands, though
      // the caller gets an empty one.
      return [];
    }
  }

  function readLabel(deviceId: string | null | undefined): string {
    return normalizeAudioDeviceLabel(findListed(deviceId)?.label);
  }

  /** Answers the name under which it is known, also while it isn't listed. */
  function remember(deviceId: string, givenLabel = ''): string {
    const known = core.read().inputPreference;
    // A stored label counts only for the same device id, so one device never inherits the name of
    // another.
    const remembered = known?.type === 'device' && known.deviceId === deviceId ? known.label : '';
    // The given label goes first, then the listed one, then the stored one.
    const label = givenLabel || readLabel(deviceId) || remembered;
    nativeSources.dropRefresh();
    core.update({
      nativeSelectionIssue: null,
      liveInputSelection: null,
      inputPreference: writeAudioInputPreference(core.storage, {
        version: 2,
        type: 'device',
        deviceId,
        label,
      }),
    });
    return label;
  }

  return { refresh, findListed, readLabel, remember };
}

export type InputDevices = ReturnType<typeof createInputDevices>;
