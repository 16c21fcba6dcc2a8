/*
 * Gathers what the authority, the sink record, the display and the coordinator know into the
 * status of the output. The control status holds the settings, the phases and the one failure
 * worth showing; the diagnostics add the detailed figures. A full status builds the control status
 * first and hands it to the diagnostics, so both halves describe the same moment. Nothing is
 * cached: each call asks the getters again.
 */
import type { ProgramSession } from '@tessel/vexan';
import type { RenderQualityProfile } from '#engine';
import {
  buildOutputAuthoritativeSessionSnapshot,
  type DisplayOutputStatus,
  getOutputResolutionPreset,
  isOutputSinkEnabled,
  isProgramOutputConfigured,
  isTransportOutputConfigured,
  OUTPUT_SERVER_NAME,
  type OutputConfig,
  type OutputDiagnostics,
  type OutputOrchestrationPhase,
  type OutputStatus,
  resolveAuthoritativeSessionMode,
} from '#shared';
import type { GraphicsDevice } from '#shell';
import type { HostedCoordinatorDiagnostics } from '../hosting/coordinatorHost';
import type { ProgramDeliveryStatus } from '../program/programDelivery';
import type { NativePublisherStatus } from '../program/programFrameRuntime';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import { type OutputRuntimeAuthority, WEBGPU_OUTPUT_ERROR } from './runtimeAuthority';
import { buildRuntimeDiagnostics, buildSinkDiagnostics } from './runtimeDiagnostics';
import type { OutputControlStatus, StatusHeartbeat } from './statusPublisher';

/**
 * What can be replaced while the output runs comes through a getter. The sink record is held by
 * reference instead, so its owner must change it in place; a new object would go unnoticed here.
 */
interface OutputStatusRuntimeOptions {
  readonly nativeOutputSink: 'syphon' | 'spout';
  readonly authority: OutputRuntimeAuthority;
  readonly nativeSinkState: SinkDeliveryState;
  getConfig(): Readonly<OutputConfig>;
  getProgramSession(): ProgramSession | null;
  getDisplayStatus(): DisplayOutputStatus | null;
  getProgramDeliveryStatus(): ProgramDeliveryStatus | null;
  getNativePublisherStatus(): NativePublisherStatus | null;
  getCoordinatorDiagnostics(): HostedCoordinatorDiagnostics;
  getStagePerfMetrics(): unknown;
  getGraphicsDevice(): GraphicsDevice | null;
  getStatusHeartbeat(): StatusHeartbeat;
  getOrchestrationPhase(): OutputOrchestrationPhase;
  resolveCurrentExternalOutputProfile(): RenderQualityProfile;
}

/** Says what the output is doing, from what its parts know at this moment. */
interface OutputStatusRuntime {
  getControlStatus(): OutputControlStatus;
  getDiagnostics(control: OutputControlStatus): OutputDiagnostics;
  getStatus(): OutputStatus;
}

export function createOutputStatusRuntime(options: OutputStatusRuntimeOptions): OutputStatusRuntime {
  const { nativeOutputSink, authority, nativeSinkState: sink, getConfig } = options;

  /** The one failure that people should see: what makes the others pointless comes first. */
  function findError(backendError: string | null, isPublishing: boolean, display: DisplayOutputStatus) {
    const config = getConfig();
    // Spout is looked for even where Syphon is the native sink, so that someone who enabled the
    // foreign sink still learns about the missing renderer first.
    const needsRenderer = [nativeOutputSink, 'spout'].some((name) =>
      isOutputSinkEnabled(config.enabledSinks, name),
    );
    // When the helper is to render, any reason that rules out Perform blocks. Otherwise an
    // ineligible renderer matters only if one of these sinks is enabled; with none enabled this is
    // false and the search goes on.
    const blocking = authority.isAuthoritativeRuntimeRequested()
      ? authority.getPerformUnavailableReason()
      : !config.rendererEligible && needsRenderer && WEBGPU_OUTPUT_ERROR;
    // A display's trouble counts only if the display is all there is. With Syphon enabled,
    // 'Unplugged.' is left out and the error stays null, though directDisplay still carries it. An
    // empty message gives way to the code.
    const ofDisplay =
      !isTransportOutputConfigured(config) &&
      !isPublishing &&
      (display.error?.message || display.error?.code);
    // The chain uses || because a check that doesn't apply yields false, and an empty text must
    // not hide a later error. The result is therefore a text with content or null, which the ??
    // behind failureReason relies on.
    return blocking || backendError || options.getProgramDeliveryStatus()?.error || ofDisplay || null;
  }

  function getControlStatus(): OutputControlStatus {
    const config = getConfig();
    const backend = authority.getBackendStatus();
    const sessionMode = resolveAuthoritativeSessionMode(config);
    const isSessionRequested = sessionMode === 'external-helper';
    const isTransportConfigured = isTransportOutputConfigured(config);
    const performUnavailableReason = authority.getPerformUnavailableReason();
    // Until a display status exists, one is made up from the config: an enabled display is being
    // waited for, any other is disabled.
    const directDisplay: DisplayOutputStatus = options.getDisplayStatus() ?? {
      config: config.directDisplay,
      phase: config.directDisplay.enabled ? 'awaiting-display' : 'disabled',
      error: null,
    };
    const runtimeActive = authority.isRuntimeActive();
    // The preset's size stands in as frame size while the runtime is inactive or its backend knows
    // no size.
    const { width, height } = getOutputResolutionPreset(config.resolutionPreset);
    const error = findError(backend.error, backend.active, directDisplay);
    // Ill health is the last resort for failureReason. With the stall reason 'Stalled.' and
    // unhealthy both set, people read 'Stalled.', and any error goes before both.
    const ailment = sink.unhealthy ? 'Authoritative output runtime became unhealthy.' : null;
    // A requested helper session decides pathKind before the transport does: with both, the path
    // is 'external-helper' while renderMode, which looks at the transport alone, is
    // 'program-monitor'. The program counts as active if either the backend publishes or the
    // display presents. A size reported by an inactive runtime is passed over.
    return {
      sessionKind: sessionMode,
      transportKind: isSessionRequested ? 'port' : null,
      pathKind: isSessionRequested
        ? 'external-helper'
        : isTransportConfigured
          ? 'program-monitor'
          : 'local-presented',
      fallbackActive: false,
      failureReason: error ?? (sink.stallReason || ailment),
      transport: backend.transport,
      supported: backend.supported,
      performSupported: performUnavailableReason === null,
      performUnavailableReason,
      enabledSinks: config.enabledSinks,
      previewEnabled: config.previewEnabled,
      resolutionPreset: config.resolutionPreset,
      qualityPreset: config.qualityPreset,
      customTargetFps: config.customTargetFps,
      // The main process exports the structure, and says here how that goes.
      structureExport: { config: config.structureExport, state: 'disabled' },
      directDisplay,
      authoritativeSessionMode: sessionMode,
      externalHelperSessionRequested: isSessionRequested,
      transportOutputConfigured: isTransportConfigured,
      programOutputConfigured: isProgramOutputConfigured(config),
      programOutputActive: backend.active || directDisplay.phase === 'presenting',
      helperRunning: true,
      rendererEligible: config.rendererEligible,
      runtimeAuthorityHost: authority.getRuntimeAuthorityHost(),
      renderMode: isTransportConfigured ? 'program-monitor' : 'local-presented',
      runtimeActive,
      runtimeConnected: sink.connected,
      runtimeReady: sink.ready,
      runtimeBootstrapped: sink.bootstrapped,
      runtimePhase: sink.phase,
      publishActive: backend.active,
      activeSinks: backend.active ? [nativeOutputSink] : [],
      frameSize: (runtimeActive ? backend.frameSize : null) ?? { width, height },
      serverName: backend.serverName ?? OUTPUT_SERVER_NAME,
      serverDescriptionHandle: backend.serverDescriptionHandle ?? null,
      hasClients: backend.hasClients ?? null,
      error,
    };
  }

  // Takes the control status instead of building another, so the session snapshot inside agrees
  // with the status that the caller already holds.
  function getDiagnostics(control: OutputControlStatus): OutputDiagnostics {
    const coordinator = options.getCoordinatorDiagnostics();
    // The coordinator may have no entry for this sink. Its durations then read null, and its
    // averages and counts 0.
    const coordinatorSink = coordinator.sinks[nativeOutputSink] ?? null;
    const nativePublisher = options.getNativePublisherStatus();
    // Built before the result because the transport section takes its last publish time from these
    // figures, and the sink's entry is cut from them. The bridge status is passed whatever the
    // runtime kind; the builder decides whether it is shown.
    const runtime = buildRuntimeDiagnostics({
      runtimeKind: authority.getCurrentNativeOutputRuntimeKind(),
      bridgeStatus: authority.getAuthoritativeBridgeStatus(),
      nativeSinkState: sink,
      programSession: options.getProgramSession(),
      nativePublisher,
      coordinatorSink,
      renderProfile: options.resolveCurrentExternalOutputProfile(),
      stagePerfMetrics: options.getStagePerfMetrics(),
      graphicsDevice: options.getGraphicsDevice(),
      orchestrationPhase: options.getOrchestrationPhase(),
    });
    // Only the native sink gets an entry under sinks, whichever sinks are enabled. Spreading null
    // gives an empty object, so a missing publisher or delivery status appears as {} and not as
    // null.
    return {
      coordinator: {
        alive: coordinator.alive,
        connected: coordinator.connected,
        sourceConnected: coordinator.sourceConnected,
        restartCount: coordinator.restartCount,
        sourceRuntimeAuthorityMode: coordinator.sourceRuntimeAuthorityMode,
        configuredAuthorityMode: getConfig().authorityMode ?? null,
      },
      transport: {
        coordinatorAlive: coordinator.alive,
        coordinatorRestartCount: coordinator.restartCount,
        sourceConnected: coordinator.sourceConnected,
        sinkConnected: sink.connected,
        sinkReady: sink.ready,
        bootstrapped: sink.bootstrapped,
        lastBootstrapSessionId: sink.sessionId,
        lastBootstrapDurationMs: coordinatorSink?.lastBootstrapDurationMs ?? null,
        averageBootstrapTimeMs: coordinatorSink?.averageBootstrapTimeMs ?? 0,
        ...options.getStatusHeartbeat(),
        lastSuccessfulPublishAtMs: runtime.lastPublishAt,
        lastStageRenderedAtMs: sink.lastStageRenderedMessageReceivedAtMs,
      },
      sourceLiveState: coordinator.sourceLiveState,
      runtime,
      authoritativeSession: buildOutputAuthoritativeSessionSnapshot({
        ...control,
        runsInHelperProcess: true,
      }),
      sinks: { [nativeOutputSink]: buildSinkDiagnostics(runtime) },
      nativePublisher: { ...nativePublisher },
      programDelivery: { ...options.getProgramDeliveryStatus() },
    };
  }

  return {
    getControlStatus,
    getDiagnostics,
    getStatus() {
      const control = getControlStatus();
      return { ...control, diagnostics: getDiagnostics(control) };
    },
  };
}
