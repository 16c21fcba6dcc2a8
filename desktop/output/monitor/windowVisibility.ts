import type { AppWindow } from '#shell';

/** A window as far as a monitor's host must know it. */
export type MonitorWindow = Pick<AppWindow, 'page' | 'isDestroyed' | 'isVisible' | 'isMinimized'>;

/** Calls the check again and again; gives the operation that ends it. */
export type WatchWindowVisibility = (check: () => void) => () => void;

const CHECK_MS = 250;

export const watchWindowVisibility: WatchWindowVisibility = (check) => {
  const timer = setInterval(check, CHECK_MS);
  timer.unref();
  return () => clearInterval(timer);
};

/** Follows whether people can see the window that a consumer lives in. */
interface WindowVisibility {
  isVisible(): boolean;
  follow(window: MonitorWindow | null): void;
}

export function createWindowVisibility({
  getWindow,
  watch,
  onChange,
}: {
  /** The window that counts now: an earlier one is never visible. */
  readonly getWindow: () => MonitorWindow | null;
  readonly watch: WatchWindowVisibility;
  readonly onChange: () => void;
}): WindowVisibility {
  let followed: MonitorWindow | null = null;
  let wasVisible = false;
  let stop = () => {};

  const isVisible = () =>
    followed !== null &&
    followed === getWindow() &&
    !followed.isDestroyed() &&
    followed.isVisible() &&
    !followed.isMinimized();

  return {
    isVisible: () => wasVisible,
    follow(window) {
      if (window === followed) return;
      stop();
      followed = window;
      wasVisible = isVisible();
      stop = window
        ? watch(() => {
            if (isVisible() === wasVisible) return;
            wasVisible = !wasVisible;
            onChange();
          })
        : () => {};
    },
  };
}
