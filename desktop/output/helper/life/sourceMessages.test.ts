/*
 * Drives the message relay with permissions that the test grants by hand, to show what waits, what
 * is dropped and in which order the rest is delivered.
 */
import { expect, test } from 'vitest';
import { createSourceMessages } from './sourceMessages';

test('nothing overtakes a live start that waits, and it waits only for the page that asked', async () => {
  const delivered: unknown[] = [];
  const transitions: unknown[] = [];
  const gates: { open(): void; isCurrent?(): boolean }[] = [];
  const messages = createSourceMessages({
    deliver: (message) => delivered.push(message),
    beginSourceLiveTransition: (requestId, { bootstrap } = {}) => transitions.push([requestId, bootstrap]),
    withdrawSourceLiveTransition: () => transitions.push('withdrawn'),
    runUnsafeOutputWork: (work, context) =>
      new Promise((resolve, reject) => {
        // `isCurrent` is asked when the gate opens, not when the work is queued, so a reset in
        // between turns into a refusal.
        const open = () => (context?.isCurrent?.() ? resolve(work()) : reject(new Error('Not wanted.')));
        gates.push({ open });
      }),
  });
  const turn = () => new Promise(setImmediate);
  const start = {
    type: 'output-authoritative-command',
    payload: { commandType: 'live-input:start', requestId: 3 },
  };
  const bootstrap = {
    type: 'output-authoritative-bootstrap',
    payload: { liveInput: { desiredActive: true } },
  };

  messages.post('first');
  messages.post(start);
  messages.post('second');
  await turn();
  // 'second' needs no permission itself, but queues behind the start that is waiting.
  expect(delivered).toEqual(['first']);
  gates[0]!.open();
  await turn();
  expect([delivered, transitions]).toEqual([['first', start, 'second'], [[3, false]]]);

  messages.post(bootstrap);
  messages.post('of a page that is gone');
  await turn();
  // Both queued messages are now stale: the gate refuses the bootstrap, and the one behind it is
  // dropped when its turn comes.
  messages.reset();
  gates[1]!.open();
  await turn();
  // Nothing is waiting any more, so this one is delivered within the call, without another turn.
  messages.post('third');
  expect(delivered).toEqual(['first', start, 'second', 'third']);
});
