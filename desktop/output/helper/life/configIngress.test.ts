/*
 * Drives the configuration ingress with hand-made `configure` functions and checks both of its
 * outlets: the promise that each call returns, and the observed receipts. The cases cover a run
 * that is accepted and then applied, one that fails after acceptance, one that is overtaken, and
 * one that is never accepted. Revisions order the calls, so each test gives rising numbers unless
 * it wants a refusal.
 */
import { expect, test, vi } from 'vitest';
import { createDeferred } from '#engine';
import { createHelperConfigIngress } from './configIngress';

const superseded = { code: 'OUTPUT_CONFIG_SUPERSEDED' };
const identity = (configRevision: string, helperGeneration = 1) => ({ helperGeneration, configRevision });

test('a configuration is answered when it is taken, and its receipts tell the rest', async () => {
  const { promise: applied, resolve, reject } = createDeferred<null>();
  const states: string[] = [];
  const ingress = createHelperConfigIngress({
    async configure(_config, { onAccepted }) {
      onAccepted();
      // The second call changes nothing: acceptance is published once, which the list of states at
      // the end confirms.
      onAccepted();
      return applied;
    },
    getApplication: () => ({ publication: 'attached' }),
    onObservation: ({ state }) => states.push(state),
  });
  const receipt = await ingress.configure({ resolutionPreset: '720p' }, identity('9'));
  expect(receipt).toEqual({ ...identity('9'), state: 'accepted' });
  // The same revision gives back the very same promise, hence `toBe`; the second config is not
  // run.
  expect(ingress.configure({}, identity('9'))).toBe(ingress.configure({}, identity('9')));
  await expect(ingress.configure({}, identity('7'))).rejects.toMatchObject(superseded);
  await expect(ingress.configure({}, identity('10', 2))).rejects.toMatchObject(superseded);
  // A malformed identity throws before there is a promise, so the call is wrapped in a function
  // instead of being awaited.
  expect(() => ingress.configure({}, identity('007'))).toThrow('Invalid helper configuration identity.');

  resolve(null);
  await vi.waitFor(() =>
    expect(ingress.getObservation()).toMatchObject({ state: 'applied', publication: 'attached' }),
  );
  reject(new Error('too late'));
  expect(states).toEqual(['accepted', 'applied']);
});

test('a failure after the answer is told by the receipt; what was overtaken tells nothing', async () => {
  const configure = vi.fn(async (_config: unknown, { onAccepted }: { onAccepted(): void }) => {
    onAccepted();
    throw new Error('No stage.');
  });
  const onObservation = vi.fn();
  const ingress = createHelperConfigIngress({ configure, onObservation });
  const overtaken = expect(ingress.configure({}, identity('1'))).rejects.toMatchObject(superseded);
  // Revision 2 arrives in the same tick, before the run of revision 1 has got past its first
  // await. That is why `configure` is called just once.
  await ingress.configure({}, identity('2'));
  await overtaken;
  await vi.waitFor(() =>
    expect(ingress.getObservation()).toEqual({
      ...identity('2'),
      state: 'failed',
      error: { code: 'OUTPUT_CONFIG_FAILED', message: 'No stage.' },
    }),
  );
  expect(configure).toHaveBeenCalledOnce();

  const last = expect(ingress.configure({}, identity('3'))).rejects.toMatchObject(superseded);
  // Disposing also comes before the run of revision 3 begins, so the count of observations stays
  // at two: accepted and failed, both of revision 2.
  ingress.dispose();
  await last;
  await expect(ingress.configure({}, identity('4'))).rejects.toMatchObject(superseded);
  expect(onObservation).toHaveBeenCalledTimes(2);
});

test('a configuration that nobody takes is refused, and its caller never waits for ever', async () => {
  const ingress = createHelperConfigIngress({ configure: async () => null });
  await expect(ingress.configure({}, identity('1'))).rejects.toMatchObject({
    code: 'OUTPUT_CONFIG_REJECTED',
  });
  expect(ingress.getObservation()).toBeNull();
});
