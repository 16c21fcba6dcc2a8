import { createContext, useContext } from 'react';

/** Whether the controls over the picture have faded out because nobody moves, and a way to keep them. */
export interface ChromeVisibility {
  readonly chromeHidden: boolean;
  /** Held controls stay, however long nobody moves: an open sheet holds them. */
  setChromeHold(held: boolean): void;
}

export const ChromeVisibilityContext = createContext<ChromeVisibility>({
  chromeHidden: false,
  setChromeHold() {},
});

export const useChromeVisibility = () => useContext(ChromeVisibilityContext);
