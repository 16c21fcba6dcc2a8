/** How a local preview has come through the failures of its renderer. */
interface PreviewFailureState {
  /** Counts its renderers: each gets a canvas of its own. */
  readonly generation: number;
  readonly phase: 'active' | 'retrying' | 'failed';
  readonly hasRetried: boolean;
  readonly report: PreviewFailureReport | null;
}

export interface PreviewFailureReport {
  readonly error: unknown;
  readonly info: object;
  readonly recoveryAction: 'recreate-webgpu' | 'disable-webgpu-preview';
  readonly recoveryAttempt: 0 | 1;
  readonly rendererGeneration: number;
}

export const INITIAL_PREVIEW_FAILURE: PreviewFailureState = Object.freeze({
  generation: 0,
  phase: 'active',
  hasRetried: false,
  report: null,
});

type PreviewFailureAction =
  | { readonly type: 'ready'; readonly generation: number }
  | {
      readonly type: 'failure';
      readonly failureKind: 'runtime-loss' | 'initialization-failure';
      readonly generation: number;
      readonly error: unknown;
      readonly info: object;
    };

/** A preview that was lost is built anew once. One that can't be built leaves the GPU to the show. */
export function reducePreviewRendererFailure(
  state: PreviewFailureState,
  action: PreviewFailureAction,
): PreviewFailureState {
  const { generation, phase, hasRetried } = state;
  if (action.generation !== generation || phase === 'failed') return state;
  if (action.type === 'ready') return phase === 'retrying' ? { ...state, phase: 'active' } : state;
  const isRetried = action.failureKind === 'runtime-loss' && !hasRetried;
  return {
    generation: isRetried ? generation + 1 : generation,
    phase: isRetried ? 'retrying' : 'failed',
    hasRetried: hasRetried || isRetried,
    report: {
      error: action.error,
      info: action.info,
      recoveryAction: isRetried ? 'recreate-webgpu' : 'disable-webgpu-preview',
      recoveryAttempt: isRetried || hasRetried ? 1 : 0,
      rendererGeneration: generation,
    },
  };
}
