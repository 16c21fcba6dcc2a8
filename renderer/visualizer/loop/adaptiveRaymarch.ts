import {
  type ControlValues,
  clamp,
  hasFeatureFrameAudioMotionAuthority,
  hasFeatureFrameRenderAuthority,
  isAdaptivePerformanceProfile,
  MIN_PRESENTATION_RAYMARCH_STEPS,
  normalizePerformanceTargetFps,
  type RendererFeatureFrame,
  type RenderQualityProfile,
  readRenderProfileTargetFps,
} from '#engine';
import type { RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import {
  type AdaptiveRaymarchState,
  ensureAdaptiveRaymarchController,
  type RecoveryBlockedReason,
} from '../runtime/adaptiveRaymarchState';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';
import { applyRaymarchStepBudget, type StepBudgetState } from '../runtime/stepBudget';
import { advanceLadder, feedLadderTiming, type LadderTuning, resetLadder } from './qualityLadder';

const ADAPTIVE_RAYMARCH_LADDER = [
  16, 20, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192,
] as const;

const DEFAULT_STEP_BUDGET = 64;
const DEFAULT_STARTUP_STEPS = 32;

function resolveAdaptiveTuning(requestedFps: number): LadderTuning & { readonly targetFps: number } {
  const targetFps = normalizePerformanceTargetFps(requestedFps);
  const targetFrameTimeMs = 1000 / targetFps;
  const decisionFrameCount = clamp(Math.round(0.33 * targetFps), 8, 80);
  return {
    targetFps,
    targetFrameTimeMs,
    pressureFrameTimeMs: 1.03 * targetFrameTimeMs,
    stableFrameTimeMs: 0.9 * targetFrameTimeMs,
    longFrameThresholdMs: 1.35 * targetFrameTimeMs,
    longFrameCostMs: 0.8 * targetFrameTimeMs,
    decisionFrameCount,
    stepDownLongFrameCount: Math.max(1, Math.round(0.1 * decisionFrameCount)),
    ceilingHoldWindows: 30,
  };
}

/** The step counts that a budget allows, ascending; the budget itself is always the highest. */
export function buildRaymarchStepLadder(budget: number): number[] {
  const highest = Math.max(MIN_PRESENTATION_RAYMARCH_STEPS, Math.round(budget));
  return [...ADAPTIVE_RAYMARCH_LADDER.filter((steps) => steps < highest), highest];
}

/** Whether the source is steady enough that fast frames mean a fast GPU, and not merely an empty picture. */
function resolveAdaptiveRecovery({
  effectiveFrame,
  adaptiveRaymarch,
}: {
  effectiveFrame: RendererFeatureFrame | null | undefined;
  adaptiveRaymarch: Pick<AdaptiveRaymarchState, 'lastSourceGeneration'>;
}): {
  recoveryEligible: boolean;
  recoveryBlockedReason: RecoveryBlockedReason;
  sourceGeneration: number | null;
  sourceTransition: boolean;
} {
  const sourceGeneration = effectiveFrame?.observation?.sourceGeneration ?? null;
  const { lastSourceGeneration } = adaptiveRaymarch;
  const sourceTransition =
    sourceGeneration !== null && lastSourceGeneration !== null && sourceGeneration !== lastSourceGeneration;
  const recoveryBlockedReason = sourceTransition
    ? 'source-transition'
    : hasFeatureFrameAudioMotionAuthority(effectiveFrame)
      ? 'none'
      : hasFeatureFrameRenderAuthority(effectiveFrame)
        ? 'source-held'
        : 'render-not-authorized';
  return {
    recoveryEligible: recoveryBlockedReason === 'none',
    recoveryBlockedReason,
    sourceGeneration,
    sourceTransition,
  };
}

function resolveRequestedFps(
  profile: Partial<RenderQualityProfile> | null | undefined,
  controls: Partial<ControlValues>,
): number {
  if (!isAdaptivePerformanceProfile(profile?.qualityPreset)) return 60;
  const chosen = profile?.qualityPreset === 'custom' ? controls.customTargetFps : 60;
  return readRenderProfileTargetFps(profile) ?? normalizePerformanceTargetFps(chosen);
}

function resolveStartRung(ladder: readonly number[], startupSteps: number | null): number {
  if (startupSteps === null) return ladder.length - 1;
  const rung = ladder.findIndex((steps) => steps >= startupSteps - 0.005);
  return rung === -1 ? ladder.length - 1 : rung;
}

export interface AdaptiveRaymarchInput {
  controls: Partial<ControlValues>;
  runtime: { readonly method: string } | null | undefined;
  runtimeState:
    | (StepBudgetState &
        Pick<
          RaymarchRuntimeState,
          'adaptiveRaymarchController' | 'adaptiveRaymarchInitializationInputs' | 'fieldSource'
        >)
    | null
    | undefined;
  renderProfile: Partial<RenderQualityProfile> | null | undefined;
  effectiveFrame: RendererFeatureFrame | null | undefined;
  runtimeDiagnostics: RuntimeDiagnostics | null | undefined;
  /** False when no frame was finished since the last update, so that there is nothing new to judge by. */
  counts?: boolean;
}

/**
 * Chooses how many samples the volume gets in this frame: the whole budget, or under an adaptive profile as many
 * as the GPU can draw at the target rate. Applies the number and answers it.
 */
export function updateAdaptiveRaymarch({
  controls,
  runtime,
  runtimeState,
  renderProfile,
  effectiveFrame,
  runtimeDiagnostics,
  counts = true,
}: AdaptiveRaymarchInput): number {
  if (!runtimeState || !runtimeDiagnostics) return 0;
  const controller = ensureAdaptiveRaymarchController(runtimeState).adaptiveRaymarchController!;
  if (counts) feedLadderTiming(controller, runtimeDiagnostics);

  const budget = Math.max(
    MIN_PRESENTATION_RAYMARCH_STEPS,
    Math.round(
      controls.raymarchSteps ??
        runtimeState.requestedRaymarchSteps ??
        runtimeState.effectiveRaymarchSteps ??
        runtimeState.volumeMesh?.material.steps ??
        DEFAULT_STEP_BUDGET,
    ),
  );
  const topology = hasFeatureFrameRenderAuthority(effectiveFrame) ? effectiveFrame.topology : null;
  const profileAllowsAdaptiveRaymarch = isAdaptivePerformanceProfile(renderProfile?.qualityPreset);
  const isAdaptive = profileAllowsAdaptiveRaymarch && runtime?.method === 'raymarch' && topology !== null;

  const requestedFps = resolveRequestedFps(renderProfile, controls);
  const { periodMs } = runtimeDiagnostics.displayCadence;
  const tuning = resolveAdaptiveTuning(
    periodMs !== null && periodMs > 0 ? Math.min(requestedFps, 1000 / periodMs) : requestedFps,
  );
  controller.targetFps = tuning.targetFps;
  controller.targetFrameTimeMs = tuning.targetFrameTimeMs;

  const ladder = buildRaymarchStepLadder(budget);
  const startupStepBudget = profileAllowsAdaptiveRaymarch
    ? (renderProfile?.startupRaymarchSteps ?? DEFAULT_STARTUP_STEPS)
    : null;
  const previous = runtimeState.adaptiveRaymarchInitializationInputs;
  const startsAfresh =
    !previous ||
    previous.profileAllowsAdaptiveRaymarch !== profileAllowsAdaptiveRaymarch ||
    previous.targetFps !== requestedFps ||
    previous.startupStepBudget !== startupStepBudget;
  if (startsAfresh || previous.requestedStepBudget !== budget) {
    const startRung = startsAfresh ? resolveStartRung(ladder, startupStepBudget) : controller.currentRung;
    resetAdaptiveRaymarchLadder(controller, budget, { startRung });
    runtimeState.adaptiveRaymarchInitializationInputs = {
      requestedStepBudget: budget,
      profileAllowsAdaptiveRaymarch,
      targetFps: requestedFps,
      startupStepBudget,
    };
  }

  controller.requestedRaymarchSteps = budget;
  controller.adaptiveRaymarchActive = isAdaptive;
  const top = ladder.length - 1;
  controller.currentRung = profileAllowsAdaptiveRaymarch ? clamp(controller.currentRung, 0, top) : top;
  if (isAdaptive) {
    const recovery = resolveAdaptiveRecovery({ effectiveFrame, adaptiveRaymarch: controller });
    controller.recoveryEligible = recovery.recoveryEligible;
    controller.recoveryBlockedReason = recovery.recoveryBlockedReason;
    controller.lastSourceGeneration = recovery.sourceGeneration;
    if (recovery.sourceTransition) controller.stableWindowCount = 0;
    const { uiInteraction } = runtimeDiagnostics;
    if (counts) {
      advanceLadder(controller, {
        costs: ladder,
        tuning,
        mayStepUp: recovery.recoveryEligible,
        held: () => {
          if (uiInteraction.active) uiInteraction.suppressedAdaptivePressureFrameCount += 1;
          return uiInteraction.active;
        },
      });
    }
    controller.familyCount = topology.familyCount;
    controller.shellCount = topology.shellCount;
    controller.uploadedFamilyCount = runtimeState.fieldSource.read().topology?.familyCount ?? 0;
  }
  const steps = ladder[controller.currentRung];
  controller.effectiveRaymarchSteps = steps;
  applyRaymarchStepBudget(runtimeState, controls, steps);
  Object.assign(runtimeDiagnostics.adaptiveRaymarch, controller);
  return steps;
}

/** Rebuilds the ladder for a budget; its past decisions say nothing about the new rungs. */
function resetAdaptiveRaymarchLadder(
  controller: AdaptiveRaymarchState,
  budget: number,
  { startRung }: { startRung: number },
): void {
  const ladder = buildRaymarchStepLadder(budget);
  resetLadder(controller, clamp(startRung, 0, ladder.length - 1));
  controller.effectiveRaymarchSteps = ladder[controller.currentRung];
  controller.recoveryEligible = false;
  controller.recoveryBlockedReason = 'none';
}
