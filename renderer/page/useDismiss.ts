import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { findTabStops } from './keepFocus';

/** Something that people open and close again: a sheet, a sidebar, a dialog. */
interface DismissOptions {
  readonly isOpen: boolean;
  /** Names what is open where one thing may take another's place: the focus then returns to the opener of the last. */
  readonly subject?: string | null;
  readonly onDismiss: () => void;
  /** A click outside of the root closes it. True by default. */
  readonly closesOutside?: boolean;
  /** What belongs to the root though it lies elsewhere in the document. */
  readonly ownLayers?: string;
  /** Nothing else can be used meanwhile, so Tab stays inside. */
  readonly isModal?: boolean;
  /** Gets the focus back where the button that opened it is drawn anew. Else whatever had it. */
  readonly openerRef?: RefObject<HTMLElement | null>;
}

/** What is open now, the newest last: it closes first. */
const opened: { dismiss: () => void }[] = [];

function dismissNewest(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.defaultPrevented) return;
  event.preventDefault();
  opened.at(-1)?.dismiss();
}

function holdTab(event: KeyboardEvent, root: HTMLElement): void {
  if (event.key !== 'Tab') return;
  const places = findTabStops(root);
  const [from, to] = event.shiftKey ? [places[0], places.at(-1)] : [places.at(-1), places[0]];
  const isInside = root.contains(document.activeElement) && document.activeElement !== root;
  if (isInside && document.activeElement !== from) return;
  event.preventDefault();
  (to ?? root).focus();
}

/**
 * Closes what is open with Escape or a click outside, and looks after the keyboard: where the focus would be lost it
 * goes to the root, which needs a `tabIndex` for that, and it returns to where it came from.
 */
export function useDismiss(
  rootRef: RefObject<HTMLElement | null>,
  { isOpen, subject, onDismiss, closesOutside = true, ownLayers, isModal = false, openerRef }: DismissOptions,
): void {
  const latest = useRef(onDismiss);
  latest.current = onDismiss;
  const before = useRef<Element | null>(null);

  // Earlier than any effect of what has opened, which may take the focus by itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another subject has another opener
  useLayoutEffect(() => {
    if (isOpen) before.current = document.activeElement;
  }, [isOpen, subject]);

  useEffect(() => {
    if (!isOpen) return;
    const root = rootRef.current;
    const focused = document.activeElement;
    const entry = { dismiss: () => latest.current() };
    const closeOutside = ({ target }: PointerEvent) => {
      const isOwnLayer = ownLayers && target instanceof Element && target.closest(ownLayers);
      if (!isOwnLayer && !rootRef.current?.contains(target as Node)) entry.dismiss();
    };
    const keepInside = (event: KeyboardEvent) => {
      if (opened.at(-1) === entry && rootRef.current) holdTab(event, rootRef.current);
    };
    // Between two elements the focus is nowhere, too, but on its way.
    let next: EventTarget | null = null;
    const followFocus = ({ relatedTarget }: FocusEvent) => {
      next = relatedTarget;
    };
    if (opened.length === 0) window.addEventListener('keydown', dismissNewest);
    opened.push(entry);
    window.addEventListener('focusout', followFocus, true);
    if (closesOutside) window.addEventListener('pointerdown', closeOutside, true);
    if (isModal) window.addEventListener('keydown', keepInside, true);
    if (isModal ? !root?.contains(focused) : focused === document.body) root?.focus({ preventScroll: true });

    return () => {
      opened.splice(opened.indexOf(entry), 1);
      if (opened.length === 0) window.removeEventListener('keydown', dismissNewest);
      window.removeEventListener('pointerdown', closeOutside, true);
      window.removeEventListener('keydown', keepInside, true);
      window.removeEventListener('focusout', followFocus, true);
      const { activeElement } = document;
      const isLost = activeElement === document.body && next === null;
      if (!isLost && !root?.contains(activeElement)) return;
      const opener = openerRef?.current ?? (before.current as HTMLElement | null);
      if (opener?.isConnected && opener !== document.body) opener.focus({ preventScroll: true });
    };
  }, [isOpen, closesOutside, ownLayers, isModal, rootRef, openerRef]);
}
