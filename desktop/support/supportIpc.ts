/*
 * Binds the support contract to the runtime, so that pages can ask for diagnostics and submit
 * reports. The methods are taken out of the runtime object, so they must work without `this`.
 */
import { SUPPORT } from '#shared';
import type { ChannelRegistry } from '#shell';
import { serveContract } from '../rules/serveContract';
import type { DesktopSupportRuntime } from './supportRuntime';

export function installDesktopSupportIpc(
  host: ChannelRegistry,
  { getDiagnosticsSummary, submitBugReport }: DesktopSupportRuntime,
): void {
  serveContract(host, SUPPORT, {
    getDiagnosticsSummary: (_event, reporterContext) => getDiagnosticsSummary(reporterContext),
    submitBugReport: (_event, report) => submitBugReport(report),
  });
}
