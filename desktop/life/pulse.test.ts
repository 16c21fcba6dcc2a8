import { afterEach, expect, test, vi } from 'vitest';
import { createPulse } from './pulse';

afterEach(() => void vi.useRealTimers());

test('who stands still is told of after three seconds, and given up when it stays so', () => {
  vi.useFakeTimers();
  const told: string[] = [];
  let isExpected = true;
  let answers = true;
  const pulse = createPulse({
    isExpected: () => isExpected,
    ask: () => answers && pulse.noteWord(),
    onChange: () => told.push(pulse.isSilent() ? 'silent' : 'speaks'),
    onLost: () => told.push('lost'),
  });
  vi.advanceTimersByTime(60_000);
  expect(told).toEqual([]);

  answers = false;
  vi.advanceTimersByTime(7000);
  pulse.noteWord();
  expect(told).toEqual(['silent', 'speaks']);
  vi.advanceTimersByTime(60_000);
  expect(told.slice(2)).toEqual(['silent', 'lost']);

  isExpected = false;
  vi.advanceTimersByTime(1000);
  expect(pulse.isSilent()).toBe(false);
  pulse.dispose();
});
