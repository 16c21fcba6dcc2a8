/*
 * Translates between OSC messages and the automation of the performer surface, in both directions.
 * Incoming messages are matched against the camera and preset endpoints first and otherwise go to
 * the general control normalizer; outgoing values become packets at the address of their target.
 * Nothing is kept between calls, and a refusal is returned as a result or as null.
 */
import {
  type AutomationCommandOptions,
  type AutomationCommandResult,
  createAutomationCommand,
  normalizeOscAutomationCommand,
  OSC_CONTROL_PREFIX,
  type OscMessage,
  type ParameterAutomationCommand,
} from './automationCommand';
import {
  mapAutomationValueToOscArgs,
  normalizeArgs,
  normalizeAutomationValue,
  type OscArgument,
} from './automationValue';
import {
  HIGHEST_PRESET_SLOT,
  PERFORMER_AUTOMATION_DEFINITION_BY_KEY,
  PERFORMER_AUTOMATION_SURFACE,
  PERFORMER_ENDPOINT_DEFINITION_BY_KEY,
  PERFORMER_ENDPOINT_DEFINITION_BY_OSC_PATH,
  readEndpointCommandRouting,
} from './performerEndpoints';

/** A message to a controller. */
export interface OscPacket {
  readonly address: string;
  readonly args: readonly OscArgument[];
}

export function normalizePerformerOscAutomationCommand(
  message: OscMessage,
  options: AutomationCommandOptions = {},
): AutomationCommandResult {
  const endpoint = PERFORMER_ENDPOINT_DEFINITION_BY_OSC_PATH.get(message.address);
  if (!endpoint) {
    // The surface comes after the spread options, so a caller can't widen the lookup to another
    // one.
    return normalizeOscAutomationCommand(message, { ...options, surface: PERFORMER_AUTOMATION_SURFACE });
  }
  // A button may send nothing but its address.
  const triggered = endpoint.kind === 'action' && normalizeArgs(message.args).length === 0;
  const result = normalizeAutomationValue(endpoint, triggered ? [1] : message.args);
  if (!result.ok) return result;
  const { value, valueKind } = result;
  const { key } = endpoint;
  const routing = readEndpointCommandRouting(endpoint);
  // Key, value, routing and transport follow the options and override fields of the same name
  // there.
  return {
    ok: true,
    command: createAutomationCommand({ ...options, key, value, routing, transport: 'osc' }),
    valueKind,
  };
}

/** Whether every single command counts, in its order, rather than the newest of its key. */
export function isDiscretePerformerAutomationCommand(command: ParameterAutomationCommand): boolean {
  // Two 'next' commands mean two steps, so merging them would lose one. Axis commands carry no
  // cameraAction and don't count as discrete.
  return command.domain === 'preset' || typeof command.cameraAction === 'string';
}

/** The message that tells a controller where a target stands; null where there is nothing to tell. */
export function createPerformerAutomationOscOutputPacket(key: string, value: unknown): OscPacket | null {
  const definition = PERFORMER_AUTOMATION_DEFINITION_BY_KEY.get(key);
  const endpoint = PERFORMER_ENDPOINT_DEFINITION_BY_KEY.get(key);
  // Actions have no state to show, so they are never sent back.
  if (!definition || endpoint?.kind === 'action') return null;
  const address = endpoint?.oscPath ?? `${OSC_CONTROL_PREFIX}${key}`;
  if (endpoint?.kind === 'slot') {
    // Checked without rounding: 0 and 128 are sent, while 3.5 or 129 gives null.
    const isSlot =
      Number.isInteger(value) && (value as number) >= 0 && (value as number) <= HIGHEST_PRESET_SLOT;
    return isSlot ? { address, args: [{ type: 'i', value }] } : null;
  }
  const args = mapAutomationValueToOscArgs(definition, value);
  // A null from the value mapping is passed on, so no packet without arguments arises from it.
  return args && { address, args };
}
