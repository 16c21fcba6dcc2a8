import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { readErrorMessage } from '#engine';
import { STORAGE_NAME, TRIAL_ARGUMENT } from '#identity';
import type { Application, AppWindow } from '#shell';

/** Its data folder, which whoever asks takes away again. */
export const trialFolder = (dataFolder: string) => join(dataFolder, 'update', 'trial');

/** What the main window's page begins with. */
const STORED = ['page-storage.json', `${STORAGE_NAME}-legal`, `${STORAGE_NAME}-changelog`];

/**
 * A start that only shows whether it comes to its first window, and then ends. The version that people have still runs
 * beside it, so it works on a copy of what they have stored.
 */
interface TrialStart {
  /** Follows a window that has just been made, and ends the application once its page is there. */
  follow(window: AppWindow): void;
}

/** Runs in the page, and fails with whatever has kept it from its first button. */
async function findContent() {
  const { document } = globalThis as unknown as {
    document: Record<'querySelector' | 'querySelectorAll', (selector: string) => unknown>;
  };
  const scripts = document.querySelectorAll('script[type=module]') as Iterable<{ src: string }>;
  // They run once: whoever asks again hears how that went.
  for (const { src } of scripts) await import(/* @vite-ignore */ src);
  while (!document.querySelector('button')) await new Promise((resolve) => setTimeout(resolve, 50));
  // Some of the page begins only now.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const crash = document.querySelector('.crash-screen p') as { textContent: string } | null;
  if (crash) throw new Error(crash.textContent);
}

/** Has to run before anything reads the data folder. Null in every other start. */
export function beginTrialStart(app: Application): TrialStart | null {
  if (!process.argv.includes(TRIAL_ARGUMENT)) return null;
  const dataFolder = app.getPath('userData');
  const folder = trialFolder(dataFolder);
  app.setPath('userData', folder);
  for (const name of STORED)
    try {
      cpSync(join(dataFolder, name), join(folder, name), { recursive: true });
    } catch {
      // There is none yet. Where it can't be read, the real start says so.
    }
  return {
    follow(window) {
      window.page.once('did-finish-load', () =>
        window.page.run(findContent).then(app.quit, (error) => {
          const [words] = readErrorMessage(error).split('\n');
          const browser = window.getBrowserVersion()?.replace(/\/(\d+).*/, ' $1') ?? 'this browser';
          console.error(`Its window doesn’t open in ${browser}: “${words}” A newer browser may help.`);
          app.exit(1);
        }),
      );
    },
  };
}
