/** How often the page says that it lives. */
const PULSE_MS = 500;

/**
 * Lets people close the window while this page is frozen, when it can't answer for itself: a frame of another site has a
 * process of its own, which holds the window back for the application once it has heard nothing for a while.
 */
export function guardFrozenPage(guardAddress: string): void {
  addEventListener('load', () => {
    const frame = document.createElement('iframe');
    frame.src = guardAddress;
    const host = document.createElement('tessel-guard');
    host.style.display = 'none';
    host.attachShadow({ mode: 'closed' }).append(frame);
    document.documentElement.append(host);
    setInterval(() => frame.contentWindow?.postMessage('alive', guardAddress), PULSE_MS);
  });
}
