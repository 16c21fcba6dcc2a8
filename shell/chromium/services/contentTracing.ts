import { open } from 'node:fs/promises';
import type { ContentTracing } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';

export function createContentTracing(findBrowser: () => DevToolsSession | undefined): ContentTracing {
  const browser = () => {
    const session = findBrowser();
    if (!session) throw new Error('Only an open window can be traced.');
    return session;
  };
  return {
    async start({ bufferSizeKb, categories }) {
      await browser().send('Tracing.start', {
        transferMode: 'ReturnAsStream',
        streamFormat: 'proto',
        traceConfig: {
          recordMode: 'recordUntilFull',
          traceBufferSizeInKb: bufferSizeKb,
          includedCategories: [...categories],
        },
      });
    },
    async stop(path) {
      const session = browser();
      const complete = new Promise<string>((resolve, reject) => {
        const stopListening = session.on('Tracing.tracingComplete', ({ stream }) => {
          stopListening();
          if (stream) resolve(stream);
          else reject(new Error('The browser did not hand out the trace.'));
        });
      });
      complete.catch(() => {});
      await session.send('Tracing.end');
      const stream = await complete;
      const file = await open(path, 'w');
      try {
        for (let isWhole = false; !isWhole; ) {
          const { data, base64Encoded, eof } = await session.send('IO.read', { handle: stream });
          await file.write(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
          isWhole = eof;
        }
      } finally {
        await file.close();
        await session.send('IO.close', { handle: stream });
      }
    },
  };
}
