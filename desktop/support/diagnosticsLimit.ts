/*
 * Fits a diagnostics summary into a byte budget in up to three steps and redacts whatever it
 * returns. Sizes are measured after redaction, since that can change the length. The last form is
 * returned unmeasured, so a caller with a hard limit has to measure again.
 */
import { jsonByteLength, SUPPORT_REPORT_LIMITS, type SupportDiagnosticsSummary } from '#shared';
import { sanitizeSupportValue } from '../crashReports/redactValue';

const redact = (summary: SupportDiagnosticsSummary) =>
  sanitizeSupportValue(summary) as SupportDiagnosticsSummary;

/** Redacts a summary and shrinks it to so many bytes of JSON: first its events go, then all but the essentials. */
export function limitDiagnosticsPayload(
  summary: SupportDiagnosticsSummary,
  maxBytes: number = SUPPORT_REPORT_LIMITS.enrichedPayloadBytes,
): SupportDiagnosticsSummary {
  const redacted = redact(summary);
  if (jsonByteLength(redacted) <= maxBytes) return redacted;
  const eventless = { ...redacted, recentEvents: [] };
  if (jsonByteLength(eventless) <= maxBytes) return eventless;
  // Read from the unredacted summary, as the call below redacts the new object whole. What isn't
  // named here, such as outputHistory, is dropped.
  const { diagnosticsVersion, capturedAt, app, runtime, update, output, parameterAutomation } = summary;
  return redact({
    diagnosticsVersion,
    capturedAt,
    app,
    runtime,
    update,
    output,
    parameterAutomation,
    modeContext: summary.modeContext,
    support: { ...summary.support, lastSubmit: null },
    recentEvents: [{ type: 'diagnostics.truncated', capturedAt, metadata: { reason: 'payload_limit' } }],
  });
}
