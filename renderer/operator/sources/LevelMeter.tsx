/*
 * Draws the bars and hands their wrapping element to a registry, which gets it back when the
 * element goes away.
 */
import { type CSSProperties, useCallback } from 'react';
import type { LevelMeterRegistry } from './useLevelMeters';

/**
 * The weights double as React keys, so they must differ.
 */
const BAR_WEIGHTS = [0.55, 1, 0.75, 0.4];

/** Four bars that move with the sound, and are moved without being rendered again. */
export function LevelMeter({
  registerMeter,
  unregisterMeter,
  file = false,
}: LevelMeterRegistry & { file?: boolean }) {
  // A stable callback keeps React from unregistering and registering the element on each render.
  const register = useCallback(
    (element: HTMLSpanElement) => {
      registerMeter(element);
      return () => unregisterMeter(element);
    },
    [registerMeter, unregisterMeter],
  );
  return (
    <span aria-hidden="true" className="level-meter" data-file={file || undefined} ref={register}>
      {BAR_WEIGHTS.map((weight) => (
        <span key={weight} style={{ '--weight': weight } as CSSProperties} />
      ))}
    </span>
  );
}
