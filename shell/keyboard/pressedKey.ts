// Which key was pressed: the shell and the pages ask the same, so that a shortcut is one on every keyboard.

/** As keyboard events tell of it. */
interface PressedKey {
  readonly key: string;
  /** For a letter that of its Latin twin, whatever script the keyboard writes. */
  readonly keyCode: number;
}

const isLetter = (keyCode: number) => keyCode >= 65 && keyCode <= 90;

/**
 * The key's name; a letter's is Latin and small, with Shift and Caps Lock too. But "é" is itself, though it may lie
 * where others have "w": nobody who writes it means a shortcut.
 */
export function readKey({ key, keyCode }: PressedKey): string {
  if (isLetter(keyCode) && !/^\p{Script=Latin}$/u.test(key))
    return String.fromCharCode(keyCode).toLowerCase();
  return key.length === 1 ? key.toLowerCase() : key;
}
