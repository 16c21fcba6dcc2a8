import { clamp, MIN_PRESENTATION_RAYMARCH_STEPS } from '#engine';
import { createQualityLadderState, type QualityLadderState } from '../diagnostics/adaptiveRaymarchState';
import type { RuntimeDiagnostics, SlowGpuDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { advanceLadder, feedLadderTiming, type LadderTuning, resetLadder } from './qualityLadder';

/** How a frame is drawn on a GPU that can't draw it in full. */
export interface SlowGpuRung {
  readonly smaa: boolean;
  /** Share of the canvas's own size on each side. */
  readonly sizeScale: number;
  /** Null for the whole step budget. */
  readonly stepLimit: number | null;
}

/**
 * What is given up, from everything to nothing. The order was found by comparing pictures: half the size looks
 * far better than a quarter of the steps for the same time, and few steps at full size show sheets that aren't there.
 */
const RUNGS: readonly SlowGpuRung[] = [
  { smaa: false, sizeScale: 0.25, stepLimit: 32 },
  { smaa: false, sizeScale: 0.375, stepLimit: 32 },
  { smaa: false, sizeScale: 0.5, stepLimit: 32 },
  { smaa: false, sizeScale: 0.5, stepLimit: 48 },
  { smaa: false, sizeScale: 0.5, stepLimit: null },
  { smaa: false, sizeScale: 0.75, stepLimit: null },
  { smaa: false, sizeScale: 1, stepLimit: null },
  { smaa: true, sizeScale: 1, stepLimit: null },
];

/** Processor milliseconds of a frame at 1280 × 800 on the software adapter, by what they are spent on. */
const FRAME_COST = { bakeAndShow: 125, pixels: 218, smaa: 260, step: 5.5 };

const TARGET_FPS = 24;
const TARGET_FRAME_TIME_MS = 1000 / TARGET_FPS;
/** About a second: a busy machine delays single frames, and only a lasting lack of time should show. */
const TUNING: LadderTuning = {
  targetFrameTimeMs: TARGET_FRAME_TIME_MS,
  pressureFrameTimeMs: 1.1 * TARGET_FRAME_TIME_MS,
  stableFrameTimeMs: 0.85 * TARGET_FRAME_TIME_MS,
  longFrameThresholdMs: 2 * TARGET_FRAME_TIME_MS,
  longFrameCostMs: 1.5 * TARGET_FRAME_TIME_MS,
  decisionFrameCount: 20,
  stepDownLongFrameCount: 6,
};

/** Sound that waits for longer than this when a frame begins has been waiting for the GPU. */
const BACKLOG_SECONDS = 0.08;
const BACKLOG_FRAMES = 12;
/** A GPU that draws everything this fast for this long may take every observation by itself again. */
const RELEASE_COST_MS = 20;
const RELEASE_FRAMES = 600;

export interface SlowGpuFrame {
  readonly diagnostics: RuntimeDiagnostics;
  readonly isSoftwareRenderer: boolean;
  /** How much sound was waiting to be baked when the frame began. */
  readonly backlogSeconds: number;
  readonly stepBudget: number;
  /** Nothing sounds; such frames are cheap and say nothing about the next sound. */
  readonly isIdle?: boolean;
}

/**
 * Keeps the picture with the sound on a GPU that can't draw all of it in time: observations that wait are
 * overtaken by the newest, and the frame is drawn with less until 24 a second are reached. A GPU that keeps up
 * never notices it.
 */
export interface SlowGpuGovernor {
  /** Null while nothing is governed. */
  readonly rung: SlowGpuRung | null;
  readonly reason: SlowGpuDiagnostics['reason'];
  /** Frames a second that it aims at; null while nothing is governed. */
  readonly targetFps: number | null;
  /** Takes a frame into account; answers the number of steps to draw it with, or null when that is not governed. */
  update(frame: SlowGpuFrame): number | null;
  reset(): void;
}

const stepsOf = (rung: SlowGpuRung, stepBudget: number) =>
  Math.max(MIN_PRESENTATION_RAYMARCH_STEPS, Math.min(stepBudget, rung.stepLimit ?? stepBudget));

function costOf(rung: SlowGpuRung, stepBudget: number): number {
  const perPixel =
    FRAME_COST.pixels + FRAME_COST.step * stepsOf(rung, stepBudget) + (rung.smaa ? FRAME_COST.smaa : 0);
  return FRAME_COST.bakeAndShow + rung.sizeScale ** 2 * perPixel;
}

/** The rungs that differ under a step budget, with their costs. */
function buildLadder(stepBudget: number) {
  const rungs = RUNGS.filter(
    (rung, index) => index === 0 || costOf(rung, stepBudget) > costOf(RUNGS[index - 1], stepBudget),
  );
  return { stepBudget, rungs, costs: rungs.map((rung) => costOf(rung, stepBudget)) };
}

/** A software adapter starts at half the size, so that its first seconds are fluent, and climbs from there. */
const SOFTWARE_START_SCALE = 0.5;

export function createSlowGpuGovernor(): SlowGpuGovernor {
  const state: QualityLadderState = createQualityLadderState();
  let ladder = buildLadder(0);
  let reason: SlowGpuDiagnostics['reason'] = null;
  let backlogFrames = 0;
  let easyFrames = 0;

  const engage = (cause: NonNullable<typeof reason>, startRung: number) => {
    reason = cause;
    easyFrames = 0;
    resetLadder(state, startRung);
  };

  /** Whether sound has been waiting for the GPU, frame after frame. */
  function notesBacklog({ backlogSeconds, diagnostics }: SlowGpuFrame): boolean {
    const waitsForGpu =
      backlogSeconds > BACKLOG_SECONDS && diagnostics.lastFrameCostMs > 0.8 * diagnostics.lastFrameTimeMs;
    backlogFrames = waitsForGpu ? backlogFrames + 1 : 0;
    return backlogFrames >= BACKLOG_FRAMES;
  }

  return {
    get rung() {
      return reason === null ? null : ladder.rungs[state.currentRung];
    },
    get reason() {
      return reason;
    },
    get targetFps() {
      return reason === null ? null : TARGET_FPS;
    },
    update(frame) {
      const { diagnostics, isSoftwareRenderer, stepBudget, isIdle = false } = frame;
      feedLadderTiming(state, diagnostics);
      if (ladder.stepBudget !== stepBudget) {
        ladder = buildLadder(stepBudget);
        state.currentRung = clamp(state.currentRung, 0, ladder.rungs.length - 1);
      }
      const top = ladder.rungs.length - 1;
      if (isSoftwareRenderer) {
        const start = ladder.rungs.findIndex(({ sizeScale }) => sizeScale === SOFTWARE_START_SCALE);
        if (reason !== 'software-adapter') engage('software-adapter', start);
      } else if (reason === null) {
        if (!notesBacklog(frame)) return null;
        engage('observation-backlog', top);
      } else {
        const isEasy = state.currentRung === top && state.controllerSmoothedFrameCostMs < RELEASE_COST_MS;
        easyFrames = isEasy ? easyFrames + 1 : 0;
        if (easyFrames >= RELEASE_FRAMES) {
          reason = null;
          backlogFrames = 0;
          return null;
        }
      }
      const { uiInteraction } = diagnostics;
      if (isIdle) return stepsOf(ladder.rungs[state.currentRung], stepBudget);
      advanceLadder(state, {
        costs: ladder.costs,
        tuning: TUNING,
        mayStepUp: true,
        held: () => uiInteraction.active,
      });
      return stepsOf(ladder.rungs[state.currentRung], stepBudget);
    },
    reset() {
      reason = null;
      backlogFrames = 0;
    },
  };
}
