/*
 * Reads loosely typed choices of a live source into two strict forms, one for the source in effect
 * and one for the source asked for. Both normalizers first separate native captures from devices
 * and then share the same readers. They differ in what they do with gaps: the form in effect fills
 * them with defaults, while the requested form keeps them open for a device.
 */
import {
  isNativeCaptureSelection,
  type NativeLiveInputSelection,
  normalizeLiveInputSelection,
} from '#engine';
import { normalizeStatusText } from '../output/statusFields';

/**
 * With the default `never` both fields are plain strings; with null for `Missing` they may also be
 * left open.
 */
interface AnalysisChoice<Missing = never> {
  readonly analysisClass: string | Missing;
  readonly acousticIntent: string | Missing;
}

interface DeviceChoice {
  readonly deviceId: string | null;
  /**
   * Empty when unknown, never null, unlike the id and kind.
   */
  readonly deviceLabel: string;
  readonly liveInputKind: string | null;
}

/** The live source that is in effect, and how it is analysed: an input device, an application, or the whole system. */
export type CanonicalLiveSelection = (DeviceChoice | NativeLiveInputSelection) & AnalysisChoice;

/** The live source that was asked for. Of a device, null leaves a field open. */
export type RequestedLiveSelection =
  | (Omit<DeviceChoice, 'deviceLabel'> & { readonly deviceLabel?: string } & AnalysisChoice<null>)
  | (NativeLiveInputSelection & AnalysisChoice);

type Loose = Readonly<Record<string, unknown>>;

/**
 * Fills in for native sources in both forms, but for devices only in the form in effect.
 */
const DEFAULT_ANALYSIS: AnalysisChoice = { analysisClass: 'auto', acousticIntent: 'ambient' };

export function isNativeSelection(value: unknown): value is NativeLiveInputSelection & AnalysisChoice {
  return isNativeCaptureSelection(value as NativeLiveInputSelection | null);
}

export function readAnalysisChoice(value: Loose | null | undefined): AnalysisChoice {
  return {
    analysisClass: normalizeStatusText(value?.analysisClass) ?? DEFAULT_ANALYSIS.analysisClass,
    acousticIntent: normalizeStatusText(value?.acousticIntent) ?? DEFAULT_ANALYSIS.acousticIntent,
  };
}

function readDeviceChoice(value: Loose | null): DeviceChoice {
  return {
    deviceId: normalizeStatusText(value?.deviceId),
    deviceLabel: normalizeStatusText(value?.deviceLabel) ?? '',
    liveInputKind: normalizeStatusText(value?.liveInputKind),
  };
}

function readNativeChoice(value: Loose): NativeLiveInputSelection & AnalysisChoice {
  // The cast relies on the caller having checked `isNativeSelection` first.
  const selection = normalizeLiveInputSelection(value) as NativeLiveInputSelection;
  // The analysis is spread last so that its checked values replace any that the selection carries.
  return { ...selection, ...readAnalysisChoice(value) };
}

export function normalizeCanonicalLiveSelection(value: object | null = null): CanonicalLiveSelection {
  const given = value as Loose | null;
  if (isNativeSelection(given)) return readNativeChoice(given);
  // Null gives a blank device and not null: no id or kind, an empty label, and the analysis 'auto'
  // and 'ambient'.
  return { ...readDeviceChoice(given), ...readAnalysisChoice(given) };
}

export function normalizeRequestedLiveInputSelection(
  value: object | null = null,
): RequestedLiveSelection | null {
  const given = value as Loose | null;
  // Null stays null, so that no request can be told from a request for a device with every field
  // open.
  if (!given) return null;
  if (isNativeSelection(given)) return readNativeChoice(given);
  return {
    ...readDeviceChoice(given),
    analysisClass: normalizeStatusText(given.analysisClass),
    acousticIntent: normalizeStatusText(given.acousticIntent),
  };
}
