import type { Frame } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';
import type { PageAddresses } from './pageAddresses';

/** A page's frames as the browser knows them, and which of them a script context belongs to. */
export interface Frames {
  readonly main: Frame;
  /** Follows another session: the page's first one, or a new one after its browser was started anew. */
  follow(session: DevToolsSession, mainFrameId: string): void;
  /** The frame of a living context; null once its document is gone. */
  ofContext(contextId: number): Frame | null;
  /** The top frame's own scripts; null between two documents. */
  mainContext(): number | null;
  /** Asks the browser for every frame's address, which events tell a moment late. */
  refresh(session: DevToolsSession): Promise<void>;
}

interface FrameTree {
  readonly frame: { readonly id: string; readonly url: string; readonly urlFragment?: string };
  readonly childFrames?: readonly FrameTree[];
}

export function createFrames(addresses: PageAddresses): Frames {
  const urls = new Map<string, string>();
  const frames = new Map<string, Frame>();
  const contexts = new Map<number, string>();
  let mainFrameId = '';
  let mainContext: number | null = null;
  const main: Frame = {
    get url() {
      return urls.get(mainFrameId) ?? 'about:blank';
    },
  };

  const frameOf = (id: string): Frame => {
    if (id === mainFrameId) return main;
    const known = frames.get(id) ?? {
      get url() {
        return urls.get(id) ?? 'about:blank';
      },
    };
    frames.set(id, known);
    return known;
  };
  const learn = ({ id, url, urlFragment = '' }: FrameTree['frame']) =>
    urls.set(id, addresses.toNamed(url + urlFragment));
  const learnTree = ({ frame, childFrames = [] }: FrameTree) => {
    learn(frame);
    childFrames.forEach(learnTree);
  };

  return {
    main,
    follow(session, id) {
      mainFrameId = id;
      contexts.clear();
      session.on('Page.frameNavigated', ({ frame }) => learn(frame));
      session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
        urls.set(frameId, addresses.toNamed(url)),
      );
      session.on('Page.frameDetached', ({ frameId }) => {
        urls.delete(frameId);
        frames.delete(frameId);
      });
      session.on('Runtime.executionContextCreated', ({ context }) => {
        const { frameId, isDefault } = context.auxData;
        contexts.set(context.id, frameId);
        if (isDefault && frameId === mainFrameId) mainContext = context.id;
      });
      const forget = (contextId: number) => {
        contexts.delete(contextId);
        if (mainContext === contextId) mainContext = null;
      };
      session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId));
      session.on('Runtime.executionContextsCleared', () => [...contexts.keys()].forEach(forget));
    },
    ofContext(contextId) {
      const id = contexts.get(contextId);
      return id === undefined ? null : frameOf(id);
    },
    mainContext: () => mainContext,
    async refresh(session) {
      learnTree((await session.send('Page.getFrameTree')).frameTree as FrameTree);
    },
  };
}
