import { useCallback, useEffect, useMemo, useReducer } from 'react';
import { useDistinctState } from '../../page/useDistinctState';
import { subscribeControlsChange } from '../../state/controlsEvents';
import { clearRendererGlobals } from '../gpu/rendererInfo';
import {
  createRendererLifecycleState,
  RENDERER_BACKENDS,
  type RendererBackend,
  reduceRendererLifecycle,
  resolveRequestedRendererBackend,
} from './rendererLifecycle';

/** What the GPU is given to let go of one canvas before the next asks for it. */
export const RENDERER_DISPOSAL_SETTLE_MS = 650;

/**
 * Decides when the picture's canvas is torn down and made anew, and for which backend: after a lost device, and when
 * the settings ask for another one.
 */
export function useRendererLifecycle({
  initialRendererFallback,
  preferWebGLRenderer = false,
  setIsEngineReady,
  disposalSettleMs = RENDERER_DISPOSAL_SETTLE_MS,
}: {
  /** The "Force WebGL2" setting at the start; its changes are followed. */
  initialRendererFallback: boolean;
  preferWebGLRenderer?: boolean;
  setIsEngineReady: (ready: boolean) => void;
  disposalSettleMs?: number;
}) {
  const [forceWebGLFallbackTest, setForced] = useDistinctState(initialRendererFallback);
  useEffect(
    () => subscribeControlsChange(({ detail }) => setForced(Boolean(detail?.forceWebGLFallbackTest))),
    [setForced],
  );

  const wantedBackend = resolveRequestedRendererBackend(preferWebGLRenderer || forceWebGLFallbackTest);
  const [state, dispatch] = useReducer(reduceRendererLifecycle, wantedBackend, createRendererLifecycleState);
  useEffect(() => dispatch({ type: 'request-backend', backend: wantedBackend }), [wantedBackend]);

  const isDisposing = state.phase === 'disposing';
  useEffect(() => {
    if (!isDisposing) return;
    setIsEngineReady(false);
    clearRendererGlobals();
    const timer = setTimeout(() => dispatch({ type: 'disposal-completed' }), disposalSettleMs);
    return () => clearTimeout(timer);
  }, [isDisposing, setIsEngineReady, disposalSettleMs]);

  const markRendererReady = useCallback((generation: number, backend: RendererBackend) => {
    dispatch({ type: 'renderer-ready', generation, backend });
  }, []);
  const markRendererFailed = useCallback((generation: number, backend: RendererBackend) => {
    dispatch({ type: 'renderer-failed', generation, backend });
  }, []);
  const markRendererLost = useCallback((generation: number) => {
    dispatch({ type: 'renderer-lost', generation, atMs: performance.now() });
  }, []);
  const retryRenderer = useCallback(() => dispatch({ type: 'renderer-retry-requested' }), []);

  return useMemo(
    () => ({
      ...state,
      forceWebGLFallbackTest,
      rendererRequiredWebGL: preferWebGLRenderer,
      activeRendererFallback: state.activeBackend === RENDERER_BACKENDS.webgl2,
      showCanvas: state.phase === 'starting' || state.phase === 'ready',
      markRendererReady,
      markRendererFailed,
      markRendererLost,
      retryRenderer,
    }),
    [
      state,
      forceWebGLFallbackTest,
      preferWebGLRenderer,
      markRendererReady,
      markRendererFailed,
      markRendererLost,
      retryRenderer,
    ],
  );
}

export type RendererLifecycle = ReturnType<typeof useRendererLifecycle>;
