/** The part of the browser's "navigate" event that matters here. */
type NavigateEvent = Event & { readonly destination: { readonly sameDocument: boolean } };

/**
 * Holds the window back when people close it, so that the application can answer first. Leaving for another document
 * passes: that is judged elsewhere.
 */
export function guardLeaving(): void {
  let isNavigating = false;
  // Comes right before the "beforeunload" of a page that goes elsewhere or loads anew, and never before a close.
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', (event) => {
    isNavigating = !(event as NavigateEvent).destination.sameDocument;
    // Some lead out of the page without leaving it, such as mail links.
    setTimeout(() => (isNavigating = false), 100);
  });
  window.addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault();
    isNavigating = false;
  });
}
