import type { StoredChanges, StoredTexts } from './documentMessages';

// What pages store lies in two copies. The file of the data folder belongs to the person; the browser's own storage has
// what a killed main process has missed, and is all that older versions know. Here stands what becomes of a copy when
// something happens to it. Those who keep one, the page and the main process, only write that down.

/** Under this key each copy says when it last changed. Older versions leave it alone. */
export const CHANGED_AT = 'shell:changed-at';
const changedAt = (copy: StoredTexts | StoredChanges) => Number(copy[CHANGED_AT] ?? 0);

/** What makes the new texts of the old ones. */
export function findChanges(old: StoredTexts, now: StoredTexts): StoredChanges {
  const removed = Object.keys(old).filter((key) => !(key in now));
  const changed = Object.entries(now).filter(([key, text]) => old[key] !== text);
  return Object.fromEntries([...removed.map((key) => [key, null]), ...changed]);
}

export const areSame = (one: StoredTexts, other: StoredTexts) =>
  one === other || Object.keys(findChanges(one, other)).length === 0;

/** A copy that hears of changes. They may have been made before the last ones that it has heard of. */
export function applyChanges(copy: StoredTexts, changes: StoredChanges): StoredTexts {
  const latest = changedAt(changes) < changedAt(copy) ? { [CHANGED_AT]: copy[CHANGED_AT] } : {};
  const kept = Object.entries({ ...copy, ...changes, ...latest }).filter(([, text]) => text !== null);
  return Object.fromEntries(kept) as StoredTexts;
}

/** What a page changes now counts as the newest, also where another computer's clock is ahead. */
export function dateChanges(copy: StoredTexts, changes: StoredChanges): StoredChanges {
  return { ...changes, [CHANGED_AT]: `${Math.max(Date.now(), changedAt(copy) + 1)}` };
}

/** With which a document begins that finds both. */
export function chooseCopy(files: StoredTexts, browsers: StoredTexts): StoredTexts {
  // From before there was a file, and perhaps nowhere else.
  if (!(CHANGED_AT in browsers)) return { ...browsers, ...files };
  // The main process may have missed the last change; and of the same age, only an older version has changed them.
  return changedAt(browsers) >= changedAt(files) ? browsers : files;
}

/** The file after two computers have had it, each since it was as both have `known` it. */
export function joinCopies(known: StoredTexts, own: StoredTexts, others: StoredTexts): StoredTexts {
  if (areSame(known, others)) return own;
  if (areSame(known, own)) return others;
  // The browsers of each lack what the other has changed: this is newer than both.
  const date = Math.max(changedAt(own), changedAt(others)) + 1;
  return applyChanges(others, { ...findChanges(known, own), [CHANGED_AT]: `${date}` });
}
