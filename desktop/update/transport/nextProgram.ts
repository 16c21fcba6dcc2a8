import { execFile } from 'node:child_process';
import { chmod, copyFile, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { TRIAL_ARGUMENT } from '#identity';
import { endWithThisProcess, explainPath, removeDataFolder } from '#shell';
import { createFailure } from '../codedFailure';
import { trialFolder } from '../trialStart';
import { hashDescriptor } from './hashDescriptor';

/** A downloaded program, as it was verified. */
export interface StagedProgram {
  readonly path: string;
  readonly sha512: string;
  readonly size: number;
}

/** The new program on its way into the old one's place, which it earns by having started beside it. */
interface NextProgram {
  /** What keeps it from starting on this computer, in words for people; null when nothing does. */
  findObstacle(program: StagedProgram, signal: AbortSignal): Promise<string | null>;
  /** The old program stays whole until the new one is, and is replaced in one step. */
  takePlace(program: StagedProgram): Promise<void>;
  /** Takes away what stands beside the old program. */
  remove(): Promise<void>;
}

/** A browser that hangs is started anew before that. */
const TRIAL_DEADLINE_MS = 150_000;

/** What a start that has failed says last: a sentence, or the error of code that didn't come to one. */
function readLastWord(stderr: string): string {
  const lines = stderr.split('\n').filter((line) => /^[A-Z]/.test(line) && !line.startsWith('Node.js v'));
  return lines.at(-1) ?? 'It ends without a word.';
}

export function createNextProgram(programPath: string, dataFolder: string): NextProgram {
  const path = `${programPath}.new`;
  const remove = () => rm(path, { force: true });

  async function isWhole({ sha512, size }: StagedProgram) {
    const file = await open(path, 'r').catch(() => null);
    try {
      return (await file?.stat())?.size === size && (await hashDescriptor(file!.fd, size)) === sha512;
    } finally {
      await file?.close();
    }
  }

  /** What was verified lies elsewhere, and could have been changed since. */
  async function place(program: StagedProgram) {
    if (!(await isWhole(program))) {
      await remove();
      await copyFile(program.path, path);
      const copy = await open(path, 'r+');
      await copy.sync().finally(() => copy.close());
      if (!(await isWhole(program))) throw createFailure('update-staged-file-invalid');
    }
    await chmod(path, (await stat(programPath)).mode);
  }

  return {
    remove,
    async findObstacle(program, signal) {
      try {
        await place(program);
      } catch (error) {
        await remove();
        return explainPath('The folder', dirname(programPath), error);
      }
      try {
        const limits = { signal, timeout: TRIAL_DEADLINE_MS, killSignal: 'SIGKILL' } as const;
        const trial = promisify(execFile)(path, [TRIAL_ARGUMENT], limits);
        endWithThisProcess(trial.child);
        await trial;
        return null;
      } catch (error) {
        await remove();
        signal.throwIfAborted();
        const { killed: isLate, stderr } = error as { killed: boolean; stderr: string };
        return isLate ? 'It takes too long to start.' : readLastWord(String(stderr));
      } finally {
        // What is still in use goes with the next download.
        await removeDataFolder(trialFolder(dataFolder)).catch(() => {});
      }
    },
    async takePlace(program) {
      try {
        await place(program);
        await rename(path, programPath);
      } catch (error) {
        await remove();
        throw error;
      }
    },
  };
}
