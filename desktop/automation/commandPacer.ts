import { isDiscretePerformerAutomationCommand, type ParameterAutomationCommand, type Timers } from '#shared';

/** Lets every trigger through at once and in order, and of each value only the newest in a period. */
export function createCommandPacer({
  setTimer,
  clearTimer,
  readPeriodMs,
  publishCommand,
}: Timers & {
  readPeriodMs(): number;
  publishCommand(command: ParameterAutomationCommand): void;
}) {
  const pending = new Map<string, ParameterAutomationCommand>();
  let timer: unknown = null;

  function drop() {
    if (timer !== null) clearTimer(timer);
    timer = null;
    pending.clear();
  }

  function flush() {
    const commands = [...pending.values()];
    drop();
    commands.forEach(publishCommand);
  }

  return {
    flush,
    drop,
    /** Whether the command took the place of one that had not gone out yet. */
    enqueue(command: ParameterAutomationCommand): boolean {
      if (isDiscretePerformerAutomationCommand(command)) {
        flush();
        publishCommand(command);
        return false;
      }
      const replaces = pending.has(command.key);
      pending.set(command.key, command);
      timer ??= setTimer(flush, readPeriodMs());
      return replaces;
    },
  };
}
