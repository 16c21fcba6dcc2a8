/*
 * Turns an output status and the window's own state into what the performer's interface reads:
 * perform support, preview state, session health, descriptors, a decorated status and display
 * figures. The projection builds the preview state and descriptors first, because the decorated
 * status contains them, and then takes the display figures from that decorated status.
 * mergeDecoratedOutputStatus later carries such additions from an earlier decorated status onto a
 * newly received raw one.
 */
import type { AudioFeatureAuthorityRole, RenderQualityProfile } from '#engine';
import {
  hasTransportOutput,
  normalizeStageRuntimeStatus,
  normalizeStatusText,
  OUTPUT_AUTHORITY_MODES,
  type OutputAuthorityMode,
  type OutputStatus,
  type RuntimeAuthorityHost,
  readAuthoritativeStageRuntimeStatus,
  readEnabledOutputSinks,
  readOutputSinkStatuses,
  type StageRuntimeStatus,
} from '#shared';
import { rememberLast } from '../../page/rememberLast';
import { type AppMode, resolvePerformSupport } from './performSupport';
import { resolveAuthoritativeSessionHealth } from './sessionHealth';
import { mapStageTelemetryToHudMetrics } from './stageHudMetrics';

/** Who draws what the main window shows of a show. A status names the ways of the real outputs beside these. */
const OUTPUT_RENDER_MODES = Object.freeze({
  localPresented: 'local-presented',
  previewPresented: 'preview-presented',
} as const);

const VIEW_SURFACE_KINDS = Object.freeze({ localRender: 'local-render', preview: 'preview' } as const);
/**
 * The union of the values above, derived from them so that the two can't drift apart.
 */
type ViewSurfaceKind = (typeof VIEW_SURFACE_KINDS)[keyof typeof VIEW_SURFACE_KINDS];

/** Who leads the show, and from where. */
export interface OutputRuntimeDescriptors {
  readonly authorityMode: OutputAuthorityMode;
  /**
   * Stays 'none' in the projection unless the status requests an external helper session.
   */
  readonly stageSyncDriver: string;
  readonly viewSurfaceKind: ViewSurfaceKind;
  readonly runtimeAuthorityHost: RuntimeAuthorityHost;
}

function buildOutputRuntimeDescriptors({
  authorityMode = OUTPUT_AUTHORITY_MODES.localPresented,
  renderMode = OUTPUT_RENDER_MODES.localPresented,
  performerActive = false,
  stageSyncDriverKind = 'none',
  runtimeAuthorityHost = 'main-window',
}: {
  authorityMode?: OutputAuthorityMode;
  renderMode?: string;
  performerActive?: boolean;
  stageSyncDriverKind?: string;
  runtimeAuthorityHost?: RuntimeAuthorityHost;
}): OutputRuntimeDescriptors {
  // A preview surface needs both an active performer and the render mode 'preview-presented'. In
  // any other mode the surface is 'local-render', even during a show.
  const isPreview = performerActive && renderMode === OUTPUT_RENDER_MODES.previewPresented;
  return {
    authorityMode,
    stageSyncDriver: stageSyncDriverKind,
    viewSurfaceKind: isPreview ? VIEW_SURFACE_KINDS.preview : VIEW_SURFACE_KINDS.localRender,
    runtimeAuthorityHost,
  };
}

interface PreviewInput {
  readonly performerActive?: boolean;
  readonly previewEnabled?: boolean;
  readonly operatorPreviewExternalFrameReady?: boolean;
  readonly resolvedRenderProfile?: RenderQualityProfile | null;
  readonly audioFeatureAuthorityRole?: AudioFeatureAuthorityRole;
  readonly renderMode?: string;
  readonly previewCanvasId?: string | null;
  readonly runtimePhase?: string | null;
  readonly runtimeUnhealthy?: boolean;
  readonly stallClassification?: string | null;
}

/** The operator's own preview of the show: it is drawn here, so it is there whenever it is wanted. */
function buildOperatorPreviewState({
  performerActive = false,
  previewEnabled = true,
  operatorPreviewExternalFrameReady = false,
  resolvedRenderProfile = null,
  audioFeatureAuthorityRole = 'local-producer',
  renderMode = OUTPUT_RENDER_MODES.localPresented,
  previewCanvasId = null,
  runtimePhase = null,
  runtimeUnhealthy = false,
  stallClassification = null,
}: PreviewInput) {
  // One value drives enabled, rendering, connected, healthy and the like, so these flags can't
  // contradict each other. The runtime fields are only passed along: an unhealthy runtime doesn't
  // make the preview itself unhealthy.
  const isActive = performerActive && previewEnabled;
  return {
    previewKind: isActive ? 'local-gpu' : 'none',
    enabled: isActive,
    requested: isActive,
    rendering: isActive,
    operatorPreviewExternalFrameReady,
    resolvedRenderProfile,
    startupFailed: false,
    recovering: false,
    failureReason: null,
    lastError: null,
    omitLocalScene: false,
    renderMode,
    audioFeatureAuthorityRole,
    featureEnabled: previewEnabled,
    supported: isActive,
    connected: isActive,
    canvasAttached: isActive,
    healthy: isActive,
    stale: false,
    runtimePhase,
    runtimeUnhealthy,
    stallClassification,
    canvasId: previewCanvasId,
  } as const;
}
/**
 * Inferred from the builder, so a field added there also reaches DecoratedOutputStatus without a
 * second declaration.
 */
type OperatorPreviewState = ReturnType<typeof buildOperatorPreviewState>;

/** What this window knows of the statuses it hears. */
export interface StatusMirrorDiagnostics {
  readonly statusReceivedSequence: number;
  readonly lastStatusReceivedAtMs: number | null;
}

/** The output status as the window's interface reads it: with what this window adds, and its records in order. */
export type DecoratedOutputStatus = OutputStatus &
  Partial<Omit<OutputRuntimeDescriptors, 'runtimeAuthorityHost'>> & {
    readonly runtime: StageRuntimeStatus | null;
    readonly sinks: ReturnType<typeof readOutputSinkStatuses>;
    readonly previewState: OperatorPreviewState;
  };

interface OutputStatusProjectionInput {
  readonly appMode: AppMode;
  readonly previewCanvasId: string | null;
  readonly rendererEligible: boolean;
  readonly status: OutputStatus | null;
  readonly statusMirrorDiagnostics: StatusMirrorDiagnostics;
  readonly authorityMode: OutputAuthorityMode;
  readonly performerActive: boolean;
  readonly audioFeatureAuthorityRole: AudioFeatureAuthorityRole;
  readonly operatorPreviewExternalFrameReady: boolean;
  readonly authoritativeResolvedRenderProfile: RenderQualityProfile | null;
  /**
   * Ignored while the status doesn't request an external helper session.
   */
  readonly outputAuthoritativeStageSyncDriverKind: string;
}

function decorateOutputStatus({
  status,
  runtimeDescriptors,
  previewState,
  statusMirrorDiagnostics,
  performerActive,
}: {
  status: OutputStatus | null;
  runtimeDescriptors: OutputRuntimeDescriptors;
  previewState: OperatorPreviewState;
  statusMirrorDiagnostics: StatusMirrorDiagnostics;
  performerActive: boolean;
}): DecoratedOutputStatus | null {
  // A null status stays null. The status is spread after the descriptors, so a descriptor field
  // that the status itself names wins over this window's value. The entries after both spreads
  // replace what the raw status had under those names, and the diagnostics are copied so that the
  // mirror figures don't end up in the caller's object.
  return (
    status && {
      ...runtimeDescriptors,
      ...status,
      enabledSinks: readEnabledOutputSinks(status),
      runtime: normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(status)),
      sinks: readOutputSinkStatuses(status),
      diagnostics: { ...status.diagnostics, statusMirror: { ...statusMirrorDiagnostics } },
      previewEnabled: performerActive,
      previewState,
    }
  );
}

/** All that follows from the output status for the performer's interface. What hasn't changed stays the same record. */
export function createOutputStatusProjection() {
  // The remembered builders are made for each projection and not once for the module, so two
  // projections don't displace each other's last results.
  const supportOf = rememberLast(resolvePerformSupport);
  const previewStateOf = rememberLast(buildOperatorPreviewState);
  const descriptorsOf = rememberLast(buildOutputRuntimeDescriptors);
  const decorate = rememberLast(decorateOutputStatus);
  // The status is wrapped in an object because the other remembered builders, too, take a single
  // object of inputs.
  const hudMetricsOf = rememberLast(({ status }: { status: OutputStatus | null }) =>
    selectAuthoritativeOutputHudMetrics(status),
  );

  return (input: OutputStatusProjectionInput) => {
    const { appMode, status, authorityMode, performerActive, rendererEligible } = input;
    const runtime = readAuthoritativeStageRuntimeStatus(status);
    // The strict comparison makes a missing status or a missing flag count as not requested.
    const externalHelperSessionRequested = status?.externalHelperSessionRequested === true;
    const renderMode = normalizeStatusText(status?.renderMode) ?? OUTPUT_RENDER_MODES.localPresented;
    // The performer flag serves for both inputs, so here the preview is on exactly while a
    // performer is active. The runtime's unhealthy mark needs a strict true, and a missing status
    // leaves the phase null.
    const previewState = previewStateOf({
      performerActive,
      previewEnabled: performerActive,
      operatorPreviewExternalFrameReady: input.operatorPreviewExternalFrameReady,
      resolvedRenderProfile: input.authoritativeResolvedRenderProfile,
      audioFeatureAuthorityRole: input.audioFeatureAuthorityRole,
      renderMode,
      previewCanvasId: input.previewCanvasId,
      runtimePhase: status?.runtimePhase ?? null,
      runtimeUnhealthy: runtime?.unhealthy === true,
      stallClassification: normalizeStatusText(runtime?.stallClassification),
    });
    // Render mode and host fall back to 'local-presented' and 'main-window', so the descriptors
    // are complete even before a status has come.
    const runtimeDescriptors = descriptorsOf({
      authorityMode,
      renderMode,
      performerActive,
      stageSyncDriverKind: externalHelperSessionRequested
        ? input.outputAuthoritativeStageSyncDriverKind
        : 'none',
      runtimeAuthorityHost: status?.runtimeAuthorityHost ?? 'main-window',
    });
    const { statusMirrorDiagnostics } = input;
    // Has to follow the preview state and the descriptors, since it embeds them. When those
    // builders return their earlier records, an unchanged status can also keep its earlier
    // decoration.
    const decoratedStatus = decorate({
      status,
      runtimeDescriptors,
      previewState,
      statusMirrorDiagnostics,
      performerActive,
    });
    // This outer object is new on every call; only the records inside it can be the same as last
    // time, so compare those and not the whole. Support and health are judged on the raw status.
    return {
      externalHelperSessionRequested,
      performSupport: supportOf({ rendererEligible, status, appMode }),
      previewState,
      authoritativeSessionHealth: resolveAuthoritativeSessionHealth({ appMode, performerActive, status }),
      runtimeDescriptors,
      decoratedStatus,
      authoritativeOutputHudMetrics: hudMetricsOf({ status: decoratedStatus }),
    };
  };
}

/**
 * Gives null unless the status has a transport output or requests a helper session. Even then the
 * mapper returns null while the runtime has no figures.
 */
function selectAuthoritativeOutputHudMetrics(status: OutputStatus | null) {
  if (!hasTransportOutput(status) && status?.externalHelperSessionRequested !== true) return null;
  return mapStageTelemetryToHudMetrics(readAuthoritativeStageRuntimeStatus(status));
}

/**
 * The top-level fields that mergeDecoratedOutputStatus carries over. The decorated enabledSinks,
 * runtime and sinks aren't among them: they are derived from a status, and old ones would cover
 * what a newer status says.
 */
const DECORATIONS = [
  'authorityMode',
  'stageSyncDriver',
  'viewSurfaceKind',
  'runtimeAuthorityHost',
  'renderMode',
  'previewEnabled',
  'previewState',
] as const;

/** Lays what this window added to an earlier status over one that has just come. */
export function mergeDecoratedOutputStatus(
  raw: OutputStatus | null = null,
  decorated: DecoratedOutputStatus | null = null,
): OutputStatus | null {
  // With only one of the two there is nothing to merge, so it is returned as it is; with neither
  // the result is null.
  if (!raw || !decorated) return raw ?? decorated;
  const { statusMirror, previewReceiver } = decorated.diagnostics ?? {};
  // Undefined entries are dropped before the spread, because { a: 1 } overlaid with { a: undefined
  // } would lose the 1. Null passes the filter and does overwrite the raw value.
  const isThere = ([, value]: readonly [string, unknown]) => value !== undefined;
  // For the listed fields the earlier decoration wins: a raw renderMode of 'local-presented' under
  // a decorated 'preview-presented' gives 'preview-presented'. The other fields, and the rest of
  // the diagnostics, come from the raw status.
  return {
    ...raw,
    ...Object.fromEntries(DECORATIONS.map((field) => [field, decorated[field]] as const).filter(isThere)),
    diagnostics: {
      ...raw.diagnostics,
      ...Object.fromEntries(Object.entries({ statusMirror, previewReceiver }).filter(isThere)),
    },
  };
}
