import { expect, test } from 'vitest';
import { CONTROL_DEFINITIONS } from '#engine';
import { CONTROL_HANDLERS } from './controlHandlers';

test('every control takes effect somewhere, and in one place only', () => {
  const handled = Object.values(CONTROL_HANDLERS).flat();
  expect(handled.toSorted()).toEqual(CONTROL_DEFINITIONS.map(({ key }) => key).toSorted());
});
