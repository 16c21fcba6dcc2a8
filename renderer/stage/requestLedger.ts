import { readErrorMessage } from '#engine';
import {
  type AppliedRequestIds,
  type AuthoritativeError,
  normalizeAppliedRequestIds,
  normalizeAuthoritativeError,
  type OutputAuthoritativeCommand,
} from '#shared';
import { type CommandAdmission, createCommandMemory } from './commandMemory';

/** Which command a request belongs to; what has no number can't be settled by one. */
export type StageRequest = Pick<OutputAuthoritativeCommand, 'domain' | 'requestId' | 'commandId' | 'replay'>;

/** Keeps what the main window reads of its requests: which have been applied, and what went wrong last. */
export function createRequestLedger() {
  const commands = createCommandMemory();
  let applied = normalizeAppliedRequestIds();
  let error: AuthoritativeError | null = null;
  let begun = 0;

  return {
    admit: (command: OutputAuthoritativeCommand): CommandAdmission =>
      commands.admit(command.commandId, command.commandType),
    /** Forgets the last failure; answers how to report one of this request, unless a later one has failed since. */
    begin({ domain, requestId }: StageRequest): (failure: unknown) => void {
      const own = ++begun;
      error = null;
      return (failure) => {
        if (own === begun || !error) {
          error = normalizeAuthoritativeError({ domain, requestId, message: readErrorMessage(failure) });
        }
      };
    },
    apply({ domain, requestId, commandId }: StageRequest) {
      if (!domain || !Number.isInteger(requestId)) return;
      applied = normalizeAppliedRequestIds({ ...applied, [domain]: Math.max(applied[domain], requestId!) });
      commands.markApplied(commandId);
    },
    readApplied: (): AppliedRequestIds => applied,
    /** The next session is told anew what has been applied, command by command. */
    forgetApplied() {
      applied = normalizeAppliedRequestIds();
    },
    readError: () => error,
    setError(next: AuthoritativeError | null) {
      error = next;
    },
  };
}
export type RequestLedger = ReturnType<typeof createRequestLedger>;
