import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import {
  type MessageFromOutputHelper,
  type MessageToOutputHelper,
  OUTPUT_HELPER_ENABLED_ENV,
  OUTPUT_HELPER_MESSAGE_TYPES,
  OUTPUT_HELPER_PARENT_PID_ENV,
} from '#shared';
import { endWithThisProcess } from '#shell';
import { createHelperLineReader, serializeOutputHelperStdioMessage } from '../wire/helperLines';

/** How much of a helper's last words is kept of each stream, in characters. */
const HELPER_OUTPUT_TAIL_LIMIT = 4000;
/** For the streams to end after the process; a browser of the helper may hold them open for longer. */
const LAST_WORDS_PATIENCE_MS = 200;

const SHUTDOWN_MESSAGE: MessageToOutputHelper = {
  type: OUTPUT_HELPER_MESSAGE_TYPES.invoke,
  requestId: null,
  command: 'shutdown',
  payload: null,
};

/** What a helper last printed, without anything that was a message. */
interface HelperOutputTail {
  readonly stdout: string;
  readonly stderr: string;
}

/** How a helper ended. */
export interface HelperExit {
  readonly child: ChildProcess;
  readonly exitCode: number | null;
  readonly signalCode: NodeJS.Signals | null;
  /** Settles once everything it printed has been read. */
  readOutputTail(): Promise<HelperOutputTail>;
}

/** All of them hear of the current child only. */
export interface HelperChildHandlers {
  onMessage(message: MessageFromOutputHelper, child: ChildProcess): void;
  onError(error: Error, child: ChildProcess): void;
  onDisconnect(child: ChildProcess): void;
  onExit(exit: HelperExit): void;
}

/** The one output helper at the level of the operating system: no phases, no configurations, no requests. */
export interface HelperChildProcessRuntime {
  getChild(): ChildProcess | null;
  isCurrent(child: ChildProcess | null): boolean;
  /** Forgets a child whose end is no longer of interest. */
  clearChild(child: ChildProcess | null): void;
  spawn(handlers: HelperChildHandlers): ChildProcess;
  /** False when there is nobody to hear it. */
  notify(message: MessageToOutputHelper): boolean;
  /**
   * Ends the current child, asking first and ever more firmly after that; once for each child. False without one.
   */
  shutdown(): Promise<boolean>;
  /** The shutdown that the current child is in, or null. */
  getShutdown(): Promise<boolean> | null;
}

export interface HelperChildProcessOptions {
  readonly executablePath: string;
  /** Asked at each start. */
  buildSpawnArgs(): readonly string[];
  readonly env: NodeJS.ProcessEnv;
  /** Whether messages travel as values, on a channel of their own, or as lines on the standard streams. */
  readonly structured: boolean;
  /** How long it may take to end in good order. */
  readonly shutdownTimeoutMs: number;
  /** How long each further step may take to work. */
  readonly forceKillTimeoutMs: number;
  /** Hears what it prints that is no message. */
  onOutput?(stream: 'stdout' | 'stderr', text: string): void;
  readonly spawnProcess?: (path: string, args: readonly string[], options: SpawnOptions) => ChildProcess;
}

export function createHelperChildProcessRuntime({
  executablePath,
  buildSpawnArgs,
  env,
  structured,
  shutdownTimeoutMs,
  forceKillTimeoutMs,
  onOutput,
  spawnProcess = spawn,
}: HelperChildProcessOptions): HelperChildProcessRuntime {
  let current: ChildProcess | null = null;
  let ending: { child: ChildProcess; done: Promise<boolean> } | null = null;

  const isCurrent = (child: ChildProcess | null) => child !== null && child === current;

  /** A child that can't be talked to is of no use. */
  function giveUpOn(child: ChildProcess) {
    if (isCurrent(child)) child.kill();
  }

  function listen(child: ChildProcess, handlers: HelperChildHandlers) {
    const tail = { stdout: '', stderr: '' };
    const keep = (stream: 'stdout' | 'stderr') => (text: string) => {
      tail[stream] = (tail[stream] + text).slice(-HELPER_OUTPUT_TAIL_LIMIT);
      if (structured || stream === 'stderr') onOutput?.(stream, text);
    };
    const onMessage = (message: unknown) => {
      if (isCurrent(child)) handlers.onMessage(message as MessageFromOutputHelper, child);
    };

    child.stdin?.on('error', () => giveUpOn(child));
    child.stdout
      ?.setEncoding('utf8')
      .on('data', structured ? keep('stdout') : createHelperLineReader(onMessage, keep('stdout')));
    child.stderr?.setEncoding('utf8').on('data', keep('stderr'));
    if (structured) child.on('message', onMessage);
    child.on('disconnect', () => {
      if (isCurrent(child)) handlers.onDisconnect(child);
    });
    child.on('error', (error) => {
      if (!isCurrent(child)) return;
      if (child.pid === undefined || hasExited(child)) current = null;
      handlers.onError(error, child);
    });

    const closed = new Promise((resolve) => child.once('close', resolve));
    child.on('exit', (exitCode, signalCode) => {
      if (!isCurrent(child)) return;
      current = null;
      handlers.onExit({
        child,
        exitCode,
        signalCode,
        async readOutputTail() {
          await settlesWithin(closed, LAST_WORDS_PATIENCE_MS);
          return tail;
        },
      });
    });
  }

  function send(child: ChildProcess, message: MessageToOutputHelper): boolean {
    if (child.connected) {
      child.send(message, (error) => {
        if (error) giveUpOn(child);
      });
      return true;
    }
    if (!child.stdin?.writable) return false;
    child.stdin.write(serializeOutputHelperStdioMessage(message));
    return true;
  }

  async function end(child: ChildProcess) {
    const steps: [() => void, number][] = [
      [() => send(child, SHUTDOWN_MESSAGE), shutdownTimeoutMs],
      [() => (child.connected ? child.disconnect() : child.stdin?.end()), forceKillTimeoutMs],
      [() => child.kill('SIGTERM'), forceKillTimeoutMs],
      [() => child.kill('SIGKILL'), forceKillTimeoutMs],
    ];
    for (const [step, patienceMs] of steps) {
      try {
        step();
      } catch {
        // The next step is firmer.
      }
      if (await waitForChildExit(child, patienceMs)) return true;
    }
    throw Object.assign(new Error('Output helper process did not exit.'), {
      code: 'output-helper-shutdown-timeout',
    });
  }

  return {
    getChild: () => current,
    isCurrent,
    clearChild(child) {
      if (isCurrent(child)) current = null;
    },
    spawn(handlers) {
      if (current) {
        throw Object.assign(new Error('Output helper process is still running but unavailable.'), {
          code: 'output-helper-process-unavailable',
        });
      }
      const child = spawnProcess(executablePath, buildSpawnArgs(), {
        env: {
          ...env,
          [OUTPUT_HELPER_ENABLED_ENV]: '1',
          [OUTPUT_HELPER_PARENT_PID_ENV]: String(process.pid),
        },
        stdio: structured ? ['pipe', 'pipe', 'pipe', 'ipc'] : 'pipe',
        serialization: 'advanced',
      });
      current = child;
      listen(child, handlers);
      release(child);
      endWithThisProcess(child);
      return child;
    },
    notify(message) {
      try {
        return current !== null && send(current, message);
      } catch {
        return false;
      }
    },
    async shutdown() {
      if (!current) return false;
      if (ending?.child !== current) ending = { child: current, done: end(current) };
      return ending.done;
    },
    getShutdown: () => (current && ending?.child === current ? ending.done : null),
  };
}

/** A running helper must not keep this process alive: neither by itself nor by any of its lines. */
function release(child: ChildProcess) {
  child.unref();
  child.channel?.unref();
  for (const stream of [child.stdin, child.stdout, child.stderr]) (stream as Socket | null)?.unref();
}

const hasExited = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

/** Whether it has ended, or does within that time. */
async function waitForChildExit(child: ChildProcess, timeoutMs: number): Promise<boolean> {
  if (hasExited(child)) return true;
  let onExit = () => {};
  const exited = new Promise<void>((resolve) => {
    onExit = resolve;
    child.once('exit', onExit);
  });
  const inTime = await settlesWithin(exited, timeoutMs);
  child.off('exit', onExit);
  return inTime;
}

function settlesWithin(work: Promise<unknown>, timeoutMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, timeoutMs, false);
    work.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}
