import {
  isNativeCaptureSelection,
  type LiveInputSelection,
  type NativeLiveInputSelection,
  normalizeLiveInputSelection,
} from '#engine';
import type {
  LiveInputAnalysisSettings,
  OutputAuthoritativeBootstrap,
  RequestedLiveSelection,
} from '#shared';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';

/** What the main window's own sound says about the live input that is wanted. */
export type LiveInputChoice = Pick<
  AudioRuntime,
  | 'liveInputSelection'
  | 'audioDevices'
  | 'selectedSystemDevice'
  | 'selectedDevice'
  | 'selectedLiveInputDeviceKind'
  | 'liveInputAnalysisClass'
  | 'liveInputAcousticIntent'
>;

/** Whether the show is to have a live input, and which. */
export type LiveInputIntent = OutputAuthoritativeBootstrap['liveInput'];

type LooseSelection = Partial<{
  readonly deviceId: string | null;
  readonly deviceLabel: string;
  readonly liveInputKind: string | null;
  readonly analysisClass: string | null;
  readonly acousticIntent: string | null;
}>;

const DEFAULTS = { liveInputKind: 'system', analysisClass: 'auto', acousticIntent: 'ambient' } as const;

function isNative(selection: unknown): selection is NativeLiveInputSelection {
  return isNativeCaptureSelection(selection as LiveInputSelection | null);
}

function selectNative(
  selection: NativeLiveInputSelection,
  { analysisClass, acousticIntent }: LiveInputAnalysisSettings,
): RequestedLiveSelection {
  const chosen = normalizeLiveInputSelection(selection) as NativeLiveInputSelection;
  return { ...chosen, analysisClass, acousticIntent };
}

function selectDevice(
  { deviceId, deviceLabel, liveInputKind }: LooseSelection,
  { analysisClass, acousticIntent }: LiveInputAnalysisSettings,
): RequestedLiveSelection {
  return {
    deviceId: deviceId || null,
    ...(deviceLabel && { deviceLabel }),
    liveInputKind: liveInputKind || DEFAULTS.liveInputKind,
    analysisClass,
    acousticIntent,
  };
}

const findLabel = (devices: LiveInputChoice['audioDevices'], deviceId: string | null) =>
  devices.find((device) => device.deviceId === deviceId)?.label;

export function buildRequestedLiveInputSelection(choice: LiveInputChoice): RequestedLiveSelection {
  const settings = resolveLiveInputAnalysisSettings({ audioState: choice });
  if (isNative(choice.liveInputSelection)) return selectNative(choice.liveInputSelection, settings);
  const deviceId = choice.selectedSystemDevice || choice.selectedDevice || null;
  const deviceLabel = findLabel(choice.audioDevices, deviceId);
  return selectDevice({ deviceId, deviceLabel, liveInputKind: choice.selectedLiveInputDeviceKind }, settings);
}

export function resolveLiveInputAnalysisSettings({
  requestedLiveInputSelection,
  liveInputAnalysisSettings,
  audioState,
}: {
  requestedLiveInputSelection?: RequestedLiveSelection | null;
  liveInputAnalysisSettings?: Partial<LiveInputAnalysisSettings> | null;
  audioState: Pick<LiveInputChoice, 'liveInputAnalysisClass' | 'liveInputAcousticIntent'>;
}): LiveInputAnalysisSettings {
  const { analysisClass, acousticIntent } = liveInputAnalysisSettings ?? requestedLiveInputSelection ?? {};
  return {
    analysisClass: analysisClass || audioState.liveInputAnalysisClass || DEFAULTS.analysisClass,
    acousticIntent: acousticIntent || audioState.liveInputAcousticIntent || DEFAULTS.acousticIntent,
  };
}

/** What a start may name; whatever it leaves out follows from the window's own choice. */
export interface LiveInputStartOptions {
  readonly selection?: LiveInputSelection | RequestedLiveSelection | null;
  readonly requestedLiveInputSelection?: RequestedLiveSelection | null;
  readonly liveInputAnalysisSettings?: LiveInputAnalysisSettings | null;
  /** Given as null, it still means that a device is wanted. */
  readonly deviceId?: string | null;
  readonly deviceLabel?: string;
  readonly liveInputKind?: string | null;
}

export function resolveLiveInputStartSelection({
  audioState,
  ...options
}: LiveInputStartOptions & { readonly audioState: LiveInputChoice }): RequestedLiveSelection {
  const { selection, requestedLiveInputSelection } = options;
  const settings = resolveLiveInputAnalysisSettings({ ...options, audioState });
  const current = 'deviceId' in options ? null : audioState.liveInputSelection;
  const candidate = selection ?? requestedLiveInputSelection ?? current;
  if (isNative(candidate)) return selectNative(candidate, settings);
  const requested: LooseSelection = requestedLiveInputSelection ?? {};
  const deviceId =
    options.deviceId ||
    requested.deviceId ||
    audioState.selectedSystemDevice ||
    audioState.selectedDevice ||
    null;
  return selectDevice(
    {
      deviceId,
      deviceLabel:
        options.deviceLabel || requested.deviceLabel || findLabel(audioState.audioDevices, deviceId),
      liveInputKind:
        options.liveInputKind || requested.liveInputKind || audioState.selectedLiveInputDeviceKind,
    },
    settings,
  );
}
