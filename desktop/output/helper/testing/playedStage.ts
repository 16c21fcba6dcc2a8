// A stage window and its page, played by hand: the page speaks the coordinator's protocol, and shows what it is told to.
import { EventEmitter } from 'node:events';
import { createCanonicalAuthoritativeStatus, OUTPUT_PORT_TRANSFER_CHANNEL } from '#shared';
import type { OffscreenWindow, Port, SharedTexture } from '#shell';

type Message = { readonly type: string; readonly payload: Readonly<Record<string, unknown>> };

export interface PlayedStage extends OffscreenWindow {
  readonly size: { readonly width: number; readonly height: number };
  readonly heard: Message[];
  say(type: string, payload?: object): void;
  /** Its line breaks, and it opens no other. */
  hangUp(): void;
  /** A frame is drawn, reported, and painted. */
  showFrame(frameSequence: number): void;
  /** The stage has answered a request to go live. */
  reportLive(phase: string, requestId: number): void;
}

const SIZE = { width: 1280, height: 720 };

/**
 * Has the default size even when the stage was given another one or has been resized.
 */
function createTexture(): SharedTexture {
  return {
    textureInfo: {
      pixelFormat: 'bgra',
      colorSpace: { primaries: 'bt709', transfer: 'srgb', matrix: 'rgb', range: 'full' },
      codedSize: SIZE,
      visibleRect: { x: 0, y: 0, ...SIZE },
      handle: { ioSurface: new Uint8Array(1) },
    },
    release() {},
  };
}

/**
 * Plays the page's side of the connection. Loading calls openSinkConnection, which is to send a
 * port to the page; the page answers on it with stage-ready and from then on collects in heard
 * what arrives. Before the port is there, say, hangUp, showFrame and reportLive throw.
 */
export function createPlayedStage(
  openSinkConnection: (stage: PlayedStage) => unknown,
  size: PlayedStage['size'] = SIZE,
): PlayedStage {
  const events = new EventEmitter();
  const pageEvents = new EventEmitter();
  const heard: Message[] = [];
  let port: Port | null = null;
  let isDestroyed = false;
  let isPainting = false;

  const say = (type: string, payload: object = {}) => {
    // Speaks for the session of the latest bootstrap. Before the first one the id is undefined, as
    // it is in the first stage-ready.
    const { sinkSessionId } = heard.findLast((message) => message.type === 'stage-bootstrap')?.payload ?? {};
    port!.postMessage({ type, payload: { sinkSessionId, ...payload } });
  };
  const on = events.on.bind(events);
  const stage = {
    heard,
    size,
    on,
    once: events.once.bind(events),
    off: events.off.bind(events),
    page: {
      on: pageEvents.on.bind(pageEvents),
      once: pageEvents.once.bind(pageEvents),
      off: pageEvents.off.bind(pageEvents),
      isDestroyed: () => isDestroyed,
      run: async () => null,
      send(channel: string, _payload: unknown, ports: readonly Port[] = []) {
        if (channel !== OUTPUT_PORT_TRANSFER_CHANNEL) return;
        port = ports[0]!;
        // Listens before the port is started, so that messages already waiting on it aren't
        // missed.
        port.on('message', ({ data }) => heard.push(data as Message));
        port.start();
        say('stage-ready', { sink: 'syphon' });
      },
    },
    async loadURL() {
      // Finishes on a later turn, so the caller can still add its listeners after starting the
      // load.
      await new Promise(setImmediate);
      pageEvents.emit('did-finish-load');
      openSinkConnection(stage as unknown as PlayedStage);
    },
    setContentSize(width: number, height: number) {
      // Replaces the object and doesn't change it in place, because the default size is shared by
      // all stages and by the textures.
      stage.size = { width, height };
    },
    startPainting: () => (isPainting = true),
    isPainting: () => isPainting,
    invalidate() {},
    destroy() {
      // The window still counts as alive until this later turn, and is marked destroyed before its
      // listeners hear of the closing.
      setImmediate(() => {
        isDestroyed = true;
        events.emit('closed');
      });
    },
    isDestroyed: () => isDestroyed,
    say,
    hangUp: () => port!.close(),
    showFrame(frameSequence: number) {
      say('stage-rendered', { frameSequence });
      // A frame leaves the page after its report.
      setTimeout(() => events.emit('paint', createTexture()), 20);
    },
    reportLive(phase: string, requestId: number) {
      const settled = phase === 'live';
      // The session id is taken out because say spreads the payload over its own id; left in, it
      // would replace that of the latest bootstrap. With phase live and request 2, the status is
      // settled and names 2 both as the live request and as the last one applied.
      const { sinkSessionId, ...status } = createCanonicalAuthoritativeStatus({
        canonicalLive: { phase, requestId, desiredActive: true, settled },
        appliedRequestIds: { liveInputToggle: requestId },
      });
      say('output-authoritative-status', status);
    },
  };
  return stage as unknown as PlayedStage;
}
