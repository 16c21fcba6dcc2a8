import type { PowerMonitor, PowerSaveBlocker } from '../../contract';
import { createEvents } from '../events';
import { connectToBus, type DesktopBus } from './desktopBus';

const SCREEN_SAVER = {
  destination: 'org.freedesktop.ScreenSaver',
  path: '/org/freedesktop/ScreenSaver',
  interface: 'org.freedesktop.ScreenSaver',
} as const;

export interface PowerOptions {
  readonly appName: () => string;
  readonly env: NodeJS.ProcessEnv;
}

/** The computer's sleep and the screens' sleep, as Linux desktops know them. Elsewhere nothing is heard or held. */
export function createPower({ appName, env }: PowerOptions): {
  readonly monitor: PowerMonitor;
  readonly saveBlocker: PowerSaveBlocker;
} {
  const { events, emit } = createEvents<{ suspend: []; resume: [] }>();
  const blockers = new Map<number, Promise<number | null>>();
  let nextId = 0;
  let session: Promise<DesktopBus> | null = null;

  const sessionBus = () => {
    const own = `unix:path=${env.XDG_RUNTIME_DIR ?? `/run/user/${process.getuid?.()}`}/bus`;
    session ??= connectToBus(env.DBUS_SESSION_BUS_ADDRESS ?? own);
    return session;
  };

  async function inhibit(): Promise<number | null> {
    try {
      const bus = await sessionBus();
      const [cookie] = await bus.call({
        ...SCREEN_SAVER,
        member: 'Inhibit',
        args: [appName(), 'A show is live'],
      });
      return cookie as number;
    } catch (error) {
      console.warn(`[shell] the screens may fall asleep: ${(error as Error).message}`);
      return null;
    }
  }
  async function release(held: Promise<number | null>) {
    const cookie = await held;
    if (cookie !== null)
      await (await sessionBus()).call({ ...SCREEN_SAVER, member: 'UnInhibit', args: [cookie] });
  }

  if (process.platform === 'linux')
    connectToBus(env.DBUS_SYSTEM_BUS_ADDRESS ?? 'unix:path=/run/dbus/system_bus_socket')
      .then((bus) =>
        bus.onSignal('org.freedesktop.login1.Manager', 'PrepareForSleep', ([isBefore]) =>
          emit(isBefore ? 'suspend' : 'resume'),
        ),
      )
      .catch(() => {
        // A machine without the service, such as a container, never sleeps either.
      });

  return {
    monitor: events,
    saveBlocker: {
      start() {
        const id = nextId++;
        blockers.set(id, inhibit());
        return id;
      },
      stop(id) {
        const held = blockers.get(id);
        blockers.delete(id);
        if (held) release(held).catch(() => {});
      },
      isStarted: (id) => blockers.has(id),
    },
  };
}
