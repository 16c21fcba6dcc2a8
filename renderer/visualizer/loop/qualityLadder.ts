import { clamp } from '#engine';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import { createQualityLadderState, type QualityLadderState } from '../runtime/adaptiveRaymarchState';

const COST_SMOOTHING = 0.25;
const STEP_DOWN_SIZING = 0.9;
const STABLE_WINDOWS_BEFORE_STEP_UP = 3;
/** A step down this soon after a step up means that the rung above was too ambitious. */
const RELAPSE_WINDOWS = 30;
const LONGEST_CEILING_HOLD_WINDOWS = 900;

/** The figures by which a ladder judges its frames; all follow from the rate it aims at. */
export interface LadderTuning {
  readonly targetFrameTimeMs: number;
  /** Above this smoothed cost a window is under pressure. */
  readonly pressureFrameTimeMs: number;
  /** A dearer rung must stay below this. */
  readonly stableFrameTimeMs: number;
  readonly longFrameThresholdMs: number;
  /** A late frame only counts as long when the GPU was busy with it for this long. */
  readonly longFrameCostMs: number;
  readonly decisionFrameCount: number;
  readonly stepDownLongFrameCount: number;
  /** How long the first relapse holds the ladder below the rung that failed. */
  readonly ceilingHoldWindows: number;
}

/** Takes in what the last finished frame took. */
export function feedLadderTiming(
  state: QualityLadderState,
  { lastFrameTimeMs, lastFrameCostMs }: Pick<RuntimeDiagnostics, 'lastFrameTimeMs' | 'lastFrameCostMs'>,
): void {
  const isMeasured = (durationMs: number) => Number.isFinite(durationMs) && durationMs > 0;
  if (isMeasured(lastFrameTimeMs)) state.controllerLastFrameTimeMs = lastFrameTimeMs;
  const costMs = lastFrameCostMs > 0 ? lastFrameCostMs : lastFrameTimeMs;
  if (!isMeasured(costMs)) return;
  state.controllerLastFrameCostMs = costMs;
  const smoothedMs = state.controllerSmoothedFrameCostMs;
  state.controllerSmoothedFrameCostMs =
    smoothedMs === 0 ? costMs : smoothedMs + (costMs - smoothedMs) * COST_SMOOTHING;
}

/** Puts the ladder on a rung and forgets what it had learned of the others. */
export function resetLadder(state: QualityLadderState, rung: number): void {
  const {
    controllerLastFrameTimeMs: _time,
    controllerLastFrameCostMs: _cost,
    controllerSmoothedFrameCostMs: _smoothed,
    ...fresh
  } = createQualityLadderState();
  Object.assign(state, fresh, { currentRung: rung });
}

/** The dearest rung that should fit the target again, at least one below the current one. */
export function selectStepDownRung(
  costs: readonly number[],
  currentRung: number,
  smoothedCostMs: number,
  targetFrameTimeMs: number,
): number {
  if (smoothedCostMs === 0) return Math.max(0, currentRung - 1);
  const affordable = costs[currentRung] * (targetFrameTimeMs / smoothedCostMs) * STEP_DOWN_SIZING;
  const candidate = costs.findLastIndex((cost) => cost <= affordable);
  return clamp(candidate, 0, Math.max(0, currentRung - 1));
}

/**
 * Counts a frame, and moves the ladder when that fills the decision window: down at once by as much as the
 * frames were too dear, up one rung at a time after three windows with room for it. `costs` holds what each
 * rung costs in proportion to the others, ascending.
 */
export function advanceLadder(
  state: QualityLadderState,
  {
    costs,
    tuning,
    mayStepUp,
    held,
  }: {
    readonly costs: readonly number[];
    readonly tuning: LadderTuning;
    readonly mayStepUp: boolean;
    /** Called for a full window; true discards it, because its frames say nothing about the GPU. */
    readonly held: () => boolean;
  },
): void {
  state.decisionFrameCount += 1;
  if (
    state.controllerLastFrameTimeMs > tuning.longFrameThresholdMs &&
    state.controllerLastFrameCostMs >= tuning.longFrameCostMs
  ) {
    state.longFrameCountInWindow += 1;
  }
  if (state.decisionFrameCount < tuning.decisionFrameCount) return;

  if (held()) state.stableWindowCount = 0;
  else decide(state, costs, tuning, mayStepUp);
  state.decisionFrameCount = 0;
  state.longFrameCountInWindow = 0;
}

function decide(
  state: QualityLadderState,
  costs: readonly number[],
  tuning: LadderTuning,
  mayStepUp: boolean,
): void {
  if (state.windowsSinceStepUp !== null) {
    state.windowsSinceStepUp += 1;
    if (state.windowsSinceStepUp > RELAPSE_WINDOWS) {
      state.windowsSinceStepUp = null;
      // Surviving below the ceiling proves nothing about the rung that failed.
      if (state.recoveryCeilingRung === null) state.recoveryCeilingHoldWindows = 0;
    }
  }
  if (state.recoveryCeilingWindowsRemaining > 0) {
    state.recoveryCeilingWindowsRemaining -= 1;
    if (state.recoveryCeilingWindowsRemaining === 0) state.recoveryCeilingRung = null;
  }

  const { currentRung, controllerSmoothedFrameCostMs: costMs } = state;
  const underPressure =
    costMs > tuning.pressureFrameTimeMs || state.longFrameCountInWindow >= tuning.stepDownLongFrameCount;
  if (underPressure) {
    state.stableWindowCount = 0;
    const rung = selectStepDownRung(costs, currentRung, costMs, tuning.targetFrameTimeMs);
    if (rung >= currentRung) return;
    if (state.windowsSinceStepUp !== null) holdBelowRelapse(state, tuning.ceilingHoldWindows);
    state.stepDownCount += currentRung - rung;
    state.currentRung = rung;
    return;
  }

  const nextCost = costs[currentRung + 1] ?? 0;
  const hasHeadroom =
    state.longFrameCountInWindow === 0 &&
    costMs > 0 &&
    nextCost > costs[currentRung] &&
    (nextCost / costs[currentRung]) * costMs < tuning.stableFrameTimeMs;
  const isBelowCeiling = state.recoveryCeilingRung === null || currentRung < state.recoveryCeilingRung;
  if (!hasHeadroom || !isBelowCeiling || !mayStepUp) {
    state.stableWindowCount = 0;
    return;
  }
  state.stableWindowCount += 1;
  if (state.stableWindowCount < STABLE_WINDOWS_BEFORE_STEP_UP) return;
  climbTo(state, currentRung + 1);
}

/** Goes up to a rung that has to prove itself. */
export function climbTo(state: QualityLadderState, rung: number): void {
  state.stepUpCount += rung - state.currentRung;
  state.currentRung = rung;
  state.windowsSinceStepUp = 0;
  state.stableWindowCount = 0;
}

/** Each relapse holds the ladder below the rung that failed for twice as long as the one before. */
function holdBelowRelapse(state: QualityLadderState, leastHoldWindows: number): void {
  state.windowsSinceStepUp = null;
  state.recoveryCeilingHoldWindows = clamp(
    2 * state.recoveryCeilingHoldWindows,
    leastHoldWindows,
    LONGEST_CEILING_HOLD_WINDOWS,
  );
  state.recoveryCeilingRung = Math.max(0, state.currentRung - 1);
  state.recoveryCeilingWindowsRemaining = state.recoveryCeilingHoldWindows;
}
