import { expect, test } from 'vitest';
import { createDeviceFinder } from './deviceFinder';

test('a device is found again by its name, and nothing else ever takes its place', () => {
  const find = createDeviceFinder();
  const listed = (...ids: readonly string[]) =>
    ids.map((deviceId) => ({ deviceId, label: deviceId.startsWith('other') ? 'Other' : 'Interface' }));
  const found = (...ids: readonly string[]) => find(listed(...ids), 'chosen', ' interface ');
  expect(found('moved', 'other')).toBe('moved');
  // Either could be it.
  expect(found('moved', 'also moved')).toBeNull();
  expect(found('other')).toBeNull();

  expect(found('twin', 'chosen')).toBe('chosen');
  expect(found('twin')).toBeNull();
  expect(found('twin', 'moved')).toBe('moved');
});
