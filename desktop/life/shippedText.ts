import { readFile } from 'node:fs/promises';

/**
 * A text that ships with the application, from the first place that has it: the source tree and packaged programs keep
 * it in different folders. What exists but can't be read is a failure, never a reason to look further.
 */
export async function readFirstExistingText(
  filePaths: readonly string[],
  notFoundMessage: string,
): Promise<{ readonly filePath: string; readonly text: string }> {
  let missing: unknown = new Error(notFoundMessage);
  for (const filePath of filePaths) {
    try {
      return { filePath, text: await readFile(filePath, 'utf8') };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      missing = error;
    }
  }
  throw missing;
}
