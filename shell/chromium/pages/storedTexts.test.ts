import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { StoredChanges } from '../documentMessages';
import { createStoredTextsFile } from './storedTexts';

const folder = mkdtempSync(join(tmpdir(), 'tessel-stored-'));
const path = join(folder, 'data/page-storage.json');
const onDisk = () => JSON.parse(readFileSync(path, 'utf8'));

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('the newest of what pages store is written, as soon as the disk takes it', async () => {
  const file = createStoredTextsFile(() => path);
  file.change({ preset: 'small' });
  expect(await file.whenWritten()).toBe(false);
  expect(file.read()).toEqual({ preset: 'small' });

  mkdirSync(join(folder, 'data'), { recursive: true });
  for (const size of ['medium', 'large']) file.change({ preset: size, view: 'from above' });
  file.change({ view: null });
  expect(await file.whenWritten()).toBe(true);
  expect(onDisk()).toEqual({ preset: 'large' });
  expect(statSync(path).mode & 0o077).toBe(0);
  expect(createStoredTextsFile(() => path).read()).toEqual({ preset: 'large' });
});

test('two computers with one home folder lose nothing of each other', async () => {
  mkdirSync(join(folder, 'data'), { recursive: true });
  const heard: StoredChanges[] = [];
  const first = createStoredTextsFile(
    () => path,
    (changes) => heard.push(changes),
  );
  first.change({ preset: 'small', view: 'from above' });
  await first.whenWritten();
  const second = createStoredTextsFile(() => path);
  second.change({ preset: 'large', view: null, mode: 'listen' });
  await second.whenWritten();

  first.change({ mode: 'perform' });
  expect(await first.whenWritten()).toBe(true);
  expect(heard).toEqual([{ preset: 'large', view: null }]);
  expect(first.read()).toEqual({ preset: 'large', mode: 'perform' });
  expect(onDisk()).toEqual(first.read());
  // It hears of the other one also without a change of its own.
  await vi.waitFor(() => expect(second.read()).toEqual(first.read()), 20_000);
});

test.each(['{"preset": "sm', '', '["small"]', '{"preset": {"name": "small"}}'])(
  'a file that holds %j instead is put aside, never replaced',
  async (text) => {
    mkdirSync(join(folder, 'data'), { recursive: true });
    writeFileSync(path, text);
    const complaint = vi.spyOn(console, 'error').mockReturnValue();
    const file = createStoredTextsFile(() => path);
    expect(file.read()).toEqual({});
    file.change({ preset: 'large' });
    expect(await file.whenWritten()).toBe(true);
    expect(onDisk()).toEqual({ preset: 'large' });
    const [aside] = readdirSync(join(folder, 'data')).filter((name) => name !== 'page-storage.json');
    expect(readFileSync(join(folder, 'data', aside!), 'utf8')).toBe(text);
    expect(complaint).toHaveBeenCalledWith(expect.stringContaining(aside!));
  },
);
