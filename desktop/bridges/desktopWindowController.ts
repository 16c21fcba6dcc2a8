import { DESKTOP_CHANNELS, type DesktopFullscreenState, type DesktopWindowControls } from '#shared';
import type { PageShell } from '#shell/page';

/** Keeps the last known full-screen state for the page, so that asking for it costs no message. */
export function createDesktopWindowController({
  invoke,
  send,
  subscribe,
}: Pick<PageShell, 'invoke' | 'send' | 'subscribe'>): DesktopWindowControls {
  let fullscreen = false;
  const listeners = new Set<(state: DesktopFullscreenState) => void>();

  function adopt(state: unknown): DesktopFullscreenState {
    fullscreen = (state as DesktopFullscreenState | null)?.fullscreen === true;
    const adopted = { fullscreen };
    for (const listener of listeners) listener(adopted);
    return adopted;
  }

  subscribe(DESKTOP_CHANNELS.fullscreenState, adopt);

  return {
    async toggleFullscreen() {
      return adopt(await invoke(DESKTOP_CHANNELS.toggleFullscreen));
    },
    getFullscreenState: () => ({ fullscreen }),
    subscribeFullscreenState(listener) {
      if (typeof listener !== 'function') return () => {};
      listeners.add(listener);
      listener({ fullscreen });
      // The window may have been full screen before this page was there to hear of it.
      invoke(DESKTOP_CHANNELS.getFullscreenState).then(
        (state) => {
          if (listeners.has(listener)) adopt(state);
        },
        () => {},
      );
      return () => {
        listeners.delete(listener);
      };
    },
    setShowOnAir: (onAir) => send(DESKTOP_CHANNELS.showOnAir, onAir === true),
  };
}
