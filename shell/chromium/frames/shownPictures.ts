import { hasPicture } from '@tessel/pictures';
import { type FrameWorkerLine, PAGE_GONE, type PagePlaces } from './pagePlaces';

/** A picture in shared memory: rows of BGRA bytes from the top. */
export interface FramePicture {
  readonly path: string;
  readonly width: number;
  readonly height: number;
}

/** The pictures on their way into a page, and those that it holds. */
interface ShownPictures {
  /** Settles when the page has the picture. `returned` comes once: the page has let go of it, or is gone. */
  show(picture: FramePicture, metadata: unknown, returned: () => void): Promise<void>;
  arrived(id: number): void;
  /** The page holds the picture no more. The reason is for whoever still waits for it to arrive. */
  ended(id: number, reason: string): void;
  /** The page is gone. */
  close(): void;
}

export function createShownPictures(worker: FrameWorkerLine, places: PagePlaces): ShownPictures {
  /** The page's names for the pictures, by their paths: the same few come again and again. */
  const names = new Map<string, Promise<string>>();
  const shown = new Map<number, { resolve(): void; reject(error: Error): void; returned(): void }>();
  let lastId = 0;

  /** Pictures of an earlier size hold nothing any more, and their places would only gather. */
  function forgetEnded() {
    for (const [path, name] of names) {
      if (hasPicture(path, 1)) continue;
      names.delete(path);
      name.then(places.forget).catch(() => {});
    }
  }

  function nameOf(path: string) {
    let name = names.get(path);
    if (!name) {
      forgetEnded();
      name = places.place(path);
      names.set(path, name);
      name.catch(() => names.delete(path));
    }
    return name;
  }

  function ended(id: number, reason: string) {
    const entry = shown.get(id);
    shown.delete(id);
    entry?.reject(new Error(reason));
    entry?.returned();
  }

  return {
    async show({ path, width, height }, metadata, returned) {
      const id = ++lastId;
      const arrived = new Promise<void>((resolve, reject) => shown.set(id, { resolve, reject, returned }));
      arrived.catch(() => {});
      try {
        const name = await nameOf(path);
        worker.tell(['show', id, name, width, height, metadata]);
        worker.expectAnswer(arrived).catch(() => {});
      } catch (error) {
        ended(id, (error as Error).message);
      }
      return arrived;
    },
    arrived: (id) => shown.get(id)?.resolve(),
    ended,
    close() {
      for (const id of [...shown.keys()]) ended(id, PAGE_GONE);
    },
  };
}
