/*
 * Routes a debug command by its name and answers with whatever the chosen place returns. Commands
 * that only look are tried first and go to the helper that runs now, with just the payload fields
 * the table picks. Source state, restart and live input are then handled in the main process. What
 * is left has to pass two lifecycle checks before it goes to a helper that may first have to be
 * started.
 */
import type { ChildProcess } from 'node:child_process';
import { isRecord } from '#engine';
import { OUTPUT_HELPER_COMMANDS } from '#shared';
import type { HelperLifecycleRuntime } from './helperLifecycle';
import type { HelperRequests } from './helperRequests';
import type { HelperSupervisor } from './helperSupervisor';

type Payload = Readonly<Record<string, unknown>>;

/** What a command that only looks passes on; such a command never starts a helper, and disturbs none. */
const READING_COMMANDS: Readonly<Record<string, (payload: Payload) => Payload | null | undefined>> = {
  'get-program-monitor-state': () => null,
  'get-native-output-trace': ({ includeStageDebugState, traceLimit, traceEvent }) =>
    includeStageDebugState === false
      ? {
          includeStageDebugState,
          ...(traceLimit !== undefined && { traceLimit }),
          ...(traceEvent !== undefined && { traceEvent }),
        }
      : undefined,
  'get-stage-debug-state': ({ clockOnly }) => (clockOnly === true ? { clockOnly } : undefined),
};

interface HelperDebugCommandsOptions {
  readonly lifecycle: Pick<HelperLifecycleRuntime, 'getSnapshot' | 'hasLatchedFailure'>;
  getChild(): ChildProcess | null;
  readonly requests: Pick<HelperRequests, 'invokeHelper' | 'invokeBoundHelper'>;
  restart(): ReturnType<HelperSupervisor['restart']>;
  setSourceLiveInputState?: (enabled: boolean) => Promise<unknown>;
  getSourceState(): unknown;
}

/** Answers commands by which tests and developers look into an output; most of them in the helper. */
export function createHelperDebugCommands({
  lifecycle,
  getChild,
  requests,
  restart,
  setSourceLiveInputState,
  getSourceState,
}: HelperDebugCommandsOptions): (command: unknown, payload: unknown) => Promise<unknown> {
  return async (command, payload) => {
    const name = String(command);
    const given = isRecord(payload) ? payload : {};
    // The own-property check keeps a name such as "toString" from finding an inherited method.
    // Undefined means "not a reading command", while null is a real payload:
    // "get-stage-debug-state" without `clockOnly: true` falls through to the ordinary path below.
    const reading = Object.hasOwn(READING_COMMANDS, name) ? READING_COMMANDS[name]?.(given) : undefined;
    if (reading !== undefined) {
      const inner = { command, payload: reading };
      // Resolves with null when there is no child, and rejects when the child is there but can't
      // be talked to yet.
      return requests.invokeBoundHelper(getChild(), OUTPUT_HELPER_COMMANDS.runDebugCommand, inner);
    }
    if (command === 'get-source-bridge-debug-state') return getSourceState();
    if (command === 'restart-helper-session') return restart();
    if (command === 'set-live-input-state' && setSourceLiveInputState) {
      return setSourceLiveInputState(Boolean(given.enabled));
    }
    // Answered as a result, not thrown. The reason may be null, since clearing it leaves the phase
    // at "failed".
    if (lifecycle.hasLatchedFailure()) {
      return { ok: false, error: lifecycle.getSnapshot().failureReason };
    }
    if (!lifecycle.getSnapshot().desired) {
      return { ok: false, error: 'Output helper session is not currently desired.' };
    }
    return requests.invokeHelper(OUTPUT_HELPER_COMMANDS.runDebugCommand, { command, payload });
  };
}
