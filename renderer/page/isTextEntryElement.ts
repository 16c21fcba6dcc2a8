/** Whether keys pressed on this element are meant for it; sliders, check boxes and drop-downs count, since keys move them. */
export function isTextEntryElement(element: Element | null): boolean {
  return (
    element instanceof HTMLInputElement ||
    element instanceof HTMLTextAreaElement ||
    element instanceof HTMLSelectElement ||
    (element instanceof HTMLElement && element.isContentEditable)
  );
}
