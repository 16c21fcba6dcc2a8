import { describe, expect, test } from 'vitest';
import { createRuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { createSlowGpuGovernor, type SlowGpuRung } from './slowGpuGovernor';

const FULL: SlowGpuRung = { raysFor: 'pixels', smaa: true, sizeScale: 1, stepLimit: null };

/** A GPU whose frames cost what their rung asks for, shown at the next of 60 callbacks a second. */
function run({
  software = true,
  frames = 1500,
  costMs,
  governor = createSlowGpuGovernor(),
  isSoundRunning = true,
  fullPixels = 1280 * 800,
}: {
  software?: boolean;
  frames?: number;
  costMs: (rung: SlowGpuRung, frame: number) => number;
  governor?: ReturnType<typeof createSlowGpuGovernor>;
  isSoundRunning?: boolean;
  fullPixels?: number;
}) {
  const diagnostics = createRuntimeDiagnostics();
  const rungs: (SlowGpuRung | null)[] = [];
  for (let frame = 0; frame < frames; frame++) {
    governor.update({
      diagnostics,
      isSoftwareRenderer: software,
      isSoundRunning,
      stepBudget: 70,
      fullPixels,
    });
    rungs.push(governor.rung);
    const cost = costMs(governor.rung ?? FULL, frame);
    diagnostics.lastFrameCostMs = cost;
    diagnostics.lastFrameTimeMs = Math.ceil(cost / 16.7) * 16.7;
  }
  return { governor, rungs, settled: new Set(rungs.slice(-400)) };
}

const drawing = (factorMs: number) => (rung: SlowGpuRung) => {
  const marching = (rung.stepLimit ?? 70) / (rung.raysFor === 'blocks' ? 400 : 100);
  return 8 + factorMs * rung.sizeScale ** 2 * (0.4 + marching + (rung.smaa ? 0.5 : 0));
};

describe('a software adapter', () => {
  test.each([
    ['fast', 5],
    ['short of a little time', 25],
    ['slow', 45],
    ['slower', 80],
    ['hopeless', 2000],
  ])('that is %s finds its rung and stays', (speed, factorMs) => {
    const jitter = (frame: number) => 0.9 + 0.2 * ((frame * 0.618) % 1);
    const { settled } = run({ costMs: (at, frame) => drawing(factorMs)(at) * jitter(frame) });
    expect(settled.size).toBe(1);
    const [rung] = settled as Set<SlowGpuRung>;
    if (speed === 'fast') expect(rung).toEqual(FULL);
    else if (speed === 'hopeless') expect(rung).toMatchObject({ sizeScale: 0.6, stepLimit: 68 });
    else expect(drawing(factorMs)(rung)).toBeLessThan(1000 / 24);
  });

  test('gives up smoothing first, then each pixel its own ray, and size and steps only with it', () => {
    const { rungs } = run({ frames: 20_000, costMs: (_rung, frame) => frame / 200 });
    const given = [...new Set(rungs)] as SlowGpuRung[];
    expect(given).toContainEqual({ ...FULL, smaa: false });
    for (const { raysFor, smaa, sizeScale, stepLimit } of given) {
      if (raysFor === 'blocks') expect(smaa).toBe(false);
      else expect({ sizeScale, stepLimit }).toEqual({ sizeScale: 1, stepLimit: null });
    }
  });

  test('a larger window is drawn at a smaller share, never below what can be made out', () => {
    const lowest = (fullPixels: number) => run({ fullPixels, costMs: () => 900 }).governor.rung?.sizeScale;
    expect([3840 * 2160, 1280 * 800, 640 * 400].map(lowest)).toEqual([0.4, 0.6, 0.6]);
  });

  test('one busy moment leaves no soft picture behind, and many make it no restless one', () => {
    const busy = (moments: readonly number[]) => {
      const isBusy = (frame: number) => moments.some((begin) => frame >= begin && frame < begin + 30);
      const costMs = (rung: SlowGpuRung, frame: number) => drawing(25)(rung) * (isBusy(frame) ? 4 : 1);
      return run({ frames: 4000, costMs }).rungs;
    };
    const calm = busy([]).at(-1);
    const once = busy([2000]);
    expect(once[2040]!.sizeScale).toBeLessThan(calm!.sizeScale);
    expect(new Set(once.slice(2100))).toEqual(new Set([calm]));

    const often = busy(Array.from({ length: 20 }, (_, index) => 2000 + 100 * index)).slice(2000);
    const climbs = often.slice(1).filter((rung, frame) => rung!.sizeScale > often[frame]!.sizeScale);
    expect(climbs.length).toBeLessThan(20);
  });

  test('single late frames change nothing', () => {
    const { settled } = run({ costMs: (rung, frame) => (frame % 15 === 0 ? 120 : drawing(45)(rung)) });
    expect(settled.size).toBe(1);
  });
});

describe('a GPU', () => {
  test.each<[string, (rung: SlowGpuRung, frame: number) => number, boolean]>([
    ['keeps up', () => 50, true],
    ['has shaders to compile now and then', (_, frame) => (frame % 100 === 0 ? 3000 : 50), true],
    ['is slow while no sound runs', () => 500, false],
  ])('that %s is left alone', (_, costMs, isSoundRunning) => {
    const { rungs } = run({ software: false, isSoundRunning, costMs });
    expect(new Set(rungs)).toEqual(new Set([null]));
  });

  test.each([80, 300, 600, 1000, 2000])('that needs %i ms a frame is helped within 4 seconds', (costMs) => {
    const { rungs } = run({ software: false, frames: 100, costMs: () => costMs });
    expect(rungs.filter((rung) => rung === null).length * costMs).toBeLessThanOrEqual(4000);
  });

  test('that lets the sound wait is governed until it has time again', () => {
    const { governor, rungs } = run({ software: false, costMs: drawing(120) });
    expect(rungs[0]).toBeNull();
    expect(rungs.find((rung) => rung !== null)?.sizeScale).toBeLessThan(1);
    expect(governor.reason).toBe('observation-backlog');
    expect(governor.rung?.sizeScale).toBeLessThan(1);
    // Some 30 ms in full: too slow for 60 frames a second, but far from keeping the sound waiting.
    run({ software: false, governor, costMs: drawing(13.75) });
    expect(governor.rung).toBeNull();
  });

  test('that would need seconds for a whole picture is never asked for one, not even when it rests', () => {
    const affordsWhole = (factorMs: number) =>
      run({ software: false, fullPixels: 3840 * 2160, costMs: drawing(factorMs) }).governor.affordsWhole;
    expect([120, 300, 1500].map(affordsWhole)).toEqual([true, true, false]);
  });

  test('that keeps up only while it is governed goes to and fro ever less often', () => {
    const { rungs } = run({
      software: false,
      frames: 20_000,
      // Only a governed one leaves out what it can't follow.
      costMs: (rung) => (rung === FULL ? 100 : drawing(12.5)(rung)),
    });
    const releases = rungs.flatMap((rung, frame) => (frame > 0 && !rung && rungs[frame - 1] ? [frame] : []));
    expect(releases.length).toBeGreaterThan(3);
    const spans = releases.slice(1).map((frame, index) => frame - releases[index]!);
    for (const [index, frames] of spans.slice(1).entries()) {
      expect(frames).toBeGreaterThan(1.5 * spans[index]!);
    }
  });
});
