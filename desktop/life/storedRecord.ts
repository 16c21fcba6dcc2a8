import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord } from '#engine';
import { replaceFile } from '#shell';
import { isMissingFile } from './shippedText';

/** One small record that outlives the application, in a JSON file of its own. */
interface StoredRecord {
  /** A missing or damaged file counts as an empty record; one that can't be read is a failure. */
  read(): Promise<Record<string, unknown>>;
  /** Whoever reads the file finds the old record or the new one, whatever happens meanwhile. */
  write(record: object): Promise<void>;
}

export function createStoredRecord(path: string): StoredRecord {
  return {
    async read() {
      try {
        const record: unknown = JSON.parse(await readFile(path, 'utf8'));
        return isRecord(record) ? record : {};
      } catch (error) {
        if (error instanceof SyntaxError || isMissingFile(error)) return {};
        throw error;
      }
    },
    async write(record) {
      await mkdir(dirname(path), { recursive: true });
      await replaceFile(path, `${JSON.stringify(record, null, 2)}\n`, `${path}.${randomUUID()}.new`);
    },
  };
}
