/*
 * Mounts the clock under fake timers and moves the system time five hours on, then five hours
 * back, to show that only elapsed time counts.
 */
import { act } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { mount } from '../../mount.fixture';
import { rememberOnAirSince } from '../liveInput/showLiveInput';
import { OnAirClock } from './OnAirClock';

afterEach(() => void vi.useRealTimers());

test('the clock on air counts the time that passed, also when the time of day is set meanwhile', async () => {
  vi.useFakeTimers();
  const element = await mount(<OnAirClock startedAt={rememberOnAirSince()('stage:1')!} />);
  for (const [hours, expected] of [
    [5, '00:01:05'],
    [-5, '00:02:10'],
  ] as const) {
    // Each round lets 65 seconds pass, so the second ends at 130 seconds, 00:02:10.
    vi.setSystemTime(Date.now() + hours * 3_600_000);
    act(() => void vi.advanceTimersByTime(65_000));
    expect(element.textContent).toBe(expected);
  }
});
