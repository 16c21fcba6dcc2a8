import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isRecord } from '#engine';
import { readStoredFile, replaceFile } from '#shell';

/** One small record that outlives the application, in a JSON file of its own. */
interface StoredRecord {
  /** A missing or damaged file counts as an empty record, and the latter is set aside; one that can't be read is a failure. */
  read(): Promise<Record<string, unknown>>;
  /** Whoever reads the file finds the old record or the new one, whatever happens meanwhile. */
  write(record: object): Promise<void>;
}

function parse(text: string): Record<string, unknown> {
  const record: unknown = JSON.parse(text);
  if (isRecord(record)) return record;
  throw new Error('It is no record.');
}

export function createStoredRecord(path: string): StoredRecord {
  return {
    read: async () => (await readStoredFile(path, parse)) ?? {},
    async write(record) {
      await mkdir(dirname(path), { recursive: true });
      await replaceFile(path, `${JSON.stringify(record, null, 2)}\n`, `${path}.${randomUUID()}.new`);
    },
  };
}
