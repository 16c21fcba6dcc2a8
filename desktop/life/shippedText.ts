import { readFile } from 'node:fs/promises';

/** Whether a file operation failed because there is no such file. */
export const isMissingFile = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

/**
 * A text that ships with the application, from the first place that has it: the source tree and packaged programs keep
 * it in different folders. What exists but can't be read is a failure, never a reason to look further.
 */
export async function readFirstExistingText(
  filePaths: readonly string[],
  notFoundMessage: string,
): Promise<{ readonly filePath: string; readonly text: string }> {
  let missing: unknown = Object.assign(new Error(notFoundMessage), { code: 'ENOENT' });
  for (const filePath of filePaths) {
    try {
      return { filePath, text: await readFile(filePath, 'utf8') };
    } catch (error) {
      if (!isMissingFile(error)) throw error;
      missing = error;
    }
  }
  throw missing;
}
