/*
 * Turns what arrives from outside, such as OSC arguments, into values a control can hold, and
 * turns control values back into OSC arguments. On the way in, normalizeAutomationValue makes a
 * list of the arguments, derives the value kind from the definition and hands the list to the
 * normalizer of that kind. The answer is either an accepted value with its kind or a failure with
 * a reason; bad arguments are reported this way, not thrown. The way out,
 * mapAutomationValueToOscArgs, chooses by the same kind, so both directions agree on what a
 * control is. No state is kept between calls.
 */
import {
  type ControlBinding,
  type ControlDefinition,
  type ControlValue,
  clamp,
  isRecord,
  parseHexColor,
  readNumber,
  toHexByte,
} from '#engine';

/** What automation reads of a control, or of an endpoint that behaves like one. */
export type AutomationDefinition = Pick<
  ControlDefinition,
  | 'key'
  | 'surfaces'
  | 'status'
  | 'sidebarHidden'
  | 'publicReferenceHidden'
  | 'remoteControl'
  | 'group'
  | 'folder'
  | 'groupOrder'
  | 'controlOrder'
  | 'label'
  | 'title'
  | 'defaultValue'
  | 'binding'
>;

/** How a control's value travels: as one number, one truth, one of several words, or three channels. */
export type ControlValueKind = 'scalar' | 'boolean' | 'enum' | 'color';

/** One typed argument of an OSC message: "f", "i", "d" and "s" are understood, other tags only carried. */
export interface OscArgument {
  readonly type: string;
  readonly value: unknown;
}

/**
 * For scalars and colours, 'non-finite-value' also covers an argument whose type tag isn't
 * numeric, because readFiniteArg answers null in both cases.
 */
export type AutomationFailureReason =
  | 'invalid-address'
  | 'unknown-key'
  | 'invalid-arg-count'
  | 'non-finite-value'
  | 'invalid-boolean-arg'
  | 'invalid-enum-arg'
  | 'invalid-enum-value'
  | 'unsupported-value-kind';

/** Why outside input was refused. */
export interface AutomationFailure<Reason extends string = AutomationFailureReason> {
  readonly ok: false;
  readonly reason: Reason;
  readonly detail: null;
}

type AutomationValueResult =
  | { readonly ok: true; readonly value: ControlValue; readonly valueKind: ControlValueKind }
  | AutomationFailure;

/**
 * The scalar and enum normalizers need no more than the binding, so whatever carries one can be
 * passed, not just a full definition.
 */
type Bound = { readonly binding?: ControlBinding };

/**
 * Generic so that the literal reason survives in the type: a caller with reasons of its own gets a
 * failure narrowed to exactly that reason.
 */
export function createFailure<Reason extends string>(reason: Reason): AutomationFailure<Reason> {
  return { ok: false, reason, detail: null };
}

const accept = (value: ControlValue, valueKind: ControlValueKind): AutomationValueResult => ({
  ok: true,
  value,
  valueKind,
});

/**
 * The order of the checks decides. A colour view wins over options, and options win over the
 * default value, so a control with options and a default of 2 is an enum, not a scalar. A string
 * default with neither options nor a numeric bound gives null.
 */
export function getParameterAutomationControlValueKind(
  definition: Pick<AutomationDefinition, 'binding' | 'defaultValue'> | null | undefined,
): ControlValueKind | null {
  if (!isRecord(definition)) return null;
  const { binding, defaultValue } = definition;
  if (binding?.view === 'color') return 'color';
  if (isRecord(binding?.options)) return 'enum';
  if (typeof defaultValue === 'boolean') return 'boolean';
  // One number among the three is enough: a control without a default but with a min of 0 is still
  // a scalar.
  const isNumber = [defaultValue, binding?.min, binding?.max].some((value) => typeof value === 'number');
  return isNumber ? 'scalar' : null;
}

/**
 * The values of the options, not the names they are listed under; empty where the binding has
 * none.
 */
export const readOptionValues = ({ binding }: Bound): string[] => Object.values(binding?.options ?? {});

/** The OSC type tag of an argument; null for a bare value. */
export function readArgType(argument: unknown): string | null {
  return isRecord(argument) && typeof argument.type === 'string' ? argument.type : null;
}

/**
 * An object without a "value" field comes back whole, just as a bare value does.
 */
export function readArgValue(argument: unknown): unknown {
  return isRecord(argument) && 'value' in argument ? argument.value : argument;
}

/**
 * A list is passed on as it is, not copied. Null and undefined become an empty list, which the
 * normalizers then refuse for its count, while 0, false and '' are arguments like others.
 */
export function normalizeArgs(args: unknown): readonly unknown[] {
  if (Array.isArray(args)) return args;
  return args === undefined || args === null ? [] : [args];
}

/**
 * A bare value has no tag and so passes whichever types are asked for; just a tag that is present
 * can be wrong.
 */
const hasType = (argument: unknown, ...types: string[]) => {
  const type = readArgType(argument);
  return type === null || types.includes(type);
};

/**
 * Looks at the tag alone: a bare value passes too, and whether the number is whole isn't checked.
 */
export const isIntegerArg = (argument: unknown): boolean => hasType(argument, 'i');

/** The shortest decimal that is the same 32-bit float: what its sender most likely meant. */
export function canonicalizeOscFloat32(value: number): number {
  const float = Math.fround(value);
  // A sent 0.1 arrives as 0.10000000149011612. One digit gives 0.1, which rounds to the same
  // 32-bit float, so 0.1 is returned. Nine significant digits suffice to tell any two such floats
  // apart.
  for (let digits = 1; digits <= 9; digits++) {
    const decimal = Number(value.toPrecision(digits));
    if (Math.fround(decimal) === float) return decimal;
  }
  // Reached by NaN, which equals nothing, not even itself.
  return value;
}

function readFiniteArg(argument: unknown): number | null {
  if (!hasType(argument, 'f', 'i', 'd')) return null;
  const number = readNumber(readArgValue(argument));
  if (!Number.isFinite(number)) return null;
  // Just "f" has lost digits in transit; integers, doubles and bare numbers keep the precision
  // they came with.
  return readArgType(argument) === 'f' ? canonicalizeOscFloat32(number) : number;
}

export function normalizeScalarValue({ binding }: Bound, args: readonly unknown[]): AutomationValueResult {
  if (args.length !== 1) return createFailure('invalid-arg-count');
  const number = readFiniteArg(args[0]);
  if (number === null) return createFailure('non-finite-value');
  const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY, step = 0 } = binding ?? {};
  // A number out of range is held at the nearest bound, not refused.
  const held = clamp(number, min, max);
  const snaps = Number.isInteger(step) && step >= 1;
  // Multiples of the step count from zero, not from min. Rounding can leave the range again, hence
  // the second clamp: with max 10 and step 4, a 10 becomes 2.5 steps, rounds to 3, gives 12 and is
  // held at 10. Fractional steps don't snap.
  return accept(snaps ? clamp(Math.round(held / step) * step, min, max) : held, 'scalar');
}

export function normalizeBooleanValue(args: readonly unknown[]): AutomationValueResult {
  if (args.length !== 1) return createFailure('invalid-arg-count');
  // A value tagged "f" is refused even if it is 1. Past this check any finite number but 0 means
  // true, so 2 and -1 do as well.
  if (!isIntegerArg(args[0])) return createFailure('invalid-boolean-arg');
  const number = readNumber(readArgValue(args[0]));
  return Number.isFinite(number) ? accept(number !== 0, 'boolean') : createFailure('non-finite-value');
}

export function normalizeEnumValue(definition: Bound, args: readonly unknown[]): AutomationValueResult {
  if (args.length !== 1) return createFailure('invalid-arg-count');
  if (!hasType(args[0], 's')) return createFailure('invalid-enum-arg');
  const value = readArgValue(args[0]);
  // Compared without conversion: the number 1 doesn't match the option '1'.
  const option = readOptionValues(definition).find((known) => known === value);
  return option === undefined ? createFailure('invalid-enum-value') : accept(option, 'enum');
}

export function normalizeColorValue(args: readonly unknown[]): AutomationValueResult {
  if (args.length !== 3) return createFailure('invalid-arg-count');
  // A refused channel drops out and shortens the list, so one bad channel refuses the whole colour
  // instead of shifting the others.
  const channels = args.map(readFiniteArg).filter((channel) => channel !== null);
  return channels.length === 3
    ? accept(`#${channels.map(toHexByte).join('')}`, 'color')
    : createFailure('non-finite-value');
}

export function normalizeAutomationValue(
  definition: AutomationDefinition,
  rawArgs: unknown,
): AutomationValueResult {
  const args = normalizeArgs(rawArgs);
  switch (getParameterAutomationControlValueKind(definition)) {
    case 'scalar':
      return normalizeScalarValue(definition, args);
    case 'boolean':
      return normalizeBooleanValue(args);
    case 'enum':
      return normalizeEnumValue(definition, args);
    case 'color':
      return normalizeColorValue(args);
    default:
      return createFailure('unsupported-value-kind');
  }
}

/** A control's value as a controller gets it back; null when it is none that the control can have. */
export function mapAutomationValueToOscArgs(
  definition: AutomationDefinition,
  value: unknown,
): OscArgument[] | null {
  switch (getParameterAutomationControlValueKind(definition)) {
    case 'scalar': {
      // Goes through the normalizer for input, so a controller is told the clamped and snapped
      // value, the same one its own message would have led to.
      const scalar = normalizeScalarValue(definition, [value]);
      return scalar.ok ? [{ type: 'f', value: scalar.value }] : null;
    }
    case 'boolean':
      // Strictly a boolean: a 1 or 0 held as a number gives null here, though it is accepted as
      // input.
      return typeof value === 'boolean' ? [{ type: 'i', value: value ? 1 : 0 }] : null;
    case 'enum':
      return readOptionValues(definition).some((option) => option === value) ? [{ type: 's', value }] : null;
    case 'color':
      return parseHexColor(value)?.map((channel) => ({ type: 'f', value: channel })) ?? null;
    default:
      return null;
  }
}
