import { type ChildProcess, spawnSync } from 'node:child_process';

const running = new Set<ChildProcess>();
// A test that fails half-way never comes to its own clean-up.
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL');
});

/** Sees to it that a program doesn't outlive the tests that started it. */
export function own<Child extends ChildProcess>(child: Child): Child {
  running.add(child);
  child.once('exit', () => running.delete(child));
  return child;
}

/** The processes that belong to a data folder, with how each was started. */
export function processesOf({ dataFolder }: { readonly dataFolder: string }) {
  const lines = spawnSync('pgrep', ['-af', dataFolder], { encoding: 'utf8' }).stdout.trim().split('\n');
  return lines.filter(Boolean).map((line) => ({ pid: Number.parseInt(line, 10), command: line }));
}
