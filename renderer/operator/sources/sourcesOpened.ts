import { STORAGE_NAME } from '#identity';
import { getPageStorage } from '../../page/pageStorage';

const STORAGE_KEY = `${STORAGE_NAME}.ui.sourcesOpened.v1`;

/** Whether somebody has ever found the way to the sources, so that nothing has to point at it any more. */
export function readSourcesOpened(): boolean {
  try {
    return getPageStorage()?.getItem(STORAGE_KEY) === 'true';
  } catch {
    return false;
  }
}

export function markSourcesOpened(): void {
  try {
    getPageStorage()?.setItem(STORAGE_KEY, 'true');
  } catch {
    // It is known until the window closes.
  }
}
