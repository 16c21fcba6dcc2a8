import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/**
 * What the environment lacks for names with umlauts. Without UTF-8 a browser can neither open such files nor keep its
 * own below such folders, and a dialog can't name them; and a system gives none to people whose language it never
 * installed.
 */
export async function completeLocale(env = process.env): Promise<Readonly<Record<string, string>>> {
  const charmap = await promisify(execFile)('locale', ['charmap'], { env, timeout: 2000 }).catch(() => null);
  if (charmap?.stdout.trim() === 'UTF-8') return {};
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = env;
  // There it still finds which language it is to speak.
  return { LC_ALL: 'C.UTF-8', LANGUAGE: LANGUAGE || LC_ALL || LC_MESSAGES || LANG || '' };
}
