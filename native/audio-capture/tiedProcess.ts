import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';

/**
 * Its shell waits for the end of a line that only this process holds, and lets go of the program's own output. Ctrl+C in
 * a terminal would end the shell alone.
 */
const RUN = 'trap "" INT HUP; "$0" "$@" & program=$!; exec >&-; read _; kill -9 $program';

/** A program that ends with this process, also when this one is killed. */
export interface TiedProcess {
  readonly stdout: Readable;
  /** Settles when it has ended, or could not be started. */
  readonly gone: Promise<void>;
  end(): Promise<void>;
}

export function startTiedProcess(program: string, args: readonly string[]): TiedProcess {
  const shell = spawn('sh', ['-c', RUN, program, ...args], {
    stdio: ['pipe', 'pipe', 'ignore'],
    // What it says is read here, and would else be in the desktop's own language.
    env: { ...process.env, LC_ALL: 'C' },
  });
  const { stdin, stdout } = shell;
  const gone = new Promise<void>((resolve) => {
    shell.on('error', () => resolve()).on('close', () => resolve());
  });
  const end = () => {
    stdin.end();
    return gone;
  };
  stdin.on('error', () => {});
  stdout.on('end', end);
  return { stdout, gone, end };
}
