/*
 * Decides from the config, the backend and the stage who renders the program, and reports how its
 * publication fares. Most answers hinge on whether the stage's render host is active: if so, it
 * outranks both the adapter and the plain stage window. The adapter is asked in its place while no
 * host runs, and the window counts only where there is no adapter. The status runtime builds its
 * control status and diagnostics on these answers.
 */
import type { ProgramSession } from '@tessel/vexan';
import {
  isExternalHelperSessionRequested,
  OUTPUT_SERVER_NAME,
  type OutputConfig,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
  type RuntimeAuthorityHost,
} from '#shared';
import type { OutputBackendRuntime, OutputBackendStatus } from '../life/outputBackend';
import { readProgramPublicationStatus } from '../program/publicationDelivery';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import type { StageSurfaceState } from '../surfaces/stageSurfaceState';
import {
  type AuthoritativeBridgeStatus,
  readAuthoritativeBridgeStatus,
  readClientHandle,
} from './bridgeStatus';

/**
 * Shared with the status runtime, so people read the same words whether or not the helper was
 * asked to render.
 */
export const WEBGPU_OUTPUT_ERROR = 'External output requires the WebGPU renderer.';

/** The window that renders the program: none, one for native output alone, or the long-lived stage. */
export type NativeOutputRuntimeKind = 'none' | 'osr-window' | 'authoritative-render-host';

interface OutputRuntimeAuthorityOptions {
  readonly backend: OutputBackendRuntime;
  readonly stage: StageSurfaceState;
  readonly nativeSinkState: SinkDeliveryState;
  getConfig(): Readonly<OutputConfig>;
  getProgramSession(): ProgramSession | null;
  getNativeOutputError(): string | null;
}

/** Answers who renders the program, whether that is possible here, and how its publication fares. Holds nothing. */
export interface OutputRuntimeAuthority {
  isAuthoritativeRuntimeRequested(): boolean;
  /** Null when Perform is possible. */
  getPerformUnavailableReason(): string | null;
  shouldUseAuthoritativeRenderHost(): boolean;
  getCurrentNativeOutputRuntimeKind(): NativeOutputRuntimeKind;
  getAuthoritativeBridgeStatus(): AuthoritativeBridgeStatus;
  getBackendStatus(): OutputBackendStatus;
  isRuntimeActive(): boolean;
  getRuntimeAuthorityHost(): RuntimeAuthorityHost | null;
}

export function createOutputRuntimeAuthorityRuntime({
  backend,
  stage,
  nativeSinkState,
  getConfig,
  getProgramSession,
  getNativeOutputError,
}: OutputRuntimeAuthorityOptions): OutputRuntimeAuthority {
  const { adapter, outputBackend } = backend;
  // Settled once, at creation: an adapter's support is taken as fixed for as long as this runtime
  // lives. The config, the session and the stage are read again on each call.
  const isBackendThere = backend.usingNativeOutput || adapter?.getStatus().supported === true;
  const isRenderHostActive = () => stage.renderHost?.isActive() === true;
  // A window that was closed can still be referenced by the stage, so being non-null doesn't prove
  // that it is usable.
  const hasStageWindow = () => stage.window !== null && !stage.window.isDestroyed();
  const isAuthoritativeRuntimeRequested = () => isExternalHelperSessionRequested(getConfig());

  const getAuthoritativeBridgeStatus = () =>
    readAuthoritativeBridgeStatus({
      isRenderHostActive: isRenderHostActive(),
      isNativeOutputSinkEnabled: backend.isNativeOutputSinkEnabled(),
      programSession: getProgramSession(),
      nativeSinkState,
      nativeOutputError: getNativeOutputError(),
      stageFrameSize: stage.frameSize,
    });

  // Blanks everything but the transport and the error, so a refused backend shows no server,
  // clients or size.
  function refuse(transport: string, error: string): OutputBackendStatus {
    return {
      transport,
      supported: false,
      active: false,
      serverName: null,
      serverDescriptionHandle: null,
      hasClients: null,
      frameSize: null,
      error,
    };
  }

  // The order matters. An unsupported sink is refused before anything else is looked at, then a
  // missing native output, unless an adapter can take over. The adapter speaks for itself until
  // the render host is active; from then on the native session is reported even if an adapter
  // exists.
  function getBackendStatus(): OutputBackendStatus {
    const unsupported = backend.getUnsupportedExternalSinkStatus();
    if (unsupported) return refuse(unsupported.sink, unsupported.reason);
    const { supported, reason } = backend.getNativeOutputAvailability();
    if (!supported && !adapter)
      return refuse(outputBackend, reason ?? `Backend ${outputBackend} is unavailable.`);
    if (adapter && !isRenderHostActive()) return adapter.getStatus();

    const isEnabled = backend.isNativeOutputSinkEnabled();
    const session = getProgramSession();
    const shared = {
      transport: outputBackend,
      supported: true,
      serverName: OUTPUT_SERVER_NAME,
      hasClients: readProgramPublicationStatus(session)?.hasClients ?? null,
    };
    // With a plain window, active means that the sink is enabled and the window exists, whether or
    // not a frame has left. Only the render host is held to recent deliveries.
    if (!isRenderHostActive()) {
      return {
        ...shared,
        active: isEnabled && hasStageWindow(),
        serverDescriptionHandle: isEnabled ? readClientHandle(session) : null,
        frameSize: stage.frameSize,
        error: getNativeOutputError(),
      };
    }
    // The bridge lists the publication's error before the stage's, so the first entry is the
    // publication's whenever it has one.
    const bridge = getAuthoritativeBridgeStatus();
    return {
      ...shared,
      active: isEnabled && bridge.publishActive,
      serverDescriptionHandle: bridge.serverDescriptionHandle,
      frameSize: bridge.frameSize,
      error: bridge.publishErrors[0] ?? null,
    };
  }

  return {
    isAuthoritativeRuntimeRequested,
    getPerformUnavailableReason() {
      // The most basic obstacle is named first: on Linux without WebGPU the answer is the
      // renderer. A sink that this platform can't serve comes last.
      if (!getConfig().rendererEligible) return WEBGPU_OUTPUT_ERROR;
      if (backend.performUnavailableReason) return backend.performUnavailableReason;
      if (!isBackendThere) return PERFORM_NATIVE_RUNTIME_REQUIRED_REASON;
      return backend.getUnsupportedExternalSinkStatus()?.reason ?? null;
    },
    // Asks for the same renderer, platform and backend as Perform does, plus the wish for a helper
    // session. An unsupported external sink isn't weighed here, although it does give a reason
    // against Perform.
    shouldUseAuthoritativeRenderHost: () =>
      isBackendThere &&
      !backend.performUnavailableReason &&
      getConfig().rendererEligible === true &&
      isAuthoritativeRuntimeRequested(),
    getCurrentNativeOutputRuntimeKind() {
      // Asked before the window, because a hosted stage may have a window as well and would
      // otherwise pass for an 'osr-window'.
      if (isRenderHostActive()) return 'authoritative-render-host';
      return hasStageWindow() ? 'osr-window' : 'none';
    },
    getAuthoritativeBridgeStatus,
    getBackendStatus,
    isRuntimeActive() {
      if (isRenderHostActive()) return true;
      // With an adapter the window says nothing: the sink must be enabled and the adapter itself
      // active.
      return adapter ? backend.isNativeOutputSinkEnabled() && adapter.getStatus().active : hasStageWindow();
    },
    getRuntimeAuthorityHost() {
      if (isRenderHostActive()) return 'helper-process';
      // Null means that the helper should render but its host isn't active; the main window isn't
      // named as a substitute.
      return isAuthoritativeRuntimeRequested() ? null : 'main-window';
    },
  };
}
