import { clamp } from '../numbers/clamp';
import { parseHexColor, toHexByte } from './hexColor';
import { type HsbColor, hsbToRgb, rgbToHsb } from './hsbColor';

export const MIDI_VALUE_MIN = 0;
export const MIDI_VALUE_MAX = 127;

/** The value that rests at the centre of a knob. */
const MIDI_VALUE_CENTRE = 64;

export const PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS = Object.freeze([
  'hue',
  'saturation',
  'brightness',
] as const);
export type MidiColorComponent = (typeof PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS)[number];

function clampMidiValue(value: number): number {
  return clamp(value, MIDI_VALUE_MIN, MIDI_VALUE_MAX);
}

export function roundMidiValue(value: number): number {
  return Math.round(clampMidiValue(value));
}

/** Spreads a controller's travel over a range. Where the range spans zero, the centre of the knob is exactly zero. */
export function scaleMidiValueToRange(value: number, min: number, max: number): number {
  const held = clampMidiValue(value);
  if (min < 0 && max > 0) {
    return held <= MIDI_VALUE_CENTRE
      ? min - (held / MIDI_VALUE_CENTRE) * min
      : ((held - MIDI_VALUE_CENTRE) / (MIDI_VALUE_MAX - MIDI_VALUE_CENTRE)) * max;
  }
  return min + (held / MIDI_VALUE_MAX) * (max - min);
}

interface MidiAddress {
  /** Null stands for any input. */
  readonly inputId?: string | null;
  readonly channel: unknown;
  readonly controller: unknown;
}

export function matchesMidiMapping(
  mapping: MidiAddress | null | undefined,
  message: (MidiAddress & { readonly type: string }) | null | undefined,
): boolean {
  if (!mapping || message?.type !== 'controlchange') return false;
  const mappedInput = mapping.inputId ?? null;
  const input = message.inputId ?? null;
  if (mappedInput !== null && input !== null && mappedInput !== input) return false;
  return (
    Number(mapping.channel) === Number(message.channel) &&
    Number(mapping.controller) === Number(message.controller)
  );
}

type MidiColorResult =
  | { readonly ok: true; readonly value: string; readonly valueKind: 'color'; readonly parts: HsbColor }
  | {
      readonly ok: false;
      readonly reason: 'invalid-color-component' | 'missing-current-value' | 'invalid-current-color';
      readonly detail: null;
    };

/**
 * Replaces the mapped part of a colour and keeps the other two.
 * @param currentParts where they are known better than the current value tells: black has no hue, and grey no more of it
 */
export function setColorComponentFromMidi(
  mapping: { readonly colorComponent?: unknown },
  value: number,
  currentValue: unknown,
  currentParts?: HsbColor,
): MidiColorResult {
  const refuse = (reason: Extract<MidiColorResult, { ok: false }>['reason']) =>
    ({ ok: false, reason, detail: null }) as const;
  const component = PARAMETER_AUTOMATION_MIDI_COLOR_COMPONENTS.find(
    (name) => name === mapping.colorComponent,
  );
  if (!component) return refuse('invalid-color-component');
  if (currentValue === null || currentValue === undefined) return refuse('missing-current-value');
  const current = parseHexColor(currentValue);
  if (!current) return refuse('invalid-current-color');
  // A hue of 1 is a hue of 0 again, so the top of the travel stops one step short of it.
  const travel = component === 'hue' ? MIDI_VALUE_MAX + 1 : MIDI_VALUE_MAX;
  const parts = { ...(currentParts ?? rgbToHsb(current)), [component]: clampMidiValue(value) / travel };
  return { ok: true, value: `#${hsbToRgb(parts).map(toHexByte).join('')}`, valueKind: 'color', parts };
}
