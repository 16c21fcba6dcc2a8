import {
  type CompleteAudioFeatureModel,
  createRendererFeatureFrame,
  hasFeatureFrameRenderAuthority,
  REVISION_KEYS,
  type RendererFeatureFrame,
} from '#engine';
import type { AudioFeatureRuntimeStatus } from '../../audio/audioFeatureRuntimeStatus';
import type { EngineDiagnostics, RuntimeDiagnostics } from '../diagnostics/runtimeDiagnostics';
import type { FeatureSource } from '../runtime/featureSource';
import { recordStageTiming, timeStage } from './stageTiming';

/** What a feature source says of itself; a mirror of another page says less than the analysis itself. */
export type FeatureSourceStatus = Partial<AudioFeatureRuntimeStatus>;

/** Why the newest model may be drawn, or why not. */
type FrameSemanticSource =
  | 'feature-model'
  | 'invalid-feature-model'
  | 'feature-model-unavailable'
  | 'source-authority-revoked'
  | 'stale-source-model-rejected';

interface FeatureAdmission {
  readonly featureFrame: RendererFeatureFrame | null;
  readonly source: FrameSemanticSource;
}

interface FeatureView {
  readonly featureFrame: RendererFeatureFrame | null;
  readonly effectiveFrame: RendererFeatureFrame | null;
}

type FeatureRuntime = Pick<FeatureSource, 'readLatestFeatureModel' | 'getStatus'>;
type CreateFeatureView = (model: CompleteAudioFeatureModel) => RendererFeatureFrame | null;
type ViewDiagnostics = Pick<RuntimeDiagnostics, 'engine' | 'modalFreshness' | 'perfBreakdown'>;

const UNAVAILABLE = (source: FrameSemanticSource): FeatureAdmission => ({ featureFrame: null, source });

/** Decides whether a model still belongs to what its source is doing now. */
function admitRendererFeatureModel({
  model,
  status,
  createFeatureView = createRendererFeatureFrame,
}: {
  model: CompleteAudioFeatureModel | null;
  status: FeatureSourceStatus | null;
  createFeatureView?: CreateFeatureView;
}): FeatureAdmission {
  if (status?.renderAuthorityRevoked || status?.revoked) return UNAVAILABLE('source-authority-revoked');
  if (!model) return UNAVAILABLE('feature-model-unavailable');
  const isStale = REVISION_KEYS.some(
    (key) => Number.isSafeInteger(status?.[key]) && status![key] !== model.observation?.[key],
  );
  if (isStale) return UNAVAILABLE('stale-source-model-rejected');
  try {
    const featureFrame = createFeatureView(model);
    if (hasFeatureFrameRenderAuthority(featureFrame)) return { featureFrame, source: 'feature-model' };
  } catch {
    // An invalid model is no reason to stop the frame: it is told in the diagnostics.
  }
  return UNAVAILABLE('invalid-feature-model');
}

const COPIED_STATUS_FIELDS = [
  ...REVISION_KEYS,
  'state',
  'reason',
  'phase',
  'latestAcceptedFrameId',
  'latestObservationTimeSeconds',
  'latestObservationAgeMs',
  'latestObservationStale',
  'sourceBootstrapCount',
  'workerProcessingMs',
  'rejectedPacketCount',
  'queueDepth',
  'staleAcknowledgementCount',
  'naturalRingdownActive',
  'renderAuthorityRevoked',
] as const satisfies readonly (keyof EngineDiagnostics)[];

function copyEngineStatus(engine: EngineDiagnostics, status: FeatureSourceStatus | null): void {
  const given = (status ?? {}) as Partial<EngineDiagnostics>;
  const target = engine as unknown as Record<string, unknown>;
  for (const field of COPIED_STATUS_FIELDS) target[field] = given[field] ?? null;
}

function recordSemanticSource({ modalFreshness }: ViewDiagnostics, source: FrameSemanticSource): void {
  modalFreshness.frameSemanticSource = source;
  modalFreshness.frameSemanticFresh = source === 'feature-model';
  modalFreshness.frameSemanticReused = false;
}

function resolveRendererFeatureView(
  {
    featureRuntime,
    runtimeDiagnostics,
  }: { featureRuntime: FeatureRuntime | null; runtimeDiagnostics: ViewDiagnostics },
  {
    createFeatureView,
    candidateFeatureModel,
    featureRuntimeStatus = (featureRuntime?.getStatus?.() as FeatureSourceStatus) ?? null,
    onFrameSemanticSource,
  }: {
    createFeatureView?: CreateFeatureView;
    candidateFeatureModel?: CompleteAudioFeatureModel | null;
    featureRuntimeStatus?: FeatureSourceStatus | null;
    onFrameSemanticSource?: (source: FrameSemanticSource) => void;
  } = {},
): FeatureView {
  const model =
    candidateFeatureModel === undefined
      ? timeStage(
          runtimeDiagnostics,
          'readFeatureModelMs',
          () => featureRuntime?.readLatestFeatureModel() ?? null,
        )
      : candidateFeatureModel;
  const startedAtMs = performance.now();
  const { featureFrame, source } = admitRendererFeatureModel({
    model,
    status: featureRuntimeStatus,
    createFeatureView,
  });
  if (source === 'feature-model' || source === 'invalid-feature-model') {
    recordStageTiming(runtimeDiagnostics, 'createRendererFeatureViewMs', performance.now() - startedAtMs);
  }
  copyEngineStatus(runtimeDiagnostics.engine, featureRuntimeStatus);
  const isOrdinary = source === 'feature-model' || source === 'feature-model-unavailable';
  runtimeDiagnostics.engine.rejectedModelReason = isOrdinary ? null : source;
  onFrameSemanticSource?.(source);
  recordSemanticSource(runtimeDiagnostics, source);
  return { featureFrame, effectiveFrame: featureFrame };
}

/** Two equal keys mean the same sound from the same source with the same rights. */
function buildFeatureViewKey(
  model: CompleteAudioFeatureModel | null,
  status: FeatureSourceStatus | null,
): string {
  const observation = model?.observation;
  return JSON.stringify([
    ...REVISION_KEYS.map((key) => observation?.[key] ?? null),
    observation?.frameId ?? null,
    observation?.endSample ?? null,
    observation?.sourcePhase ?? null,
    ...REVISION_KEYS.map((key) => status?.[key] ?? null),
    status?.renderAuthorityRevoked === true,
    status?.revoked === true,
  ]);
}

/** Resolves the view of every frame, and builds a new one only when the sound has moved on. */
export function createFeatureViewResolver() {
  let lastKey: string | null = null;
  let lastSource: FrameSemanticSource = 'feature-model-unavailable';
  let lastView: FeatureView | null = null;

  return {
    resolve(
      {
        featureRuntime,
        runtimeDiagnostics,
      }: { featureRuntime: FeatureRuntime | null; runtimeDiagnostics: ViewDiagnostics },
      options: { createFeatureView?: CreateFeatureView } = {},
    ): FeatureView {
      const status = (featureRuntime?.getStatus?.() as FeatureSourceStatus | undefined) ?? null;
      const model = timeStage(
        runtimeDiagnostics,
        'readFeatureModelMs',
        () => featureRuntime?.readLatestFeatureModel() ?? null,
      );
      const key = buildFeatureViewKey(model, status);
      if (lastView && key === lastKey) {
        if (status) copyEngineStatus(runtimeDiagnostics.engine, status);
        recordSemanticSource(runtimeDiagnostics, lastSource);
        return lastView;
      }
      lastView = resolveRendererFeatureView(
        { featureRuntime, runtimeDiagnostics },
        {
          ...options,
          candidateFeatureModel: model,
          featureRuntimeStatus: status,
          onFrameSemanticSource: (source) => {
            lastSource = source;
          },
        },
      );
      lastKey = key;
      return lastView;
    },
  };
}
