import type { RendererFramePerformance, SupportAppMode } from './supportReport';

/** Something notable that happened in the main process, redacted. */
export interface SupportRecentEvent {
  readonly type: string;
  readonly capturedAt: string;
  readonly metadata: unknown;
}

/** How a report was received. */
export interface SupportSubmitResult {
  readonly ok: boolean;
  readonly reportId: string | null;
  readonly status: string;
  readonly message: string | null;
  readonly durationMs: number;
}

/** What becomes of a report where the build names nobody to receive it. */
export const SUPPORT_UNCONFIGURED = Object.freeze({
  ok: false,
  status: 'unconfigured',
  message: 'Bug reporting is not configured for this build.',
});

/** The program output in a few figures. */
export interface SupportOutputSummary {
  readonly phase: string | null;
  readonly sink: string | null;
  readonly profile: string | null;
  readonly targetFps: number | null;
  readonly resolution: {
    readonly preset: string | null;
    readonly frameSize: { readonly width: number; readonly height: number } | null;
  };
  readonly publishActive: boolean;
  readonly helper: {
    readonly running: boolean | null;
    readonly connected: boolean | null;
    readonly status: string | null;
  };
  readonly recentError: string | null;
}

/** How the program output stood in one second of the last minute. */
export interface OutputHistorySample extends Partial<SupportOutputSummary> {
  readonly at: number;
  readonly sinkSessionId: string | null;
  readonly programCompletedCount: number | null;
  readonly publishCount: number | null;
  readonly publishFps: number | null;
  readonly droppedPublishCount: number | null;
}

/** What a crash report is known by at the server that has it. */
export interface RecentCrashReportEvent {
  readonly id: string;
  readonly capturedAt: number;
}

export type CrashReportStatus = 'initialized' | 'failed' | 'disabled';

/**
 * What a report tells about the application, in the order in which people read it: redacted, and within the limits of
 * a report. The names are those that servers know. A part that could not be found out is null; a summary that had to
 * be shrunk lacks the last ones.
 */
export interface SupportDiagnosticsSummary {
  readonly diagnosticsVersion: 2;
  readonly capturedAt: string;
  readonly app: {
    readonly version: string;
    readonly buildId: string | null;
    readonly gitSha: string | null;
    readonly platform: string | null;
    readonly arch: string | null;
    readonly packaged: boolean;
    readonly dev: boolean;
    readonly uptimeSeconds: number | null;
  };
  readonly runtime: {
    readonly shell: string | null;
    readonly browser: string | null;
    readonly node: string | null;
  };
  readonly recentSentryEvent?: RecentCrashReportEvent | null;
  readonly sentry?: { readonly initialization: CrashReportStatus | null };
  readonly update: Readonly<Record<string, unknown>> | null;
  readonly output: SupportOutputSummary | null;
  readonly parameterAutomation: Readonly<Record<string, unknown>> | null;
  readonly modeContext: { readonly activeMode: SupportAppMode | null };
  readonly support: {
    readonly reportingConfigured: boolean;
    readonly reportingConfigSource: 'none' | 'build' | 'env';
    readonly lastSubmit: SupportSubmitResult | null;
  };
  readonly recentEvents: readonly SupportRecentEvent[];
  readonly outputHistory?: readonly OutputHistorySample[];
  readonly rendererPerformance?: RendererFramePerformance | null;
}
