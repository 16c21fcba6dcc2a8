import { isRecord } from '#engine';
import { CRASH_REPORT_MESSAGE, CRASH_REPORTS } from '#shared';
import type { PageShell } from '#shell/page';
import { connectContract } from './connectContract';

/** Passes on the errors that the page tells of, to the process that opened it. */
export function relayCrashReports(page: PageShell): void {
  const { reportCrash } = connectContract(page, CRASH_REPORTS);
  window.addEventListener('message', ({ source, data }) => {
    if (source === window && isRecord(data) && data.type === CRASH_REPORT_MESSAGE) reportCrash(data.event);
  });
}
