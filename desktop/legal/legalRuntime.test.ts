import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { DESKTOP_LEGAL_TERMS_VERSION } from '#shared';
import { createDesktopLegalRuntime } from './legalRuntime';

const NEVER_ACCEPTED = {
  accepted: false,
  termsVersion: DESKTOP_LEGAL_TERMS_VERSION,
  acceptedTermsVersion: null,
  acceptedAt: null,
};
let home: string;
let recordPath: string;

const create = () =>
  createDesktopLegalRuntime({
    app: { getAppPath: () => join(home, 'a/b/app'), getPath: () => join(home, 'data') },
    now: () => new Date('2026-10-01T12:00:00Z'),
  });

function write(path: string, text: string) {
  mkdirSync(join(home, path, '..'), { recursive: true });
  writeFileSync(join(home, path), text);
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tessel-legal-'));
  recordPath = join(home, 'data/tessel-legal/terms-acceptance-v1.json');
  write('a/b/app/EULA.txt', 'beside the program');
  write('a/TERMS_AT_A_GLANCE.txt', 'two folders up');
});
// Windows keeps what is still being read for a moment.
afterEach(() => rm(home, { recursive: true, maxRetries: 5 }));

describe('the documents', () => {
  test('come from the first place that has them, the source tree before all others', async () => {
    expect(await create().getDocument()).toMatchObject({
      termsVersion: DESKTOP_LEGAL_TERMS_VERSION,
      text: 'beside the program',
      summaryText: 'two folders up',
    });
    write('a/b/app/desktop/legal/documents/EULA.txt', 'in the source tree');
    expect((await create().getDocument()).text).toBe('in the source tree');
  });

  test('may fill 131072 bytes together; terms that can’t be shown can’t be accepted', async () => {
    write('a/b/app/EULA.txt', 'ä'.repeat(65_000));
    write('a/TERMS_AT_A_GLANCE.txt', 'x'.repeat(1072));
    const legal = create();
    expect((await legal.getDocument()).text).toHaveLength(65_000);
    write('a/TERMS_AT_A_GLANCE.txt', 'x'.repeat(1073));
    await expect(legal.getDocument()).rejects.toThrow('Tessel legal documents are too large.');
    await expect(legal.acceptTerms(DESKTOP_LEGAL_TERMS_VERSION)).rejects.toThrow('too large');
    rmSync(join(home, 'a/TERMS_AT_A_GLANCE.txt'));
    await expect(legal.acceptTerms(DESKTOP_LEGAL_TERMS_VERSION)).rejects.toThrow('ENOENT');
    expect(await legal.getAcceptanceStatus()).toEqual(NEVER_ACCEPTED);
  });
});

describe('the acceptance', () => {
  test('outlives the application in a file of its own, written whole', async () => {
    const accepted = await create().acceptTerms(DESKTOP_LEGAL_TERMS_VERSION);
    expect(accepted).toEqual({
      accepted: true,
      termsVersion: DESKTOP_LEGAL_TERMS_VERSION,
      acceptedTermsVersion: DESKTOP_LEGAL_TERMS_VERSION,
      acceptedAt: '2026-10-01T12:00:00.000Z',
    });
    expect(await create().getAcceptanceStatus()).toEqual(accepted);
    expect(readFileSync(recordPath, 'utf8')).toBe(
      `{\n  "acceptedTermsVersion": "${DESKTOP_LEGAL_TERMS_VERSION}",\n  "acceptedAt": "2026-10-01T12:00:00.000Z"\n}\n`,
    );
    expect(readdirSync(join(recordPath, '..'))).toHaveLength(1);
  });

  test('is what others wait for, at the first start and at later ones', async () => {
    const heard: string[] = [];
    const legal = create();
    legal.whenAccepted().then(() => heard.push('first'));
    await legal.getAcceptanceStatus();
    await legal.acceptTerms('tessel-eula-2020-01-01');
    expect(heard).toEqual([]);
    await legal.acceptTerms(DESKTOP_LEGAL_TERMS_VERSION);
    await create().whenAccepted();
    expect(heard).toEqual(['first']);
  });

  test('of any other version is refused and changes nothing', async () => {
    const legal = create();
    const accepted = await legal.acceptTerms(DESKTOP_LEGAL_TERMS_VERSION);
    for (const version of ['tessel-eula-2020-01-01', undefined, [DESKTOP_LEGAL_TERMS_VERSION]])
      expect(await legal.acceptTerms(version)).toEqual({
        ...NEVER_ACCEPTED,
        reason: 'terms-version-mismatch',
      });
    expect(await legal.getAcceptanceStatus()).toEqual(accepted);
  });

  test.each([
    ['an earlier edition', '{"acceptedTermsVersion":"tessel-eula-2020-01-01","acceptedAt":"2020"}'],
    ['a list', '[]'],
    ['nothing', 'null'],
    ['half a record', '{"acceptedTerms'],
  ])('isn’t read out of %s', async (_, text) => {
    write('data/tessel-legal/terms-acceptance-v1.json', text);
    expect(await create().getAcceptanceStatus()).toEqual(NEVER_ACCEPTED);
  });

  test('fails where its file can’t be read or replaced', async () => {
    mkdirSync(join(recordPath, 'folder'), { recursive: true });
    await expect(create().getAcceptanceStatus()).rejects.toThrow('EISDIR');
    await expect(create().acceptTerms(DESKTOP_LEGAL_TERMS_VERSION)).rejects.toThrow();
    expect(readdirSync(join(recordPath, '..'))).toEqual(['terms-acceptance-v1.json']);
  });
});
