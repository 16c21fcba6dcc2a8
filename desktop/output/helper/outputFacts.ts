import {
  createDefaultOutputConfig,
  isProgramOutputConfigured,
  isTransportOutputConfigured,
  type OutputConfig,
  type ReportedAuthoritativeStatus,
} from '#shared';
import type { HostedCoordinatorDiagnostics } from './hosting/coordinatorHost';
import type { StageReport } from './hosting/stageSync';
import { resolveCurrentAuthoritativeStatus } from './program/programDelivery';
import { createSinkDeliveryState, type SinkDeliveryState } from './program/sinkDeliveryState';
import { createStageSurfaceState, type StageSurfaceState } from './surfaces/stageSurfaceState';

/** What the output as a whole knows. It may change at any time: whoever reads any of it does so at the moment of use. */
export interface OutputFacts {
  readonly stage: StageSurfaceState;
  readonly nativeSinkState: SinkDeliveryState;
  /** The newest configuration that was taken, applied or not. */
  getConfig(): Readonly<OutputConfig>;
  setConfig(config: Readonly<OutputConfig>): void;
  isTransportConfigured(): boolean;
  isProgramOutputConfigured(): boolean;
  /** Why there is no stage, or what is wrong with it. Whoever notices says so, and the next finished frame ends it. */
  getNativeOutputError(): string | null;
  setNativeOutputError(error: string | null): void;
  getCoordinatorDiagnostics(): HostedCoordinatorDiagnostics;
  setCoordinatorDiagnostics(diagnostics: HostedCoordinatorDiagnostics): void;
  isSourceLive(): boolean;
  /** What the stage says of its present session; null while it has said nothing. */
  getCurrentStageStatus(): ReportedAuthoritativeStatus | null;
  setStageReport(report: StageReport): void;
}

export function createOutputFacts(): OutputFacts {
  const stage = createStageSurfaceState();
  const nativeSinkState = createSinkDeliveryState();
  let config: Readonly<OutputConfig> = createDefaultOutputConfig();
  let nativeOutputError: string | null = null;
  let coordinatorDiagnostics: HostedCoordinatorDiagnostics;
  let stageReport: StageReport | null = null;

  return {
    stage,
    nativeSinkState,
    getConfig: () => config,
    setConfig(next) {
      config = next;
    },
    isTransportConfigured: () => isTransportOutputConfigured(config),
    isProgramOutputConfigured: () => isProgramOutputConfigured(config),
    getNativeOutputError: () => nativeOutputError,
    setNativeOutputError(error) {
      nativeOutputError = error;
    },
    getCoordinatorDiagnostics: () => coordinatorDiagnostics,
    setCoordinatorDiagnostics(diagnostics) {
      coordinatorDiagnostics = diagnostics;
    },
    isSourceLive: () => stageReport?.isSourceLive ?? false,
    getCurrentStageStatus: () =>
      resolveCurrentAuthoritativeStatus(stageReport?.authoritativeStatus ?? null, nativeSinkState.sessionId),
    setStageReport(report) {
      stageReport = report;
    },
  };
}
