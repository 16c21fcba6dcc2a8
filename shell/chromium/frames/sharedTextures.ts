/*
 * Counts the users of each imported texture and sends textures to pages over lines that open when
 * first needed. An import starts with one reference, its owner's. Each send adds another before it
 * waits for the page's line, and gives it back when the page returns the picture or no line can be
 * had. A frame must have been passed to `follow` before anything can be sent to it.
 */
import type { WebSocket } from 'ws';
import type { Frame, ImportedTexture, SharedTextures, TextureImport } from '../../contract';
import { createFrameLine, type FrameLine } from './frameLine';

/** The pages that pictures can be sent to, and the product's way to send them. */
interface FrameSharing {
  readonly textures: SharedTextures;
  /**
   * Makes a page's line to whichever document it shows, opened when it is first needed. `connect` has the newest
   * document open a socket.
   */
  follow(frame: Frame, connect: () => Promise<WebSocket>, filesFolder: () => string): void;
  lineOf(frame: Frame): Promise<FrameLine>;
}

interface Import {
  readonly texture: TextureImport;
  references: number;
}

export function createFrameSharing(): FrameSharing {
  const openers = new WeakMap<Frame, () => Promise<FrameLine>>();
  const imports = new WeakMap<ImportedTexture, Import>();

  const letGo = (held: Import) => {
    held.references -= 1;
    if (held.references === 0) held.texture.allReferencesReleased();
  };
  async function lineOf(frame: Frame) {
    const open = openers.get(frame);
    if (!open) throw new Error('Pictures can only be sent to the top frame of a page.');
    return open();
  }

  return {
    lineOf,
    follow(frame, connect, filesFolder) {
      let line: Promise<FrameLine> | null = null;
      const forget = () => (line = null);
      openers.set(frame, () => {
        if (line) return line;
        line = connect().then((socket) => createFrameLine(socket, filesFolder()));
        // A line that has closed or failed to open is forgotten, so the next call connects anew;
        // until then all callers share one promise.
        line.then(({ closed }) => closed.then(forget), forget);
        return line;
      });
    },
    textures: {
      importSharedTexture(texture) {
        const held: Import = { texture, references: 1 };
        // A second release changes nothing. Import gives 1, a send 2, release 1, and the page's
        // return 0, which frees the texture.
        let isHeld = true;
        const imported: ImportedTexture = {
          release() {
            if (isHeld) letGo(held);
            isHeld = false;
          },
        };
        imports.set(imported, held);
        return imported;
      },
      async sendSharedTexture(frame, imported, metadata) {
        const held = imports.get(imported)!;
        // Taken before the wait, so an owner who releases meanwhile can't bring the count to zero.
        held.references += 1;
        const { handle, codedSize } = held.texture;
        let line: FrameLine;
        try {
          line = await lineOf(frame);
        } catch (error) {
          letGo(held);
          throw error;
        }
        await line.show({ path: Buffer.from(handle).toString(), ...codedSize }, metadata, () => letGo(held));
      },
    },
  };
}
