import type { PerformanceProfile } from '#engine';
import type { AuthoritativeSessionSnapshot } from './authoritativeSession';
import type { DirectDisplayConfig } from './directDisplay';
import type { FrameSize } from './frameSize';
import type { OutputOrchestrationPhase } from './orchestrationPhase';
import type { AuthoritativeSessionMode, OutputAuthorityMode, RuntimeAuthorityHost } from './outputAuthority';
import type { OutputConfigReceipt } from './outputConfigIdentity';
import type { OutputResolutionPresetKey } from './outputResolution';
import type { OutputSink } from './outputStageAddress';
import type { ProgramOutputSelection, TransportSink } from './programOutputSelection';
import type { StructureExportConfig } from './structureExportSettings';

type Diagnostics = Readonly<Record<string, unknown>>;

/** What came of the stream of modal structure. */
export interface StructureExportStatus extends Diagnostics {
  readonly config?: StructureExportConfig;
  readonly state?: string;
  readonly sentTopologyBatchCount?: number;
  readonly sentStateBatchCount?: number;
  readonly droppedSampleCount?: number;
  readonly rejectedSampleCount?: number;
}

/** How the program fares on the display that was chosen for it. */
export interface DisplayOutputStatus {
  readonly config: DirectDisplayConfig;
  readonly phase: string;
  readonly activeDisplayId?: number | null;
  readonly displayName?: string | null;
  readonly drawablePixelSize?: FrameSize | null;
  readonly error: { readonly code: string; readonly message: string; readonly recoverable: boolean } | null;
}

/** The main process's view of the output helper: whether it should run, and whether it does. */
export interface HelperDemand {
  readonly wanted: boolean;
  readonly actual: boolean;
  readonly actualPid: number | null;
  /** False while it runs and yet says nothing, however often it is asked. */
  readonly answers: boolean;
  readonly phase: string;
  readonly generation: number;
  readonly lastTransitionAt: number | null;
}

/** Whether the sound that the output shows is live, as the coordinator last heard. */
export interface SourceLiveState {
  readonly isLive: boolean;
  readonly isPlaying: boolean;
  readonly playbackSessionId?: null;
  readonly clockMode: string | null;
  readonly frameSequence: number | null;
}

/** What each part of the output reports about itself. Pages read these through normalisers only. */
export interface OutputDiagnostics {
  /** The running stage and its publisher. */
  readonly runtime?:
    | (Diagnostics & {
        readonly orchestrationPhase?: OutputOrchestrationPhase | null;
        readonly configuration?: OutputConfigReceipt | null;
      })
    | null;
  readonly transport?: Diagnostics | null;
  readonly statusMirror?: Diagnostics | null;
  readonly sinks?: Readonly<Partial<Record<OutputSink, Diagnostics | null>>> | null;
  readonly nativePublisher?: Diagnostics | null;
  readonly authoritativeSession?: AuthoritativeSessionSnapshot | null;
  readonly sourceLiveState?: SourceLiveState | null;
  readonly programDelivery?: Diagnostics | null;
  readonly previewReceiver?: Diagnostics | null;
  readonly programMonitor?: Diagnostics | null;
  readonly coordinator?:
    | (Diagnostics & { readonly configuredAuthorityMode?: OutputAuthorityMode | null })
    | null;
  readonly helperDemand?: HelperDemand | null;
  readonly operatorTopology?: Diagnostics | null;
}

/**
 * How the program output fares, as every window hears it. Several writers put it together, and each may still be
 * missing: absent means that nobody has said it yet.
 */
export interface OutputStatus {
  readonly sessionKind?: string | null;
  readonly transportKind?: string | null;
  readonly pathKind?: string | null;
  readonly fallbackActive?: boolean;
  readonly failureReason?: string | null;
  readonly transport?: TransportSink | (string & {}) | null;
  readonly supported?: boolean;
  readonly performSupported?: boolean;
  readonly performUnavailableReason?: string | null;
  readonly enabledSinks?: readonly OutputSink[];
  readonly previewEnabled?: boolean;
  readonly resolutionPreset?: OutputResolutionPresetKey;
  readonly qualityPreset?: PerformanceProfile;
  readonly customTargetFps?: number;
  readonly structureExport?: StructureExportStatus | StructureExportConfig | null;
  readonly directDisplay?: DisplayOutputStatus | DirectDisplayConfig | null;
  readonly authoritativeSessionMode?: AuthoritativeSessionMode;
  readonly externalHelperSessionRequested?: boolean;
  readonly transportOutputConfigured?: boolean;
  readonly programOutputConfigured?: boolean;
  /** The program is on the display that was chosen, or other programs get it. */
  readonly programOutputActive?: boolean;
  /** Whether the main window's renderer may drive an output. */
  readonly rendererEligible?: boolean;
  readonly runtimeAuthorityHost?: RuntimeAuthorityHost | null;
  readonly renderMode?: string | null;
  readonly runtimeActive?: boolean;
  readonly runtimeConnected?: boolean;
  readonly runtimeReady?: boolean;
  readonly runtimeBootstrapped?: boolean;
  readonly runtimePhase?: string | null;
  readonly publishActive?: boolean;
  readonly activeSinks?: readonly OutputSink[];
  readonly frameSize?: FrameSize | null;
  readonly serverName?: string | null;
  readonly serverDescriptionHandle?: unknown;
  readonly hasClients?: boolean | null;
  readonly error?: string | null;

  readonly helperRunning?: boolean;
  /** What the operator chose, as the main process knows it. */
  readonly programOutput?: ProgramOutputSelection;
  readonly diagnostics?: OutputDiagnostics;
}
