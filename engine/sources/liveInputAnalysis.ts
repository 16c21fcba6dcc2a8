import {
  isLikelyLineFeedDeviceLabel,
  isLoopbackLiveInputDeviceKind,
  type LiveInputAcousticIntent,
  type LiveInputAnalysisClass,
  normalizeLiveInputAcousticIntent,
  normalizeLiveInputAnalysisClass,
  type ResolvedLiveInputAnalysisClass,
} from './liveInputKinds';

/** The classes people gave to single devices, by device id. */
export type LiveInputAnalysisOverrides = Readonly<Record<string, ResolvedLiveInputAnalysisClass>>;

/** How a live input is to be reported and tuned; the status shows it, the analysis itself stays the same. */
export interface LiveInputAnalysisSettings {
  readonly analysisClass: LiveInputAnalysisClass;
  readonly acousticIntent: LiveInputAcousticIntent;
  readonly overrides: LiveInputAnalysisOverrides;
}

/** "auto" for a device is expressed by its having no entry. */
export function normalizeLiveInputAnalysisOverrides(overrides: unknown): LiveInputAnalysisOverrides {
  if (typeof overrides !== 'object' || overrides === null || Array.isArray(overrides)) return {};
  const kept: [string, ResolvedLiveInputAnalysisClass][] = [];
  for (const [deviceId, value] of Object.entries(overrides)) {
    const analysisClass = normalizeLiveInputAnalysisClass(value);
    if (deviceId !== '' && analysisClass !== 'auto') kept.push([deviceId, analysisClass]);
  }
  return Object.fromEntries(kept);
}

/** Each field comes from `settings` when it is there, else from `previous`. */
export function normalizeLiveInputAnalysisSettings(
  settings?: { readonly [Field in keyof LiveInputAnalysisSettings]?: unknown } | null,
  previous?: Partial<LiveInputAnalysisSettings> | null,
): LiveInputAnalysisSettings {
  return {
    analysisClass: normalizeLiveInputAnalysisClass(settings?.analysisClass ?? previous?.analysisClass),
    acousticIntent: normalizeLiveInputAcousticIntent(settings?.acousticIntent ?? previous?.acousticIntent),
    overrides: normalizeLiveInputAnalysisOverrides(settings?.overrides ?? previous?.overrides),
  };
}

export function areLiveInputAnalysisSettingsEqual(
  a: Partial<LiveInputAnalysisSettings> | null | undefined,
  b: Partial<LiveInputAnalysisSettings> | null | undefined,
): boolean {
  const first = normalizeLiveInputAnalysisSettings(a);
  const second = normalizeLiveInputAnalysisSettings(b);
  const deviceIds = Object.keys(first.overrides);
  return (
    first.analysisClass === second.analysisClass &&
    first.acousticIntent === second.acousticIntent &&
    deviceIds.length === Object.keys(second.overrides).length &&
    deviceIds.every((deviceId) => first.overrides[deviceId] === second.overrides[deviceId])
  );
}

/**
 * The class a live input is reported under: a loopback device is always a line feed, a choice for the single
 * device beats the general one, and only an automatic choice looks at the device's label.
 */
export function resolveLiveInputAnalysisClass({
  liveInputDeviceKind = null,
  selectedDeviceId = null,
  selectedDeviceLabel = '',
  analysisClass = 'auto',
  overrides,
}: {
  liveInputDeviceKind?: unknown;
  selectedDeviceId?: string | null;
  selectedDeviceLabel?: string | null;
  analysisClass?: unknown;
  overrides?: unknown;
} = {}): ResolvedLiveInputAnalysisClass {
  if (isLoopbackLiveInputDeviceKind(liveInputDeviceKind)) return 'line-feed';
  const own = selectedDeviceId ? normalizeLiveInputAnalysisOverrides(overrides)[selectedDeviceId] : undefined;
  if (own) return own;
  const requested = normalizeLiveInputAnalysisClass(analysisClass);
  if (requested !== 'auto') return requested;
  return isLikelyLineFeedDeviceLabel(selectedDeviceLabel) ? 'line-feed' : 'acoustic-mic';
}
