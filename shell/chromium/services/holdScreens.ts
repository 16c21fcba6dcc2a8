import { spawn } from 'node:child_process';
import type { PlatformName } from '../../contract';

/**
 * Keeps the screens awake until the operation that it gives is called. `onLost` hears why they may fall asleep all the
 * same, now or from the beginning.
 */
type HoldScreens = (onLost: (reason: string) => void) => () => void;

/** Holds for as long as its thread lives: until this process ends, or closes the line to it. */
const POWERSHELL_HOLD = [
  `$type = Add-Type -PassThru -Name Power -Namespace Shell -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'`,
  // Continuously, the display and with it the system.
  '[void]$type::SetThreadExecutionState([uint32]2147483651)',
  '[void][Console]::In.ReadToEnd()',
].join('; ');

/** Each holds the screens while it runs. Linux desktops have none in common. */
const HOLDING_PROGRAMS: Partial<Record<PlatformName, readonly [string, ...string[]]>> = {
  darwin: ['caffeinate', '-d', '-w', String(process.pid)],
  win32: ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', POWERSHELL_HOLD],
};

export function createHoldScreens(platform: PlatformName, env: NodeJS.ProcessEnv): HoldScreens {
  const command = HOLDING_PROGRAMS[platform];
  return (onLost) => {
    if (!command) {
      queueMicrotask(() => onLost('nothing here can hold them'));
      return () => {};
    }
    const [program, ...args] = command;
    let isWanted = true;
    const end = (reason: string) => {
      if (isWanted) onLost(reason);
      isWanted = false;
    };
    const holder = spawn(program, args, { env, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    holder.on('error', (error) => end(error.message));
    holder.on('exit', (code, signal) => end(`${program} has ended with ${signal ?? code}`));
    // It is missing where the system had no room for it.
    holder.stdin?.on('error', () => {
      // It has ended, which is told of above.
    });
    return () => {
      isWanted = false;
      holder.kill();
    };
  };
}
