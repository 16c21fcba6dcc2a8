/*
 * Updates the render section of a diagnostics record in place from the live runtime state and the
 * debug snapshot, then builds a probe snapshot from the updated section and stores it there as
 * well. Where both sources carry a value, the runtime state wins, then the debug snapshot, then a
 * blank such as 0, false or null.
 */
import type { RaymarchDebugSnapshot } from '../runtime/raymarchDebugRecords';
import { RENDER_PROBE_SCHEMA_VERSION } from './renderProbeRecords';
import { buildRenderProbeSnapshot, type ObservedRuntimeState } from './renderProbeSnapshot';
import type { RuntimeDiagnostics } from './runtimeDiagnostics';

/** Takes what the raymarch runtime has just done into the render section of its surface's diagnostics. */
export function mergeRenderDiagnostics<T extends Partial<Pick<RuntimeDiagnostics, 'render'>>>(
  diagnostics: T,
  debugSnapshot: Partial<RaymarchDebugSnapshot> | null | undefined,
  runtimeState: ObservedRuntimeState | null = null,
): T {
  const { render } = diagnostics;
  // Without a render section there is nothing to fill, and the record goes back untouched.
  if (!render) return diagnostics;
  // Read once, so that the counts below all come from the same reading.
  const field = runtimeState?.fieldSource?.read();
  const observer = runtimeState?.fieldCache?.getObserverState() ?? debugSnapshot?.observer;
  const bake = runtimeState?.cymaticObserverBakeResult;
  // Assigning into the existing object keeps references to it valid and leaves its other fields
  // alone. The ?? chains fall through on null and undefined only, so a real 0 or false is kept: a
  // hidden mesh reports false even if the debug snapshot says visible. Comparing with true turns a
  // missing flag into false.
  Object.assign(render, {
    renderAuthority: debugSnapshot?.renderAuthority === true,
    materialOutputVisible: runtimeState?.volumeMesh?.visible ?? debugSnapshot?.volumeVisible ?? false,
    uploadedFamilyCount: field?.topology?.familyCount ?? 0,
    uploadedShellCount: field?.topology?.shellCount ?? 0,
    basisCompileCount: field?.basisCompileCount ?? debugSnapshot?.basisCompileCount ?? 0,
    observationUploadCount: field?.observationUploadCount ?? debugSnapshot?.observationUploadCount ?? 0,
    derivedTextureBytes: field?.textureBytes ?? debugSnapshot?.derivedTextureBytes ?? 0,
    latestAcceptedEndSample: debugSnapshot?.latestAcceptedEndSample ?? null,
    observerConsumedEndSample:
      runtimeState?.lastBakedFeatureFrame?.observation.endSample ??
      debugSnapshot?.observationEndSample ??
      null,
    observerBakeExecuted: bake?.baked === true,
    observerAdvanced: bake?.advanced === true,
    observerStepCount: bake?.stepCount ?? 0,
    observerStepIndex: observer?.stepIndex ?? null,
    observerHasHistory: observer?.hasHistory === true,
    observationHistory: debugSnapshot?.observationHistory ?? null,
    observationDiscontinuity:
      runtimeState?.observationDiscontinuity ?? debugSnapshot?.observationDiscontinuity ?? null,
    presentationFailure: runtimeState?.presentationFailure ?? debugSnapshot?.presentationFailure ?? null,
    presentationReady: debugSnapshot?.presentationReady === true,
    preparationPending: debugSnapshot?.preparationPending === true,
    preparationError: debugSnapshot?.preparationError ?? null,
    spectralPresentationEnabled: (runtimeState?.uniforms?.uSpectralPresentationEnabled.value ?? 0) > 0,
    renderProbeSchemaVersion: RENDER_PROBE_SCHEMA_VERSION,
  } satisfies Partial<typeof render>);
  // Has to follow the assignment above, because the builder is handed this same render object and
  // should find the new values in it.
  render.renderProbeSnapshot = buildRenderProbeSnapshot({
    renderDiagnostics: render,
    debugSnapshot,
    runtimeState,
  });
  return diagnostics;
}
