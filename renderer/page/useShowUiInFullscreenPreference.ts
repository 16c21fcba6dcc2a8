import { useCallback, useState } from 'react';
import { STORAGE_NAME } from '#identity';
import { getPageStorage } from './pageStorage';

const STORAGE_KEY = `${STORAGE_NAME}.ui.showUiInFullscreen.v1`;

function readPreference(): boolean {
  try {
    return getPageStorage()?.getItem(STORAGE_KEY) === '1';
  } catch {
    return false;
  }
}

/** Whether the controls stay on the picture in full screen; remembered from one start to the next. */
export function useShowUiInFullscreenPreference() {
  const [showUiInFullscreen, setState] = useState(readPreference);
  const setShowUiInFullscreen = useCallback((value: boolean) => {
    setState(value === true);
    try {
      getPageStorage()?.setItem(STORAGE_KEY, value === true ? '1' : '0');
    } catch {
      // It holds until the window closes.
    }
  }, []);
  return { showUiInFullscreen, setShowUiInFullscreen };
}
