import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { homeForLinks } from '../application/folderWithLinks';
import { removeDataFolder } from './removeDataFolder';

const machine = mkdtempSync(join(tmpdir(), 'tessel-remove-'));
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(machine, { recursive: true });
});

test.skipIf(process.platform === 'win32')(
  'nothing stays of a data folder, also where its browser writes until it ends',
  async () => {
    vi.stubEnv('LOCALAPPDATA', join(machine, 'home'));
    const dataFolder = join(machine, 'data');
    const places = [dataFolder, homeForLinks(dataFolder)];
    for (const place of places) {
      const profile = join(place, 'browser');
      mkdirSync(profile, { recursive: true });
      const browser = spawn('sh', ['-c', 'sleep 0.3; mkdir -p "$0/Default"', profile]);
      symlinkSync(`${hostname()}-${browser.pid}`, join(profile, 'SingletonLock'));
    }
    await removeDataFolder(dataFolder);
    await removeDataFolder(dataFolder);
    expect(places.filter(existsSync)).toEqual([]);
  },
);
