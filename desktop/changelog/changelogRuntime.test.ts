/*
 * Checks the changelog runtime against real files in a temporary home that is made before each
 * test and deleted after it. Records go into the home's release folders, and a second runtime on
 * the same home stands for a restarted application.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createDesktopChangelogRuntime } from './changelogRuntime';

let home: string;
/**
 * The blanks and the v in the default version put normalizing to the test as well: ' v1.6.1 ' has
 * to find 1.6.1.json.
 */
const create = (version = ' v1.6.1 ', isPerformOffered = true) =>
  createDesktopChangelogRuntime({
    isPerformOffered,
    app: { getAppPath: () => home, getPath: () => join(home, 'data'), getVersion: () => version },
    now: () => new Date('2026-10-01T12:00:00Z'),
  });
const notesOf = (text: string) => {
  // This is the second place searched, so a record in desktop/changelog/releases wins over the
  // text given here.
  writeFileSync(join(home, 'changelog-releases/1.6.1.json'), text);
  return create().getNotesForCurrentVersion();
};

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tessel-changelog-'));
  for (const folder of ['changelog-releases', 'desktop/changelog/releases'])
    mkdirSync(join(home, folder), { recursive: true });
});
afterEach(() => rmSync(home, { recursive: true }));

describe('the notes of the running version', () => {
  test('are its record’s sentences, trimmed, cut and counted', async () => {
    const sentences = Array.from({ length: 14 }, (_, index) => ` ${index} ${'x'.repeat(300)}`);
    // The 3, the empty and the blank text are dropped before counting, so twelve of the fourteen
    // long sentences remain; the record's own version 7 is ignored.
    const entry = await notesOf(JSON.stringify({ version: 7, notes: [3, '', '  ', ...sentences] }));
    expect(entry).toMatchObject({ version: '1.6.1', publishedAt: null });
    expect(entry?.notes).toEqual(sentences.slice(0, 12).map((text) => text.trim().slice(0, 240)));
    await notesOf('{"notes":["For all."],"performerNotes":["For shows."]}');
    expect((await create().getNotesForCurrentVersion())?.notes).toEqual(['For all.', 'For shows.']);
    expect((await create('1.6.1', false).getNotesForCurrentVersion())?.notes).toEqual(['For all.']);
  });

  test('are missing without a record, or with one that is none', async () => {
    // An empty version becomes 0.0.0, for which there is no record here.
    expect(await create('').getNotesForCurrentVersion()).toBeNull();
    for (const text of ['[]', 'null', '"text"']) expect(await notesOf(text)).toBeNull();
    expect(await notesOf('{"notes":"text"}')).toMatchObject({ notes: [] });
  });

  test('fail with a damaged or oversized record, though another place has a good one', async () => {
    const source = join(home, 'desktop/changelog/releases/1.6.1.json');
    writeFileSync(source, '{"notes":[');
    await expect(notesOf('{}')).rejects.toThrow(`Changelog entry is not valid JSON: ${source}`);
    // Two braces and 32,766 blanks make 32,768 bytes, the largest size allowed; one more blank, as
    // below, is too much.
    writeFileSync(source, `{}${' '.repeat(32_766)}`);
    // The packaged null alone would give null, so getting an entry proves that the first place was
    // read.
    expect(await notesOf('null')).not.toBeNull();
    writeFileSync(source, `{}${' '.repeat(32_767)}`);
    await expect(notesOf('{}')).rejects.toThrow(`Changelog entry is too large: ${source}`);
  });
});

test('whose news were seen outlives the application', async () => {
  const changelog = create();
  expect(await changelog.getSeenStatus()).toEqual({
    currentVersion: '1.6.1',
    lastSeenVersion: null,
    hasUnseenChangelog: true,
  });
  expect(await changelog.markSeen('V1.5.0')).toMatchObject({
    lastSeenVersion: '1.5.0',
    hasUnseenChangelog: true,
  });
  // None of these holds a version, so the running one is marked.
  for (const none of [undefined, ' ', 'v']) {
    const seen = { currentVersion: '1.6.1', lastSeenVersion: '1.6.1', hasUnseenChangelog: false };
    expect(await changelog.markSeen(none)).toEqual(seen);
    expect(await create().getSeenStatus()).toEqual(seen);
  }
  const folder = join(home, 'data/tessel-changelog');
  expect(readdirSync(folder)).toEqual(['last-seen-v1.json']);
  expect(JSON.parse(readFileSync(join(folder, 'last-seen-v1.json'), 'utf8'))).toEqual({
    lastSeenChangelogVersion: '1.6.1',
    seenAt: '2026-10-01T12:00:00.000Z',
  });
});
