import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';

/**
 * Hears on each line whom this process would leave behind now, and at the end of all lines that it has ended. Whoever
 * can end by itself has three seconds to write down what it must. A browser leads a group, others stand alone; one
 * that is gone is struck off, since its number may soon be somebody else's. A logout tells everybody at once to end, and
 * whoever is frozen doesn't hear it.
 */
const GUARD = `
trap '' HUP INT TERM
while read -r line; do left=$line; done
for second in 1 2 3; do
  [ "$left" ] || exit
  sleep 1
  here=
  for pid in $left; do if kill -0 "-$pid" || kill -0 "$pid"; then here="$here $pid"; fi; done
  left=$here
done
for pid in $left; do kill -KILL "-$pid" || kill -KILL "$pid"; done
`;

const children = new Set<number>();
let guardLine: Socket | null = null;

/** Null where there is no room for it, and then hardly any for those that it would watch. The next child asks again. */
function startGuard(): Socket | null {
  try {
    // In a session of its own: it must not hear what a terminal or its end says to this process.
    const guard = spawn('/bin/sh', ['-c', GUARD], { detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
    const line = guard.stdin as Socket | null;
    const forget = () => {
      if (guardLine === line) guardLine = null;
    };
    guard.on('error', forget).unref();
    line?.on('error', forget).unref();
    guard.on('exit', () => {
      forget();
      // Somebody has killed it: those that it watched need another one.
      setTimeout(tellGuard, 1000).unref();
    });
    return line;
  } catch {
    return null;
  }
}

function tellGuard() {
  guardLine ??= startGuard();
  guardLine?.write(`${[...children].join(' ')}\n`);
}

/**
 * No child outlives this process for long, however both come to their ends: a frozen one never notices that its lines
 * have closed, and might fill a screen for ever. On Windows the system ends whatever isn't detached.
 */
export function endWithThisProcess(child: ChildProcess): void {
  const { pid } = child;
  if (process.platform === 'win32' || pid === undefined) return;
  children.add(pid);
  tellGuard();
  child.once('exit', () => {
    children.delete(pid);
    tellGuard();
  });
}
