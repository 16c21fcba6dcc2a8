/*
 * Converts between a controller's position and a control's value, in both directions. Each
 * direction picks its rule by the definition's value kind and reads the same range from the
 * mapping, so the two have to be changed together. `normalizeMidiAutomationCommand` wraps the way
 * in: it matches the message, finds the definition, converts the value and builds the command. A
 * refusal comes back as a failure with its reason, and the steps after it are skipped.
 */
import {
  CONTROL_DEFINITIONS,
  type ControlValue,
  clamp,
  type HsbColor,
  MIDI_VALUE_MAX,
  MIDI_VALUE_MIN,
  matchesMidiMapping,
  parseHexColor,
  readNumber,
  rgbToHsb,
  roundMidiValue,
  scaleMidiValueToRange,
  setColorComponentFromMidi,
} from '#engine';
import {
  type AutomationCommandOptions,
  type AutomationCommandResult,
  type AutomationDefinition,
  type AutomationFailure,
  type AutomationFailureReason,
  type AutomationRouting,
  type AutomationSurface,
  type ControlValueKind,
  createAutomationCommand,
  createFailure,
  findAutomatableControlDefinition,
  getParameterAutomationControlValueKind,
  normalizeScalarValue,
  type ParameterAutomationMidiMapping,
  readOptionValues,
} from '#shared';
import type { MidiControlChange } from './midiMessages';

// Controllers speak in whole numbers from 0 to 127. What goes out comes back as the same value, or its nearest neighbour.

/** One more than the highest value: what a hue and the choices of a list are spread over. */
const MIDI_VALUE_COUNT = MIDI_VALUE_MAX + 1;
/**
 * Holds when the mapping has no threshold of its own: 63 is off and 64 is on.
 */
const DEFAULT_THRESHOLD = 64;

type MidiFailureReason =
  | AutomationFailureReason
  | 'unmapped-midi-control'
  | 'unsupported-midi-value-kind'
  | 'invalid-color-component'
  | 'missing-current-value'
  | 'invalid-current-color';

/** Of a colour it also tells the exact parts, which the rounded value can't. */
export type MidiCommandResult = AutomationCommandResult<MidiFailureReason> & { readonly parts?: HsbColor };

type MidiValueResult =
  | {
      readonly ok: true;
      readonly value: ControlValue;
      readonly valueKind: ControlValueKind;
      readonly parts?: HsbColor;
    }
  | AutomationFailure<MidiFailureReason>;

type MappedRange = Pick<ParameterAutomationMidiMapping, 'min' | 'max'>;

/**
 * The mapping's own limits go before the binding's, and a limit of 0 counts as given. `low` may
 * lie above `high`, which turns the knob round: with min 2 and max 1, position 0 means 2.
 */
const readRange = ({ binding }: AutomationDefinition, { min, max }: MappedRange) => ({
  low: min ?? binding?.min ?? 0,
  high: max ?? binding?.max ?? 1,
});

/**
 * Gives an unrounded position; a value outside the range is held at the nearer end. From -180 to
 * 180, -180 gives 0, 0 gives 64, 90 gives 95.5 and 180 gives 127.
 */
function scaleRangeToMidiValue(value: number, low: number, high: number): number {
  const held = clamp(value, Math.min(low, high), Math.max(low, high));
  // Zero sits at the centre of the knob, as it does on the way in.
  if (low < 0 && high > 0) return held <= 0 ? ((held - low) / -low) * 64 : 64 + (held / high) * 63;
  // Equal ends would divide by zero. A reversed range needs nothing special, since both
  // differences change their sign: from 2 to 1, the value 1.5 gives -0.5 / -1 * 127 = 63.5.
  return low === high ? 0 : ((held - low) / (high - low)) * MIDI_VALUE_MAX;
}

/** Where a controller has to stand to say this value; null when it can't. */
export function mapControlValueToMidiValue(
  definition: AutomationDefinition,
  mapping: MappedRange & Pick<ParameterAutomationMidiMapping, 'colorComponent'>,
  value: unknown,
): number | null {
  const number = readNumber(value);
  switch (getParameterAutomationControlValueKind(definition)) {
    case 'boolean':
      if (!Number.isFinite(number)) return null;
      return number === 0 ? MIDI_VALUE_MIN : MIDI_VALUE_MAX;
    case 'enum': {
      const options = readOptionValues(definition);
      const index = (options as unknown[]).indexOf(value);
      // Aims at the middle of the option's share, to keep the rounding away from its neighbours.
      // Three options have shares of 42.67 positions, so their middles go out as 21, 64 and 107.
      return index < 0 ? null : roundMidiValue(((index + 0.5) * MIDI_VALUE_COUNT) / options.length);
    }
    case 'color': {
      const color = parseHexColor(value);
      const component = mapping.colorComponent;
      if (!color || !component) return null;
      // Hue is a circle, where 128 would be 0 again, so half a turn is 64. The other parts have
      // two ends and reach full at 127.
      const travel = component === 'hue' ? MIDI_VALUE_COUNT : MIDI_VALUE_MAX;
      return roundMidiValue(rgbToHsb(color)[component] * travel);
    }
    case 'scalar': {
      const { low, high } = readRange(definition, mapping);
      return Number.isFinite(number) ? roundMidiValue(scaleRangeToMidiValue(number, low, high)) : null;
    }
    default:
      return null;
  }
}

/** A colour is turned by one of its parts, so its current value is needed for the other two. */
export function mapMidiValueToControlValue(
  definition: AutomationDefinition,
  mapping: ParameterAutomationMidiMapping,
  message: Pick<MidiControlChange, 'value'>,
  currentValue?: unknown,
  currentParts?: HsbColor,
): MidiValueResult {
  const { value } = message;
  // Has to come before the switch: NaN compares as false and would turn a boolean off.
  if (!Number.isFinite(value)) return createFailure('non-finite-value');
  switch (getParameterAutomationControlValueKind(definition)) {
    case 'scalar': {
      const { low, high } = readRange(definition, mapping);
      return normalizeScalarValue(definition, [scaleMidiValueToRange(value, low, high)]);
    }
    case 'boolean':
      return { ok: true, value: value >= (mapping.threshold ?? DEFAULT_THRESHOLD), valueKind: 'boolean' };
    case 'enum': {
      const options = readOptionValues(definition);
      const held = clamp(value, MIDI_VALUE_MIN, MIDI_VALUE_MAX);
      // Dividing by 128 keeps the highest position inside the list: 127 / 128 * 3 is 2.98, the
      // third option, where 127 / 127 * 3 would point past it. An empty list gives undefined and
      // so a failure.
      const option = options[Math.floor((held / MIDI_VALUE_COUNT) * options.length)];
      return option === undefined
        ? createFailure('invalid-enum-value')
        : { ok: true, value: option, valueKind: 'enum' };
    }
    case 'color':
      return setColorComponentFromMidi(mapping, value, currentValue, currentParts);
    default:
      return createFailure('unsupported-midi-value-kind');
  }
}

export function normalizeMidiAutomationCommand(
  mapping: ParameterAutomationMidiMapping | null,
  message: MidiControlChange,
  {
    definitions = CONTROL_DEFINITIONS,
    surface = null,
    routing,
    currentValue,
    currentParts,
    ...options
  }: AutomationCommandOptions & {
    definitions?: readonly AutomationDefinition[];
    surface?: AutomationSurface;
    routing?: AutomationRouting;
    currentValue?: unknown;
    currentParts?: HsbColor;
  } = {},
): MidiCommandResult {
  // A missing mapping and a message for another control end alike, before the key is looked up.
  if (!mapping || !matchesMidiMapping(mapping, message)) return createFailure('unmapped-midi-control');
  const definition = findAutomatableControlDefinition(mapping.key, definitions, surface);
  if (!definition) return createFailure('unknown-key');
  const result = mapMidiValueToControlValue(definition, mapping, message, currentValue, currentParts);
  if (!result.ok) return result;
  const { value, valueKind, parts } = result;
  const { key } = mapping;
  // What this function settles stands after the spread, so the caller's options can't replace the
  // key, the value, the routing or the transport.
  const command = createAutomationCommand({ ...options, key, value, routing, transport: 'midi' });
  return { ok: true, command, valueKind, ...(parts && { parts }) };
}
