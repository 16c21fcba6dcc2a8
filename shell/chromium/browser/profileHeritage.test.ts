import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { PAGE_HOST } from '#identity';
import { whenProfileIsFree } from './browserProfile';
import { createProfileHeritage } from './profileHeritage';

const folder = mkdtempSync(join(tmpdir(), 'tessel-profiles-'));
afterAll(() => rmSync(folder, { recursive: true }));

function put(path: string, text: string) {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
}
const read = (path: string) => readFileSync(join(folder, path), 'utf8');

test('a new browser knows the devices and the stored pages of the last one, however that one’s profile ends', () => {
  let hasStoredTexts = false;
  /** The profile of a browser that takes its place. */
  const start = (name: string, last: string) => {
    mkdirSync(join(folder, name, 'Default'), { recursive: true });
    const heritage = createProfileHeritage({
      dataFolder: () => folder,
      mainProfile: () => join(folder, name),
      otherProfile: () => join(folder, last),
      hasStoredTexts: () => hasStoredTexts,
    });
    heritage.give(join(folder, name));
    return heritage;
  };
  // A power cut has left nothing else of them.
  put('device-salts', '');
  put('snap/Default/MediaDeviceSalts', `salts of ${PAGE_HOST}`);
  put('snap/Default/Local Storage/leveldb/000003.log', 'presets');
  start('second', 'snap');
  expect(read('second/Default/MediaDeviceSalts')).toBe(`salts of ${PAGE_HOST}`);
  expect(read('second/Default/Local Storage/leveldb/000003.log')).toBe('presets');

  hasStoredTexts = true;
  for (const name of ['snap', 'second']) rmSync(join(folder, name), { recursive: true });
  put('third/Default/MediaDeviceSalts', 'none yet');
  put('third/Default/MediaDeviceSalts-journal', 'unfinished');
  put('fourth/Default/Local Storage/leveldb/000003.log', 'what the data folder knows better');
  const heritage = start('third', 'fourth');
  expect(read('third/Default/MediaDeviceSalts')).toBe(`salts of ${PAGE_HOST}`);
  expect(readdirSync(join(folder, 'third/Default'))).toEqual(['MediaDeviceSalts']);

  mkdirSync(join(folder, 'hidden/Default'), { recursive: true });
  heritage.give(join(folder, 'hidden'));
  expect(read('hidden/Default/MediaDeviceSalts')).toBe(`salts of ${PAGE_HOST}`);

  // Nobody can read it for now: it isn't replaced by what the browser has made up meanwhile.
  const [kept, away] = [join(folder, 'device-salts'), join(folder, 'away')];
  renameSync(kept, away);
  symlinkSync(kept, kept);
  put('third/Default/MediaDeviceSalts', `other salts of ${PAGE_HOST}`);
  heritage.keep();
  expect(lstatSync(kept).isSymbolicLink()).toBe(true);
});

test('a lock that a backup has brought back as a file is nobody’s', async () => {
  put('copied/SingletonLock', 'elsewhere-1');
  await whenProfileIsFree(join(folder, 'copied'));
  expect(existsSync(join(folder, 'copied/SingletonLock'))).toBe(false);
});
