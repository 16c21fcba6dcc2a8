import type { WebSocket } from 'ws';
import { decodeMessage, encodeMessage } from '../wire';
import type { FromFrameWorker, ToFrameWorker } from './frameMessages';
import { createGivenFrames, type PageFrame } from './givenFrames';
import { createPagePlaces, type FrameWorkerLine } from './pagePlaces';
import { createShownPictures, type FramePicture } from './shownPictures';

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

/** Twenty pages that begin at once on a single core take some seconds for their first picture. */
const ANSWER_PATIENCE_MS = 10_000;

/** `filesFolder`: where the browser keeps the files of its pages, on the pictures' file system. */
export function createFrameLine(socket: WebSocket, filesFolder: string): FrameLine {
  const worker: FrameWorkerLine = {
    tell: (message: ToFrameWorker) => socket.send(encodeMessage(message)),
    isOpen: () => socket.readyState === socket.OPEN,
    // A browser hangs the page's worker for good when a file vanishes while that opens or closes it.
    expectAnswer(answer) {
      const timer = setTimeout(() => socket.terminate(), ANSWER_PATIENCE_MS).unref();
      return answer.finally(() => clearTimeout(timer));
    },
  };
  const places = createPagePlaces(worker, filesFolder);
  const shown = createShownPictures(worker, places);
  let given: ReturnType<typeof createGivenFrames> | null = null;

  function hear(message: FromFrameWorker) {
    switch (message[0]) {
      case 'placed':
        return places.answer(message[1]);
      case 'refused':
        return places.answer(message[1], message[2]);
      case 'shown':
        return shown.arrived(message[1]);
      case 'failed':
        return shown.ended(message[1], message[2]);
      case 'returned':
        return shown.ended(message[1], 'The page has let go of the picture.');
      case 'frame':
        return given?.take(message[1], message[2], message[3], message[4]);
      case 'unwritten':
        return given?.unwritten(message[1]);
    }
  }

  socket.on('message', (bytes: Buffer) => hear(decodeMessage(bytes) as FromFrameWorker));
  const closed = new Promise<void>((resolve) => {
    socket.on('close', () => {
      places.close();
      shown.close();
      given?.close();
      resolve();
    });
  });
  socket.resume();

  return {
    closed,
    show: shown.show,
    receive(onFrame, refused) {
      given ??= createGivenFrames({ worker, places, onFrame, refused });
    },
    repeat: () => worker.tell(['repeat']),
  };
}
