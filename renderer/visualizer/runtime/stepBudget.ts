import { type ControlValues, normalizeRaymarchStepCount, REFERENCE_RAYMARCH_STEPS } from '#engine';
import { type RaymarchVolumeMesh, setRaymarchVolumeSteps } from '../volume/raymarchVolumeMesh';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';

export type StepBudgetState = Pick<
  RaymarchRuntimeState,
  'requestedRaymarchSteps' | 'effectiveRaymarchSteps'
> & {
  readonly uniforms: { readonly uRaymarchSteps: { value: number } };
  readonly volumeMesh: RaymarchVolumeMesh | null;
};

/** Gives the volume its number of samples; the requested budget is remembered beside it. Answers the number in use. */
export function applyRaymarchStepBudget(
  state: StepBudgetState | null | undefined,
  controls: Partial<Pick<ControlValues, 'raymarchSteps'>>,
  steps?: number | null,
): number {
  if (!state) return normalizeRaymarchStepCount(steps ?? REFERENCE_RAYMARCH_STEPS);
  const requested = normalizeRaymarchStepCount(
    controls.raymarchSteps ?? state.requestedRaymarchSteps ?? steps ?? REFERENCE_RAYMARCH_STEPS,
  );
  const effective = normalizeRaymarchStepCount(steps ?? requested);
  const previous = state.effectiveRaymarchSteps;
  state.requestedRaymarchSteps = requested;
  state.effectiveRaymarchSteps = effective;
  // The ladder calls this for every frame: only a change may reach the GPU.
  if (state.uniforms.uRaymarchSteps.value !== effective) state.uniforms.uRaymarchSteps.value = effective;
  if (state.volumeMesh && effective !== previous) setRaymarchVolumeSteps(state.volumeMesh, effective);
  return effective;
}
