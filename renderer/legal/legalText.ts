// Reads the plain texts of the terms into what a page can draw.

/** One promise of the summary: a short term and what it means. */
interface TermsGlanceItem {
  readonly term: string | null;
  readonly detail: string;
}

/** One block of the agreement, in the order of the text. */
export type LegalDocumentBlock =
  | { readonly kind: 'documentHeader'; readonly title: string }
  | { readonly kind: 'heading' | 'paragraph'; readonly text: string }
  | { readonly kind: 'list'; readonly items: readonly string[] };

const BULLET = '- ';

/**
 * Gives no lines for anything but a string with visible text, so both parsers can take unknown
 * values. Lines keep their indentation and a possible carriage return; callers trim.
 */
const readLines = (text: unknown) => (typeof text === 'string' && text.trim() ? text.split('\n') : []);
/**
 * Text without letters passes too, as upper-casing doesn't change it.
 */
const isCapitals = (text: string) => text === text.toUpperCase();

export function parseTermsGlanceItems(text: unknown): TermsGlanceItem[] {
  const items: string[] = [];
  for (const line of readLines(text).map((line) => line.trim())) {
    // Lines before the first bullet are dropped. Later ones join the last item, even unindented or
    // after a blank line, which differs from the agreement's lists.
    if (line.startsWith(BULLET)) items.push(line.slice(BULLET.length).trim());
    else if (line && items.length > 0) items[items.length - 1] += ` ${line}`;
  }
  return items.map((item) => {
    // Only the first colon divides: "Data: stays: here" gives the term "Data" and the detail
    // "stays: here".
    const colon = item.indexOf(':');
    return colon === -1
      ? { term: null, detail: item }
      : { term: item.slice(0, colon).trim(), detail: item.slice(colon + 1).trim() };
  });
}

/** The title, when a version and a date follow it. */
function readDocumentTitle([title = '', version = '', date = '']: readonly string[]): string | null {
  const isHeader =
    isCapitals(title.trim()) &&
    /^Version:\s*\S/.test(version.trim()) &&
    /^Effective Date:\s*\S/.test(date.trim());
  return isHeader ? title.trim() : null;
}

export function parseLegalDocumentBlocks(text: unknown): LegalDocumentBlock[] {
  const blocks: LegalDocumentBlock[] = [];
  const lines = readLines(text);
  // Drops leading blank lines so that the title comes first. For an empty list findIndex gives -1,
  // and splice takes a negative count as 0.
  lines.splice(
    0,
    lines.findIndex((line) => line.trim()),
  );
  const title = readDocumentTitle(lines);
  if (title !== null) {
    blocks.push({ kind: 'documentHeader', title });
    // The three header lines are used up; left in, they would come out again as a paragraph.
    lines.splice(0, 3);
  }

  let paragraph: string[] = [];
  let items: string[] = [];
  // Closes whatever is open, a list or a paragraph; the loop never leaves both filled. The fresh
  // array matters, because the block just pushed keeps the old one.
  const finish = () => {
    if (items.length > 0) blocks.push({ kind: 'list', items });
    items = [];
    // The kind is judged on the joined text, so a heading needs a blank line after it, or the text
    // that follows becomes part of it.
    const text = paragraph.join(' ');
    if (text)
      blocks.push({ kind: isCapitals(text) || /^\d+\.\s+\S/.test(text) ? 'heading' : 'paragraph', text });
    paragraph = [];
  };
  // The untrimmed line is needed as well: an indented line continues an open item, while an
  // unindented one ends the list and starts a paragraph.
  for (const line of lines) {
    const trimmed = line.trim();
    if (trimmed.startsWith(BULLET)) {
      // Only an open paragraph is closed here. Closing each time would turn every bullet into a
      // list of its own.
      if (paragraph.length > 0) finish();
      items.push(trimmed.slice(BULLET.length).trim());
    } else if (trimmed && items.length > 0 && /^\s/.test(line)) items[items.length - 1] += ` ${trimmed}`;
    else {
      if (!trimmed || items.length > 0) finish();
      if (trimmed) paragraph.push(trimmed);
    }
  }
  // The last block has no blank line after it to close it.
  finish();
  return blocks;
}
