/** "new" is remembered from then on; a command without an id is none. */
export type CommandAdmission = 'new' | 'seen' | 'applied' | null;

const CAPACITY = 64;

/**
 * Remembers which commands have come, since after every reconnection the newest of each type come again. Those are kept
 * however many others follow: the live input that a command started long ago must not start anew.
 */
export function createCommandMemory() {
  const commands = new Map<string, { readonly type: string; applied: boolean }>();
  const newest = new Map<string, string>();

  function forgetOne() {
    for (const [id, { type }] of commands) if (newest.get(type) !== id) return commands.delete(id);
  }

  return {
    admit(commandId: unknown, type: string): CommandAdmission {
      if (typeof commandId !== 'string' || commandId === '') return null;
      const known = commands.get(commandId);
      if (known) return known.applied ? 'applied' : 'seen';
      commands.set(commandId, { type, applied: false });
      newest.set(type, commandId);
      if (commands.size > CAPACITY) forgetOne();
      return 'new';
    },
    markApplied(commandId: string | null | undefined) {
      const known = commands.get(commandId ?? '');
      if (known) known.applied = true;
    },
  };
}
