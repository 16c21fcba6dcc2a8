/*
 * Turns the live input's raw status into what the show bar displays. A status is first cleared of
 * stale listening, then folded with the active flag into a single on-air phase. That phase drives
 * the rest: the button's state, the lock on native sources and the glyph of the input slot. The
 * functions are pure and share just constant tables, so they can be called again on each render.
 * The model interface at the end gathers their results with the actions the bar may trigger.
 */
import {
  type LiveInputDeviceKind,
  type LiveInputErrorCode,
  type LiveInputRuntimeStatus,
  type LiveInputSelection,
  normalizeLiveInputRuntimeStatus,
} from '#engine';
import type { AudioRuntime } from '../../audio/runtime/audioRuntimeContexts';
import { resolveLiveSourceLabel } from '../../operator/sources/liveSource';
import type { SourceOption, SourceSections } from '../../operator/sources/sourceSections';

/** How near the show is to the audience. */
const ON_AIR_PHASES = Object.freeze({
  standby: 'standby',
  preparing: 'preparing',
  starting: 'starting',
  onAir: 'on-air',
  stopping: 'stopping',
  error: 'error',
} as const);
export type OnAirPhase = (typeof ON_AIR_PHASES)[keyof typeof ON_AIR_PHASES];

type InputSlotGlyph = 'none' | 'ready' | 'running' | 'starting' | 'attention' | 'error';

/** A source that may be shown and yet not be taken now. */
export interface ShowSourceOption extends SourceOption {
  readonly locked?: boolean;
}

/** Only an active input listens; a status that says otherwise is an old one. */
export function resolveShowBarLiveStatus(
  value: LiveInputRuntimeStatus,
  isLiveInputActive: boolean,
): LiveInputRuntimeStatus {
  // Normalizing comes first, so the phase compared below is a settled one. With an inactive input,
  // 'listening' becomes 'idle' with active false, while 'error' or 'starting' pass through and can
  // still be shown.
  const status = normalizeLiveInputRuntimeStatus(value);
  return isLiveInputActive || status.phase !== 'listening'
    ? status
    : { ...status, active: false, phase: 'idle' };
}

/**
 * The order of the checks decides. A start or stop under way wins over the active flag, so an
 * active input with phase 'stopping' reads 'stopping'. An active input then wins over an error: it
 * stays 'on-air', which also keeps the source lock in force.
 */
export function resolveOnAirPhase({
  status,
  isLiveInputActive,
  preparing,
}: {
  status: Pick<LiveInputRuntimeStatus, 'phase'>;
  isLiveInputActive: boolean;
  preparing: boolean;
}): OnAirPhase {
  if (status.phase === 'starting' || status.phase === 'stopping') return status.phase;
  if (isLiveInputActive) return 'on-air';
  if (status.phase === 'error') return 'error';
  return preparing ? 'preparing' : 'standby';
}

/** What scripts read of the live button. */
export function resolveLiveButtonState({
  disabled,
  onAirPhase,
}: {
  disabled: boolean;
  onAirPhase: OnAirPhase;
}): 'disabled' | 'live' | 'error' | 'idle' {
  // Disabled hides even a live input. Below it, 'starting', 'stopping', 'preparing' and 'standby'
  // all fall together into 'idle'.
  if (disabled) return 'disabled';
  if (onAirPhase === 'on-air') return 'live';
  return onAirPhase === 'error' ? 'error' : 'idle';
}

/** Another program's sound can't be taken over in passing: on air, those that aren't heard wait. */
export function lockNativeSourcesOnAir(
  options: readonly SourceOption[],
  { onAirPhase, deviceId }: { onAirPhase: OnAirPhase; deviceId: string | null },
): readonly ShowSourceOption[] {
  // Off air the same array comes back, uncopied. On air, options to be locked are copied rather
  // than changed, since the caller still owns the originals.
  if (onAirPhase !== 'on-air') return options;
  return options.map((option) =>
    option.native && option.deviceId !== deviceId ? { ...option, locked: true } : option,
  );
}

/**
 * Keyed by the full phase type, so a new phase won't compile until it has a glyph here. Stopping
 * borrows the glyph of starting, as both are changes under way.
 */
const SLOT_GLYPHS: Readonly<Record<OnAirPhase, InputSlotGlyph>> = {
  standby: 'ready',
  preparing: 'ready',
  starting: 'starting',
  'on-air': 'running',
  stopping: 'starting',
  error: 'error',
};

export function describeInputSlot({
  deviceId,
  liveInputSelection,
  deviceKind,
  deviceLabel,
  onAirPhase,
  missing,
  silent,
}: {
  deviceId: string | null;
  liveInputSelection: LiveInputSelection | null;
  deviceKind: LiveInputDeviceKind;
  deviceLabel: string;
  onAirPhase: OnAirPhase;
  missing: boolean;
  /** The input is gone for the moment. */
  silent: boolean;
}): { title: string; subtitle: string; glyph: InputSlotGlyph } {
  // A null or empty id ends here, before any label is worked out.
  if (!deviceId) return { title: 'Choose an input', subtitle: '', glyph: 'none' };
  const title = resolveLiveSourceLabel(deviceKind, deviceLabel, liveInputSelection);
  const label = deviceLabel.trim();
  const kind = deviceKind === 'live' ? 'Microphone' : 'Input';
  // Later lines override earlier ones, so missing has the last word: an input that is on air,
  // silent and missing goes from 'running' to 'attention' to 'error'. Silence counts on air and is
  // ignored in other phases.
  let glyph = SLOT_GLYPHS[onAirPhase];
  if (onAirPhase === 'on-air' && silent) glyph = 'attention';
  if (missing) glyph = 'error';
  // The kind stands in when the label would repeat the title: if both are 'Mixer' and the device
  // kind isn't 'live', the subtitle is 'Input'. The label was trimmed first so that stray spaces
  // don't defeat the comparison.
  return { title, subtitle: label === title ? kind : label, glyph };
}

const INPUT_ERRORS: Partial<Record<LiveInputErrorCode, string>> = {
  'permission-denied': 'Audio input access is off in system settings',
  'device-unavailable': "Couldn't open the input. Another app may be using it",
  'device-missing': 'The input is no longer available',
  'device-disconnected': 'The input disconnected',
  'device-unresponsive': "The input doesn't answer",
  'processing-failed': 'Audio processing stopped',
  'source-changed': 'The audio source changed or became unavailable',
};

/**
 * The table is partial on purpose of its type: a code without an entry gets the general sentence,
 * so a string comes back for each code.
 */
export function describeInputError(errorCode: LiveInputErrorCode): string {
  return INPUT_ERRORS[errorCode] ?? "Couldn't start the input";
}

/** What the show bar knows of the input, and what it may do with it. */
export interface PerformerInputModel {
  readonly status: LiveInputRuntimeStatus;
  readonly selectionIssue: string | null;
  readonly onAirPhase: OnAirPhase;
  readonly onAirSince: number | null;
  readonly permission: { readonly requesting: boolean; readonly needed: boolean; readonly denied: boolean };
  /** The chosen input is gone. */
  readonly missing: boolean;
  readonly slot: ReturnType<typeof describeInputSlot>;
  readonly waiting: boolean;
  readonly deviceId: string | null;
  readonly deviceLabel: string;
  readonly sections: SourceSections;
  readonly refreshSources: AudioRuntime['refreshNativeSources'];
  readonly nativeSwitchHint: string | null;
  readonly liveButtonDisabled: boolean;
  readonly liveButtonState: ReturnType<typeof resolveLiveButtonState>;
  toggleLive(): Promise<void>;
  selectSource(option: ShowSourceOption): void;
  requestPermission(): void;
}
