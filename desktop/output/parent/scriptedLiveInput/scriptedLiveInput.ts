import { readErrorMessage } from '#engine';
import {
  clickConfirmGoLiveButton,
  clickLiveButton,
  type LiveButtonReading,
  readLiveButtonState,
  readLiveConvergenceDiagnostics,
  selectSystemSource,
} from './sourcePageSteps';

const LIVE_BUTTON_RETRY_ATTEMPTS = 3;
/** For all of it, from the first reading on. */
const LIVE_BUTTON_SETTLE_TIMEOUT_MS = 10_000;
/** A button that hasn't changed by then never noticed the click. */
const LIVE_BUTTON_RETRY_SETTLE_MS = 500;
const LIVE_BUTTON_POLL_INTERVAL_MS = 50;
const GO_LIVE_CONFIRM_TIMEOUT_MS = 250;
const GO_LIVE_CONFIRM_POLL_INTERVAL_MS = 16;

/** The main window, as far as it is operated from here. */
interface SourceWindow {
  isDestroyed(): boolean;
  readonly page: {
    /** Runs a function in the page, as if a person had asked for it. */
    run<Values extends readonly unknown[], Result>(
      step: (...values: Values) => Result | Promise<Result>,
      ...values: Values
    ): Promise<Result>;
  };
}

type LiveInputStateResult =
  | { readonly ok: true; readonly changed: boolean; readonly state: string | null }
  | { readonly ok: false; readonly error: string; readonly state?: string | null };

const wait = (delayMs: number) => new Promise<void>((resolve) => setTimeout(resolve, delayMs));

/** Does what an operator would, for those who can't click. */
interface ScriptedLiveInput {
  /**
   * Starts or stops the live input by the live button of the main window. It never fails, and ends as soon as
   * `isCurrent` says no, or somebody else asks: two would press the same button against each other.
   */
  setSourceLiveInputState(enabled: boolean, isCurrent?: () => boolean): Promise<LiveInputStateResult>;
}

export function createScriptedLiveInput({
  getMainWindow,
}: {
  getMainWindow(): SourceWindow | null;
}): ScriptedLiveInput {
  let newestRequest = 0;
  return {
    async setSourceLiveInputState(enabled, isCurrent = () => true) {
      const request = ++newestRequest;
      const window = getMainWindow();
      if (!window || window.isDestroyed()) return { ok: false, error: 'Main window is unavailable.' };
      try {
        return await operateLiveButton(enabled ? 'live' : 'idle', async (step, ...values) => {
          if (request !== newestRequest || !isCurrent())
            throw new Error('LIVE input request was superseded.');
          return window.page.run(step, ...values);
        });
      } catch (error) {
        return { ok: false, error: readErrorMessage(error) };
      }
    },
  };
}

async function operateLiveButton(
  target: 'live' | 'idle',
  run: SourceWindow['page']['run'],
): Promise<LiveInputStateResult> {
  /** What has stopped can't be clicked, and what is live elsewhere may not be clickable here. */
  async function isReached({ state, disabled }: LiveButtonReading): Promise<boolean> {
    if (state === target) return true;
    if (!disabled) return false;
    if (target === 'idle') return state !== 'live';
    const { sourceLive, authoritativeLive } = await run(readLiveConvergenceDiagnostics);
    return sourceLive || authoritativeLive;
  }

  if (target === 'live') await run(selectSystemSource);
  let button = await run(readLiveButtonState);
  const deadline = performance.now() + LIVE_BUTTON_SETTLE_TIMEOUT_MS;

  /** Watches the button until it is there, or a click could help. */
  async function watch(mayClick: () => boolean): Promise<'reached' | 'click' | 'late'> {
    while (performance.now() < deadline) {
      button = await run(readLiveButtonState);
      if (await isReached(button)) return 'reached';
      if (mayClick()) return 'click';
      await wait(LIVE_BUTTON_POLL_INTERVAL_MS);
    }
    button = await run(readLiveButtonState);
    return button.state === target ? 'reached' : 'late';
  }

  async function confirmGoingLive() {
    const giveUpAt = Math.min(deadline, performance.now() + GO_LIVE_CONFIRM_TIMEOUT_MS);
    while (performance.now() <= giveUpAt && !(await run(clickConfirmGoLiveButton))) {
      await wait(GO_LIVE_CONFIRM_POLL_INTERVAL_MS);
    }
  }

  for (let attempt = 0; attempt < LIVE_BUTTON_RETRY_ATTEMPTS && performance.now() < deadline; attempt++) {
    if (attempt > 0) button = await run(readLiveButtonState);
    if (await isReached(button)) {
      const changed = attempt > 0 && button.state === target;
      return { ok: true, changed, state: target === 'live' ? target : button.state };
    }
    let outcome: Awaited<ReturnType<typeof watch>>;
    if (button.disabled) {
      outcome = await watch(() => !button.disabled);
      if (outcome === 'reached') return { ok: true, changed: false, state: target };
    } else {
      const before = button.state;
      await run(clickLiveButton, target === 'idle');
      if (target === 'live') await confirmGoingLive();
      const retryAt = performance.now() + LIVE_BUTTON_RETRY_SETTLE_MS;
      outcome = await watch(
        () => performance.now() >= retryAt && !button.disabled && button.state === before,
      );
      if (outcome === 'reached') return { ok: true, changed: true, state: target };
    }
    if (outcome === 'late') break;
  }
  return {
    ok: false,
    error: `Timed out waiting for LIVE button to reach ${target}.`,
    state: button.state,
  };
}
