import type { CameraIntent, CompleteAudioFeatureModel, ControlValues, RenderQualityProfile } from '#engine';
import type { FrameSize } from '../output/frameSize';
import type { OutputAuthorityMode, RuntimeAuthorityHost } from '../output/outputAuthority';
import type { OutputResolutionPresetKey } from '../output/outputResolution';
import type { OutputSink } from '../output/outputStageAddress';
import type { RequestedLiveSelection } from './liveSelection';

/** "stage-ready": a stage page has a line, and asks for a session. */
interface StageReady {
  readonly sink: OutputSink;
}

/** "stage-bootstrap": opens a session of one stage page. Whatever names another one is dropped on both sides. */
export interface StageBootstrap extends StageReady {
  readonly sinkSessionId: string;
}

/**
 * "output-authoritative-bootstrap": the whole show at one moment. Commands change it from there; those that were sent
 * before it are void.
 */
export interface OutputAuthoritativeBootstrap {
  readonly authorityMode: OutputAuthorityMode;
  readonly performerActive: boolean;
  /** As the output status names it. */
  readonly renderMode: string;
  readonly viewSurfaceKind: 'local-render' | 'preview';
  readonly runtimeAuthorityHost: RuntimeAuthorityHost;
  readonly resolvedRenderProfile: RenderQualityProfile | null;
  readonly config: {
    readonly resolutionPreset: OutputResolutionPresetKey | null;
    readonly frameSize: FrameSize | null;
    readonly resolvedRenderProfile: RenderQualityProfile | null;
  };
  readonly sinkSessionId: string | null;
  readonly controls: Partial<ControlValues>;
  readonly visualizationMethod: string | null;
  readonly backgroundColor: string | null;
  readonly cameraIntent: CameraIntent;
  readonly liveInput: {
    readonly desiredActive: boolean;
    readonly requestedLiveInputSelection: RequestedLiveSelection | null;
  };
  /** Sent again rather than built anew: a stage that has applied one keeps what it shows. */
  readonly replay?: boolean;
  readonly sink?: OutputSink;
}

/** "output-authoritative-telemetry": the stage renderer's figures. An update of these alone leaves the audit out. */
export interface StageTelemetryReport {
  readonly sinkSessionId: string | null;
  readonly performanceHudSnapshot: Readonly<Record<string, unknown>> | null;
  readonly auditSnapshot?: unknown;
  readonly auditEnabled?: boolean;
  readonly sink?: OutputSink;
}

/**
 * "stage-rendered": one finished frame of the stage, as its renderer receipted it, with the request for it and what it
 * was the first to show.
 */
export interface StageRenderedReport {
  readonly sinkSessionId: string | null;
  readonly frameSequence: number | null;
  readonly qualityPreset: string | null;
  readonly renderRequestedAtMs: number | null;
  readonly renderRequestReason: string | null;
  readonly coalescedRequestCount: number;
  readonly renderCompletedAtMs: number | null;
  readonly liveToggleRequestId: number | null;
  readonly liveToggleDesiredActive: boolean | null;
  readonly renderedControlsRequestId: number | null;
  readonly sink?: OutputSink;
}

/** "acoustic-model-subscription": whether the main window wants a session's feature models. */
export interface AcousticModelSubscription {
  readonly sinkSessionId: string;
  readonly subscriptionId: string;
  readonly enabled: boolean;
}

/** Tells apart the streams of feature models that a stage has opened. */
export interface AcousticStreamIdentity {
  readonly sinkSessionId: string;
  readonly subscriptionId: string;
  readonly streamGeneration: number;
  readonly bootstrapEpoch: number;
}

/** What the stage's sound was doing when a model was published. */
export interface AcousticSourceStatus {
  readonly isPlaying: boolean;
  readonly isPlaybackPaused: boolean;
  readonly isLiveInputActive: boolean;
}

/** "acoustic-model-event": one numbered message of a stream. */
export type AcousticStreamMessage = AcousticStreamIdentity & {
  readonly sequence: number;
  readonly sink?: OutputSink;
} & (
    | { readonly kind: 'opened' }
    | {
        readonly kind: 'model';
        readonly model: CompleteAudioFeatureModel;
        readonly sourceStatus: AcousticSourceStatus;
      }
    /** All sources before this generation are void. */
    | { readonly kind: 'revoked'; readonly sourceGeneration: number; readonly reason: string }
    | { readonly kind: 'closed'; readonly reason: string }
  );

/** "acoustic-model-ack" */
export interface AcousticModelAck extends AcousticStreamIdentity {
  readonly sequence: number;
}
