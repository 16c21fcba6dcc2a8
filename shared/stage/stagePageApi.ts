import type { AudioCapturePageBridge } from '../capture';
import type { OutputStatus } from '../output/outputStatus';
import type { PortTransportManager } from './portTransport';

/** What the stage page may use of the process that hosts it: the global `desktopApi` of that page. */
export interface StagePageApi {
  /** The platform that the application runs as: "darwin", "win32" or "linux". */
  readonly platform: string;
  /** Device pixels for each layout pixel of what the page hands on; above 0. */
  readonly outputFramebufferPixelRatio: number;
  /** The sound of other programs; a page outside the desktop, as in tests, has none. */
  readonly audioCapture?: AudioCapturePageBridge;
  readonly output: Pick<PortTransportManager, 'createSinkTransport'> & {
    subscribeStatus(listener: (status: OutputStatus | null) => void): () => void;
    /**
     * Reads the page's topmost canvas, which is possible in the very task in which it was drawn. To be given out when the
     * frame is finished and reported, and dropped when it never is. What was given last may be given again.
     */
    takeFrame(): { give(): void; drop(): void } | null;
    /** Tells at once, and with every change, whether anybody sees what the page draws. */
    subscribePresentationDemand(listener: (isWanted: boolean) => void): () => void;
  };
}
