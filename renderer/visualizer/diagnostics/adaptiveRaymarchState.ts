/** Why the step ladder may not climb: only a playing, unchanged, authorised source gives honest headroom. */
export type RecoveryBlockedReason = 'none' | 'source-transition' | 'source-held' | 'render-not-authorized';

/**
 * Where the adaptive raymarch ladder of one surface stands: the rung in use, the decision window being
 * filled, and what it remembers of steps that turned out too ambitious. It lives on the runtime state, so
 * that it survives a reset of the surface's diagnostics, which only mirror it.
 */
export interface AdaptiveRaymarchState {
  adaptiveRaymarchActive: boolean;
  requestedRaymarchSteps: number;
  effectiveRaymarchSteps: number;
  /** Index into the ladder of the step budget. */
  currentRung: number;
  stepDownCount: number;
  stepUpCount: number;
  targetFps: number;
  targetFrameTimeMs: number;
  decisionFrameCount: number;
  longFrameCountInWindow: number;
  stableWindowCount: number;
  recoveryEligible: boolean;
  recoveryBlockedReason: RecoveryBlockedReason;
  windowsSinceStepUp: number | null;
  /** After a relapse the ladder stays below this rung until the hold has counted down. */
  recoveryCeilingRung: number | null;
  recoveryCeilingWindowsRemaining: number;
  recoveryCeilingHoldWindows: number;
  lastSourceGeneration: number | null;
  controllerLastFrameTimeMs: number;
  controllerLastFrameCostMs: number;
  controllerSmoothedFrameCostMs: number;
  familyCount?: number;
  shellCount?: number;
  uploadedFamilyCount?: number;
}

/** What the ladder was last built for; any other value of these starts it afresh. */
export interface AdaptiveInitializationInputs {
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

export function createAdaptiveRaymarchState(): AdaptiveRaymarchState {
  return {
    adaptiveRaymarchActive: false,
    requestedRaymarchSteps: 0,
    effectiveRaymarchSteps: 0,
    currentRung: 0,
    stepDownCount: 0,
    stepUpCount: 0,
    targetFps: 60,
    targetFrameTimeMs: 1000 / 60,
    decisionFrameCount: 0,
    longFrameCountInWindow: 0,
    stableWindowCount: 0,
    recoveryEligible: false,
    recoveryBlockedReason: 'none',
    windowsSinceStepUp: null,
    recoveryCeilingRung: null,
    recoveryCeilingWindowsRemaining: 0,
    recoveryCeilingHoldWindows: 0,
    lastSourceGeneration: null,
    controllerLastFrameTimeMs: 0,
    controllerLastFrameCostMs: 0,
    controllerSmoothedFrameCostMs: 0,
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
