import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/**
 * What a browser's environment lacks to read names with umlauts. Without UTF-8 it can neither open such files nor keep
 * its own below such folders; and a system gives none to people whose language it names but never installed.
 */
export async function completeLocale(env = process.env): Promise<Readonly<Record<string, string>>> {
  const charmap = await promisify(execFile)('locale', ['charmap'], { env, timeout: 2000 }).catch(() => null);
  if (charmap?.stdout.trim() === 'UTF-8') return {};
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = env;
  // Numbers and dates stay in the language that was chosen.
  return { LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG || '' };
}
