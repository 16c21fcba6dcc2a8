const PRESSABLE = 'button, a, input, label, select, summary, [role], [tabindex]';
/** Waits for a second press, which destroys something. */
const ARMED = '[data-armed], [data-stop-armed]';
/** As long as systems wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 500;

/** A click on a label is one on what it names. */
const namedBy = (part: EventTarget) => (part instanceof HTMLLabelElement && part.control) || part;

/**
 * A hand means what it saw when it came down. But a finger presses whatever has appeared under it by the time it is
 * lifted, such as the controls that it woke; and the second half of a double click what the first half has put there.
 * Many click everything twice, and worn mice, keys and pedals do so by themselves: that ends no show, and deletes
 * nothing.
 */
export function guardPresses(): void {
  let touched: readonly EventTarget[] = [];
  /** By this press, and by the one before; undefined for one that was drawn away, which has changed nothing. */
  let pressedNow: EventTarget | null | undefined;
  let pressedBefore: EventTarget | null | undefined;

  const isMeant = (pressed: EventTarget, count: number) =>
    touched.includes(pressed) &&
    (count !== 2 ||
      pressedBefore === undefined ||
      (pressed === pressedBefore && !(pressed as Element).matches(ARMED)));

  let keyPressedAt = Number.NEGATIVE_INFINITY;
  const isMeantByKey = (pressed: EventTarget, { isTrusted, timeStamp }: MouseEvent) => {
    if (!isTrusted) return true;
    const isDoubled = timeStamp - keyPressedAt < DOUBLE_PRESS_MS && (pressed as Element).matches(ARMED);
    keyPressedAt = isDoubled ? Number.NEGATIVE_INFINITY : timeStamp;
    return !isDoubled;
  };

  window.addEventListener(
    'pointerdown',
    (event) => {
      touched = event.composedPath().map(namedBy);
      pressedBefore = pressedNow;
      pressedNow = undefined;
    },
    true,
  );
  window.addEventListener(
    'click',
    (event) => {
      const part = (event.target as Element).closest(PRESSABLE);
      const pressed = part && namedBy(part);
      // Keys and scripts press without a pointer.
      const isByHand = event.detail > 0;
      const isRefused =
        pressed !== null && !(isByHand ? isMeant(pressed, event.detail) : isMeantByKey(pressed, event));
      if (isByHand) pressedNow = isRefused ? null : pressed;
      if (!isRefused) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}
