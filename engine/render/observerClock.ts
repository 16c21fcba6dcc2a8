import { clamp } from '../numbers/clamp';
import { CYMATIC_OBSERVER_REFERENCE } from './observerCalibration';

/** Lets a time on a step's boundary count as reaching it, whatever the last bits of the sum say. */
export const OBSERVER_STEP_EPSILON_SECONDS = 1e-9;

/** The longest jump forward that is evolved through; beyond it the observer starts afresh. */
export const OBSERVER_MAX_CONTINUOUS_STEPS = 60;

/**
 * Where one observer stands in acoustic time. It belongs to one field cache and is changed by
 * `advanceObserverClock` alone.
 */
interface ObserverClockState {
  resetToken?: string;
  stepIndex: number | null;
}

/** What one bake has to do: start the observer afresh, or evolve it by so many steps. */
interface ObserverClockAdvance {
  readonly reset: boolean;
  readonly stepCount: number;
  readonly deltaTimeSeconds: number;
  readonly stepIndex: number;
}

export function createObserverClockState(): ObserverClockState {
  return { resetToken: undefined, stepIndex: null };
}

export function observerStepIndex(observationTimeSeconds: number): number {
  const time = Number.isFinite(observationTimeSeconds) ? Math.max(0, observationTimeSeconds) : 0;
  return Math.floor((time + OBSERVER_STEP_EPSILON_SECONDS) / CYMATIC_OBSERVER_REFERENCE.fixedStepSeconds);
}

/**
 * Moves the clock to an observation's acoustic time. While the source is paused the clock follows without
 * steps, so that a seek during a pause never costs the pattern.
 */
export function advanceObserverClock(
  state: ObserverClockState,
  {
    resetToken,
    observationTimeSeconds,
    advancing = true,
  }: { resetToken: string; observationTimeSeconds: number; advancing?: boolean },
): ObserverClockAdvance {
  const stepIndex = observerStepIndex(observationTimeSeconds);
  const passed = state.stepIndex === null ? 0 : stepIndex - state.stepIndex;
  const reset =
    state.resetToken === undefined ||
    state.resetToken !== resetToken ||
    passed < 0 ||
    (advancing && passed > OBSERVER_MAX_CONTINUOUS_STEPS);
  state.resetToken = resetToken;
  state.stepIndex = stepIndex;
  const stepCount = reset || !advancing ? 0 : passed;
  return {
    reset,
    stepCount,
    deltaTimeSeconds: stepCount * CYMATIC_OBSERVER_REFERENCE.fixedStepSeconds,
    stepIndex,
  };
}

/** How far the field has come from the previous bake's to the current one, at a step's beginning and end. */
interface FieldInterval {
  readonly previousFieldMix: number;
  readonly currentFieldMix: number;
}

export function fieldMixForStep(stepIndex = 0, stepCount = 1): FieldInterval {
  const count = Math.max(1, Math.floor(stepCount));
  const index = clamp(Math.floor(stepIndex), 0, count - 1);
  return { previousFieldMix: index / count, currentFieldMix: (index + 1) / count };
}
