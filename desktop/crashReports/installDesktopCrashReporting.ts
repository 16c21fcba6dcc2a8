import { isRecord } from '#engine';
import {
  CRASH_REPORTS,
  type CrashReportStatus,
  type RecentCrashReportEvent,
  resolveDesktopPublicConfig,
} from '#shared';
import type { Application, ChannelRegistry } from '#shell';
import { serveContract } from '../rules/serveContract';
import type { CrashReportClient } from './crashReportClient';
import { type CrashReportOrigin, identifyCrashReports, namePage } from './crashReportIdentity';
import { sanitizeCrashReportEvent } from './redactValue';

/** An event belongs to a report that somebody writes within this time. */
const RECENT_MS = 300_000;
/** How long a process that ends may take to tell of an error. */
const LAST_WORDS_MS = 2000;

/** Names the page that an event is about; pages that say it by themselves are more exact. */
const PAGE_TAG = 'renderer.surface';

/** Tells the build's server of errors in this process, and in the pages and processes that it opened. */
interface DesktopCrashReporting {
  getStatus(): CrashReportStatus;
  /** The newest event of the last five minutes. */
  getRecentEvent(): RecentCrashReportEvent | null;
  /** Hears the pages that the host admits. */
  servePages(host: ChannelRegistry): void;
  /** Settles when all that was told is sent, or after a moment. */
  flush(): Promise<void>;
}

interface DesktopCrashReportingOptions {
  readonly app: Pick<Application, 'getVersion' | 'isPackaged' | 'on'>;
  readonly processRole: CrashReportOrigin['processRole'];
  /** Whether somebody has agreed to reports: until then nothing is told, and nothing kept for later. */
  hasConsent(): Promise<boolean>;
  logError?(text: string): void;
}

/** Without an address in the build there is nothing to load, and nothing leaves. */
export function installDesktopCrashReporting({
  app,
  processRole,
  hasConsent,
  logError = console.error,
}: DesktopCrashReportingOptions): DesktopCrashReporting {
  const config = resolveDesktopPublicConfig({ isPackaged: app.isPackaged, appVersion: app.getVersion() });
  const { crashReportEndpoint: endpoint, crashReportEnvironment: environment } = config;
  if (!endpoint)
    return { getStatus: () => 'disabled', getRecentEvent: () => null, servePages() {}, async flush() {} };

  let status: CrashReportStatus = 'initialized';
  let recent: RecentCrashReportEvent | null = null;

  function beforeSend<Sent extends object>(event: Sent): Sent | null {
    const redacted = sanitizeCrashReportEvent(event);
    const id = isRecord(redacted) ? redacted.event_id : null;
    if (typeof id === 'string' && /^[\da-f]{32}$/i.test(id)) recent = { id, capturedAt: Date.now() };
    return redacted;
  }
  const client: Promise<CrashReportClient | null> = import('./crashReportClient')
    .then(({ createCrashReportClient }) =>
      createCrashReportClient({
        endpoint,
        identity: identifyCrashReports({ ...config, environment, processRole }),
        beforeSend,
      }),
    )
    .catch(() => {
      status = 'failed';
      logError(`[Sentry] Initialization failed (${processRole}); error reporting is unavailable.`);
      return null;
    });
  const report = async (tell: (client: CrashReportClient) => void) => {
    const ready = (await hasConsent().catch(() => false)) ? await client : null;
    if (ready) tell(ready);
    return ready;
  };
  async function flush() {
    const ready = await report(() => {});
    await ready?.flush(LAST_WORDS_MS);
  }

  process.on('unhandledRejection', (reason) => report((ready) => ready.captureException(reason)));
  // Whoever listens has to end the process as well.
  process.on('uncaughtException', async (error) => {
    await report((ready) => ready.captureException(error));
    await flush();
    process.exit(1);
  });
  app.on('child-process-gone', ({ type, reason, exitCode, name, serviceName }) => {
    if (reason === 'killed') return;
    report((ready) =>
      ready.captureEvent({
        level: 'fatal',
        message: `A ${type} process is gone: ${reason}`,
        extra: { exitCode, serviceName },
        tags: type === 'renderer' ? { [PAGE_TAG]: namePage(name) } : {},
      }),
    );
  });

  return {
    flush,
    getStatus: () => status,
    getRecentEvent: () => (recent && Date.now() - recent.capturedAt <= RECENT_MS ? recent : null),
    servePages(host) {
      serveContract(host, CRASH_REPORTS, {
        reportCrash({ sender }, event) {
          if (!isRecord(event)) return;
          const tags = {
            [PAGE_TAG]: namePage(sender.mainFrame.url),
            ...(isRecord(event.tags) && event.tags),
          };
          report((ready) => ready.captureEvent({ ...event, tags }));
        },
      });
    },
  };
}
