import { afterEach, expect, test } from 'vitest';
import { createScriptedLiveInput } from './scriptedLiveInput';

afterEach(() => {
  document.body.innerHTML = '';
  // Metrics left behind would make a later disabled button count as live without a click.
  Reflect.deleteProperty(globalThis, '__tesselOutputMetrics');
});

/** A page with a live button that answers its clicks in turn: by a new state, or not at all. */
function showLiveButton(state: string, ...answers: readonly (string | null)[]) {
  const button = document.createElement('button');
  button.dataset.testid = 'source-live-button';
  button.dataset.state = state;
  const clicks: string[] = [];
  button.addEventListener('click', () => {
    // Notes the state before the answer applies, so `clicks` tells what each press met. Past the
    // last answer the button stays as it is.
    clicks.push(button.dataset.state!);
    const answer = answers[clicks.length - 1];
    if (answer === 'armed') button.dataset.stopArmed = 'true';
    else if (answer) button.dataset.state = answer;
  });
  document.body.append(button);
  return { button, clicks };
}

const mainWindow = {
  isDestroyed: () => false,
  page: {
    run: async <Values extends readonly unknown[], Result>(
      step: (...values: Values) => Result | Promise<Result>,
      ...values: Values
    ) => step(...values),
  },
};
const { setSourceLiveInputState: set } = createScriptedLiveInput({ getMainWindow: () => mainWindow });

test('a button that says so already, or has nothing to stop, is left alone', async () => {
  expect(await set(false)).toEqual({ ok: true, changed: false, state: null });
  const { button, clicks } = showLiveButton('live');
  expect(await set(true)).toEqual({ ok: true, changed: false, state: 'live' });
  button.dataset.state = 'error';
  button.disabled = true;
  expect(await set(false)).toEqual({ ok: true, changed: false, state: 'error' });
  const canonicalLive = { phase: 'live' };
  Object.assign(globalThis, {
    __tesselOutputMetrics: { authoritativeStageStatus: { sinkSessionId: 'spout:1', canonicalLive } },
  });
  // The button is disabled and says error, so the stage decides: a non-empty session id with phase
  // live counts as reached, and the result gives the target, not the button's state.
  expect(await set(true)).toEqual({ ok: true, changed: false, state: 'live' });
  expect(clicks).toEqual([]);
});

test('a show is ended by the second click, and only by who asked for its end', async () => {
  const ending = showLiveButton('live', 'armed', 'idle');
  expect(await set(false)).toEqual({ ok: true, changed: true, state: 'idle' });
  expect(ending.clicks).toHaveLength(2);
  // Steps take the first match in the page, so the old button must go before another is shown.
  ending.button.remove();

  // Somebody went live between the reading and the click, which then arms the end of their show.
  const { button, clicks } = showLiveButton('idle', 'armed', 'idle');
  // Runs after the arming listener, so the page is live and armed at once. A second press would
  // add 'live' to `clicks`.
  button.addEventListener('click', () => (button.dataset.state = 'live'));
  expect(await set(true)).toEqual({ ok: true, changed: true, state: 'live' });
  expect(clicks).toEqual(['idle']);
});

test('clicks that do nothing are tried again, three in all', async () => {
  const heard = showLiveButton('idle', null, 'live');
  expect(await set(true)).toEqual({ ok: true, changed: true, state: 'live' });
  expect(heard.clicks).toHaveLength(2);
  heard.button.remove();
  const deaf = showLiveButton('error');
  expect(await set(true)).toEqual({
    ok: false,
    error: 'Timed out waiting for LIVE button to reach live.',
    state: 'error',
  });
  // Each try waits up to 250 ms for a confirm button and 500 ms for a change, so three end long
  // before the ten-second limit.
  expect(deaf.clicks).toHaveLength(3);
});

test('a button that waits itself is waited for', async () => {
  const { button, clicks } = showLiveButton('idle', 'live');
  // Still clickable for the DOM, so only the reading of aria-disabled holds the click back. The
  // wait uses up one of the three attempts.
  button.ariaDisabled = 'true';
  const outcome = set(true);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(clicks).toEqual([]);
  button.ariaDisabled = 'false';
  expect(await outcome).toEqual({ ok: true, changed: true, state: 'live' });
});

test('going live chooses a source that needs no setup first', async () => {
  const add = (testId: string, onClick: () => void, needsSetup = false) => {
    const element = document.createElement('div');
    element.dataset.testid = testId;
    if (needsSetup) element.dataset.needsSetup = 'true';
    element.addEventListener('click', onClick);
    document.body.append(element);
  };
  const chosen: string[] = [];
  add('source-pill', () => {
    add('sources-sheet', () => {});
    // Present but marked, so the choice falls through to the device, whose click brings the live
    // button.
    add('source-option-system', () => chosen.push('system'), true);
    add('source-option-device', () => {
      chosen.push('device');
      showLiveButton('idle', 'live');
    });
  });
  expect(await set(true)).toEqual({ ok: true, changed: true, state: 'live' });
  expect(chosen).toEqual(['device']);
});

test('a request ends with the next one, or with whoever made it', async () => {
  const superseded = { ok: false, error: 'LIVE input request was superseded.' };
  const { button, clicks } = showLiveButton('idle', null);
  const start = set(true);
  await expect.poll(() => clicks).toHaveLength(1);
  expect(await set(false)).toEqual({ ok: true, changed: false, state: 'idle' });
  expect(await start).toEqual(superseded);

  // A different state tells this request's click from the first one's. Its check fails right after
  // that click, before any retry.
  button.dataset.state = 'error';
  expect(await set(true, () => clicks.length < 2)).toEqual(superseded);
  expect(clicks).toEqual(['idle', 'error']);
});

test('without a window there is nothing to press', async () => {
  const { setSourceLiveInputState } = createScriptedLiveInput({ getMainWindow: () => null });
  expect(await setSourceLiveInputState(true)).toEqual({ ok: false, error: 'Main window is unavailable.' });
});
