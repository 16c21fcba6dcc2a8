/*
 * Plays the main process against the safety runtime: `give` sends a context, `acknowledge` answers
 * the last message sent, and `setSafe` changes the local state and fires the listener. Each
 * message the runtime sends is copied into `sent`, on which the tests check revisions and order.
 * The cases cover facts alone, work that waits for an acknowledgement, and waiting work whose
 * context changes or whose runtime is disposed.
 */
import { expect, test, vi } from 'vitest';
import { createHelperUpdateWorkSafetyRuntime } from './helperUpdateWorkSafety';

const unavailable = 'Output safety parent is unavailable.';

function setUp() {
  let safe = true;
  let changed = () => {};
  const sent: Record<string, unknown>[] = [];
  const runtime = createHelperUpdateWorkSafetyRuntime({
    getUpdateWorkSafe: () => safe,
    subscribeUpdateWorkSafe(listener) {
      changed = listener;
      return () => {};
    },
    // `push` returns the new length, so this is true each time: the channel never fails here.
    sendMessage: (message) => sent.push({ ...message }) > 0,
  });
  return {
    runtime,
    sent,
    setSafe(value: boolean) {
      safe = value;
      changed();
    },
    give: (controlRevision: unknown, helperGeneration: unknown = 1) =>
      runtime.handleMessage({
        type: 'output-helper:update-work-safety-context',
        helperGeneration,
        controlRevision,
      }),
    acknowledge: (change = {}) =>
      runtime.handleMessage({ ...sent.at(-1), type: 'output-helper:update-work-safety-ack', ...change }),
  };
}

/**
 * Revocations carry no `safe` field and drop out, which leaves the published facts in order.
 */
const facts = (sent: readonly Record<string, unknown>[]) => sent.flatMap(({ safe }) => safe ?? []);
/**
 * Lets all pending promise callbacks run, so that work which was wrongly released would have been
 * called by then.
 */
const turn = () => new Promise(setImmediate);

test('one fact for each change of a context, and none under what is no newer context', () => {
  const { runtime, sent, give, setSafe } = setUp();
  setSafe(false);
  expect(sent).toEqual([]);
  // Only the first 3 and the 4 are taken. The second 3 is stale, and generation 0, revision -1 and
  // revision 1.5 are invalid; all six are still recognised as part of the exchange and return
  // true.
  expect([give(3), give(3), give(9, 0), give(-1), give(1.5), give(4)]).toEqual(Array(6).fill(true));
  setSafe(true);
  setSafe(true);
  expect(sent.map(({ controlRevision, safetyRevision }) => [controlRevision, safetyRevision])).toEqual([
    [3, 1],
    [4, 2],
    [4, 3],
  ]);
  expect(facts(sent)).toEqual([false, false, true]);
  expect(runtime.handleMessage({ type: 'output-helper:invoke' })).toBe(false);
});

test('work that an update must not disturb waits until the main process knows', async () => {
  const { runtime, sent, give, setSafe, acknowledge } = setUp();
  await expect(runtime.runUnsafeWork(() => 1)).rejects.toThrow(unavailable);
  give(1);
  const work = vi.fn(() => 'done');
  const both = [runtime.runUnsafeWork(work), runtime.runUnsafeWork(work)];
  // The true values are 1, 1, 2 and 1, so a 7 in any one field makes the acknowledgement miss.
  for (const field of ['helperGeneration', 'controlRevision', 'safetyRevision', 'requestId'])
    expect(acknowledge({ [field]: 7 })).toBe(true);
  await turn();
  expect([sent.length, work.mock.calls.length]).toEqual([2, 0]);
  // Neither this change nor the one back is sent while work is counted. The second fact comes once
  // both works have ended.
  setSafe(false);
  acknowledge();
  setSafe(true);
  await expect(Promise.all(both)).resolves.toEqual(['done', 'done']);
  expect(facts(sent)).toEqual([true, true]);
});

test('a new context refuses work that waits, unless it says that it is still wanted', async () => {
  const { runtime, sent, give, acknowledge } = setUp();
  give(1);
  const refused = expect(runtime.runUnsafeWork(() => 1)).rejects.toMatchObject({
    code: 'OUTPUT_SAFETY_CONTEXT_CHANGED',
  });
  let wanted = true;
  const patient = runtime.runUnsafeWork(() => 'live', { isCurrent: () => wanted });
  // Fails the revocation that both works share. The first gave no `isCurrent` and is refused; the
  // second asks again, which is request 2.
  give(2);
  await refused;
  await turn();
  expect(sent.at(-1)).toMatchObject({ controlRevision: 2, requestId: 2 });
  acknowledge();
  await expect(patient).resolves.toBe('live');

  const overtaken = runtime.runUnsafeWork(() => 1, { isCurrent: () => wanted });
  // The acknowledgement still matches, but the work is checked once more before it starts and is
  // no longer wanted.
  wanted = false;
  acknowledge();
  await expect(overtaken).rejects.toThrow('Output work was superseded.');
  const abandoned = expect(runtime.runUnsafeWork(() => 1)).rejects.toThrow(unavailable);
  runtime.dispose();
  await abandoned;
  expect(give(3)).toBe(true);
});
