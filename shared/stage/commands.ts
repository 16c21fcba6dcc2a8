import type { CameraIntent, ControlValues, RenderQualityProfile } from '#engine';
import type { OutputConfig } from '../output/outputConfig';
import type { OutputSink } from '../output/outputStageAddress';
import type { RequestedLiveSelection } from './liveSelection';

/** What a command is about. Requests are numbered, queued and settled by domain. */
export const AUTHORITATIVE_COMMAND_DOMAINS = Object.freeze({
  liveInputToggle: 'liveInputToggle',
  device: 'device',
  analysisSettings: 'analysisSettings',
  liveInputSettings: 'liveInputSettings',
  controls: 'controls',
  camera: 'camera',
  outputConfig: 'outputConfig',
} as const);
export type AuthoritativeCommandDomain = keyof typeof AUTHORITATIVE_COMMAND_DOMAINS;

export const CAMERA_APPLY_STATE_COMMAND = 'camera:apply-state';

/** How the browser is to treat a live input before anything hears it. */
interface LiveInputSettings {
  readonly echoCancellation: boolean;
  readonly noiseSuppression: boolean;
  readonly autoGainControl: boolean;
}

export function readLiveInputSettings(
  controls: { readonly [Flag in keyof LiveInputSettings]?: unknown } | null | undefined,
): LiveInputSettings {
  return {
    echoCancellation: Boolean(controls?.echoCancellation),
    noiseSuppression: Boolean(controls?.noiseSuppression),
    autoGainControl: Boolean(controls?.autoGainControl),
  };
}

/** How the analysis is to hear a live input. */
export interface LiveInputAnalysisSettings {
  readonly analysisClass: string;
  readonly acousticIntent: string;
}

export interface ControlsCommandPayload {
  readonly controls: Partial<ControlValues>;
  readonly visualizationMethod: string | null;
  readonly backgroundColor: string | null;
}

export interface CameraCommandPayload {
  readonly cameraIntent: CameraIntent;
  /** Only false when given: the camera moves there instead of cutting. */
  readonly cameraCut?: false;
  /** Only true when given: a pose in passing, as during a drag, which is never sent again. */
  readonly transient?: true;
}

/** The output's settings, as far as the stage goes by them. */
export type StageOutputConfig = Pick<OutputConfig, 'previewEnabled' | 'qualityPreset' | 'customTargetFps'> & {
  readonly enabledSinks: readonly OutputSink[];
  readonly resolutionPreset: OutputConfig['resolutionPreset'] | null;
  readonly resolvedRenderProfile: RenderQualityProfile | null;
};

/** What the main window may tell the stage to do, and what each command carries. */
export interface AuthoritativeCommandPayloads {
  'controls:structural-sync': ControlsCommandPayload;
  'controls:live-sync': ControlsCommandPayload;
  'controls:sync': ControlsCommandPayload;
  'camera:apply-state': CameraCommandPayload;
  'output-config:sync': { readonly config: Partial<StageOutputConfig> };
  'live-input:start': {
    readonly desiredActive: true;
    /** The show was live already, on a stage or over a line that is gone. */
    readonly isContinued?: boolean;
    readonly requestedLiveInputSelection: RequestedLiveSelection | null;
    readonly liveInputSettings: LiveInputSettings;
  };
  'live-input:stop': { readonly desiredActive: false };
  'live-input:set-device': { readonly requestedLiveInputSelection: RequestedLiveSelection | null };
  'live-input:update-analysis-settings': { readonly liveInputAnalysisSettings: LiveInputAnalysisSettings };
  'live-input:update-settings': { readonly liveInputSettings: LiveInputSettings };
}
export type AuthoritativeCommandType = keyof AuthoritativeCommandPayloads;

/** One command on its way to the stage. Its outcome is told by the stage's status alone. */
export type OutputAuthoritativeCommand<Type extends AuthoritativeCommandType = AuthoritativeCommandType> = {
  readonly [Each in Type]: {
    readonly commandType: Each;
    readonly domain: AuthoritativeCommandDomain | null;
    /** Rises within a domain, across page loads too. */
    readonly requestId: number | null;
    readonly payload: AuthoritativeCommandPayloads[Each];
    /** Added by the coordinator: the stage applies each id once, and no command without one. */
    readonly commandId?: string;
    /** Added by the coordinator: an earlier page, or this one over an earlier line, may have had it before. */
    readonly replay?: boolean;
    readonly sink?: OutputSink;
    readonly sinkSessionId?: string;
  };
}[Type];
