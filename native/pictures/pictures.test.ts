import type { FileHandle } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { writePicture } from '@tessel/pictures';
import { expect, onTestFinished, test, vi } from 'vitest';

test('without shared memory, pictures lie where no system clears up while they are in use', async () => {
  const place = homedir();
  vi.stubEnv('LOCALAPPDATA', place);
  vi.doMock('node:fs', async (importOriginal) => {
    const fs = await importOriginal<typeof import('node:fs')>();
    return { ...fs, statfsSync: (path: string) => fs.statfsSync(path === place ? path : '') };
  });
  onTestFinished(() => {
    vi.doUnmock('node:fs');
    vi.unstubAllEnvs();
  });
  vi.resetModules();
  const elsewhere = await import('@tessel/pictures');
  const folder = elsewhere.createPictureFolder();
  elsewhere.removePictureFolder(folder);
  expect(dirname(folder)).toBe(place);
});

test('a disk that is nearly full takes less than it is given: that is a failure, in words for people', async () => {
  let room = 600;
  async function write(_bytes: unknown, _from: number, length: number) {
    if (room === 0) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' });
    const bytesWritten = Math.min(length, room, 250);
    room -= bytesWritten;
    return { bytesWritten };
  }
  const file = { write } as unknown as FileHandle;
  await writePicture(file, new Uint8Array(500));
  const rest = writePicture(file, new Uint8Array(500));
  await expect(rest).rejects.toThrow('There is no room left for pictures in');
});
