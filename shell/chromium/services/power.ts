import type { PlatformName, PowerMonitor, PowerSaveBlocker } from '../../contract';
import { createEvents } from '../events';
import { connectToBus } from './desktopBus';
import { createHoldScreens } from './holdScreens';
import { watchForSleep } from './watchForSleep';

interface PowerOptions {
  readonly platform: PlatformName;
  readonly env: NodeJS.ProcessEnv;
}

/** The computer's sleep, and what keeps the screens from theirs. */
export function createPower({ platform, env }: PowerOptions): {
  readonly monitor: PowerMonitor;
  readonly saveBlocker: PowerSaveBlocker;
} {
  const { events, emit } = createEvents<{ suspend: []; resume: [] }>();
  const hold = createHoldScreens(platform, env);
  const blockers = new Map<number, () => void>();
  let nextId = 0;

  /** Only afterwards can be told that there was a sleep. */
  const watchClock = () =>
    watchForSleep(() => {
      emit('suspend');
      emit('resume');
    });
  if (process.platform === 'linux')
    connectToBus(env.DBUS_SYSTEM_BUS_ADDRESS ?? 'unix:path=/run/dbus/system_bus_socket')
      .then((bus) =>
        bus.onSignal('org.freedesktop.login1.Manager', 'PrepareForSleep', ([isBefore]) =>
          emit(isBefore ? 'suspend' : 'resume'),
        ),
      )
      .catch(watchClock);
  else watchClock();

  return {
    monitor: events,
    saveBlocker: {
      start() {
        const id = nextId++;
        const release = hold((reason) => {
          if (blockers.delete(id)) console.warn(`[shell] the screens may fall asleep: ${reason}`);
        });
        blockers.set(id, release);
        return id;
      },
      stop(id) {
        const release = blockers.get(id);
        blockers.delete(id);
        release?.();
      },
      isStarted: (id) => blockers.has(id),
    },
  };
}
