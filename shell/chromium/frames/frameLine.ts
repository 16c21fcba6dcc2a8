import { randomBytes } from 'node:crypto';
import { existsSync, linkSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  createPicture,
  hasPicture,
  hasRoomForPictures,
  removePicture,
  restorePictureFolder,
} from '@tessel/pictures';
import type { WebSocket } from 'ws';
import { onceReleased } from '../onceReleased';
import { warnOnce } from '../warnOnce';
import { decodeMessage, encodeMessage } from '../wire';
import { createFrameFolder, removeWhereClosed, restorePageFiles } from './frameFolder';
import type { FromFrameWorker, ToFrameWorker } from './frameMessages';

/** A picture in shared memory: rows of BGRA bytes from the top. */
interface FramePicture {
  readonly path: string;
  readonly width: number;
  readonly height: number;
}

/** A picture that a page has given out, its own until it is released. */
export interface PageFrame extends FramePicture {
  /** What the page said of it. */
  readonly note: unknown;
  release(): void;
}

/** A document's way to pictures in shared memory, into the page and out of it. Their bytes pass no socket. */
export interface FrameLine {
  /** Settles when the page has the picture. `returned` comes once: the page has let go of it, or is gone. */
  show(picture: FramePicture, metadata: unknown, returned: () => void): Promise<void>;
  /**
   * Takes what the page gives out from now on. While all files are in use, the page drops its frames itself. `refused`
   * comes when the browser gives it no file at all, though there is room.
   */
  receive(onFrame: (frame: PageFrame) => void, refused: () => void): void;
  /** Has the page give out its last frame once more. */
  repeat(): void;
  readonly closed: Promise<void>;
}

/** One is written, one submitted, one waits, and one is spare. */
const PAGE_FRAMES = 4;
const NAME_BYTES = 32;
const PAGE_GONE = 'The page is gone.';
/** Until a full disk may have room again. */
const RETRY_DELAY_MS = 500;

/** Twenty pages that begin at once on a single core take some seconds for their first picture. */
const ANSWER_PATIENCE_MS = 10_000;

const refusal = (reason: string) => new Error(`The page has no place for pictures: ${reason}`);

/** The browser names pages' files in its own way: they are known by what is in them. */
function findFile(folder: string, content: string): string | null {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      const found = findFile(path, content);
      if (found) return found;
    } else if (statSync(path).size === NAME_BYTES && readFileSync(path, 'latin1') === content) return path;
  }
  return null;
}

/** `filesFolder`: where the browser keeps the files of its pages, on the pictures' file system. */
export function createFrameLine(socket: WebSocket, filesFolder: string): FrameLine {
  const tell = (message: ToFrameWorker) => socket.send(encodeMessage(message));
  const repeat = () => tell(['repeat']);
  /** The page's names for the files that are pictures now, by the pictures' own paths. */
  const placed = new Map<string, Promise<string>>();
  /** Where the page's files lie, by the page's names. */
  const links = new Map<string, string>();
  const placing = new Map<string, (error?: Error) => void>();
  const shown = new Map<number, { resolve(): void; reject(error: Error): void; returned(): void }>();
  let lastId = 0;
  let takeFrame: (frame: PageFrame) => void = () => {};
  /** The page's own frames lie here, by the names that the page knows. */
  const pageFrames = new Map<string, string>();
  let pageFrameFolder: string | null = null;
  let lastPageFrame = 0;
  let hasOffered = false;
  let refusals = 0;
  let tellOfRefusal = () => {};

  /**
   * A browser hangs the page's worker for good when a file vanishes while that opens or closes it. This line then ends,
   * and the next one has a worker of its own.
   */
  function expectAnswer(answer: Promise<void>): Promise<void> {
    const timer = setTimeout(() => socket.terminate(), ANSWER_PATIENCE_MS).unref();
    return answer.finally(() => clearTimeout(timer));
  }

  async function place(path: string): Promise<string> {
    restorePageFiles(filesFolder);
    const name = randomBytes(NAME_BYTES / 2).toString('hex');
    const answer = new Promise<void>((resolve, reject) => {
      placing.set(name, (error) => (error ? reject(error) : resolve()));
      tell(['place', name]);
    });
    await expectAnswer(answer);
    const link = findFile(filesFolder, name);
    // Those of a private window never reach the disk.
    if (!link) throw refusal('its files lie elsewhere.');
    // The browser closes the file a moment after the page has.
    await onceReleased(() => rm(link));
    if (socket.readyState !== socket.OPEN) throw new Error(PAGE_GONE);
    if (!hasPicture(path)) throw new Error('The picture is gone.');
    linkSync(path, link);
    links.set(name, link);
    return name;
  }

  /** The page gives a file up itself: closing one that has gone without it hangs its worker for good. */
  const forget = (name: string) => tell(['forget', name, existsSync(links.get(name)!)]);

  /** Pictures of an earlier size hold nothing any more, and their places would only gather. */
  function forgetEnded() {
    for (const [path, name] of placed) {
      if (hasPicture(path, 1)) continue;
      placed.delete(path);
      name.then(forget).catch(() => {});
    }
  }

  function nameOf(path: string) {
    let held = placed.get(path);
    if (!held) {
      forgetEnded();
      held = place(path);
      placed.set(path, held);
      held.catch(() => placed.delete(path));
    }
    return held;
  }

  /** Gives the page one more file to write its frames into. */
  async function offerFile(folder: string): Promise<void> {
    try {
      restorePictureFolder(folder);
      const path = join(folder, String(++lastPageFrame));
      await (await createPicture(path, 0)).close();
      const name = await place(path);
      pageFrames.set(name, path);
      tell(['offer', name]);
      hasOffered = true;
    } catch (error) {
      if (socket.readyState !== socket.OPEN) return;
      const hasRoom = hasRoomForPictures();
      const reason = hasRoom ? (error as Error).message : `${folder} has no room left`;
      warnOnce(`a page can't give out its frames: ${reason}`);
      if (hasOffered || !hasRoom) {
        await sleep(RETRY_DELAY_MS, undefined, { ref: false });
        return offerFile(folder);
      }
      refusals += 1;
      if (refusals === PAGE_FRAMES) tellOfRefusal();
    }
  }

  /** Nobody can read a frame whose file has gone: the page gives it out once more, into another one. */
  function replaceFrame(name: string) {
    if (socket.readyState !== socket.OPEN) return;
    removePicture(pageFrames.get(name)!);
    pageFrames.delete(name);
    forget(name);
    offerFile(pageFrameFolder!).then(repeat);
  }

  function takeWritten(name: string, width: number, height: number, note: unknown) {
    const path = pageFrames.get(name)!;
    if (!hasPicture(path, width * height * 4)) return replaceFrame(name);
    let isOut = true;
    const release = () => {
      if (isOut && socket.readyState === socket.OPEN) tell(['offer', name]);
      isOut = false;
    };
    takeFrame({ path, width, height, note, release });
  }

  /** The page has let go of a picture, or never got it. */
  function giveUp(id: number, error: Error) {
    const entry = shown.get(id);
    shown.delete(id);
    entry?.reject(error);
    entry?.returned();
  }

  socket.on('message', (bytes: Buffer) => {
    const message = decodeMessage(bytes) as FromFrameWorker;
    if (message[0] === 'placed' || message[0] === 'refused') {
      const [, name, reason] = message;
      placing.get(name)?.(reason === undefined ? undefined : refusal(reason));
      placing.delete(name);
    } else if (message[0] === 'frame') {
      takeWritten(message[1], message[2], message[3], message[4]);
    } else if (message[0] === 'unwritten') {
      // At once, a full disk would let it fail again without end.
      setTimeout(replaceFrame, RETRY_DELAY_MS, message[1]).unref();
    } else {
      const [kind, id] = message;
      if (kind === 'shown') shown.get(id)?.resolve();
      else giveUp(id, new Error(message[2]));
    }
  });
  const closed = new Promise<void>((resolve) => {
    socket.on('close', () => {
      const error = new Error(PAGE_GONE);
      for (const fail of placing.values()) fail(error);
      for (const id of [...shown.keys()]) giveUp(id, error);
      for (const link of links.values()) removeWhereClosed(link);
      for (const path of pageFrames.values()) removePicture(path);
      if (pageFrameFolder) removeWhereClosed(pageFrameFolder);
      resolve();
    });
  });
  socket.resume();

  return {
    closed,
    async show({ path, width, height }, metadata, returned) {
      const id = ++lastId;
      const arrived = new Promise<void>((resolve, reject) => shown.set(id, { resolve, reject, returned }));
      arrived.catch(() => {});
      try {
        const name = await nameOf(path);
        tell(['show', id, name, width, height, metadata]);
        expectAnswer(arrived).catch(() => {});
      } catch (error) {
        giveUp(id, error as Error);
      }
      return arrived;
    },
    receive(onFrame, refused) {
      takeFrame = onFrame;
      tellOfRefusal = refused;
      if (pageFrameFolder) return;
      pageFrameFolder = createFrameFolder();
      for (let index = 0; index < PAGE_FRAMES; index++) offerFile(pageFrameFolder);
    },
    repeat,
  };
}
