import type { KeyboardEvent } from 'react';

const CHOOSING_KEYS = [
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
];

/**
 * Lets a list's keys open it, as on a Mac. Elsewhere each would choose the next entry at once, and what a show's output
 * is to be is only said with Enter.
 */
export function openWithKeys(event: KeyboardEvent<HTMLSelectElement>): void {
  const { key, ctrlKey, metaKey, altKey, currentTarget } = event;
  if (ctrlKey || metaKey || altKey || event.defaultPrevented) return;
  const isChoosing = CHOOSING_KEYS.includes(key);
  // Letters choose as well.
  if (isChoosing || (key.length === 1 && key !== ' ')) event.preventDefault();
  if (isChoosing) currentTarget.showPicker();
}
