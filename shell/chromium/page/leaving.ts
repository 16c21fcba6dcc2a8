/**
 * Holds the window back when people close it, so that the application can answer first. Leaving for another document
 * passes: that was judged already.
 */
export function guardLeaving(): void {
  let isNavigating = false;
  // Comes before "beforeunload", and only when the page goes elsewhere or loads anew.
  const { navigation } = window as unknown as { navigation?: EventTarget };
  navigation?.addEventListener('navigate', (event) => {
    isNavigating = !(event as Event & { hashChange: boolean }).hashChange;
    setTimeout(() => (isNavigating = false), 1000);
  });
  window.addEventListener('beforeunload', (event) => {
    if (!isNavigating) event.preventDefault();
  });
}
