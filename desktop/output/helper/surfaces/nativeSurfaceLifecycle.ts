import type { SinkLifecycle } from '../program/sinkLifecycle';
import type { AuthoritativeRenderHost } from './authoritativeRenderHost';
import type { StageSurfaceState } from './stageSurfaceState';
import { destroyStageWindow } from './stageWindow';

/** What else ends with a surface. */
interface SurfaceTeardown {
  /** The program session too, and with it the Syphon or Spout server. */
  readonly disposeServer?: boolean;
  /** The long-lived stage is no longer asked for: a later one may be made although this one has died. */
  readonly endAuthority?: boolean;
  /** False when it is the recovery itself that replaces the surface. */
  readonly abandonRecovery?: boolean;
  readonly preserveAggregateCounters?: boolean;
}

interface NativeSurfaceLifecycleOptions {
  readonly stage: StageSurfaceState;
  readonly abandonActiveRecovery: () => void;
  readonly deactivateNativePublishTarget: () => void;
  readonly disposeProgramSession: () => Promise<unknown>;
  /** Hangs up on the stage page. */
  readonly clearCoordinatorSink: () => void;
  readonly resetSinkDeliveryState: SinkLifecycle['resetSinkDeliveryState'];
  readonly syncNativePublisher: () => void;
}

export type NativeSurfaceLifecycle = ReturnType<typeof createNativeSurfaceLifecycleRuntime>;

/** Takes stage surfaces down. The record is clear at once; what it named ends afterwards. */
export function createNativeSurfaceLifecycleRuntime({
  stage,
  abandonActiveRecovery,
  deactivateNativePublishTarget,
  disposeProgramSession,
  clearCoordinatorSink,
  resetSinkDeliveryState,
  syncNativePublisher,
}: NativeSurfaceLifecycleOptions) {
  function clearNativeOutputStageWindowState({
    abandonRecovery = true,
    preserveAggregateCounters = false,
  }: SurfaceTeardown = {}) {
    stage.generation += 1;
    stage.window = null;
    stage.frameSize = null;
    if (abandonRecovery) abandonActiveRecovery();
    deactivateNativePublishTarget();
    clearCoordinatorSink();
    resetSinkDeliveryState({ preserveAggregateCounters });
    syncNativePublisher();
  }

  /** Both end side by side; a failure of either counts once both have settled. */
  async function end(surface: Promise<void>, disposeServer = false) {
    const results = await Promise.allSettled([surface, disposeServer ? disposeProgramSession() : null]);
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }

  function destroyAuthoritativeRenderHost(options: SurfaceTeardown = {}): Promise<void> {
    if (options.endAuthority) stage.renderHostFailure = null;
    const { renderHost } = stage;
    stage.renderHost = null;
    if (renderHost) clearNativeOutputStageWindowState(options);
    return end(renderHost?.dispose() ?? Promise.resolve(), options.disposeServer);
  }

  function destroyNativeOutputStageWindow(options: SurfaceTeardown = {}): Promise<void> {
    const { window } = stage;
    clearNativeOutputStageWindowState(options);
    return end(destroyStageWindow(window), options.disposeServer);
  }

  return {
    clearNativeOutputStageWindowState,
    destroyAuthoritativeRenderHost,
    destroyNativeOutputStageWindow,
    /** A stage that still loads would hold up its own end. */
    endLoadingStage() {
      if (!stage.window) void stage.renderHost?.dispose();
    },
    destroyActiveSurface: (options?: SurfaceTeardown) =>
      stage.renderHost ? destroyAuthoritativeRenderHost(options) : destroyNativeOutputStageWindow(options),
    getAuthoritativeRenderHostFailure: () => stage.renderHostFailure,
    /** The long-lived stage has died, also anew. No further one is made by itself: what killed it might do so again. */
    async failAuthoritativeRenderHost(host: AuthoritativeRenderHost, error: Error): Promise<void> {
      if (host !== stage.renderHost || stage.renderHostFailure) return;
      stage.renderHostFailure = error;
      await destroyAuthoritativeRenderHost({ disposeServer: true });
    },
  };
}
