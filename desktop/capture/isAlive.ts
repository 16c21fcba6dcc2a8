/** Whether a process still runs. One that belongs to somebody else has only been given the id of the old one. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
