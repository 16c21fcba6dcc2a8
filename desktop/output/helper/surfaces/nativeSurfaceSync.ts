import {
  getOutputResolutionPreset,
  isProgramOutputConfigured,
  type OutputConfig,
  type PixelSize,
} from '#shared';
import type { NativeRecovery } from '../watch/nativeRecovery';
import type { NativeSurfaceLifecycle } from './nativeSurfaceLifecycle';
import type { SurfaceRequest } from './nativeSurfaceTopology';

/** What stands in for Syphon and Spout where they can't be. */
export interface OutputBackendAdapter {
  setEnabled(options: { readonly enabled: boolean }): Promise<unknown>;
  publishFrame(frame: PixelSize & { readonly rgba: Uint8Array }): Promise<unknown>;
}

interface NativeSurfaceSyncOptions {
  readonly getConfig: () => Readonly<OutputConfig>;
  /** Null where native output is in use. */
  readonly backendAdapter: OutputBackendAdapter | null;
  readonly isNativeOutputSinkEnabled: () => boolean;
  readonly isBackendSupported: () => boolean;
  readonly shouldUseAuthoritativeRenderHost: () => boolean;
  readonly isStageLost: () => boolean;
  /** These fail when they are overtaken or can't do it, and keep the error for the status. */
  readonly createOrUpdateNativeOutputStageWindow: MakeSurface;
  readonly createOrUpdateAuthoritativeRenderHostWindow: MakeSurface;
  readonly surfaces: Pick<
    NativeSurfaceLifecycle,
    'destroyAuthoritativeRenderHost' | 'destroyNativeOutputStageWindow'
  >;
  readonly recovery: Pick<NativeRecovery, 'requestFullNativeSurfaceRecovery' | 'resetRecoveryAttempts'>;
  readonly setNativeOutputError: (error: string | null) => void;
  /** Runs this sync once those before it are through. */
  readonly syncNativeOutputState: () => Promise<unknown>;
  readonly emitStatusChange: () => void;
}

type MakeSurface = (width: number, height: number, request: SurfaceRequest) => Promise<unknown>;

/** Brings the stage's surface in line with the configuration: the long-lived stage, a plain stage window, or none. */
export function createNativeSurfaceSyncRuntime({
  getConfig,
  backendAdapter,
  isNativeOutputSinkEnabled,
  isBackendSupported,
  shouldUseAuthoritativeRenderHost,
  isStageLost,
  createOrUpdateNativeOutputStageWindow,
  createOrUpdateAuthoritativeRenderHostWindow,
  surfaces,
  recovery,
  setNativeOutputError,
  syncNativeOutputState,
  emitStatusChange,
}: NativeSurfaceSyncOptions) {
  let isRestartDue = false;

  return {
    /**
     * Switching the output off and on again is how people mend a lost stage. It is noted when "off" is accepted, since
     * "on" may overtake it.
     */
    noteConfiguration(config: Readonly<OutputConfig>): void {
      if (isStageLost() && !isProgramOutputConfigured(config)) isRestartDue = true;
    },

    async runNativeOutputStateSync(request: SurfaceRequest): Promise<void> {
      const config = getConfig();
      const isCurrent = () => request.isCurrent() && getConfig() === config;
      if (!isCurrent()) return;
      const { width, height } = getOutputResolutionPreset(config.resolutionPreset);
      const isWanted = isNativeOutputSinkEnabled() && config.rendererEligible && isBackendSupported();

      if (!backendAdapter && shouldUseAuthoritativeRenderHost()) {
        if (isRestartDue) {
          isRestartDue = false;
          recovery.resetRecoveryAttempts();
          await surfaces.destroyAuthoritativeRenderHost({ endAuthority: true });
        }
        await createOrUpdateAuthoritativeRenderHostWindow(width, height, { isCurrent });
        return;
      }
      await surfaces.destroyAuthoritativeRenderHost({ endAuthority: true });
      if (!isCurrent()) return;
      await backendAdapter?.setEnabled({ enabled: isWanted });
      if (!isCurrent()) return;
      if (isWanted) {
        await createOrUpdateNativeOutputStageWindow(width, height, { isCurrent });
        if (isCurrent()) await backendAdapter?.publishFrame({ width, height, rgba: new Uint8Array() });
        return;
      }
      setNativeOutputError(null);
      recovery.resetRecoveryAttempts();
      await surfaces.destroyNativeOutputStageWindow({ disposeServer: true });
    },

    /** For developers: another window, and with it another chance for a stage that has died. */
    async recreateNativeOutputStageWindow(): Promise<void> {
      const hosted = shouldUseAuthoritativeRenderHost();
      if (hosted || isNativeOutputSinkEnabled()) {
        if (hosted) await surfaces.destroyAuthoritativeRenderHost({ endAuthority: true });
        else await surfaces.destroyNativeOutputStageWindow();
        await syncNativeOutputState();
      }
      emitStatusChange();
    },

    /** For developers: what a recovery does, without a stall. */
    async recreateNativeOutputSurface(): Promise<void> {
      if (shouldUseAuthoritativeRenderHost() || isNativeOutputSinkEnabled()) {
        await recovery.requestFullNativeSurfaceRecovery({
          reason: 'Debug native surface recreation requested.',
          classification: 'debug-recreate',
        });
      }
      emitStatusChange();
    },
  };
}
