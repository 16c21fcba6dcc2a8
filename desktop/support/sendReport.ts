import { isRecord, readErrorMessage } from '#engine';

const REQUEST_TIMEOUT_MS = 15_000;

/** What came of a report, before anybody has checked what the server says. */
export interface ReportOutcome {
  readonly ok: boolean;
  readonly status: unknown;
  readonly message?: unknown;
  readonly reportId?: unknown;
}

interface ReportRequest {
  readonly url: string;
  readonly body: string;
  readonly fetchImpl?: typeof fetch;
  readonly timeoutMs?: number;
}

/** Sends one report to its server. It always comes back, whatever the server does. */
export async function sendReport({
  url,
  body,
  fetchImpl = fetch,
  timeoutMs = REQUEST_TIMEOUT_MS,
}: ReportRequest): Promise<ReportOutcome> {
  try {
    const response = await fetchImpl(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body,
      // Only the address of the build is trusted, not where it may send us.
      redirect: 'error',
      signal: AbortSignal.timeout(timeoutMs),
    });
    const answer = readAnswer(await response.text());
    if (!response.ok)
      return {
        ok: false,
        status: answer.status || answer.error || 'failed',
        message: answer.message || `Bug report submission failed with HTTP ${response.status}.`,
      };
    const ok = answer.ok === true;
    return { ...answer, ok, status: answer.status || (ok ? 'submitted' : 'failed') };
  } catch (error) {
    return { ok: false, status: 'network_error', message: readErrorMessage(error) };
  }
}

function readAnswer(text: string): Record<string, unknown> {
  try {
    const answer: unknown = JSON.parse(text);
    return isRecord(answer) ? answer : {};
  } catch {
    return {};
  }
}
