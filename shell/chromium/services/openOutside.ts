import { type SpawnOptions, spawn } from 'node:child_process';

/** What hands an address or a folder to the system, by platform. The address is an argument, never shell text. */
const OPENERS: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Whatever runs that long shows what it was given: on plain desktops it is the browser itself, until people close it. */
const REFUSAL_MS = 3000;

/** Runs a program of the system that opens something, and settles once it has, or has tried for long enough. */
export function runOpener(
  [program, ...args]: readonly [string, ...string[]],
  target: string,
  options: SpawnOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { ...options, stdio: 'ignore', detached: true });
    child.on('error', () => reject(new Error(`"${program}" is not installed: nothing can open ${target}.`)));
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`The system found no program to open ${target}.`));
    });
    setTimeout(resolve, REFUSAL_MS).unref();
    child.unref();
  });
}

/** Opens something with the program that the system has for it. */
export const openOutside = (target: string): Promise<void> =>
  runOpener([...(OPENERS[process.platform] ?? ['xdg-open']), target], target);
