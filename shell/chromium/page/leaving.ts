/** The part of the browser's "navigate" event that matters here. */
type NavigateEvent = Event & {
  readonly destination: { readonly url: string; readonly sameDocument: boolean };
  /** The name of the file that is to be saved instead. */
  readonly downloadRequest: string | null;
};

/**
 * Holds the window back when people close it, so that the application can answer first. Leaving for another document
 * passes: that is judged elsewhere, by the request for it. Where no request is made, such as for mail links and
 * documents that the page has made itself, it is stopped here, and the application hears of it.
 */
export function guardLeaving(wantNavigation: (address: string) => void): void {
  let isNavigating = false;
  // Comes right before the "beforeunload" of a page that goes elsewhere or loads anew, in the same task, and never
  // before a close.
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener('navigate', (event) => {
    const { destination, downloadRequest } = event as NavigateEvent;
    const { url, sameDocument } = destination;
    if (!sameDocument && downloadRequest === null && !/^(https?|file):/.test(url)) {
      event.preventDefault();
      return wantNavigation(url);
    }
    isNavigating = !sameDocument;
    // Some lead out of the page without leaving it, such as downloads.
    setTimeout(() => (isNavigating = false));
  });
  window.addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault();
    isNavigating = false;
  });
}
