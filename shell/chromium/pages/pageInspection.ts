import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import type { PageInspection } from '../../contract';
import type { DevToolsSession } from '../browser/devToolsConnection';

/** Looks into a page as the browser's own developer tools would. */
export function createPageInspection(readSession: () => DevToolsSession | null): PageInspection {
  const session = () => {
    const current = readSession();
    if (!current) throw new Error('There is no page to look into.');
    return current;
  };
  return {
    async captureImage() {
      const { data } = await session().send('Page.captureScreenshot', { format: 'png' });
      return Buffer.from(data, 'base64');
    },
    async readProcessSeconds() {
      const own = session();
      await own.send('Performance.enable');
      const { metrics } = await own.send('Performance.getMetrics');
      return metrics.find(({ name }) => name === 'ProcessTime')?.value ?? 0;
    },
    async collectGarbage() {
      await session().send('HeapProfiler.collectGarbage');
    },
    async writeHeapSnapshot(path) {
      const own = session();
      const file = createWriteStream(path);
      const stop = own.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => void file.write(chunk));
      try {
        await own.send('HeapProfiler.takeHeapSnapshot', { reportProgress: false });
      } finally {
        stop();
        file.end();
      }
      if (!file.closed) await once(file, 'close');
    },
  };
}
