const told = new Set<string>();

/** Whoever knocks a thousand times with a wrong key is worth one line. */
export function warnOnce(sentence: string): void {
  if (told.has(sentence)) return;
  told.add(sentence);
  console.warn(`[shell] ${sentence}`);
}
