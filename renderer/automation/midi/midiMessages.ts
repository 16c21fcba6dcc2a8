/** A knob, a fader or a button that moved. */
export interface MidiControlChange {
  readonly type: 'controlchange';
  readonly inputId: string | null;
  /** From 1 to 16. */
  readonly channel: number;
  readonly controller: number;
  readonly value: number;
}

/** A device's choice among numbered programs, counted from 0. */
export interface MidiProgramChange {
  readonly type: 'programchange';
  readonly inputId: string | null;
  readonly channel: number;
  readonly program: number;
}

const CONTROL_CHANGE = 0xb0;
const PROGRAM_CHANGE = 0xc0;

/** Notes, clocks and everything else that Tessel doesn't listen to read as null. */
export function parseMidiMessage(
  data: ArrayLike<number>,
  inputId: string | null,
): MidiControlChange | MidiProgramChange | null {
  const [status = 0, first = 0, value = 0] = Array.from(data);
  const channel = (status & 0x0f) + 1;
  const kind = status & 0xf0;
  if (kind === CONTROL_CHANGE && data.length >= 3) {
    return { type: 'controlchange', inputId, channel, controller: first, value };
  }
  if (kind === PROGRAM_CHANGE && data.length >= 2) {
    return { type: 'programchange', inputId, channel, program: first };
  }
  return null;
}
