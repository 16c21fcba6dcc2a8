import fs, { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { folderWithLinks } from './folderWithLinks';

const machine = mkdtempSync(join(tmpdir(), 'tessel-links-'));
afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  vi.unstubAllEnvs();
  rmSync(machine, { recursive: true });
});

test('what needs links lies in the data folder, or in the home folder where its drive knows none', () => {
  const home = join(machine, 'home');
  vi.stubEnv('LOCALAPPDATA', home);
  const place = (name: string) => {
    const dataFolder = join(machine, name);
    mkdirSync(dataFolder);
    const folder = folderWithLinks(dataFolder);
    expect(readdirSync(dataFolder)).toEqual([]);
    expect(existsSync(folder)).toBe(true);
    return folder === dataFolder ? 'there' : dirname(dirname(folder));
  };
  const fail = (kind: 'linkSync' | 'symlinkSync', code: string) => {
    vi.spyOn(fs, kind).mockImplementation(() => {
      throw Object.assign(new Error(code), { code });
    });
    syncBuiltinESMExports();
  };
  expect(place('disk')).toBe('there');
  fail('symlinkSync', 'ENOSPC');
  expect(place('full disk')).toBe('there');
  fail('symlinkSync', 'ENOSYS');
  expect(place('memory stick')).toBe(home);
  vi.restoreAllMocks();
  fail('linkSync', 'EISDIR');
  expect(place('network drive')).toBe(home);
});
