/** Where Tab stops; of radio buttons only at the one that is chosen. */
const FOCUSABLE =
  'a[href], button:enabled, input:enabled:not([type="radio"]:not(:checked)), select:enabled, textarea:enabled, [tabindex]';
const GROUPS = '[role="group"], [role="dialog"], fieldset, section, aside';

const canBeReached = (element: Element) =>
  !element.closest('[inert]') && element.checkVisibility({ visibilityProperty: true });

export const findTabStops = (root: Element): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) => stop.tabIndex >= 0 && canBeReached(stop),
  );

/** What a control is called. One that is drawn in two ways, such as a value and its field, has one `data-place`. */
const nameOf = ({ dataset, ariaLabel, textContent }: HTMLElement) =>
  dataset.place ?? ariaLabel ?? textContent;

/** Something around what loses the focus; of a list also how many of its stops come before that. */
interface Surroundings {
  readonly element: HTMLElement;
  readonly before: number | null;
}

interface Loss {
  readonly leaving: HTMLElement;
  readonly name: string;
  /** The nearest first. */
  readonly around: readonly Surroundings[];
}

function describeLoss(leaving: HTMLElement): Loss {
  const isBefore = (stop: Element) =>
    stop.compareDocumentPosition(leaving) === Node.DOCUMENT_POSITION_FOLLOWING;
  const around: Surroundings[] = [];
  for (let element = leaving.parentElement; element; element = element.parentElement)
    around.push({
      element,
      before: element.matches('ul, ol') ? findTabStops(element).filter(isBefore).length : null,
    });
  return { leaving, name: nameOf(leaving), around };
}

function findHeir({ leaving, name, around }: Loss): HTMLElement | null {
  for (const { element, before } of around) {
    if (!element.isConnected) continue;
    const stops = findTabStops(element);
    if (stops.includes(leaving)) return leaving;
    const namesake = name && stops.find((stop) => nameOf(stop) === name);
    if (namesake) return namesake;
    if (before !== null && stops.length > 0) return stops[Math.min(before, stops.length - 1)]!;
    if (element.matches(GROUPS) && canBeReached(element)) return element;
  }
  return null;
}

function focus(heir: HTMLElement): void {
  if (heir.tabIndex < 0 && !heir.hasAttribute('tabindex')) {
    heir.tabIndex = -1;
    heir.addEventListener('blur', () => heir.removeAttribute('tabindex'), { once: true });
  }
  heir.focus({ preventScroll: heir.matches(GROUPS) });
}

/** Another view may take its time to appear in place of the last. */
const RETRY_MS = 100;
const RETRIES = 30;

/**
 * Whatever has the focus may go by the very key that was pressed on it; nowhere, the focus would send a screen reader
 * back to where the window begins. It goes to what is called the same, or in a list to the same button of the next
 * entry. Else it goes to the group around, where the next key presses nothing: which button is the nearest while much
 * appears and disappears, is chance. After a click it may be nowhere, since the keys that follow are meant for the
 * window.
 */
export function keepFocus(): void {
  let loss: Loss | null = null;
  let isKeyDown = false;
  /** A click, a turn of the wheel and Tab take the focus away on purpose. */
  let isTakenAway = false;

  const settle = (retries = RETRIES) => {
    // A key that is still held would press what gets the focus now.
    if (isKeyDown || !loss) return;
    const heir = document.activeElement === document.body ? findHeir(loss) : null;
    if (heir) focus(heir);
    if (document.activeElement !== document.body || retries === 0) loss = null;
    else setTimeout(settle, RETRY_MS, retries - 1);
  };
  const leave = () => {
    isTakenAway = true;
    loss = null;
  };
  window.addEventListener('pointerdown', leave, true);
  window.addEventListener('wheel', leave, { capture: true, passive: true });
  window.addEventListener(
    'keydown',
    ({ key }) => {
      isKeyDown = true;
      isTakenAway = key === 'Tab';
    },
    true,
  );
  window.addEventListener('keyup', () => {
    isKeyDown = false;
    settle();
  });
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget || isTakenAway) return;
    loss = describeLoss(target as HTMLElement);
    // It hears of this before it goes.
    queueMicrotask(settle);
  });
}
