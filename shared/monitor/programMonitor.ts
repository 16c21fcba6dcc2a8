import type { MonitorDelivery } from './monitorDelivery';
import type { MonitorPhase } from './monitorHealth';
import type { MonitorViewport } from './monitorState';

/** What a page shows of the program, as its listeners hear it. */
export interface MonitorConsumerState {
  readonly phase: MonitorPhase;
  readonly error: string | null;
  /** Of the last picture that was shown. */
  readonly width: number | null;
  readonly height: number | null;
}

/** The program in a canvas of the page, for as long as one is attached. */
export interface ProgramMonitor {
  /** Takes over the canvas with this id. Null when it can't show anything, or when somebody attached another one. */
  attach(canvasId: string): Promise<{ readonly consumerEpoch: string } | null>;
  /** Attaches the same canvas anew, after a failure. */
  retry(): Promise<{ readonly consumerEpoch: string } | null>;
  setViewport(viewport: MonitorViewport): Promise<boolean>;
  detach(canvasId: string): void;
  /** Calls the listener at once, and on every change. Gives the operation that ends it. */
  subscribe(listener: (state: MonitorConsumerState) => void): () => void;
  getState(): MonitorConsumerState & {
    readonly lastPresentation: { readonly lease: MonitorDelivery; readonly completedAtMs: number } | null;
    readonly presentedFrameCount: number;
  };
}
