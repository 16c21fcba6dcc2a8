import { type LiveInputDeviceKind, normalizeLiveInputDeviceKind } from './liveInputKinds';

/**
 * The live source a user chose: an input device, one application, or the whole system's audio. An
 * application is named by a token that lives as long as the running program, so selections are never stored.
 */
export type LiveInputSelection =
  | {
      readonly type: 'device';
      /** Null stands for the platform's default device. */
      readonly deviceId: string | null;
      readonly deviceKind: LiveInputDeviceKind;
      readonly label: string;
    }
  | { readonly type: 'application'; readonly applicationToken: string; readonly label: string }
  | { readonly type: 'system'; readonly label: string };

export type NativeLiveInputSelection = Exclude<LiveInputSelection, { type: 'device' }>;

const MAX_DEVICE_ID = 1024;
const MAX_APPLICATION_TOKEN = 256;
const MAX_LABEL = 512;

function isText(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.length <= limit && !value.includes('\0');
}

export function normalizeLiveInputSelection(value: unknown): LiveInputSelection | null {
  if (typeof value !== 'object' || value === null) return null;
  const given = value as Record<string, unknown>;
  const label = isText(given.label, MAX_LABEL) ? given.label.trim() : '';
  switch (given.type) {
    case 'device': {
      const deviceId = given.deviceId ?? null;
      if (deviceId !== null && !isText(deviceId, MAX_DEVICE_ID)) return null;
      const deviceKind = normalizeLiveInputDeviceKind(given.deviceKind);
      return Object.freeze({ type: 'device', deviceId, deviceKind, label });
    }
    case 'application': {
      const { applicationToken } = given;
      if (!isText(applicationToken, MAX_APPLICATION_TOKEN) || applicationToken === '') return null;
      return Object.freeze({ type: 'application', applicationToken, label });
    }
    case 'system':
      return Object.freeze({ type: 'system', label });
    default:
      return null;
  }
}

export function isNativeCaptureSelection(
  selection: LiveInputSelection | null | undefined,
): selection is NativeLiveInputSelection {
  return selection?.type === 'application' || selection?.type === 'system';
}
