/*
 * Turns the automation settings and the status from the main process into the short texts and
 * variants the panel shows. Each channel is described by itself first; `describeControlIoStatus`
 * then folds the variants into one view for the whole. In these descriptions the setting comes
 * before the reported state, so a channel that is switched off reads as off whatever the status
 * says. Counters pass through `readAutomationCount` before they are summed or formatted, which
 * keeps missing or odd values out of the texts. Nothing here holds state.
 */
import { isRecord, readNumber } from '#engine';
import type {
  ParameterAutomationConfig,
  ParameterAutomationStatus,
  StructureExportConfig,
  StructureExportStatus,
} from '#shared';

/** How a channel is drawn: neutral, waiting, at work, or in trouble. */
export type ControlIoVariant = 'off' | 'idle' | 'pending' | 'armed' | 'active' | 'error';

/** What is said of a channel, and how it is drawn. */
export interface ControlIoView {
  readonly label: string;
  readonly variant: ControlIoVariant;
}

/** The settings, and how things stand; null until the main process has answered. */
export interface AutomationReading {
  readonly config: ParameterAutomationConfig;
  readonly status: ParameterAutomationStatus | null;
}

const view = (label: string, variant: ControlIoVariant): ControlIoView => ({ label, variant });
const OFF = view('Off', 'off');

/**
 * No status yet, the state `disabled` and any unknown one all end in the default and read Off,
 * even with the setting on.
 */
export function describeOscInputStatus({ config, status }: AutomationReading): ControlIoView {
  if (!config.osc.enabled) return OFF;
  switch (status?.osc.state) {
    case 'ready':
      return view('Listening', 'armed');
    case 'opening':
      return view('Opening', 'pending');
    case 'error':
      return view('Error', 'error');
    default:
      return OFF;
  }
}

export function describeMidiInputStatus({ config, status }: AutomationReading): ControlIoView {
  if (!config.midi.enabled) return OFF;
  switch (status?.midi.state) {
    case 'ready':
      return view('Listening', 'armed');
    case 'opening':
      return view('Connecting', 'pending');
    case 'permission-needed':
      // With inputs present the person has one to choose; with a count of 0 there is nothing to
      // select.
      return view(status.midi.inputCount > 0 ? 'Select input' : 'No device', 'pending');
    case 'device-missing':
      // Only an input that was chosen before can be called disconnected.
      return view(config.midi.selectedInputId ? 'Disconnected' : 'No device', 'pending');
    case 'unavailable':
      return view('Unavailable', 'error');
    case 'error':
      return view('Error', 'error');
    default:
      return OFF;
  }
}

/**
 * Keyed by the MIDI state. A state without an entry, such as `opening` or `permission-needed`,
 * gets no offer to retry.
 */
const MIDI_RECOVERY_MESSAGES: Readonly<Record<string, string>> = {
  unavailable:
    'Tessel could not open this MIDI input. Check the device and whether another app has exclusive access.',
  'device-missing': 'Reconnect the selected MIDI input, then try again.',
  error: 'Tessel could not open this MIDI input. Check it, then retry.',
};

/** What a person can do about MIDI that doesn't work. */
export interface MidiRecovery {
  readonly message: string;
  readonly actionLabel: string;
}

export function describeMidiRecovery({ config, status }: AutomationReading): MidiRecovery | null {
  // Becomes false with MIDI switched off and undefined for a state without a message or a missing
  // status; both turn into null below.
  const message = config.midi.enabled && MIDI_RECOVERY_MESSAGES[status?.midi.state ?? ''];
  return message ? { message, actionLabel: 'Retry MIDI input' } : null;
}

/** A count of any origin, as a whole number that can be shown. */
function readAutomationCount(value: unknown): number {
  // Fractions are cut off and negative numbers become 0. `Math.max` passes NaN on, so the `|| 0`
  // at the end is what catches it.
  return Math.max(0, Math.trunc(readNumber(value))) || 0;
}

const formatFull = new Intl.NumberFormat('en-US', { maximumFractionDigits: 0 });
/**
 * One decimal below 100,000 and none from there on keep the text short: 12,345 gives 12.3K,
 * 100,400 gives 100K.
 */
const formatTens = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });
const formatHundreds = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 0 });

const formatFullCount = (count: number): string => formatFull.format(count);

export function formatCompactCount(count: number): string {
  // Small counts are written out without a separator, so 9999 stays 9999 and 10,000 becomes 10K.
  if (count < 10_000) return String(count);
  return (count < 100_000 ? formatTens : formatHundreds).format(count).toUpperCase();
}

/**
 * Checks only that there is a record at both levels, not what its fields hold. That is why the
 * counts in it are read as unknown values later.
 */
export function readStructureExportStatus(outputStatus: unknown): StructureExportStatus | null {
  const status = isRecord(outputStatus) ? outputStatus.structureExport : null;
  return isRecord(status) ? (status as StructureExportStatus) : null;
}

/**
 * Takes both the setting and the state, since a status may still say active after the export was
 * switched off.
 */
const isExportActive = (status: StructureExportStatus | null, { enabled }: StructureExportConfig) =>
  enabled && status?.state === 'active';

export function describeStructureExportStatus(
  status: StructureExportStatus | null,
  config: StructureExportConfig,
): string {
  if (!config.enabled) return 'Off';
  if (isExportActive(status, config)) {
    const [sent, dropped] = [status?.sentStateBatchCount, status?.droppedSampleCount].map((count) =>
      formatCompactCount(readAutomationCount(count)),
    );
    return `${sent} sent · ${dropped} drop`;
  }
  if (status?.state === 'awaiting-producer') return 'Waiting';
  // Covers the remaining states and a missing status: the export is switched on, and no more is
  // known.
  return status?.state === 'recovering' ? 'Recovering' : 'On';
}

export function describeStructureExportStatusTitle(
  status: StructureExportStatus | null,
  config: StructureExportConfig,
): string {
  // Without running counters the title says the same as the short text.
  if (!isExportActive(status, config)) return describeStructureExportStatus(status, config);
  return (
    [
      [status?.sentStateBatchCount, 'state batches'],
      [status?.sentTopologyBatchCount, 'topology batches'],
      [status?.droppedSampleCount, 'samples dropped'],
      [status?.rejectedSampleCount, 'samples rejected'],
    ] as const
  )
    .map(([count, what]) => `${formatFullCount(readAutomationCount(count))} ${what}`)
    .join(' · ');
}

export function readStructureExportVariant(
  status: StructureExportStatus | null,
  config: StructureExportConfig,
): 'armed' | 'pending' | 'idle' {
  if (!config.enabled) return 'idle';
  // Anything short of active counts as pending while the export is switched on, also when there is
  // no status yet.
  return isExportActive(status, config) ? 'armed' : 'pending';
}

/** All channels in a word. */
export function describeControlIoStatus({
  enabled,
  oscView,
  midiView,
  structureExportVariant,
  recentlyActive,
}: {
  enabled: boolean;
  oscView: ControlIoView;
  midiView: ControlIoView;
  structureExportVariant: ControlIoVariant | null;
  recentlyActive: boolean;
}): ControlIoView {
  // With the inputs switched off the list is empty, so neither an error nor an armed channel among
  // them can show below.
  const inputs = enabled ? [oscView.variant, midiView.variant] : [];
  const isExporting = structureExportVariant === 'armed' || structureExportVariant === 'pending';
  // The order of these checks is the precedence. An error in one input hides that the other is
  // armed, and an armed one hides that the other is still pending.
  if (inputs.includes('error')) return view('Error', 'error');
  // Data Out runs independently of `enabled`, so the whole is off only when it rests too.
  if (!enabled && !isExporting) return OFF;
  if (inputs.includes('armed')) return recentlyActive ? view('Receiving', 'active') : view('Armed', 'armed');
  if (inputs.includes('pending')) return view('Pending', 'pending');
  // Data Out is named only when no input has anything to say, and it lends its own variant, armed
  // or pending.
  return isExporting ? view('Data Out', structureExportVariant) : view('Idle', 'idle');
}

/** How much has come in by OSC and MIDI together. */
interface AutomationCounters {
  readonly accepted: number;
  readonly rejected: number;
}

export function sumAutomationCounters(status: ParameterAutomationStatus | null): AutomationCounters {
  // The status has one pair of counters at its top level and another under `midi`; a missing
  // status adds up to 0.
  const sum = (field: 'acceptedCommandCount' | 'rejectedCommandCount') =>
    readAutomationCount(status?.[field]) + readAutomationCount(status?.midi[field]);
  return { accepted: sum('acceptedCommandCount'), rejected: sum('rejectedCommandCount') };
}

export function readStatusMessage(value: unknown): string | null {
  // A blank text trims to an empty one, which is falsy and so becomes null like any value that
  // isn't a string.
  return (typeof value === 'string' && value.trim()) || null;
}

/**
 * A reason of null is dropped together with its separator, so the text never ends in a dangling
 * dot.
 */
const joinReason = (text: string, reason: unknown) =>
  [text, readStatusMessage(reason)].filter((part) => part !== null).join(' · ');

/**
 * For 5 accepted, 0 rejected and the reason `unknown-key` this gives `5 ok · 0 rej · unknown-key`.
 */
export const formatAutomationReadout = (
  { accepted, rejected }: AutomationCounters,
  reason: unknown,
): string => joinReason(`${formatCompactCount(accepted)} ok · ${formatCompactCount(rejected)} rej`, reason);

/**
 * The same counts written out in full, with separators for thousands.
 */
export const formatAutomationReadoutTitle = (
  { accepted, rejected }: AutomationCounters,
  reason: unknown,
): string =>
  joinReason(`${formatFullCount(accepted)} accepted · ${formatFullCount(rejected)} rejected`, reason);
