import { expect, test, vi } from 'vitest';
import { CHANGELOG, UPDATES } from '#shared';
import { connectContract } from './connectContract';

test('an update command carries nothing, whoever calls it with what', async () => {
  const page = { invoke: vi.fn(async () => null), send: vi.fn(), subscribe: () => () => {} };
  const { checkNow } = connectContract(page, UPDATES);
  await (checkNow as (event: unknown) => unknown)({ type: 'click' });
  await connectContract(page, CHANGELOG).markSeen('1.6.1');
  expect(page.invoke.mock.calls).toEqual([
    ['desktop-update-check-now'],
    ['tessel:changelog:mark-seen', '1.6.1'],
  ]);
});
