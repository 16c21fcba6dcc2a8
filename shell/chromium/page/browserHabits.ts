// What a browser does with a page by habit, and an application must not: zoom, go back, open windows, load what is
// dropped on it. Each habit is stopped only where the page has no use of its own for the event.

const isTextField = (target: EventTarget | null) =>
  target instanceof HTMLElement &&
  (target.isContentEditable ||
    target.matches('input:not([type]), input[type=text], input[type=search], textarea'));

const opensWindow = (target: string) => !/^(_self|_top|_parent)?$/i.test(target);

/** The address that a form would be sent to in a window of its own. */
function formAddress({ target, submitter }: SubmitEvent): string | null {
  if (!(target instanceof HTMLFormElement)) return null;
  const button = submitter as HTMLButtonElement | null;
  if (!opensWindow(button?.getAttribute('formtarget') ?? target.target)) return null;
  const address = new URL(button?.getAttribute('formaction') ?? target.action, document.baseURI);
  if (target.method === 'get') {
    const fields = [...new FormData(target, submitter)].map(([name, value]) => [name, String(value)]);
    address.search = String(new URLSearchParams(fields));
  }
  return address.href;
}

/** The address of a link whose click would open a window. */
function windowAddress(event: MouseEvent): string | null {
  const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement && part.href !== '');
  if (!(link instanceof HTMLAnchorElement)) return null;
  const wantsWindow =
    event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || opensWindow(link.target);
  return wantsWindow ? link.href : null;
}

export function guardBrowserHabits(openWindow: (address: string) => void): void {
  window.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
  // Two fingers zoom as well, and nothing but two fingers would undo it.
  const touches = new CSSStyleSheet();
  touches.replaceSync(':root { touch-action: pan-x pan-y; }');
  document.adoptedStyleSheets.push(touches);
  window.addEventListener('mouseup', (event) => event.button >= 3 && event.preventDefault());
  window.addEventListener('contextmenu', (event) => {
    if (!isTextField(event.composedPath()[0] ?? null)) event.preventDefault();
  });
  for (const type of ['dragover', 'drop'] as const)
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  window.addEventListener('submit', (event) => {
    const address = event.defaultPrevented ? null : formAddress(event);
    if (address === null) return;
    event.preventDefault();
    openWindow(address);
  });
  for (const type of ['click', 'auxclick'] as const)
    window.addEventListener(type, (event) => {
      const address = event.defaultPrevented || event.button > 1 ? null : windowAddress(event);
      if (address === null) return;
      event.preventDefault();
      openWindow(address);
    });
}
