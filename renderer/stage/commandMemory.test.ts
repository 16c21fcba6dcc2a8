/*
 * Sends one memory far more commands than it can hold and checks which ids it still knows.
 */
import { expect, test } from 'vitest';
import { createCommandMemory } from './commandMemory';

test('a command is new once, however many others came since the newest of its type', () => {
  const memory = createCommandMemory();
  expect(memory.admit('start-1', 'live-input:start')).toBe('new');
  expect(memory.admit('start-2', 'live-input:start')).toBe('new');
  memory.markApplied('start-2');
  // With a capacity of 64, the 63rd turn makes 65 entries and pushes out start-1; start-2 stays as
  // the newest of its type.
  for (let turn = 0; turn < 500; turn++) memory.admit(`turn-${turn}`, 'controls:live-sync');
  expect(memory.admit('start-2', 'live-input:start')).toBe('applied');
  expect(memory.admit('turn-499', 'controls:live-sync')).toBe('seen');
  expect(memory.admit('start-1', 'live-input:start')).toBe('new');
  for (const unusable of [undefined, null, '', 7]) {
    expect(memory.admit(unusable, 'live-input:start')).toBeNull();
  }
});
