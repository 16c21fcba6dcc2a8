/** A list opens under the mouse's first press, and its keys choose from it without opening it. */
const LIST_EVENTS = ['mousedown', 'keydown'] as const;
const KEYS_THAT_LEAVE = ['Tab', 'Escape'];

const isRestrained = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.closest('[aria-disabled="true"]') !== null;

/**
 * A control that does nothing for now says so with `aria-disabled` alone, and this sees to it that it does nothing.
 * HTML's own `disabled` would throw the keyboard out of what it has just pressed.
 */
export function restrainDisabled(): void {
  window.addEventListener(
    'click',
    (event) => {
      if (!isRestrained(event.target)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  for (const type of LIST_EVENTS)
    window.addEventListener(
      type,
      (event) => {
        const isLeaving = event instanceof KeyboardEvent && KEYS_THAT_LEAVE.includes(event.key);
        if (event.target instanceof HTMLSelectElement && isRestrained(event.target) && !isLeaving)
          event.preventDefault();
      },
      true,
    );
}
