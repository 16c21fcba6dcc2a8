const RENDEZVOUS =
  /^\[(\d+):[^\]]*?:ERROR:base\/apple\/mach_port_rendezvous_mac\.cc:\d+\] bootstrap_look_up \S+\.MachPortRendezvousServer\.1: Permission denied \(1100\)$/;
const SHARED_MEMORY =
  /^\[(\d+):[^\]]*?:ERROR:base\/memory\/shared_memory_switch\.cc:\d+\] No rendezvous client, terminating process \(parent died\?\)$/;

/**
 * Takes two lines out of what a helper prints on macOS: the web engine's complaint when one of its processes ends
 * after its parent, as happens at every orderly shutdown. The second line counts only after the first of the same
 * process.
 */
export function createOutputHelperDevLogFilter({ platform }: { platform: string }) {
  const orphans = new Set<string>();

  function isExpected(line: string) {
    const text = line.replace(/\r?\n$/, '');
    const orphan = RENDEZVOUS.exec(text)?.[1];
    if (orphan) orphans.add(orphan);
    return orphan !== undefined || orphans.delete(SHARED_MEMORY.exec(text)?.[1] ?? '');
  }

  return (stream: 'stdout' | 'stderr', chunk: string): string => {
    if (platform !== 'darwin' || stream !== 'stderr') return chunk;
    const lines = chunk.match(/[^\n]*\n|[^\n]+$/g) ?? [];
    return lines.filter((line) => !isExpected(line)).join('');
  };
}
