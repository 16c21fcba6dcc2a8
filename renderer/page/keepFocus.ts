/** Where Tab stops; of radio buttons only at the one that is chosen. */
const FOCUSABLE =
  'a[href], button:enabled, input:enabled:not([type="radio"]:not(:checked)), select:enabled, textarea:enabled, [tabindex]';

export const findTabStops = (root: Element): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) =>
      stop.tabIndex >= 0 && !stop.closest('[inert]') && stop.checkVisibility({ visibilityProperty: true }),
  );

/** An element around the one that loses the focus, and how many of its stops come before that one. */
interface Surroundings {
  readonly element: Element;
  readonly before: number;
}

function describeSurroundings(leaving: Element): Surroundings[] {
  const isBefore = (stop: Element) =>
    stop.compareDocumentPosition(leaving) === Node.DOCUMENT_POSITION_FOLLOWING;
  const surroundings: Surroundings[] = [];
  for (let element = leaving.parentElement; element; element = element.parentElement)
    surroundings.push({ element, before: findTabStops(element).filter(isBefore).length });
  return surroundings;
}

/** Whether there is anything left. What has only let go of the focus is the nearest itself. */
function focusNearest(surroundings: readonly Surroundings[]): boolean {
  for (const { element, before } of surroundings) {
    const stops = element.isConnected ? findTabStops(element) : [];
    if (stops.length === 0) continue;
    stops[Math.min(before, stops.length - 1)]!.focus();
    return true;
  }
  return false;
}

/** Another view may take its time to appear in place of the last. */
const RETRY_MS = 100;
const RETRIES = 30;

/**
 * Whatever has the focus may go, or be switched off, by the very key that was pressed on it. The focus then moves to
 * the nearest thing that remains: nowhere, it would send a screen reader back to where the window begins. After a
 * click it may be nowhere, since the keys that follow are meant for the window.
 */
export function keepFocus(): void {
  let lostIn: readonly Surroundings[] | null = null;
  let isKeyDown = false;
  /** A click, a turn of the wheel and Tab take the focus away on purpose. */
  let isTakenAway = false;

  const settle = (retries = RETRIES) => {
    // A key that is still held would press what gets the focus now.
    if (isKeyDown || !lostIn) return;
    if (document.activeElement !== document.body || focusNearest(lostIn) || retries === 0) lostIn = null;
    else setTimeout(settle, RETRY_MS, retries - 1);
  };
  const leave = () => {
    isTakenAway = true;
    lostIn = null;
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
    lostIn = describeSurroundings(target as Element);
    // It hears of this before it goes.
    queueMicrotask(settle);
  });
}
