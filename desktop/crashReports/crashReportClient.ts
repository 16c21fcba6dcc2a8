import { createStackParser, createTransport, type Event, Scope } from '@sentry/core';
import { nodeStackLineParser, ServerRuntimeClient } from '@sentry/core/server';
import { createDesktopCrashReportDataCollection } from '#shared';
import type { CrashReportIdentity } from './crashReportIdentity';

/** Sends events to their server. */
export interface CrashReportClient {
  captureException(error: unknown): void;
  captureEvent(event: object): void;
  /** Settles when everything is sent, or after so long. */
  flush(timeoutMs: number): PromiseLike<boolean>;
}

interface CrashReportClientOptions {
  readonly endpoint: string;
  readonly identity: CrashReportIdentity;
  /** Has the last word on every event; null drops it. */
  beforeSend<Sent extends object>(event: Sent): Sent | null;
}

const [priority, parseLine] = nodeStackLineParser();

/** A file's own name tells where an error comes from, and the way to it tells who somebody is. */
function parseFrame(line: string) {
  const frame = parseLine(line);
  return frame && { ...frame, filename: frame.filename?.replace(/^(?!node:).*[\\/]/, '') };
}

export function createCrashReportClient({
  endpoint,
  identity: { tags, ...identity },
  beforeSend,
}: CrashReportClientOptions): CrashReportClient {
  const client = new ServerRuntimeClient({
    ...identity,
    dsn: endpoint,
    beforeSend: ({ sdkProcessingMetadata: _, ...event }) => beforeSend(event),
    dataCollection: createDesktopCrashReportDataCollection(),
    tracesSampleRate: 0,
    sendClientReports: false,
    integrations: [],
    stackParser: createStackParser([priority, parseFrame]),
    platform: 'node',
    transport: (options) =>
      createTransport(options, async ({ body }) => {
        const response = await fetch(options.url, {
          method: 'POST',
          body: Buffer.from(body),
          headers: options.headers,
          redirect: 'error',
        });
        const header = (name: string) => response.headers.get(name);
        return {
          statusCode: response.status,
          headers: {
            'x-sentry-rate-limits': header('x-sentry-rate-limits'),
            'retry-after': header('retry-after'),
          },
        };
      }),
  });
  client.init();
  const scope = new Scope();
  scope.setTags(tags);
  return {
    captureException: (error) => client.captureException(error, undefined, scope),
    // Only errors pass the last word, so nothing may call itself anything else.
    captureEvent({ type: _, ...event }: Event) {
      client.captureEvent(event, undefined, scope);
    },
    flush: (timeoutMs) => client.flush(timeoutMs),
  };
}
