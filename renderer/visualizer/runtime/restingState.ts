/*
 * Supplies the starting values of a runtime state, to be spread in beside the scene objects and
 * GPU resources that a surface creates itself. With nothing ready or prepared, a tick shows the
 * logo or darkness until preparation is done.
 */
import { CYMATIC_OBSERVER_REFERENCE, RAYMARCH_DEFAULTS, REACTIVITY_DEFAULTS } from '#engine';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import { createIdleLogoMotionState, createSceneMotionState } from './sceneMotionState';

/** The part of a surface's state that owns nothing: no sound yet, nothing prepared, nothing turning. */
export function createRestingState() {
  // Built anew on each call, because the runtime writes nested objects such as
  // `observationMerging` in place; a shared constant would carry one surface's counts over into
  // another.
  return {
    presentationReady: false,
    preparation: null,
    preparedPresentationKey: null,
    presentationFailure: null,
    presentationRevision: 0,
    requestedBasis: null,
    basisRequestRevision: 0,
    preparationCompileCount: 0,
    observationTopology: null,
    observationHistory: null,
    latestFeatureFrame: null,
    uploadedFeatureFrame: null,
    lastBakedFeatureFrame: null,
    lastObserverResetToken: null,
    cymaticObserverBakeResult: null,
    observationMerging: { enabled: false, overtakenObservationCount: 0, mergedStepCount: 0 },
    reactivityTuning: { motionAmount: REACTIVITY_DEFAULTS.motionAmount },
    cymaticObserverTuning: { geometryExposureSeconds: CYMATIC_OBSERVER_REFERENCE.geometryExposureSeconds },
    baseDensityGain: RAYMARCH_DEFAULTS.densityGain,
    sceneMotion: createSceneMotionState(),
    idleLogoMotion: createIdleLogoMotionState(),
    responseEnvelope: 0,
    motionSignal: 0,
    bloomResponseSignal: 0,
    scaleSignal: 0,
    accentEnvelope: 0,
    debugSnapshot: null,
  } satisfies Partial<RaymarchRuntimeState>;
}
