import type { AudioSourceSession, PcmInputBoundary, PcmInputStartPlan, PreparedPcmInput } from '#engine';

/** A source as the audio session offers it for analysis: which one it is, and how to open it. */
export interface PcmSourceSnapshot {
  readonly sourceSession: Pick<AudioSourceSession, 'kind' | 'sessionId' | 'timelineRevision' | 'phase'>;
  openInput(options: { readonly signal: AbortSignal }): Promise<PreparedPcmInput> | PreparedPcmInput;
  /** Told once when the analysis of this source has failed and its input is already gone. */
  readonly onFailure?: (reason: string) => void;
}

/** The commands with which the audio session drives the analysis of its sources. Nothing else does. */
export interface PcmAnalysisConsumer {
  /** Whether an input for this source is ready to begin. */
  prepare(snapshot: PcmSourceSnapshot | null | undefined): Promise<boolean>;
  /** Without a plan, the input plans its own start. */
  begin(plan?: PcmInputStartPlan): boolean;
  invalidate(reason: string): void;
  /** Settles when the input has started or is gone; never fails. */
  waitUntilStarted(): Promise<void>;
  /** Whether an input runs into the analysis now. */
  hasStarted(): boolean;
  scheduleEnd(boundary: PcmInputBoundary): void;
  end(): void;
  pause(boundary?: PcmInputBoundary): void;
}

/** What the feature runtime needs of the page's audio session. */
export interface PcmAnalysisSession {
  /** Answers how to unbind, upon which the session invalidates the consumer with "pcm-consumer-detached". */
  bindPcmConsumer(consumer: PcmAnalysisConsumer): () => void;
  reconnectPcmAnalysis(
    consumer: PcmAnalysisConsumer,
    options: { readonly reason: 'startup' | 'configuration-change' | 'authority-role-change' },
  ): Promise<unknown> | unknown;
  getAnalysisSampleRate(): number;
}
