import { type ChildProcess, spawnSync } from 'node:child_process';

const running = new Set<ChildProcess>();
// A test that fails half-way never comes to its own clean-up.
const endAll = () => {
  for (const child of running) child.kill('SIGKILL');
};
process.on('exit', endAll);
// This is how the test runner ends those who ran a file.
process.once('SIGTERM', () => {
  endAll();
  process.kill(process.pid, 'SIGTERM');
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
