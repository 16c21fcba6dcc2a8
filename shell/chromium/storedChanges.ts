import type { StoredChanges, StoredTexts } from './documentMessages';

/** What makes the new texts of the old ones. */
export function findChanges(old: StoredTexts, now: StoredTexts): StoredChanges {
  const removed = Object.keys(old).filter((key) => !(key in now));
  const changed = Object.entries(now).filter(([key, text]) => old[key] !== text);
  return Object.fromEntries([...removed.map((key) => [key, null]), ...changed]);
}

export function applyChanges(texts: StoredTexts, changes: StoredChanges): StoredTexts {
  const kept = Object.entries({ ...texts, ...changes }).filter(([, text]) => text !== null);
  return Object.fromEntries(kept) as StoredTexts;
}
