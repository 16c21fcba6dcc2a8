import { expect, test } from 'vitest';
import type { AppWindow, WindowEvents } from '../../contract';
import { createEvents } from '../events';
import { createDialogs } from './dialogs';

test('a question ends with its window, even while it looks for another place', async () => {
  const { events, emit } = createEvents<WindowEvents>();
  const window = { ...events, isDestroyed: () => false } as AppWindow;
  let lookElsewhere = () => {};
  const isLookedFor = new Promise<void>((resolve) => (lookElsewhere = resolve));
  const dialogs = createDialogs({
    hasDisplay: true,
    boxes: {
      ask: () => Promise.reject(new Error('The page does not answer.')),
      takeBack() {},
      hear() {},
      forget() {},
    },
    find: () => ({ window }) as ReturnType<Parameters<typeof createDialogs>[0]['find']>,
    openWindow: () => new Promise(lookElsewhere),
  });
  const question = { type: 'warning', message: 'End the show?', buttons: ['No', 'Yes'] } as const;
  const answer = dialogs.showMessageBox(window, { ...question, defaultId: 1, cancelId: 0 });
  await isLookedFor;
  emit('closed');
  expect(await answer).toBe(0);
});
