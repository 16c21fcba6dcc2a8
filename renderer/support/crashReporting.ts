import type { BrowserClient, EventHint } from '@sentry/browser';
import {
  CRASH_REPORT_MESSAGE,
  createDesktopCrashReportDataCollection,
  resolveDesktopPublicConfig,
} from '#shared';

export type CrashReportSurface = 'operator' | 'stage';

let client: BrowserClient | undefined;

/**
 * Watches the page for errors, where the build names a server for them. The page sends none by itself: they go to the
 * process that opened it, which takes out what is private.
 */
export async function initializeRendererCrashReporting(surface: CrashReportSurface): Promise<void> {
  const { crashReportEndpoint: dsn } = resolveDesktopPublicConfig({ env: {}, isPackaged: true });
  if (!dsn) return;
  try {
    const { createTransport, init } = await import('@sentry/browser');
    client = init({
      dsn,
      dataCollection: createDesktopCrashReportDataCollection(),
      sendClientReports: false,
      initialScope: { tags: { 'desktop.page': surface } },
      transport: (options) => createTransport(options, async () => ({})),
      // Which build and environment it is, the main process knows better.
      beforeSend({ sdkProcessingMetadata: _, environment: __, ...event }) {
        window.postMessage({ type: CRASH_REPORT_MESSAGE, event: JSON.parse(JSON.stringify(event)) }, '*');
        return null;
      },
    }) as BrowserClient | undefined;
  } catch {
    console.error(`[Sentry] Initialization failed (${surface}); error reporting is unavailable.`);
  }
}

export function captureRendererException(error: unknown, { contexts, tags }: Hint = {}): void {
  try {
    client?.captureException(error, { captureContext: { contexts, tags } } as EventHint);
  } catch {
    // An error that can't be told must not become another one.
  }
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
