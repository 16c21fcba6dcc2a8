import type { AudioSourceSession, PcmInputBoundary, PreparedPcmInput } from '#engine';

/** The source as it stood when the session was asked: a value from which its samples can be opened. */
export interface PcmSourceSnapshot {
  readonly sourceSession: AudioSourceSession;
  /** The source is sounding, or being captured, right now. */
  readonly active: boolean;
  openInput(options: { readonly signal: AbortSignal }): Promise<PreparedPcmInput>;
  /** Told once when the analysis of this source has failed; only captures from outside the page ask for it. */
  onFailure?(reason: string): void;
}

/**
 * The one analysis that the session feeds. The session alone says which source is analysed and from which
 * frame to which; the consumer answers whether it could.
 */
export interface PcmAnalysisConsumer {
  /** Resolves true once the source's samples are ready to flow; the same source again joins the first call. */
  prepare(snapshot: PcmSourceSnapshot | null): Promise<boolean>;
  /** Without options the input plans its own start. */
  begin(options?: { readonly boundary: PcmInputBoundary; readonly endBoundary?: PcmInputBoundary }): boolean;
  invalidate(reason: string): void;
  waitUntilStarted(): Promise<unknown>;
  scheduleEnd(boundary: PcmInputBoundary): void;
  end(): void;
  pause(boundary?: PcmInputBoundary): void;
}
