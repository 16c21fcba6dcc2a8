import { spawn } from 'node:child_process';
import { dirname } from 'node:path';

/** What hands an address or a folder to the system, by platform. The address is an argument, never shell text. */
const OPENERS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Whatever runs that long shows what it was given: on plain desktops it is the browser itself, until people close it. */
const REFUSAL_MS = 3000;

/** Opens something with the program that the system has for it. */
export function openOutside(target: string): Promise<void> {
  const [program, ...args] = OPENERS[process.platform] ?? ['xdg-open'];
  return new Promise((resolve, reject) => {
    const child = spawn(program!, [...args, target], { stdio: 'ignore', detached: true });
    child.on('error', () => reject(new Error(`"${program}" is not installed: nothing can open ${target}.`)));
    child.on('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`The system found no program to open ${target}.`));
    });
    setTimeout(resolve, REFUSAL_MS).unref();
    child.unref();
  });
}

export function showItemInFolder(path: string): Promise<void> {
  return openOutside(dirname(path));
}
