const PRESSABLE = 'button, a, input, label, select, summary, [role], [tabindex]';
/** Waits for a second press, which destroys something. */
const ARMED = '[data-armed], [data-stop-armed]';
/** As long as systems wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 500;

/** A click on a label is one on what it names. */
const namedBy = <Part extends EventTarget>(part: Part) =>
  (part instanceof HTMLLabelElement && part.control) || part;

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

  /** Whether the last press came quickly after another, and found armed what it pressed. */
  let hasFoundArmed = false;
  let keyPressedAt = Number.NEGATIVE_INFINITY;

  const isQuick = ({ detail, isTrusted, timeStamp }: MouseEvent) => {
    // Keys and scripts press without a pointer, and nobody counts how often.
    if (detail > 0) return detail > 1;
    const sinceKeyMs = timeStamp - keyPressedAt;
    keyPressedAt = timeStamp;
    return isTrusted && sinceKeyMs < DOUBLE_PRESS_MS;
  };
  /** In one go nobody confirms what the press before has armed; the one after that may. */
  const confirmsUnread = (pressed: Element, event: MouseEvent) => {
    const isConfirming = isQuick(event) && pressed.matches(ARMED);
    const isUnread = isConfirming && !hasFoundArmed;
    hasFoundArmed = isConfirming;
    return isUnread;
  };
  const isUnderHand = (pressed: Element, count: number) =>
    touched.includes(pressed) && (count !== 2 || pressedBefore === undefined || pressed === pressedBefore);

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
      const isByHand = event.detail > 0;
      const isRefused =
        pressed !== null &&
        (confirmsUnread(pressed, event) || (isByHand && !isUnderHand(pressed, event.detail)));
      if (isByHand) pressedNow = isRefused ? null : pressed;
      if (!isRefused) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}
