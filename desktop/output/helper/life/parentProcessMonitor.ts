import type { EventEmitter } from 'node:events';

/** As much of a process as tells whether its parent lives. */
interface WatchedProcess extends Pick<EventEmitter, 'on' | 'off'> {
  readonly ppid: number;
  /** Absent without a message channel to the parent. */
  readonly connected?: boolean;
}

interface WatchedInput extends Pick<EventEmitter, 'on' | 'off'> {
  readonly readableEnded?: boolean;
  readonly destroyed?: boolean;
}

interface ParentProcessMonitorOptions {
  /** The parent that started this process; another one means that it has been orphaned. */
  readonly expectedParentPid?: number | null;
  readonly stdin: WatchedInput;
  /** Whether the end of the standard input means the parent's end. */
  readonly monitorStdin?: boolean;
  readonly processObject: WatchedProcess;
  /** Called once, never before the monitor has been returned. */
  onParentGone(): void;
  isProcessAlive?(pid: number): boolean;
  readonly pollIntervalMs?: number;
}

/** A process that we may not signal lives all the same. */
function answersSignals(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

/** 0 and 1 are nobody's parent: the system takes orphans in. */
function isParentPid(pid: unknown): pid is number {
  return Number.isInteger(pid) && (pid as number) > 1;
}

/** Notices that the process which started this one is gone, however it ended. */
export function createParentProcessMonitor({
  expectedParentPid,
  stdin,
  monitorStdin = true,
  processObject,
  onParentGone,
  isProcessAlive = answersSignals,
  pollIntervalMs = 1000,
}: ParentProcessMonitorOptions): { dispose(): void } {
  const parentPid = [expectedParentPid, processObject.ppid].find(isParentPid);
  let watching = true;
  let timer: NodeJS.Timeout | undefined;

  function dispose() {
    watching = false;
    clearInterval(timer);
    processObject.off('disconnect', reportGone);
    stdin.off('end', reportGone);
    stdin.off('close', reportGone);
  }

  function reportGone() {
    if (!watching) return;
    dispose();
    onParentGone();
  }

  function isGone(): boolean {
    if (processObject.connected === false) return true;
    if (parentPid === undefined) return false;
    return processObject.ppid !== parentPid || !isProcessAlive(parentPid);
  }

  function check() {
    if (watching && isGone()) reportGone();
  }

  processObject.on('disconnect', reportGone);
  if (monitorStdin) {
    stdin.on('end', reportGone);
    stdin.on('close', reportGone);
    if (stdin.readableEnded || stdin.destroyed) queueMicrotask(reportGone);
  }
  if (parentPid !== undefined || processObject.connected !== undefined) {
    timer = setInterval(check, pollIntervalMs);
    queueMicrotask(check);
  }
  return { dispose };
}
