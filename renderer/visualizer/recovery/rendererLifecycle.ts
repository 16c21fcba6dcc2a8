export const RENDERER_BACKENDS = Object.freeze({ webgpu: 'webgpu', webgl2: 'webgl2' } as const);
export type RendererBackend = keyof typeof RENDERER_BACKENDS;

type RendererLifecyclePhase = 'starting' | 'ready' | 'disposing' | 'failed';
export type RendererRecovery = 'awaiting-retry' | 'retrying';

/** Two losses closer to each other than this mean that starting again by itself doesn't help. */
const RENDERER_LOSS_REPEAT_WINDOW_MS = 30_000;

/** Which renderer a canvas has, which one it is to have, and what became of the last one that was lost. */
export interface RendererLifecycleState {
  /** Counts the canvases; what another one reports is not heard. */
  readonly generation: number;
  readonly phase: RendererLifecyclePhase;
  readonly requestedBackend: RendererBackend;
  /** What the present canvas was made for. */
  readonly activeBackend: RendererBackend;
  /** What its renderer turned out to be; null until it is ready. */
  readonly observedBackend: RendererBackend | null;
  /** When the last loss was that started a renderer anew by itself. */
  readonly lastRendererLossAtMs: number | null;
  /** Set while the user is asked to restart the picture, and until that has worked. */
  readonly rendererRecovery: RendererRecovery | null;
  readonly rendererRetryCount: number;
}

export type RendererLifecycleAction =
  | { readonly type: 'request-backend'; readonly backend: RendererBackend }
  | { readonly type: 'disposal-completed' }
  | {
      readonly type: 'renderer-ready' | 'renderer-failed';
      readonly generation: number;
      readonly backend?: RendererBackend | null;
    }
  | { readonly type: 'renderer-lost'; readonly generation: number; readonly atMs: number }
  | { readonly type: 'renderer-retry-requested' };

export const resolveRequestedRendererBackend = (wantsWebGl: boolean): RendererBackend =>
  wantsWebGl ? RENDERER_BACKENDS.webgl2 : RENDERER_BACKENDS.webgpu;

export function createRendererLifecycleState(backend: RendererBackend): RendererLifecycleState {
  return {
    generation: 0,
    phase: 'starting',
    requestedBackend: backend,
    activeBackend: backend,
    observedBackend: null,
    lastRendererLossAtMs: null,
    rendererRecovery: null,
    rendererRetryCount: 0,
  };
}

function beginRendererDisposal(state: RendererLifecycleState): RendererLifecycleState {
  return state.phase === 'disposing' ? state : { ...state, phase: 'disposing', observedBackend: null };
}

function followLoss(state: RendererLifecycleState, atMs: number): RendererLifecycleState {
  const { lastRendererLossAtMs: lastMs } = state;
  return lastMs !== null && atMs - lastMs < RENDERER_LOSS_REPEAT_WINDOW_MS
    ? { ...state, phase: 'failed', rendererRecovery: 'awaiting-retry' }
    : beginRendererDisposal({ ...state, lastRendererLossAtMs: atMs });
}

/** The same state when the action doesn't apply to it. */
export function reduceRendererLifecycle(
  state: RendererLifecycleState,
  action: RendererLifecycleAction,
): RendererLifecycleState {
  if ('generation' in action && action.generation !== state.generation) return state;
  switch (action.type) {
    case 'request-backend': {
      const { backend } = action;
      if (!Object.hasOwn(RENDERER_BACKENDS, backend) || backend === state.requestedBackend) return state;
      const next = { ...state, requestedBackend: backend };
      return backend === state.activeBackend ? next : beginRendererDisposal(next);
    }
    case 'disposal-completed':
      if (state.phase !== 'disposing') return state;
      return {
        ...state,
        generation: state.generation + 1,
        phase: 'starting',
        activeBackend: state.requestedBackend,
        observedBackend: null,
      };
    case 'renderer-ready':
      if (state.phase !== 'starting') return state;
      return {
        ...state,
        phase: 'ready',
        observedBackend: action.backend ?? state.activeBackend,
        rendererRecovery: null,
      };
    case 'renderer-failed':
      return {
        ...state,
        phase: 'failed',
        observedBackend: action.backend ?? state.observedBackend,
        rendererRecovery: null,
      };
    case 'renderer-lost':
      if (state.phase === 'disposing' || state.phase === 'failed') return state;
      return followLoss(state, action.atMs);
    case 'renderer-retry-requested':
      if (state.rendererRecovery !== 'awaiting-retry') return state;
      return beginRendererDisposal({
        ...state,
        lastRendererLossAtMs: null,
        rendererRecovery: 'retrying',
        rendererRetryCount: state.rendererRetryCount + 1,
      });
    default:
      return state;
  }
}
