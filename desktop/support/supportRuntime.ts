/*
 * Keeps a short memory of events, output samples and the last submission, and joins it with
 * freshly read statuses into a redacted summary. That summary serves both the clipboard and bug
 * reports. A submission passes validation, the check of the address and the fitting to size before
 * sendReport posts it. Its result is then stored, and a failure also becomes an event, so later
 * summaries tell of it. All of this state lives in the closure of one runtime and ends with it.
 */
import {
  type CrashReportStatus,
  type DesktopUpdateStatus,
  jsonByteLength,
  normalizeSupportReporterContext,
  type OutputHistorySample,
  type OutputStatus,
  type ParameterAutomationStatus,
  type RecentCrashReportEvent,
  resolveDesktopPublicConfig,
  SUPPORT_REPORT_LIMITS,
  SUPPORT_UNCONFIGURED,
  type SupportDiagnosticsSummary,
  type SupportRecentEvent,
  type SupportSubmitResult,
  validateSupportReportInput,
} from '#shared';
import type { Application, Clipboard } from '#shell';
import { sanitizeWrittenText } from '../crashReports/redactText';
import { sanitizeEventMetadata, sanitizeSupportValue } from '../crashReports/redactValue';
import { limitDiagnosticsPayload } from './diagnosticsLimit';
import { type ReportOutcome, sendReport } from './sendReport';
import {
  safeText,
  sampleOutputStatus,
  summarizeOutputStatus,
  summarizeParameterAutomationStatus,
  summarizeUpdateStatus,
} from './statusSummaries';

const RECENT_EVENT_LIMIT = 20;
/**
 * At one sample a second, the most that is kept, thirty reach back about half a minute; the age
 * limit below matters when statuses come more slowly.
 */
const OUTPUT_HISTORY_LIMIT = 30;
/**
 * Older samples are left out of a summary but stay in the list until newer ones push them out.
 */
const OUTPUT_HISTORY_MS = 60_000;

type MaybeLater<Value> = Value | Promise<Value>;

/** Remembers what happened, tells it redacted, and sends what people report. */
export interface DesktopSupportRuntime {
  getDiagnosticsSummary(reporterContext?: unknown): Promise<SupportDiagnosticsSummary>;
  /** Puts the summary on the clipboard. */
  copyDiagnostics(): Promise<{ readonly ok: boolean; readonly bytes: number }>;
  /**
   * A report that is invalid, has no usable address or is turned down by the server resolves with
   * ok false instead of rejecting.
   */
  submitBugReport(input: unknown): Promise<SupportSubmitResult>;
  recordEvent(type: string, metadata?: unknown): SupportRecentEvent;
  recordOutputStatus(status: OutputStatus | null): void;
  isReportingConfigured(): boolean;
}

/** Whom the runtime asks; a part that can't answer is missing from the summary, and never more than that. */
export interface DesktopSupportRuntimeOptions {
  readonly app: Pick<Application, 'getVersion' | 'isPackaged'>;
  readonly processObject?: Pick<NodeJS.Process, 'arch' | 'env' | 'platform' | 'uptime' | 'versions'>;
  readonly fetchImpl?: typeof fetch;
  readonly requestTimeoutMs?: number;
  readonly clipboard?: Clipboard | null;
  getBrowserVersion?(): string | null;
  getRecentCrashReportEvent?(): MaybeLater<RecentCrashReportEvent | null>;
  getCrashReportStatus?(): MaybeLater<CrashReportStatus>;
  getUpdateStatus?(): MaybeLater<DesktopUpdateStatus | null>;
  getOutputStatus?(): MaybeLater<OutputStatus | null>;
  getParameterAutomationStatus?(): MaybeLater<ParameterAutomationStatus | null>;
  now?(): Date;
}

/**
 * Awaiting inside the try catches a rejected promise as well as a direct throw; returning the
 * promise itself would let the rejection out. Callers can't tell a failed read from one that
 * answered null.
 */
async function attempt<Value>(read: () => MaybeLater<Value>): Promise<Value | null> {
  try {
    return await read();
  } catch {
    return null;
  }
}

export function createDesktopSupportRuntime({
  app,
  processObject = process,
  fetchImpl,
  requestTimeoutMs,
  clipboard = null,
  getBrowserVersion = () => null,
  getRecentCrashReportEvent = () => null,
  getCrashReportStatus = () => 'disabled',
  getUpdateStatus = () => null,
  getOutputStatus = () => null,
  getParameterAutomationStatus = () => null,
  now = () => new Date(),
}: DesktopSupportRuntimeOptions): DesktopSupportRuntime {
  const { isPackaged } = app;
  const recentEvents: SupportRecentEvent[] = [];
  const outputHistory: OutputHistorySample[] = [];
  let lastSubmit: SupportSubmitResult | null = null;

  // Resolved at each use, from the environment as it is at that moment.
  const readConfig = () =>
    resolveDesktopPublicConfig({
      env: processObject.env,
      isPackaged,
      appVersion: app.getVersion(),
      platform: processObject.platform,
      arch: processObject.arch,
    });

  function recordEvent(type: string, metadata?: unknown) {
    // Metadata is sanitized before it is kept, not only when a summary is made. A type that is
    // empty becomes 'unknown'.
    const event = {
      type: safeText(type, 80) ?? 'unknown',
      capturedAt: now().toISOString(),
      metadata: sanitizeEventMetadata(metadata),
    };
    recentEvents.push(event);
    // Each call adds one event, so removing the oldest one is enough to hold the limit.
    if (recentEvents.length > RECENT_EVENT_LIMIT) recentEvents.shift();
    return event;
  }

  async function getDiagnosticsSummary(context?: unknown): Promise<SupportDiagnosticsSummary> {
    const { activeMode, rendererPerformance } = normalizeSupportReporterContext(context);
    const config = readConfig();
    // Only names the source of the address for the summary. In a packaged build the variable
    // doesn't count, and neither does one of mere blanks.
    const isFromEnvironment = !isPackaged && Boolean(processObject.env.TESSEL_DESKTOP_BUG_REPORT_URL?.trim());
    const outputStatus = await attempt(getOutputStatus);
    // Without a size of its own this call uses the default limit; submit shrinks the result
    // further to what its report leaves free.
    return limitDiagnosticsPayload({
      diagnosticsVersion: 2,
      capturedAt: now().toISOString(),
      app: {
        version: safeText(config.appVersion, 80) ?? 'unknown',
        buildId: safeText(config.buildId, 80),
        gitSha: safeText(config.gitSha, 80),
        platform: safeText(config.platform, 40),
        arch: safeText(config.arch, 40),
        packaged: isPackaged,
        dev: !isPackaged,
        uptimeSeconds: processObject.uptime(),
      },
      runtime: {
        shell: null,
        browser: safeText(getBrowserVersion(), 40),
        node: safeText(processObject.versions.node, 40),
      },
      recentSentryEvent: await attempt(getRecentCrashReportEvent),
      sentry: { initialization: await attempt(getCrashReportStatus) },
      update: await attempt(async () => summarizeUpdateStatus(await getUpdateStatus())),
      output: summarizeOutputStatus(outputStatus),
      parameterAutomation: await attempt(async () =>
        summarizeParameterAutomationStatus(await getParameterAutomationStatus()),
      ),
      modeContext: { activeMode },
      support: {
        reportingConfigured: config.bugReportUrl !== '',
        reportingConfigSource: !config.bugReportUrl ? 'none' : isFromEnvironment ? 'env' : 'build',
        lastSubmit,
      },
      recentEvents: [...recentEvents],
      outputHistory: outputHistory.filter(({ at }) => Date.now() - at <= OUTPUT_HISTORY_MS),
      rendererPerformance,
    });
  }

  // The checks that need no status reads come first, so an invalid report or a missing address
  // ends before any diagnostics are gathered. The outcome may still hold raw values from the
  // server, which submitBugReport cuts and redacts.
  async function submit(input: unknown): Promise<ReportOutcome> {
    const validation = validateSupportReportInput(input);
    if (!validation.ok) return validation;
    const report = validation.value;
    const { bugReportUrl } = readConfig();
    if (!bugReportUrl) return SUPPORT_UNCONFIGURED;
    // canParse has to go first, since new URL throws on a text such as 'nowhere'.
    if (!URL.canParse(bugReportUrl) || new URL(bugReportUrl).protocol !== 'https:')
      return { ok: false, status: 'configuration_error', message: 'Bug reporting URL must use HTTPS.' };

    const diagnostics = await getDiagnosticsSummary(report.reporterContext);
    // The diagnostics start as null, so that the rest can be measured before they are filled in.
    const payload = {
      kind: report.kind,
      category: report.category,
      description: sanitizeWrittenText(report.description),
      reproductionNotes: report.reproductionNotes && sanitizeWrittenText(report.reproductionNotes),
      sentryEventId: report.sentryEventId ?? diagnostics.recentSentryEvent?.id ?? null,
      diagnostics: null as SupportDiagnosticsSummary | null,
      appVersion: diagnostics.app.version,
      platform: diagnostics.app.platform,
      arch: diagnostics.app.arch,
      submittedAt: now().toISOString(),
    };
    // What somebody has written goes first; the diagnostics take the room that is left.
    const limit = SUPPORT_REPORT_LIMITS.enrichedPayloadBytes;
    // The payload was measured with a null where the diagnostics go, and its four bytes are given
    // back. With a limit of 1,000 and a payload of 300 bytes, the diagnostics may take 1,000 - 300
    // + 4 = 704.
    payload.diagnostics = limitDiagnosticsPayload(
      diagnostics,
      limit - jsonByteLength(payload) + jsonByteLength(null),
    );
    // Even the essentials can exceed a small remainder, as the last step of
    // limitDiagnosticsPayload doesn't measure its result. Nothing is sent then.
    if (jsonByteLength(payload) > limit)
      return {
        ok: false,
        status: 'invalid',
        message: 'Bug report payload is too large after diagnostics.',
      };
    return sendReport({
      url: bugReportUrl,
      body: JSON.stringify(payload),
      fetchImpl,
      timeoutMs: requestTimeoutMs,
    });
  }

  return {
    getDiagnosticsSummary,
    recordEvent,
    async copyDiagnostics() {
      // Indented after the limit was applied, so the text can be longer than the summary that was
      // measured.
      const text = `${JSON.stringify(await getDiagnosticsSummary(), null, 2)}\n`;
      await clipboard?.writeText(text);
      return { ok: clipboard !== null, bytes: Buffer.byteLength(text) };
    },
    async submitBugReport(input) {
      // The duration includes validation and the gathering of diagnostics, not just the request.
      const startedAt = Date.now();
      const { ok, reportId, status, message } = await submit(input);
      // The server's fields can be of any type and its message any text, so they are cut and
      // redacted before being kept, recorded or returned.
      const result = sanitizeSupportValue({
        ok,
        reportId: safeText(reportId, 80),
        status: safeText(status, 80) ?? 'unknown',
        message: safeText(message, 240),
        durationMs: Date.now() - startedAt,
      }) as SupportSubmitResult;
      // Stored only after submit has finished, so a report's diagnostics carry the result of the
      // submission before it, never its own.
      lastSubmit = result;
      if (!ok) recordEvent('support.submit_failed', { status: result.status, error: result.message });
      return result;
    },
    recordOutputStatus(status) {
      const sample = sampleOutputStatus(status, Date.now());
      // Samples of the same whole second replace each other: 12,300 and 12,900 ms both give 12, so
      // the later one stays, and 13,000 starts a new entry. A burst of statuses thus can't push
      // out the history.
      const second = (at: number) => Math.trunc(at / 1000);
      if (outputHistory.length > 0 && second(outputHistory.at(-1)!.at) === second(sample.at))
        outputHistory.pop();
      outputHistory.push(sample);
      if (outputHistory.length > OUTPUT_HISTORY_LIMIT) outputHistory.shift();
    },
    isReportingConfigured: () => readConfig().bugReportUrl !== '',
  };
}
