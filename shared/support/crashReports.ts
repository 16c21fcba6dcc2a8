import type { PageContract } from '../pageContract';

/** By this type of window message a page hands its bridge an error event; it has no connection of its own. */
export const CRASH_REPORT_MESSAGE = 'tessel:crash-report';

interface CrashReportOperations {
  reportCrash(event: unknown): void;
}

export const CRASH_REPORTS: PageContract<CrashReportOperations> = {
  reportCrash: { tells: 'tessel:crash-reports:report' },
};

/** What the crash report client may collect by itself, in every process and page: next to nothing. */
export function createDesktopCrashReportDataCollection() {
  const createHeaderRule = () => ({ deny: ['forwarded', '-ip', 'remote-', 'via', '-user'] });
  return {
    userInfo: false,
    cookies: false,
    httpHeaders: { request: createHeaderRule(), response: createHeaderRule() },
    httpBodies: [],
    urlQueryParams: false,
    genAI: { inputs: false, outputs: false },
    mcp: { inputs: false, outputs: false },
    databaseQueryData: false,
    queues: false,
    graphQL: { document: false, variables: false },
    stackFrameVariables: false,
  };
}
