/** A knob that moved this recently is in somebody's hand, and keeps its control. */
const MIDI_PICKUP_INPUT_HOLD_MS = 350;

interface Pickup {
  hasControl: boolean;
  lastValue: number | null;
  movedAtMs: number;
}

/** Keeps a knob from making its control jump: it has to meet the value before it may turn it. */
export function createMidiPickup({ now }: { now(): number }) {
  const pickups = new Map<string, Pickup>();
  return {
    /** Whether the knob may turn its control, which stands where the knob would be at `target`. */
    accept(controlKey: string, value: number, target: number): boolean {
      const pickup = pickups.get(controlKey) ?? { hasControl: false, lastValue: null, movedAtMs: 0 };
      const distance = value - target;
      const before = pickup.lastValue === null ? null : pickup.lastValue - target;
      const hasCrossed = before !== null && (before === 0 || before * distance < 0);
      const hasControl = pickup.hasControl || Math.abs(distance) <= 1 || hasCrossed;
      pickups.set(controlKey, { hasControl, lastValue: value, movedAtMs: now() });
      return hasControl;
    },
    /** Tells where the control stands now. A knob that rests elsewhere has to meet it again. */
    follow(controlKey: string, target: number): void {
      const pickup = pickups.get(controlKey);
      if (pickup?.lastValue == null || now() - pickup.movedAtMs <= MIDI_PICKUP_INPUT_HOLD_MS) return;
      if (Math.abs(pickup.lastValue - target) > 1) pickup.hasControl = false;
    },
    reset: () => pickups.clear(),
  };
}
