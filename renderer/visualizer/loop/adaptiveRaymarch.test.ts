import { describe, expect, test } from 'vitest';
import { createRendererFeatureFrame } from '#engine';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { createModelFixture, createTopologyFixture } from '../runtime/featureModel.fixture';
import {
  type AdaptiveRaymarchInput,
  buildRaymarchStepLadder,
  updateAdaptiveRaymarch,
} from './adaptiveRaymarch';

const playing = createRendererFeatureFrame(createModelFixture());
const paused = createRendererFeatureFrame(createModelFixture({ sourcePhase: 'paused' }));
const otherSource = createRendererFeatureFrame(
  createModelFixture({}, createTopologyFixture({ sourceGeneration: 2 })),
);

function createSurface({
  budget = 96,
  ...profile
}: Partial<AdaptiveRaymarchInput['renderProfile']> & object & { budget?: number } = {}) {
  const runtimeDiagnostics = createRuntimeDiagnostics();
  const input = {
    controls: { raymarchSteps: budget },
    runtime: { method: 'raymarch' },
    runtimeState: {
      uniforms: { uRaymarchSteps: { value: 0 } },
      volumeMesh: null,
      fieldSource: { read: () => ({ topology: null }) },
    },
    renderProfile: { qualityPreset: 'auto', targetFps: 60, startupRaymarchSteps: 32, ...profile },
    effectiveFrame: playing,
    runtimeDiagnostics,
  } as unknown as Omit<AdaptiveRaymarchInput, 'runtimeState'> & {
    runtimeState: NonNullable<AdaptiveRaymarchInput['runtimeState']>;
    runtimeDiagnostics: typeof runtimeDiagnostics;
    controls: { raymarchSteps: number };
  };
  const frames = (count: number, costMs: number, timeMs = costMs) => {
    let steps = 0;
    for (let frame = 0; frame < count; frame++) {
      runtimeDiagnostics.lastFrameCostMs = costMs;
      runtimeDiagnostics.lastFrameTimeMs = timeMs;
      steps = updateAdaptiveRaymarch(input);
    }
    return steps;
  };
  return { input, frames, controller: () => input.runtimeState.adaptiveRaymarchController! };
}

describe('where the ladder starts', () => {
  test.each([
    [{ qualityPreset: 'max-quality' as const }, 96],
    [{ qualityPreset: 'max-quality' as const, budget: 3 }, 16],
    [{}, 32],
    [{ startupRaymarchSteps: 50 }, 56],
    [{ budget: 24 }, 24],
  ])('%o starts at %d steps', (profile, steps) => {
    const { frames, input } = createSurface(profile);
    expect(frames(100, 200)).toBeLessThanOrEqual(steps);
    expect(createSurface(profile).frames(1, 200)).toBe(steps);
    expect(input.runtimeState.uniforms.uRaymarchSteps.value).toBeGreaterThanOrEqual(16);
  });

  test('the whole budget is the highest rung', () => {
    expect(buildRaymarchStepLadder(100).slice(-2)).toEqual([96, 100]);
    expect(buildRaymarchStepLadder(3)).toEqual([16]);
  });

  test('a changed budget keeps the rung, a changed rate starts over', () => {
    const surface = createSurface({ startupRaymarchSteps: 48 });
    surface.frames(1, 10);
    surface.input.controls.raymarchSteps = 128;
    expect(surface.frames(1, 10)).toBe(48);
    surface.input.controls.raymarchSteps = 40;
    expect(surface.frames(1, 10)).toBe(40);
    surface.input.renderProfile!.targetFps = 30;
    expect(surface.frames(1, 10)).toBe(40);
    surface.input.controls.raymarchSteps = 128;
    surface.input.renderProfile!.targetFps = 90;
    expect(surface.frames(1, 10)).toBe(48);
  });
});

describe('decisions', () => {
  test('too dear frames step down by as much as they need', () => {
    const surface = createSurface({ startupRaymarchSteps: 96 });
    expect(surface.frames(19, 25)).toBe(96);
    expect(surface.frames(1, 25)).toBe(56);
    expect(surface.controller().stepDownCount).toBe(3);
  });

  test.each([
    ['a smoothed cost just above the target', [17.2], 28],
    ['one late frame', [17.1, 23], 32],
    ['two late frames', [17.1, 23, 23], 24],
  ])('%s', (_name, [usual, ...late], expected) => {
    const surface = createSurface();
    for (const timeMs of late) surface.frames(1, 17.1, timeMs);
    const steps = surface.frames(20 - late.length, usual);
    if (expected === 32) expect(steps).toBe(32);
    else expect(steps).toBeLessThan(32);
  });

  test('three windows with headroom step up once; a change of source or a pause starts the count again', () => {
    const surface = createSurface();
    expect(surface.frames(59, 8)).toBe(32);
    expect(surface.frames(1, 8)).toBe(40);
    surface.frames(40, 8);
    surface.input.effectiveFrame = otherSource;
    expect(surface.frames(20, 8)).toBe(40);
    surface.input.effectiveFrame = paused;
    expect(surface.frames(20, 8)).toBe(40);
    expect(surface.controller().recoveryBlockedReason).toBe('source-held');
    expect(surface.controller().stableWindowCount).toBe(0);
  });

  test('a rung that failed stays closed, for twice as long each time', () => {
    const surface = createSurface();
    const holds: number[] = [];
    for (let round = 0; round < 3; round++) {
      while (surface.controller()?.currentRung !== 4) surface.frames(20, 8);
      surface.frames(20, 30);
      holds.push(surface.controller().recoveryCeilingWindowsRemaining);
      expect(surface.controller().recoveryCeilingRung).toBe(3);
    }
    expect(holds).toEqual([30, 60, 120]);
  });

  test('while the operator works the controls, windows are discarded and counted', () => {
    const surface = createSurface();
    surface.input.runtimeDiagnostics.uiInteraction.active = true;
    expect(surface.frames(60, 100)).toBe(32);
    expect(surface.input.runtimeDiagnostics.uiInteraction.suppressedAdaptivePressureFrameCount).toBe(3);
  });

  test('a display slower than the target sets the pace; without a field nothing moves', () => {
    const surface = createSurface({ targetFps: 120, qualityPreset: 'custom' });
    surface.input.runtimeDiagnostics.displayCadence.periodMs = 1000 / 60;
    expect(surface.frames(100, 16)).toBe(32);
    expect(surface.controller().targetFps).toBe(60);
    surface.input.effectiveFrame = null;
    expect(surface.frames(100, 100)).toBe(32);
    expect(surface.controller().adaptiveRaymarchActive).toBe(false);
  });
});
