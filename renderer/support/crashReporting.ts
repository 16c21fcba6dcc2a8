import type { BrowserClient, EventHint } from '@sentry/browser';
import {
  CRASH_REPORT_MESSAGE,
  createDesktopCrashReportDataCollection,
  resolveDesktopPublicConfig,
} from '#shared';

type CrashReportSurface = 'operator' | 'stage';

/** Loads while the page starts; what fails meanwhile waits for it. */
let client: Promise<BrowserClient | undefined> = Promise.resolve(undefined);

/**
 * Watches the page for errors, where the build names a server for them. The page sends none by itself: they go to the
 * process that opened it, which takes out what is private.
 */
export function initializeRendererCrashReporting(surface: CrashReportSurface): void {
  client = createClient(surface);
}

async function createClient(surface: CrashReportSurface): Promise<BrowserClient | undefined> {
  const { crashReportEndpoint: dsn } = resolveDesktopPublicConfig({ env: {}, isPackaged: true });
  if (!dsn) return undefined;
  try {
    const sentry = await import('@sentry/browser');
    return sentry.init({
      dsn,
      dataCollection: createDesktopCrashReportDataCollection(),
      sendClientReports: false,
      // By default it also tells what was clicked and printed before, which holds the names of people's songs.
      defaultIntegrations: [
        sentry.eventFiltersIntegration(),
        sentry.globalHandlersIntegration(),
        sentry.linkedErrorsIntegration(),
        sentry.dedupeIntegration(),
        sentry.httpContextIntegration(),
      ],
      initialScope: { tags: { 'desktop.page': surface } },
      transport: (options) => sentry.createTransport(options, async () => ({})),
      // Which build and environment it is, the main process knows better.
      beforeSend({ sdkProcessingMetadata: _, environment: __, ...event }) {
        window.postMessage({ type: CRASH_REPORT_MESSAGE, event: JSON.parse(JSON.stringify(event)) }, '*');
        return null;
      },
    }) as BrowserClient | undefined;
  } catch {
    console.error(`[Sentry] Initialization failed (${surface}); error reporting is unavailable.`);
    return undefined;
  }
}

export function captureRendererException(error: unknown, { contexts, tags }: Hint = {}): void {
  client
    .then((ready) => ready?.captureException(error, { captureContext: { contexts, tags } } as EventHint))
    // An error that can't be told must not become another one.
    .catch(() => {});
}

/** For the boundary that catches what fails while a page is drawn. */
export function reportRenderingCrash(
  error: unknown,
  { componentStack }: { readonly componentStack?: string | null },
): void {
  captureRendererException(error, { contexts: { react: { componentStack } } });
}

interface Hint {
  readonly contexts?: Readonly<Record<string, Readonly<Record<string, unknown>>>>;
  readonly tags?: Readonly<Record<string, string | undefined>>;
}
