/** Whether a process of this user still runs. One of somebody else has only been given the id of the old one. */
export function isStillOurs(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
