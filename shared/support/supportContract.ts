import type { PageContract } from '../pageContract';
import type { SupportDiagnosticsSummary, SupportSubmitResult } from './supportDiagnostics';
import type { SupportReporterContext, SupportReportInput, SupportReportKind } from './supportReport';

export interface SupportOperations {
  /** What would leave the machine with a report that is sent now. */
  getDiagnosticsSummary(reporterContext?: SupportReporterContext): Promise<SupportDiagnosticsSummary>;
  submitBugReport(report: SupportReportInput): Promise<SupportSubmitResult>;
  /** The menu asks for the report of this kind, or of whichever was chosen. */
  subscribeOpenReport(listener: (request: { readonly kind: SupportReportKind | null }) => void): () => void;
}

export const SUPPORT: PageContract<SupportOperations> = {
  getDiagnosticsSummary: { asks: 'tessel:support:get-diagnostics-summary' },
  submitBugReport: { asks: 'tessel:support:submit-bug-report' },
  subscribeOpenReport: { hears: 'tessel:support:open-report' },
};
