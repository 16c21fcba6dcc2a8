import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { AppFolder, PlatformName } from '../../contract';

/** What the program is, as its package.json tells, and where it runs. */
export interface ProgramFacts {
  readonly appPath: string;
  readonly name: string;
  readonly version: string;
  /** A packaged application says so in its package.json; a working copy doesn't. */
  readonly isPackaged: boolean;
  readonly platform: PlatformName;
}

export function readProgramFacts(
  mainProgram: string,
  { TESSEL_PLATFORM }: NodeJS.ProcessEnv,
  system: NodeJS.Platform,
): ProgramFacts {
  let appPath = dirname(mainProgram);
  for (;;) {
    try {
      const facts = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8'));
      const isPackaged = facts.packaged === true;
      const own = system === 'darwin' || system === 'win32' ? system : 'linux';
      const named = (['darwin', 'win32', 'linux'] as const).find((name) => name === TESSEL_PLATFORM);
      const platform = (!isPackaged && named) || own;
      return { appPath, name: facts.productName, version: facts.version, isPackaged, platform };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || appPath === dirname(appPath)) throw error;
      appPath = dirname(appPath);
    }
  }
}

/** Where the system keeps such files; "userData" is the application's own matter. */
export function systemFolder(
  folder: Exclude<AppFolder, 'userData'>,
  env: NodeJS.ProcessEnv,
  system: NodeJS.Platform,
): string {
  if (folder === 'temp') return tmpdir();
  if (folder === 'home') return homedir();
  if (system === 'darwin') return join(homedir(), 'Library/Application Support');
  if (system === 'win32') return env.APPDATA || join(homedir(), 'AppData/Roaming');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}
