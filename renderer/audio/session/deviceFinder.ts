import { normalizeAudioDeviceLabelKey } from '#engine';

type InputDevice = Pick<MediaDeviceInfo, 'deviceId' | 'label'>;

/**
 * A device gets another id when it is plugged in elsewhere; its name then finds it again. What was there beside it is
 * never taken for it, whatever its name, and neither is one of several that could be it.
 */
export function createDeviceFinder() {
  let known: { readonly deviceId: string; readonly neighbours: readonly string[] } | null = null;

  /** The id that it has among these inputs, or null. */
  return (inputs: readonly InputDevice[], deviceId: string, label: string | null): string | null => {
    const ids = inputs.map((input) => input.deviceId);
    if (ids.includes(deviceId)) {
      known = { deviceId, neighbours: ids.filter((id) => id !== deviceId) };
      return deviceId;
    }
    const key = normalizeAudioDeviceLabelKey(label);
    const neighbours = known?.deviceId === deviceId ? known.neighbours : [];
    const isAlike = (input: InputDevice) =>
      normalizeAudioDeviceLabelKey(input.label) === key && !neighbours.includes(input.deviceId);
    const [found, ...others] = key === '' ? [] : inputs.filter(isAlike);
    return found && others.length === 0 ? found.deviceId : null;
  };
}
