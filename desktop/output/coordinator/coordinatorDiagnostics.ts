import type { OutputAuthorityMode, ReportedAuthoritativeStatus, SourceLiveState } from '#shared';

/** How one stage page fares, as the coordinator hears it. Counters and history outlive its sessions. */
export interface SinkDiagnostics {
  /** The page has a port. */
  readonly connected: boolean;
  /** It has asked for a session on that port. */
  readonly ready: boolean;
  /** A frame has shown the session's bootstrap. */
  readonly bootstrapped: boolean;
  readonly sinkSessionId: string | null;
  readonly lastAckedBootstrapSessionId: string | null;
  readonly lastAckedBootstrapEpoch: number | null;
  readonly renderCount: number;
  readonly lastRenderedFrameSequence: number | null;
  readonly lastRenderedQualityPreset: string | null;
  /** Wall-clock time at which the last report arrived; the times of request and completion are the page's. */
  readonly lastRenderedAt: number | null;
  readonly lastRenderRequestedAtMs: number | null;
  readonly lastRenderRequestReason: string | null;
  readonly lastStageRenderCompletedAtMs: number | null;
  readonly lastStageRenderedMessageReceivedAtMs: number | null;
  readonly lastStageRenderLeadMs: number | null;
  readonly lastStageRenderCoalescedRequestCount: number;
  readonly bootstrapCount: number;
  readonly lastBootstrapDurationMs: number | null;
  readonly averageBootstrapTimeMs: number;
  readonly authoritativeStatus: ReportedAuthoritativeStatus | null;
  readonly connectionGeneration: number;
}

export interface CoordinatorDiagnostics {
  readonly sourceConnected: boolean;
  readonly sourceLiveState: SourceLiveState | null;
  readonly sourceRuntimeAuthorityMode: OutputAuthorityMode | null;
  readonly sinks: Readonly<Record<string, SinkDiagnostics>>;
}

export const createEmptyDiagnostics = (): CoordinatorDiagnostics => ({
  sourceConnected: false,
  sourceLiveState: null,
  sourceRuntimeAuthorityMode: null,
  sinks: {},
});

/** What a new port begins with, and a lost one leaves. */
export const DISCONNECTED_SINK = Object.freeze({
  connected: false,
  ready: false,
  bootstrapped: false,
  lastAckedBootstrapEpoch: null,
  lastRenderRequestedAtMs: null,
  lastRenderRequestReason: null,
  lastStageRenderCompletedAtMs: null,
  lastStageRenderedMessageReceivedAtMs: null,
  lastStageRenderLeadMs: null,
  lastStageRenderCoalescedRequestCount: 0,
  authoritativeStatus: null,
} satisfies Partial<SinkDiagnostics>);

export const createSinkDiagnostics = (): SinkDiagnostics => ({
  ...DISCONNECTED_SINK,
  sinkSessionId: null,
  lastAckedBootstrapSessionId: null,
  renderCount: 0,
  lastRenderedFrameSequence: null,
  lastRenderedQualityPreset: null,
  lastRenderedAt: null,
  bootstrapCount: 0,
  lastBootstrapDurationMs: null,
  averageBootstrapTimeMs: 0,
  connectionGeneration: 0,
});
