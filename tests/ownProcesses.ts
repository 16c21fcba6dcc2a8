import type { ChildProcess } from 'node:child_process';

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
