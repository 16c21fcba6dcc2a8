/*
 * Gathers one record of the frame being drawn out of sources that may each be missing. What the
 * feature frame and the runtime say directly goes first, the debug snapshot fills gaps, and null,
 * zero or false stands where nothing is known. Material figures come from the material probe
 * alone, all together or not at all. Nothing is kept between calls.
 */
import { hasFeatureFrameRenderAuthority, type RendererFeatureFrame } from '#engine';
import type { RaymarchDebugSnapshot } from '../runtime/raymarchDebugRecords';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';
import type { RenderProbeSnapshot } from './renderProbeRecords';
import { PLASMA_PROBE_METRICS, RENDER_PROBE_SCHEMA_VERSION } from './renderProbeRecords';
import type { RenderDiagnostics } from './runtimeDiagnostics';

/** As much of a raymarch runtime as diagnostics look at; any of it may be missing. */
export type ObservedRuntimeState = Partial<
  Pick<
    RaymarchRuntimeState,
    | 'fieldSource'
    | 'fieldCache'
    | 'lastBakedFeatureFrame'
    | 'cymaticObserverBakeResult'
    | 'observationDiscontinuity'
    | 'presentationFailure'
    | 'preparationCompileCount'
    | 'debugSnapshot'
  >
> & {
  /**
   * Reduced to its visible flag, so that a plain object can stand for the mesh.
   */
  readonly volumeMesh?: { readonly visible: boolean };
  readonly idleOverlay?: { readonly visible: boolean };
  readonly uniforms?: Pick<RaymarchRuntimeState['uniforms'], 'uSpectralPresentationEnabled'>;
};

/**
 * Callable without arguments: the result then has a null time, unavailable material and zero
 * counts.
 */
export function buildRenderProbeSnapshot({
  renderDiagnostics,
  debugSnapshot,
  runtimeState,
  featureFrame,
  nowMs,
}: {
  renderDiagnostics?: Partial<Pick<RenderDiagnostics, 'materialProbe' | 'bloomEnabled'>> | null;
  debugSnapshot?: Partial<RaymarchDebugSnapshot> | null;
  runtimeState?: ObservedRuntimeState | null;
  featureFrame?: RendererFeatureFrame | null;
  nowMs?: number;
} = {}): RenderProbeSnapshot {
  const probe = renderDiagnostics?.materialProbe;
  // One missing or non-finite metric makes the whole probe unavailable: with six good numbers and
  // one NaN, all seven are reported as null.
  const available =
    probe?.available === true && PLASMA_PROBE_METRICS.every((metric) => Number.isFinite(probe[metric]));
  // A feature frame decides this alone: if it lacks authority, a debug snapshot that claims it
  // changes nothing.
  const renderAuthority = featureFrame
    ? hasFeatureFrameRenderAuthority(featureFrame)
    : debugSnapshot?.renderAuthority === true;
  // Only null or undefined passes on to the next source, so a mesh with visible false counts as
  // hidden even if the snapshot says true.
  const volumeVisible = runtimeState?.volumeMesh?.visible ?? debugSnapshot?.volumeVisible ?? false;
  // One read serves both counts below, so they come from the same answer.
  const field = runtimeState?.fieldSource?.read();
  const observation = featureFrame?.observation;
  // The same rule holds for the counts: a live compile count of 0 wins over a 5 in the debug
  // snapshot.
  return {
    schemaVersion: RENDER_PROBE_SCHEMA_VERSION,
    capturedAtMs: Number.isFinite(nowMs) ? nowMs! : null,
    health: {
      available,
      activeCandidate: renderAuthority && volumeVisible,
      status: available ? 'available' : 'unavailable',
      unavailableReason: available ? null : 'material-readback-unavailable',
    },
    state: {
      renderAuthority,
      sourcePhase: observation?.sourcePhase ?? debugSnapshot?.sourcePhase ?? null,
      familyCount: featureFrame?.topology.familyCount ?? debugSnapshot?.familyCount ?? 0,
      shellCount: featureFrame?.topology.shellCount ?? debugSnapshot?.shellCount ?? 0,
      normalizationEnergy: observation?.normalizationEnergy ?? debugSnapshot?.normalizationEnergy ?? null,
      latestAcceptedEndSample: observation?.endSample ?? debugSnapshot?.latestAcceptedEndSample ?? null,
      observerConsumedEndSample:
        runtimeState?.lastBakedFeatureFrame?.observation.endSample ??
        debugSnapshot?.observationEndSample ??
        null,
      basisCompileCount: field?.basisCompileCount ?? debugSnapshot?.basisCompileCount ?? 0,
      observationUploadCount: field?.observationUploadCount ?? debugSnapshot?.observationUploadCount ?? 0,
      presentationFailure: runtimeState?.presentationFailure ?? debugSnapshot?.presentationFailure ?? null,
    },
    material: Object.fromEntries(
      PLASMA_PROBE_METRICS.map((metric) => [metric, available ? (probe[metric] as number) : null]),
    ) as RenderProbeSnapshot['material'],
    visual: {
      volumeVisible,
      idleOverlayVisible: runtimeState?.idleOverlay?.visible ?? debugSnapshot?.idleOverlayVisible ?? false,
      bloomEnabled: renderDiagnostics?.bloomEnabled === true,
      screenshotMetricSource: null,
    },
  };
}
