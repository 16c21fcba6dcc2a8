/*
 * Turns capture settings and a chosen device into the constraints for capturing audio. Loopback
 * devices go through the same builder as acoustic ones, but with fixed flags in place of the given
 * settings. The settings helpers reduce partial or loose input to three plain booleans, and the
 * label helpers give names a comparable form.
 */
import { AUDIO_DEFAULTS } from './audioDefaults';
import { isLoopbackLiveInputDeviceKind } from './liveInputKinds';

/** The processing that the platform is asked to apply to an acoustic input device. */
export interface LiveInputCaptureSettings {
  readonly echoCancellation: boolean;
  readonly noiseSuppression: boolean;
  readonly autoGainControl: boolean;
}

/** What a page asks of the platform to capture one input device. */
interface LiveInputConstraints {
  /**
   * Without a `deviceId` the platform chooses the input itself.
   */
  readonly audio: LiveInputCaptureSettings & { readonly deviceId?: { readonly exact: string } };
}

/** A loopback device carries a finished signal, which any processing would only spoil. */
const UNPROCESSED: LiveInputCaptureSettings = Object.freeze({
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
});

/** Each flag as it is given, or its default. */
export function normalizeLiveInputCaptureSettings(
  settings: { readonly [Flag in keyof LiveInputCaptureSettings]?: unknown } | null = {},
): LiveInputCaptureSettings {
  // Only null and undefined take the default; a given false stays false, and other values go by
  // truthiness, so the text "false" counts as true.
  return {
    echoCancellation: Boolean(settings?.echoCancellation ?? AUDIO_DEFAULTS.echoCancellation),
    noiseSuppression: Boolean(settings?.noiseSuppression ?? AUDIO_DEFAULTS.noiseSuppression),
    autoGainControl: Boolean(settings?.autoGainControl ?? AUDIO_DEFAULTS.autoGainControl),
  };
}

export function cloneLiveInputCaptureSettings(
  settings?: Partial<LiveInputCaptureSettings> | null,
): LiveInputCaptureSettings {
  // Unlike the normalizing function, this doesn't consult the defaults: a missing flag is simply
  // false.
  return {
    echoCancellation: Boolean(settings?.echoCancellation),
    noiseSuppression: Boolean(settings?.noiseSuppression),
    autoGainControl: Boolean(settings?.autoGainControl),
  };
}

export function areLiveInputCaptureSettingsEqual(
  a: Partial<LiveInputCaptureSettings> | null | undefined,
  b: Partial<LiveInputCaptureSettings> | null | undefined,
): boolean {
  // Both sides are filled up first, so null, an empty record and three false flags are all equal.
  const first = cloneLiveInputCaptureSettings(a);
  const second = cloneLiveInputCaptureSettings(b);
  return (
    first.echoCancellation === second.echoCancellation &&
    first.noiseSuppression === second.noiseSuppression &&
    first.autoGainControl === second.autoGainControl
  );
}

export function isDefaultAudioInputDeviceId(deviceId: unknown): boolean {
  return deviceId === undefined || deviceId === null || deviceId === 'default';
}

export function buildAcousticLiveInputConstraints(
  deviceId: string | null | undefined,
  settings: Partial<LiveInputCaptureSettings> | null | undefined,
): LiveInputConstraints {
  const processing = cloneLiveInputCaptureSettings(settings);
  // An `exact` id makes the request fail when that device is gone, instead of quietly capturing
  // another one. "default" names no particular device, so it is left out.
  const exact = typeof deviceId === 'string' && !isDefaultAudioInputDeviceId(deviceId);
  return { audio: exact ? { deviceId: { exact: deviceId }, ...processing } : processing };
}

export function buildLoopbackInputConstraints(deviceId: string | null | undefined): LiveInputConstraints {
  return buildAcousticLiveInputConstraints(deviceId, UNPROCESSED);
}

export function buildLiveInputConstraints(
  deviceKind: unknown,
  deviceId: string | null | undefined,
  settings: Partial<LiveInputCaptureSettings> | null | undefined,
): LiveInputConstraints {
  // For a loopback device the given settings are ignored, even when they switch processing on.
  return isLoopbackLiveInputDeviceKind(deviceKind)
    ? buildLoopbackInputConstraints(deviceId)
    : buildAcousticLiveInputConstraints(deviceId, settings);
}

export function normalizeAudioDeviceLabel(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Devices are recognised by this key when their ids have changed. */
export function normalizeAudioDeviceLabelKey(value: unknown): string {
  // "  USB Mic " and "usb mic" share one key; anything that isn't text gives the empty key.
  return normalizeAudioDeviceLabel(value).toLowerCase();
}
