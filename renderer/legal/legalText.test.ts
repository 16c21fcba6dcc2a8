/*
 * Checks the two parsers on small texts, then on the documents that ship, and finally the
 * formatting of the effective date. The shipped files are read from disk, so editing them can fail
 * these tests although no code changed.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { DESKTOP_LEGAL_TERMS_VERSION } from '#shared';
import { formatLegalEffectiveDate } from './legalDates';
import { parseLegalDocumentBlocks, parseTermsGlanceItems } from './legalText';

/**
 * These build the expected blocks, so that the table below stays readable.
 */
const paragraph = (text: string) => ({ kind: 'paragraph', text });
const heading = (text: string) => ({ kind: 'heading', text });
const list = (...items: string[]) => ({ kind: 'list', items });

describe('the summary', () => {
  test('is a list of terms, each with what it means', () => {
    // The text before the first bullet is dropped, the carriage return is trimmed away, and the
    // continued line joins its item. Only the first colon splits, so "stays: here" keeps its own.
    expect(parseTermsGlanceItems('Before\n- Data: stays: here\r\n  and there\n\n- No colon')).toEqual([
      { term: 'Data', detail: 'stays: here and there' },
      { term: null, detail: 'No colon' },
    ]);
    // A value that is no string, or only blanks, gives an empty list and no error.
    for (const nothing of [null, 7, ' \n ']) expect(parseTermsGlanceItems(nothing)).toEqual([]);
  });
});

describe('the agreement', () => {
  // A header needs all three lines. With the date missing, title and version join into one text,
  // whose small letters make it a paragraph. "1.5 times" is no heading because no space follows
  // the dot.
  test.each([
    [
      'a title with its version and date',
      '\nA TITLE\nVersion: x\nEffective Date: y',
      [{ kind: 'documentHeader', title: 'A TITLE' }],
    ],
    ['a title alone', 'A TITLE', [heading('A TITLE')]],
    ['a title without a date', 'A TITLE\nVersion: x', [paragraph('A TITLE Version: x')]],
    ['sections', '1. Scope\n\n1.5 times\nas much', [heading('1. Scope'), paragraph('1.5 times as much')]],
    ['a list', 'All:\n- a\n  b\n- c\nEnd', [paragraph('All:'), list('a b', 'c'), paragraph('End')]],
    ['two lists', '- a\n  b\n\n- c', [list('a b'), list('c')]],
    ['an indented line', '  alone', [paragraph('alone')]],
    ['nothing', ' \n', []],
  ])('has %s', (_, text, blocks) => {
    expect(parseLegalDocumentBlocks(text)).toEqual(blocks);
  });
});

test('what ships is of the current edition, and reads as it should', () => {
  const read = (name: string) =>
    readFileSync(new URL(`../../desktop/legal/documents/${name}`, import.meta.url), 'utf8');
  const agreement = read('EULA.txt');
  const blocks = parseLegalDocumentBlocks(agreement);
  expect(blocks[0]).toEqual({ kind: 'documentHeader', title: 'TESSEL END USER LICENSE AGREEMENT' });
  const sections = blocks
    .filter(({ kind }) => kind === 'heading')
    .map((block) => 'text' in block && block.text);
  // Each heading must begin with its number, and they must run from 1 to 18 without a gap. A
  // heading in capitals without a number would parse to NaN and fail here.
  expect(sections.map((text) => Number.parseInt(String(text), 10))).toEqual(
    Array.from({ length: 18 }, (_, index) => index + 1),
  );
  const summary = read('TERMS_AT_A_GLANCE.txt');
  // Items without a colon have a null term and don't count.
  expect(parseTermsGlanceItems(summary).filter(({ term }) => term)).toHaveLength(12);
  // The version stands on the second line of both files, so they have to change together with the
  // constant.
  for (const text of [agreement, summary])
    expect(text.split('\n')[1]).toBe(`Version: ${DESKTOP_LEGAL_TERMS_VERSION}`);
});

test('a date is the same day everywhere, and what is none stays as it is', () => {
  // The wording depends on the locale, so only the day is checked. Moved into a zone west of UTC,
  // it would become the 3rd and hold no 4.
  expect(formatLegalEffectiveDate('2026-09-04')).toMatch(/4/);
  expect(formatLegalEffectiveDate('soon')).toBe('soon');
  expect(formatLegalEffectiveDate('')).toBeNull();
});
