/*
 * Brings the volume from nothing compiled to presentable, as a state machine that the caller steps
 * by asking again. A key names the combination of basis, material, shape and output that the
 * shaders must fit; state.preparation holds the round under way and state.preparedPresentationKey
 * the key of the last one completed. A new key starts a round, its promise only sets flags on the
 * record, and later calls read those flags instead of awaiting. Once presentationReady is set,
 * enqueueRaymarchObservation begins to accept models, so observations are refused for as long as a
 * round lasts.
 */
import type { Camera, MRTNode, RenderTarget, Scene } from 'three/webgpu';
import { Mesh } from 'three/webgpu';
import {
  type AudioFeatureBasis,
  areAudioFeatureBasesEqual,
  createRendererFeatureFrame,
  hasFeatureFrameRenderAuthority,
  type RendererFeatureFrame,
  readErrorMessage,
} from '#engine';
import { type CompilingRenderer, queuePassCompilation } from '../gpu/passCompilation';
import { isSoftwareRenderer } from '../gpu/softwareAdapter';
import { getRaymarchMaterialVariant, type RaymarchVolumeMaterial } from '../volume/raymarchVolumeMesh';
import { compareRevisions, isStaleTopology, revokeRaymarchObservations } from './observationAdmission';
import type {
  PresentationPreparation,
  PresentationPrepareResult,
  PresentationRequest,
} from './presentationRecords';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import { uploadRaymarchFeatureFrame } from './raymarchTick';

/**
 * Neither ready nor pending: asking again with the same input gives the same answer.
 */
const CANNOT: PresentationPrepareResult = { ready: false, pending: false };
const PENDING: PresentationPrepareResult = { ready: false, pending: true };
/**
 * Everything is compiled for the basis, but there is no authorized frame to show yet.
 */
const RESOURCES_READY: PresentationPrepareResult = { ready: false, resourcesReady: true, pending: false };

/** Whatever changes it needs other shaders. */
function buildPresentationKey(
  state: RaymarchRuntimeState,
  outputTarget: RenderTarget | null,
  outputMrt: MRTNode | null,
): string {
  // The basis enters only through its revision. Going from basis A to B and back to A raises the
  // revision twice, so the second A gets a new key and a new round.
  const { material, userData } = state.volumeMesh;
  return JSON.stringify([
    state.basisRequestRevision,
    material.id,
    userData.raymarchVolumeShape,
    outputTarget?.texture.uuid ?? 'canvas',
    outputMrt?.id ?? null,
  ]);
}

/** Begins with what needs no GPU. */
export function prepareRaymarchTables({ fieldSource }: RaymarchRuntimeState, basis: AudioFeatureBasis): void {
  // Whatever goes wrong is told when the shaders are compiled.
  if (fieldSource.ensureBasis(basis)) fieldSource.buildTables().catch(() => {});
}

/** Makes the picture ready to be shown, one step a call; compiling goes on between the calls. */
export function prepareRaymarchPresentation(
  state: RaymarchRuntimeState,
  {
    renderer,
    scene,
    camera,
    featureFrame,
    outputTarget = null,
    outputMrt = null,
    basis = null,
  }: PresentationRequest,
): PresentationPrepareResult {
  if (state.disposed) return CANNOT;
  const frame = createRendererFeatureFrame(featureFrame);
  const authorized = hasFeatureFrameRenderAuthority(frame) ? frame : null;
  const wanted = authorized?.topology ?? basis;
  const fieldTopology = state.fieldSource.read().topology;
  // This must come before the basis is requested below: a late frame of an older generation would
  // otherwise raise the revision and throw away what the newer one has compiled.
  if (frame && isStaleTopology(frame.topology, fieldTopology)) return { ...CANNOT, reason: 'stale-topology' };
  if (!wanted) return CANNOT;
  if (typeof renderer?.compileAsync !== 'function' || !camera || !scene) {
    return { ...CANNOT, reason: 'renderer-unavailable' };
  }
  if (!areAudioFeatureBasesEqual(wanted, state.requestedBasis)) state.basisRequestRevision += 1;
  state.requestedBasis = wanted;
  const key = buildPresentationKey(state, outputTarget, outputMrt);

  // Between a revocation and the next admitted observation observationTopology is null, so the
  // field's own topology stands in. A frame of another generation clears the old picture even
  // where the key, and so the shaders, can stay; the activation that follows then reports
  // activated again.
  const shownTopology = state.observationTopology ?? fieldTopology;
  if (authorized && shownTopology && compareRevisions(authorized.topology, shownTopology) !== 0) {
    revokeRaymarchObservations(state);
    state.presentationFailure = null;
  }

  const { preparation } = state;
  if (!preparation && state.preparedPresentationKey === key) return activate(state, authorized);
  state.presentationReady = false;
  // A running round is never interrupted, even if the key has changed meanwhile. If K1 is
  // compiling when K2 is wanted, calls return pending until K1 settles; only then does the
  // comparison below fail and K2 start.
  if (preparation && !preparation.settled) return PENDING;
  if (preparation?.key === key) {
    // A failed round stays in place as a record of its error, so the same key isn't compiled again
    // at every frame. Only another key leads to a new attempt.
    if (preparation.error) return { ...CANNOT, error: preparation.error };
    // The field's first draw gets a call of its own, and activation waits for the next one, so
    // that one frame doesn't bear both. Without an authorized frame there is nothing to draw, and
    // the step is left out.
    if (authorized && !preparation.derivedPrepared) {
      state.fieldSource.prepare(renderer as never);
      preparation.derivedPrepared = true;
      return PENDING;
    }
    state.preparedPresentationKey = key;
    state.preparation = null;
    return activate(state, authorized);
  }
  return startPreparation(state, {
    key,
    authorized,
    wanted,
    renderer,
    scene,
    camera,
    outputTarget,
    outputMrt,
  });
}

function activate(
  state: RaymarchRuntimeState,
  authorized: RendererFeatureFrame | null,
): PresentationPrepareResult {
  if (!authorized) return RESOURCES_READY;
  // True only for the call that switches presentationReady on; the next call with the same key
  // reports false.
  const activated = !state.presentationReady;
  state.presentationReady = true;
  return { ready: true, resourcesReady: true, pending: false, activated };
}

function startPreparation(
  state: RaymarchRuntimeState,
  request: {
    key: string;
    authorized: RendererFeatureFrame | null;
    wanted: AudioFeatureBasis;
    renderer: CompilingRenderer;
    scene: Scene;
    camera: Camera;
    outputTarget: RenderTarget | null;
    outputMrt: MRTNode | null;
  },
): PresentationPrepareResult {
  // Revoking hides the volume and empties the history before anything is replaced. The prepared
  // key goes too, so that returning to the earlier key can't take the short way to activation.
  revokeRaymarchObservations(state);
  state.presentationFailure = null;
  state.preparedPresentationKey = null;
  const preparation: PresentationPreparation = {
    key: request.key,
    settled: false,
    compiled: false,
    derivedPrepared: false,
    error: null,
    promise: null,
  };
  state.preparation = preparation;
  const fail = (error: unknown) => {
    preparation.error = readErrorMessage(error);
    state.presentationFailure = preparation.error;
    console.error('[Tessel render] The volume cannot be shown', error);
  };

  try {
    // An authorized frame brings its basis along with its data; otherwise the basis alone is
    // enough to compile for.
    if (request.authorized) uploadRaymarchFeatureFrame(state, request.authorized);
    else state.fieldSource.ensureBasis(request.wanted);
  } catch (error) {
    fail(error);
    // The record is settled by hand because no promise will do it. Left unsettled, it would hold
    // every later call at pending.
    preparation.settled = true;
    return { ...CANNOT, error: preparation.error! };
  }

  state.preparationCompileCount += 1;
  // Both outcomes are handled here, so the promise doesn't reject. After disposal the result is
  // dropped, but the round still settles.
  preparation.promise = compile(state, request)
    .then(
      () => {
        if (!state.disposed) preparation.compiled = true;
      },
      (error) => {
        if (!state.disposed) fail(error);
      },
    )
    .finally(() => {
      preparation.settled = true;
    });
  return PENDING;
}

async function compile(
  state: RaymarchRuntimeState,
  {
    renderer,
    scene,
    camera,
    outputTarget,
    outputMrt,
  }: {
    renderer: CompilingRenderer;
    scene: Scene;
    camera: Camera;
    outputTarget: RenderTarget | null;
    outputMrt: MRTNode | null;
  },
): Promise<void> {
  const { volumeMesh } = state;
  const materials = [volumeMesh.material];
  // A software renderer needs a second variant of the material, which is compiled in the same
  // round so that it is there when the volume is first shown.
  if (isSoftwareRenderer(renderer))
    materials.push(getRaymarchMaterialVariant(volumeMesh, volumeMesh.userData.raymarchVolumeShape, 'blocks'));
  const compileMaterial = (material: RaymarchVolumeMaterial) => {
    // The volume itself is hidden meanwhile, and hidden objects don't compile.
    const object = new Mesh(volumeMesh.geometry, material);
    object.frustumCulled = false;
    object.onBeforeRender = volumeMesh.onBeforeRender;
    return queuePassCompilation(renderer, {
      scene,
      camera,
      object,
      target: outputTarget,
      mrt: outputMrt,
      // A function rather than a value, so that disposal during the wait is noticed.
      isWanted: () => !state.disposed,
    });
  };
  // The tables come before the shaders. The runtime may be disposed during this wait, hence the
  // second look at the flag.
  await state.fieldSource.buildTables();
  if (state.disposed) return;
  // Shaders that are asked for together are compiled side by side.
  await Promise.all([
    state.fieldSource.compile(renderer as never),
    state.fieldCache.compile(renderer as never),
    ...materials.map(compileMaterial),
  ]);
}
