import { useEffect, useRef } from 'react';
import { readKey } from '#shell/keyboard';
import { isTextEntryElement } from '../../page/isTextEntryElement';

/** What the source's keys do. */
interface SourceShortcuts {
  /** Ctrl or Command with O. */
  readonly openFile: () => void;
  /** M; null while there is nothing to mute. */
  readonly toggleMuted: (() => void) | null;
}

/** The dock's keyboard shortcuts, which are left to whoever types a text. */
export function useSourceShortcuts(shortcuts: SourceShortcuts): void {
  const latest = useRef(shortcuts);
  latest.current = shortcuts;
  useEffect(() => {
    const findAction = (event: KeyboardEvent) => {
      const { ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
      const { openFile, toggleMuted } = latest.current;
      const hasCommand = ctrlKey || metaKey;
      if (altKey) return null;
      const key = readKey(event);
      if (key === 'o') return hasCommand && !shiftKey ? openFile : null;
      return key === 'm' && !hasCommand && !repeat ? toggleMuted : null;
    };
    const handleKey = (event: KeyboardEvent) => {
      const act = findAction(event);
      if (!act || isTextEntryElement(event.target as Element)) return;
      event.preventDefault();
      act();
    };
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, []);
}
