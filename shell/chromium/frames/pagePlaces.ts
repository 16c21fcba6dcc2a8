import { randomBytes } from 'node:crypto';
import { existsSync, linkSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasPicture } from '@tessel/pictures';
import { onceReleased } from '../onceReleased';
import { removeWhereClosed, restorePageFiles } from './frameFolder';
import type { ToFrameWorker } from './frameMessages';

/** The worker in a page that reads and writes pictures for it. */
export interface FrameWorkerLine {
  tell(message: ToFrameWorker): void;
  isOpen(): boolean;
  /** Ends the line when the answer doesn't come: the worker hangs, and the next line has one of its own. */
  expectAnswer(answer: Promise<void>): Promise<void>;
}

/** Files of a page in whose places pictures lie: the page opens them by its own names, and finds shared memory. */
export interface PagePlaces {
  /** Gives the page's name for the picture. */
  place(path: string): Promise<string>;
  /** The page has made the file, or says why it can't. */
  answer(name: string, refusal?: string): void;
  /** The picture is no more, and the page lets go of it. */
  forget(name: string): void;
  /** The page is gone. */
  close(): void;
}

export const PAGE_GONE = 'The page is gone.';
const NAME_BYTES = 32;

const refuse = (reason: string) => new Error(`The page has no place for pictures: ${reason}`);

/** The browser names pages' files in its own way: they are known by what is in them. */
function findFile(folder: string, content: string): string | null {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    try {
      if (entry.isDirectory()) {
        const found = findFile(path, content);
        if (found) return found;
      } else if (statSync(path).size === NAME_BYTES && readFileSync(path, 'latin1') === content) return path;
    } catch {
      // The browser takes others away meanwhile.
    }
  }
  return null;
}

/** `filesFolder`: where the browser keeps the files of its pages, on the pictures' file system. */
export function createPagePlaces(worker: FrameWorkerLine, filesFolder: string): PagePlaces {
  /** Where the page's files lie, by its own names. */
  const links = new Map<string, string>();
  const unanswered = new Map<string, (error?: Error) => void>();

  return {
    async place(path) {
      if (!worker.isOpen()) throw new Error(PAGE_GONE);
      restorePageFiles(filesFolder);
      const name = randomBytes(NAME_BYTES / 2).toString('hex');
      const answer = new Promise<void>((resolve, reject) => {
        unanswered.set(name, (error) => (error ? reject(error) : resolve()));
        worker.tell(['place', name]);
      });
      await worker.expectAnswer(answer);
      const link = findFile(filesFolder, name);
      // Those of a private window never reach the disk.
      if (!link) throw refuse('its files lie elsewhere.');
      // The browser closes the file a moment after the page has.
      await onceReleased(() => rm(link));
      if (!worker.isOpen()) throw new Error(PAGE_GONE);
      if (!hasPicture(path)) throw new Error('The picture is gone.');
      linkSync(path, link);
      links.set(name, link);
      return name;
    },
    answer(name, refusal) {
      unanswered.get(name)?.(refusal === undefined ? undefined : refuse(refusal));
      unanswered.delete(name);
    },
    // The page gives a file up itself: closing one that has gone without it hangs its worker for good.
    forget: (name) => worker.tell(['forget', name, existsSync(links.get(name)!)]),
    close() {
      for (const fail of unanswered.values()) fail(new Error(PAGE_GONE));
      for (const link of links.values()) removeWhereClosed(link);
    },
  };
}
