/** Whether keys pressed on this element are meant for it; sliders and check boxes count, since keys move them. */
export function isTextEntryElement(element: Element | null): boolean {
  return (
    element instanceof HTMLInputElement ||
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLElement && element.isContentEditable)
  );
}
