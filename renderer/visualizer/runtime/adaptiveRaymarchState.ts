/** Why the step ladder may not climb: only a playing, unchanged, authorised source gives honest headroom. */
export type RecoveryBlockedReason = 'none' | 'source-transition' | 'source-held' | 'render-not-authorized';

/**
 * Where a quality ladder stands: the rung in use, the decision window being filled, and what it remembers of
 * rungs that turned out too ambitious.
 */
export interface QualityLadderState {
  currentRung: number;
  stepDownCount: number;
  stepUpCount: number;
  decisionFrameCount: number;
  longFrameCountInWindow: number;
  stableWindowCount: number;
  windowsSinceStepUp: number | null;
  /** After a relapse the ladder stays below this rung until the hold has counted down. */
  recoveryCeilingRung: number | null;
  recoveryCeilingWindowsRemaining: number;
  recoveryCeilingHoldWindows: number;
  controllerLastFrameTimeMs: number;
  controllerLastFrameCostMs: number;
  controllerSmoothedFrameCostMs: number;
}

/**
 * The adaptive raymarch ladder of one surface, whose rungs are step counts. It lives on the runtime state, so
 * that it survives a reset of the surface's diagnostics, which only mirror it.
 */
export interface AdaptiveRaymarchState extends QualityLadderState {
  adaptiveRaymarchActive: boolean;
  requestedRaymarchSteps: number;
  effectiveRaymarchSteps: number;
  targetFps: number;
  targetFrameTimeMs: number;
  recoveryEligible: boolean;
  recoveryBlockedReason: RecoveryBlockedReason;
  lastSourceGeneration: number | null;
  familyCount?: number;
  shellCount?: number;
  uploadedFamilyCount?: number;
}

/** What the ladder was last built for; any other value of these starts it afresh. */
interface AdaptiveInitializationInputs {
  requestedStepBudget: number;
  profileAllowsAdaptiveRaymarch: boolean;
  targetFps: number;
  startupStepBudget: number | null;
}

/** The part of a runtime state that the adaptive ladder keeps for itself. */
export interface AdaptiveRaymarchHolder {
  adaptiveRaymarchController?: AdaptiveRaymarchState;
  adaptiveRaymarchInitializationInputs?: AdaptiveInitializationInputs | null;
}

export function createQualityLadderState(): QualityLadderState {
  return {
    currentRung: 0,
    stepDownCount: 0,
    stepUpCount: 0,
    decisionFrameCount: 0,
    longFrameCountInWindow: 0,
    stableWindowCount: 0,
    windowsSinceStepUp: null,
    recoveryCeilingRung: null,
    recoveryCeilingWindowsRemaining: 0,
    recoveryCeilingHoldWindows: 0,
    controllerLastFrameTimeMs: 0,
    controllerLastFrameCostMs: 0,
    controllerSmoothedFrameCostMs: 0,
  };
}

export function createAdaptiveRaymarchState(): AdaptiveRaymarchState {
  return {
    ...createQualityLadderState(),
    adaptiveRaymarchActive: false,
    requestedRaymarchSteps: 0,
    effectiveRaymarchSteps: 0,
    targetFps: 60,
    targetFrameTimeMs: 1000 / 60,
    recoveryEligible: false,
    recoveryBlockedReason: 'none',
    lastSourceGeneration: null,
  };
}

export function ensureAdaptiveRaymarchController<T extends AdaptiveRaymarchHolder | null | undefined>(
  runtimeState: T,
): T {
  if (!runtimeState) return runtimeState;
  runtimeState.adaptiveRaymarchController ??= createAdaptiveRaymarchState();
  runtimeState.adaptiveRaymarchInitializationInputs ??= null;
  return runtimeState;
}

/** Starts the ladder afresh, but keeps what the last frames cost: the machine has not changed. */
export function resetAdaptiveRaymarchController(
  runtimeState: AdaptiveRaymarchHolder | null | undefined,
): void {
  if (!runtimeState) return;
  const previous = runtimeState.adaptiveRaymarchController;
  runtimeState.adaptiveRaymarchController = {
    ...createAdaptiveRaymarchState(),
    controllerLastFrameTimeMs: previous?.controllerLastFrameTimeMs ?? 0,
    controllerSmoothedFrameCostMs: previous?.controllerSmoothedFrameCostMs ?? 0,
  };
  runtimeState.adaptiveRaymarchInitializationInputs = null;
}
