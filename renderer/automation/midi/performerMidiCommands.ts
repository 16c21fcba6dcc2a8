/*
 * Ties the general value mapping to the performer's targets. Messages come in through
 * `normalizePerformerMidiAutomationCommand`, which chooses the definitions and the routing for the
 * key; `readMappedMidiValue` goes the other way, to say where a controller should stand. Preset
 * recall can also be built straight from a slot, without a message or a mapping.
 */
import type { HsbColor } from '#engine';
import {
  type AutomationCommandOptions,
  createAutomationCommand,
  type ParameterAutomationCommand,
  type ParameterAutomationMidiMapping,
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY,
  PERFORMER_AUTOMATION_SURFACE,
  PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS,
  PERFORMER_ENDPOINT_DEFINITION_BY_KEY,
  PRESET_RECALL_AUTOMATION_DEFINITION,
  readEndpointCommandRouting,
} from '#shared';
import type { MidiControlChange } from './midiMessages';
import {
  type MidiCommandResult,
  mapControlValueToMidiValue,
  normalizeMidiAutomationCommand,
} from './midiValueMapping';

/** Whether a target is triggered rather than set, so that only pressing it counts. */
export function isPerformerActionKey(key: string): boolean {
  // A key that is no endpoint gives undefined here, and so false.
  return PERFORMER_ENDPOINT_DEFINITION_BY_KEY.get(key)?.kind === 'action';
}

/** Where the mapped controller would stand for a value of its target; null when it can't say it. */
export function readMappedMidiValue(mapping: ParameterAutomationMidiMapping, value: unknown): number | null {
  const definition = PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(mapping.key);
  return definition ? mapControlValueToMidiValue(definition, mapping, value) : null;
}

export function buildPresetRecallCommand(
  slot: number,
  { transport = 'midi', ...options }: AutomationCommandOptions & { transport?: 'midi' | 'osc' } = {},
): ParameterAutomationCommand {
  // The options are spread first, so they can't change which target is recalled or how it is
  // routed.
  return createAutomationCommand({
    ...options,
    transport,
    routing: readEndpointCommandRouting(PRESET_RECALL_AUTOMATION_DEFINITION),
    key: PRESET_RECALL_AUTOMATION_DEFINITION.key,
    value: slot,
  });
}

export function normalizePerformerMidiAutomationCommand(
  mapping: ParameterAutomationMidiMapping | null,
  message: MidiControlChange,
  options: AutomationCommandOptions & { currentValue?: unknown; currentParts?: HsbColor } = {},
): MidiCommandResult {
  const endpoint = mapping && PERFORMER_ENDPOINT_DEFINITION_BY_KEY.get(mapping.key);
  // An endpoint brings its own definitions and routing. For another key both are left out, and the
  // callee falls back to `CONTROL_DEFINITIONS`; a null mapping goes through as well and is refused
  // there.
  return normalizeMidiAutomationCommand(mapping, message, {
    ...options,
    surface: PERFORMER_AUTOMATION_SURFACE,
    ...(endpoint && {
      definitions: PERFORMER_ENDPOINT_AUTOMATION_DEFINITIONS,
      routing: readEndpointCommandRouting(endpoint),
    }),
  });
}
