import { isRecord, type MidiColorComponent } from '#engine';
import type { ControlValueKind } from './automationValue';

/** Which control change of which device drives what. */
export interface ParameterAutomationMidiMapping {
  /** Null stands for any input. */
  readonly inputId: string | null;
  /** From 1 to 16. */
  readonly channel: number;
  readonly controller: number;
  readonly key: string;
  /** Always the value kind of the key. */
  readonly mode: ControlValueKind;
  /** The part of a colour that the controller turns. */
  readonly colorComponent?: MidiColorComponent;
  /** What the ends of the controller's travel stand for, where that isn't the control's whole range. */
  readonly min?: number;
  readonly max?: number;
  /** The controller's value from which a switch is on. */
  readonly threshold?: number;
}

type MidiSource = Pick<ParameterAutomationMidiMapping, 'inputId' | 'channel' | 'controller'>;
type MidiTarget = Pick<ParameterAutomationMidiMapping, 'key' | 'mode' | 'colorComponent'>;

export const normalizeMappingInputId = ({ inputId }: Pick<MidiSource, 'inputId'>): string => inputId || '*';

export function buildMidiSourceKey(mapping: MidiSource): string {
  return `${normalizeMappingInputId(mapping)}:${Number(mapping.channel)}:${Number(mapping.controller)}`;
}

export function createMidiTargetId({ key, mode, colorComponent = 'hue' }: MidiTarget): string {
  return `${key}:${mode === 'color' ? colorComponent : '*'}`;
}

export const isSameMidiSource = (left: MidiSource, right: MidiSource): boolean =>
  buildMidiSourceKey(left) === buildMidiSourceKey(right);

export const isSameMidiTarget = (left: MidiTarget, right: MidiTarget): boolean =>
  createMidiTargetId(left) === createMidiTargetId(right);

/** The list with a mapping that replaces whatever had its source or its target. */
export function upsertParameterAutomationMidiMapping(
  mappings: readonly ParameterAutomationMidiMapping[],
  learned: ParameterAutomationMidiMapping | null,
): ParameterAutomationMidiMapping[] {
  const list = Array.isArray(mappings) ? [...mappings] : [];
  if (!isRecord(learned)) return list;
  return [
    ...list.filter((mapping) => !isSameMidiSource(mapping, learned) && !isSameMidiTarget(mapping, learned)),
    learned,
  ];
}

/** At most one mapping for each source and one for each target; the later one wins. */
export function canonicalizeParameterAutomationMidiMappings(
  mappings: readonly ParameterAutomationMidiMapping[],
): ParameterAutomationMidiMapping[] {
  return Array.isArray(mappings) ? mappings.reduce(upsertParameterAutomationMidiMapping, []) : [];
}
