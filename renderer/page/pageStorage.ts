/** The page's persistent storage, or something that keeps texts like it. */
export type PageStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Null without a page, and where storage is switched off: then nothing is remembered, and nothing fails. */
export function getPageStorage(): PageStorage | null {
  if (typeof document === 'undefined') return null;
  try {
    return window.localStorage;
  } catch {
    return null;
  }
}

export function readStoredJson(storage: PageStorage | null, key: string): unknown {
  try {
    const text = storage?.getItem(key);
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

/** Whether the value has been stored. */
export function writeStoredJson(storage: PageStorage | null, key: string, value: unknown): boolean {
  try {
    storage?.setItem(key, JSON.stringify(value));
    return storage !== null;
  } catch {
    return false;
  }
}

/** A full disk may have room again. */
const LOOK_MS = 2000;

/** Calls back if what was just stored can't be kept until the next start, and again once it is. */
export async function followLoss(tell: (isLost: boolean) => void): Promise<void> {
  const isLost = async () => (await globalThis.desktopApi?.isStored()) === false;
  try {
    if (!(await isLost())) return;
    tell(true);
    do await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    while (await isLost());
    tell(false);
  } catch {
    // Nobody can say.
  }
}

export function isBoundedText(value: unknown, limit = 32_768): value is string {
  return typeof value === 'string' && value.length <= limit && !value.includes('\0');
}
