import { expect, test } from 'vitest';
import { createExternalFrameClock, type ExternalFrameState } from './frameClocks';

const frame = (time: number, identity: Partial<ExternalFrameState> = {}) =>
  ({ clockMode: 'live', status: null, time, deltaTime: 0.01, ...identity }) as ExternalFrameState;

test('an external clock advances once for each frame that arrives', () => {
  const clock = createExternalFrameClock();
  const read = (externalFrameState: ExternalFrameState | null) => {
    const { deltaTime, shouldAdvance, frameIdentity, time } = clock.read({ externalFrameState });
    if (externalFrameState) clock.commit({ frameIdentity, time });
    return [shouldAdvance, Math.round(deltaTime * 1000)];
  };
  expect(clock.read({ externalFrameState: null })).toMatchObject({ clockMode: 'external-hold', time: 0 });
  expect(read(frame(2, { frameIdentity: 'a' }))).toEqual([true, 10]);
  expect(clock.hasAppliedFrame).toBe(true);
  expect(read(frame(2, { frameIdentity: 'a' }))).toEqual([false, 0]);
  expect(read(frame(2.5, { frameSequence: 7 }))).toEqual([true, 500]);
  expect(read(frame(1, { frameCreatedAtMs: 3 }))).toEqual([true, 10]);
  expect(read(frame(1))).toEqual([true, 0]);
  expect(read(frame(1))).toEqual([true, 0]);
  expect(clock.read({ externalFrameState: null })).toMatchObject({ time: 1, shouldAdvance: false });
  clock.reset();
  expect(clock.hasAppliedFrame).toBe(false);
});
