import { isRecord, type LiveInputDeviceKind, normalizeLiveInputDeviceKind } from '#engine';
import { STORAGE_NAME } from '#identity';
import { getPageStorage, readStoredJson, writeStoredJson } from '../page/pageStorage';

const DEVICE_KINDS_STORAGE_KEY = `${STORAGE_NAME}:deviceClassification`;

/** Fewer words than tell a line feed: these decide how a device is captured, not how it is reported. */
const LOOPBACK_LABEL_KEYWORDS: readonly string[] = Object.freeze([
  'blackhole',
  'loopback',
  'vb-cable',
  'soundflower',
  'virtual',
  'cable',
  'aggregate',
]);

type InputDevice = Pick<MediaDeviceInfo, 'deviceId' | 'label'>;

// The stored kinds are read afresh each time, so that every page sees what another one has just changed.

function readDeviceKindOverrides(): Record<string, unknown> {
  const overrides = readStoredJson(getPageStorage(), DEVICE_KINDS_STORAGE_KEY);
  return isRecord(overrides) ? overrides : {};
}

function writeDeviceKindOverrides(overrides: Readonly<Record<string, unknown>>): void {
  writeStoredJson(getPageStorage(), DEVICE_KINDS_STORAGE_KEY, overrides);
}

/** What the user said a device is, or null when it is told from its label. */
export function readDeviceKindOverride(deviceId: string | null | undefined): LiveInputDeviceKind | null {
  const overrides = readDeviceKindOverrides();
  return deviceId && Object.hasOwn(overrides, deviceId)
    ? normalizeLiveInputDeviceKind(overrides[deviceId])
    : null;
}

export function writeDeviceKindOverride(deviceId: string, kind: unknown): void {
  writeDeviceKindOverrides({ ...readDeviceKindOverrides(), [deviceId]: normalizeLiveInputDeviceKind(kind) });
}

export function removeDeviceKindOverride(deviceId: string): void {
  const { [deviceId]: _removed, ...others } = readDeviceKindOverrides();
  writeDeviceKindOverrides(others);
}

export function classifyDeviceByLabel(device: Pick<InputDevice, 'label'>): LiveInputDeviceKind {
  const label = device.label.toLowerCase();
  return LOOPBACK_LABEL_KEYWORDS.some((keyword) => label.includes(keyword)) ? 'system' : 'live';
}

export function classifyAudioInputDevice(device: InputDevice | null | undefined): LiveInputDeviceKind {
  if (!device) return 'live';
  return readDeviceKindOverride(device.deviceId) ?? classifyDeviceByLabel(device);
}

export function classifyAudioInputDeviceById(
  devices: readonly InputDevice[],
  deviceId: string | null | undefined,
): LiveInputDeviceKind {
  return classifyAudioInputDevice(deviceId ? devices.find((device) => device.deviceId === deviceId) : null);
}
