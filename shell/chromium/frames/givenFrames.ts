import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  createPicture,
  hasPicture,
  hasRoomForPictures,
  removePicture,
  removePictureFolder,
  restorePictureFolder,
} from '@tessel/pictures';
import { warnOnce } from '../warnOnce';
import { createFrameFolder } from './frameFolder';
import type { FrameWorkerLine, PagePlaces } from './pagePlaces';
import type { FramePicture } from './shownPictures';

/** A picture that a page has given out, its own until it is released. */
export interface PageFrame extends FramePicture {
  /** What the page said of it. */
  readonly note: unknown;
  release(): void;
}

/** What a page draws for others: it writes each frame into a file that it was offered, and gets that back. */
interface GivenFrames {
  /** Each frame of the page, in a file whose name the page knows. */
  take(name: string, width: number, height: number, note: unknown): void;
  /** A frame could not be written there. */
  unwritten(name: string): void;
  /** The page is gone. */
  close(): void;
}

interface GivenFramesOptions {
  readonly worker: FrameWorkerLine;
  readonly places: PagePlaces;
  readonly onFrame: (frame: PageFrame) => void;
  /** The browser gives the page no file at all, though there is room. */
  readonly refused: () => void;
}

/** One is written, one submitted, one waits, and one is spare. */
const FILES = 4;
/** Until a full disk may have room again. */
const RETRY_DELAY_MS = 500;

export function createGivenFrames({ worker, places, onFrame, refused }: GivenFramesOptions): GivenFrames {
  const folder = createFrameFolder();
  /** The files that the page writes into, by its own names. */
  const paths = new Map<string, string>();
  let lastFile = 0;
  let isAccepted = false;

  async function makeFile() {
    const path = join(folder, String(++lastFile));
    restorePictureFolder(folder);
    await (await createPicture(path, 0)).close();
    try {
      const name = await places.place(path);
      paths.set(name, path);
      worker.tell(['offer', name]);
    } catch (error) {
      removePicture(path);
      throw error;
    }
  }

  /** Gives the page one more file, however long a full disk takes. False: its browser has never taken any. */
  async function offerFile(): Promise<boolean> {
    for (; worker.isOpen(); await sleep(RETRY_DELAY_MS, undefined, { ref: false })) {
      try {
        await makeFile();
        isAccepted = true;
        break;
      } catch (error) {
        if (!worker.isOpen()) {
          // The page went while its file was made.
          removePictureFolder(folder);
          break;
        }
        const hasRoom = hasRoomForPictures();
        const reason = hasRoom ? (error as Error).message : `${folder} has no room left`;
        warnOnce(`a page can't give out its frames: ${reason}`);
        if (hasRoom && !isAccepted) return false;
      }
    }
    return true;
  }

  /** Nobody can read a frame whose file has gone: the page gives it out once more, into another one. */
  function replace(name: string) {
    if (!worker.isOpen()) return;
    removePicture(paths.get(name)!);
    paths.delete(name);
    places.forget(name);
    offerFile().then(() => worker.tell(['repeat']));
  }

  Promise.all(Array.from({ length: FILES }, offerFile)).then((offers) => {
    if (!offers.includes(true)) refused();
  });

  return {
    take(name, width, height, note) {
      const path = paths.get(name)!;
      if (!hasPicture(path, width * height * 4)) return replace(name);
      let isOut = true;
      const release = () => {
        if (isOut && worker.isOpen()) worker.tell(['offer', name]);
        isOut = false;
      };
      onFrame({ path, width, height, note, release });
    },
    // At once, a full disk would let it fail again without end.
    unwritten: (name) => void setTimeout(replace, RETRY_DELAY_MS, name).unref(),
    close: () => removePictureFolder(folder),
  };
}
