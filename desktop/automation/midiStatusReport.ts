/*
 * Turns an untyped report into a complete MIDI status by checking each field on its own, so that
 * one unusable field doesn't spoil the rest. A field that can't be used falls back to the
 * settings, to the previous status or to null, depending on what it describes. Nothing is changed
 * in place: each merge returns a new status, which can serve as the previous one of the next
 * merge.
 */
import { isRecord } from '#engine';
import type {
  MidiPortInfo,
  MidiState,
  ParameterAutomationConfig,
  ParameterAutomationMidiStatus,
} from '#shared';

const readText = (value: unknown): string | null => (typeof value === 'string' ? value : null);
/**
 * Blank text becomes null too, since || also replaces the empty string that trim leaves.
 */
const readTrimmed = (value: unknown): string | null => readText(value)?.trim() || null;

/**
 * Null means that there was no list at all, so the caller can keep the old one; an empty array is
 * a real answer and replaces it.
 */
function normalizeMidiInputs(value: unknown): MidiPortInfo[] | null {
  if (!Array.isArray(value)) return null;
  return value.filter(isRecord).flatMap(({ id: givenId, name, manufacturer }) => {
    const id = readTrimmed(givenId);
    // An entry without a usable id is dropped. { id: ' a ', name: ' ' } becomes id "a", name "a"
    // and manufacturer null.
    return id ? [{ id, name: readTrimmed(name) ?? id, manufacturer: readTrimmed(manufacturer) }] : [];
  });
}

/** What the settings alone say of the MIDI runtime. */
export function describeMidiConfig({ enabled, midi }: ParameterAutomationConfig) {
  return {
    state: (enabled && midi.enabled ? 'permission-needed' : 'disabled') as MidiState,
    selectedInputId: midi.selectedInputId,
    selectedOutputId: midi.selectedOutputId,
    mappingCount: midi.mappings.length,
  };
}

/** The MIDI status after a report of the main window, which may leave anything out. */
export function mergeMidiStatusReport(
  previous: ParameterAutomationMidiStatus,
  value: unknown,
  config: ParameterAutomationConfig,
): ParameterAutomationMidiStatus {
  const report = isRecord(value) ? value : {};
  const configured = describeMidiConfig(config);
  // Zero is a valid count and is kept; NaN, infinities and numeric strings give the fallback.
  const readCount = (field: keyof ParameterAutomationMidiStatus, fallback: number) =>
    Number.isFinite(report[field]) ? (report[field] as number) : fallback;
  // An explicit null clears the field, whereas a field that is left out or isn't text keeps its
  // previous value.
  const readNullable = (field: 'portState' | 'connection') =>
    report[field] === null ? null : (readText(report[field]) ?? previous[field]);
  // Errors and pickupPendingKey have no fallback but null, so a report that doesn't repeat them
  // clears them.
  return {
    state: (readText(report.state) as MidiState | null) ?? configured.state,
    selectedInputId: readText(report.selectedInputId) ?? configured.selectedInputId,
    portState: readNullable('portState'),
    connection: readNullable('connection'),
    inputCount: readCount('inputCount', previous.inputCount),
    inputs: normalizeMidiInputs(report.inputs) ?? previous.inputs,
    outputState: (readText(report.outputState) as MidiState | null) ?? previous.outputState,
    selectedOutputId: readText(report.selectedOutputId) ?? configured.selectedOutputId,
    outputCount: readCount('outputCount', previous.outputCount),
    outputs: normalizeMidiInputs(report.outputs) ?? previous.outputs,
    mappingCount: readCount('mappingCount', configured.mappingCount),
    acceptedCommandCount: readCount('acceptedCommandCount', previous.acceptedCommandCount),
    rejectedCommandCount: readCount('rejectedCommandCount', previous.rejectedCommandCount),
    lastErrorName: readText(report.lastErrorName),
    lastErrorMessage: readText(report.lastErrorMessage),
    outputErrorName: readText(report.outputErrorName),
    outputErrorMessage: readText(report.outputErrorMessage),
    pickupPendingKey: readText(report.pickupPendingKey),
  };
}
