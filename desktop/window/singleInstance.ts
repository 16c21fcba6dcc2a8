import type { Application } from '#shell';
import { type FocusableWindow, focusPrimaryWindow } from './focusPrimaryWindow';

/** Whether this process is the one that runs the application; the others only bring its window to the front. */
interface SingleInstanceRuntime {
  readonly primary: boolean;
  /** Stops listening. The shell keeps the lock until nothing uses the data folder any more. */
  dispose(): void;
}

interface SingleInstanceOptions {
  readonly app: Pick<Application, 'off' | 'on' | 'quit' | 'requestSingleInstanceLock'>;
  /** False for a process that may run beside the application: it counts as primary. */
  readonly enabled?: boolean;
  readonly getMainWindow: () => FocusableWindow | null;
  readonly additionalData?: Readonly<Record<string, unknown>>;
  readonly onSecondInstance?: (argv: readonly string[]) => void;
}

export function createSingleInstanceRuntime({
  app,
  enabled = true,
  getMainWindow,
  additionalData = { owner: 'tessel-desktop' },
  onSecondInstance,
}: SingleInstanceOptions): SingleInstanceRuntime {
  if (!enabled) return { primary: true, dispose() {} };
  if (!app.requestSingleInstanceLock(additionalData)) {
    app.quit();
    return { primary: false, dispose() {} };
  }
  const handleSecondInstance = (argv: readonly string[]) => {
    focusPrimaryWindow(getMainWindow());
    onSecondInstance?.(argv);
  };
  app.on('second-instance', handleSecondInstance);
  return { primary: true, dispose: () => app.off('second-instance', handleSecondInstance) };
}
