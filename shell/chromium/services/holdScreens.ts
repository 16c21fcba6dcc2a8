import { spawn } from 'node:child_process';
import type { PlatformName } from '../../contract';
import { connectToBus, type DesktopBus } from './desktopBus';

/**
 * Keeps the screens awake until the operation that it gives is called. `onLost` hears why they may fall asleep all the
 * same, now or from the beginning.
 */
type HoldScreens = (onLost: (reason: string) => void) => () => void;

const SCREEN_SAVER = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
} as const;

/** Holds for as long as its thread lives: until this process ends, or closes the line to it. */
const POWERSHELL_HOLD = [
  `$type = Add-Type -PassThru -Name Power -Namespace Shell -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'`,
  // Continuously, the display and with it the system.
  '[void]$type::SetThreadExecutionState([uint32]2147483651)',
  '[void][Console]::In.ReadToEnd()',
].join('; ');

const HOLDING_PROGRAMS = {
  darwin: ['caffeinate', '-d', '-w', String(process.pid)],
  win32: ['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', POWERSHELL_HOLD],
} as const;

/** One program holds the screens while it runs. */
function holdByProgram(
  [program, ...args]: readonly [string, ...string[]],
  env: NodeJS.ProcessEnv,
): HoldScreens {
  return (onLost) => {
    let isWanted = true;
    const end = (reason: string) => {
      if (isWanted) onLost(reason);
      isWanted = false;
    };
    const holder = spawn(program, args, { env, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    holder.on('error', (error) => end(error.message));
    holder.on('exit', (code, signal) => end(`${program} has ended with ${signal ?? code}`));
    holder.stdin.on('error', () => {
      // It has ended, which is told of above.
    });
    return () => {
      isWanted = false;
      holder.kill();
    };
  };
}

function holdByDesktop(appName: () => string, env: NodeJS.ProcessEnv): HoldScreens {
  let session: Promise<DesktopBus> | null = null;
  const sessionBus = () => {
    const own = `unix:path=${env.XDG_RUNTIME_DIR ?? `/run/user/${process.getuid?.()}`}/bus`;
    session ??= connectToBus(env.DBUS_SESSION_BUS_ADDRESS ?? own);
    return session;
  };
  return (onLost) => {
    const held = sessionBus().then(async (bus) => {
      const args = [appName(), 'A show is live'];
      const [cookie] = await bus.call({ ...SCREEN_SAVER, member: 'Inhibit', args });
      return { bus, cookie: cookie as number };
    });
    held.catch((error: Error) => onLost(error.message));
    return () => {
      held
        .then(({ bus, cookie }) => bus.call({ ...SCREEN_SAVER, member: 'UnInhibit', args: [cookie] }))
        .catch(() => {});
    };
  };
}

/** The way of each system. */
export const createHoldScreens = (
  platform: PlatformName,
  appName: () => string,
  env: NodeJS.ProcessEnv,
): HoldScreens =>
  platform === 'linux' ? holdByDesktop(appName, env) : holdByProgram(HOLDING_PROGRAMS[platform], env);
