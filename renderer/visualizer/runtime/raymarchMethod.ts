/*
 * Builds the volume's runtime state and offers the operations on it. Setup wires uniforms, field
 * source, field cache, mesh and scene graph together, each needing those before it; the other
 * operations mostly pass the state on to admission, preparation and tick. The method object holds
 * no state of its own, so one can serve several runtimes. Disposal sets a flag that admission,
 * revocation and preparation check, which makes late calls to them harmless.
 */
import type { BufferGeometry, Material, Object3D } from 'three/webgpu';
import { Group } from 'three/webgpu';
import {
  type CavityGeometry,
  type CompleteAudioFeatureModel,
  normalizeCavityGeometry,
  normalizeVolumeShape,
  readErrorMessage,
  resolveEffectiveCavityGeometry,
  type VolumeShape,
} from '#engine';
import { createBroadbandFieldSource } from '../field/broadbandFieldSource';
import { createCymaticFieldCache } from '../field/cymaticFieldCache';
import { type CompilingRenderer, withPreviousRenderTarget } from '../gpu/passCompilation';
import { createIdleLogoHologram } from '../volume/idleLogoHologram';
import { createRaymarchUniforms } from '../volume/raymarchUniforms';
import { createRaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { enqueueRaymarchObservation, revokeRaymarchObservations } from './observationAdmission';
import { prepareRaymarchPresentation } from './presentationPreparation';
import type { PresentationPrepareResult, PresentationRequest } from './presentationRecords';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';
import {
  failClosedRaymarchRuntime,
  type RaymarchTick,
  type SourceActivity,
  tickRaymarchRuntime,
} from './raymarchTick';
import { createRestingState } from './restingState';

interface RaymarchSetup {
  /** The idle logo's mesh; it stays the caller's. */
  readonly tesselGeometry: BufferGeometry;
  readonly parameters: {
    readonly radius: number;
    readonly volumeShape?: VolumeShape;
    readonly cavityGeometry?: CavityGeometry;
  };
  readonly useWebGL?: boolean;
}

/**
 * Adds the state to an operation's options; the operations take it off again before passing the
 * rest on.
 */
type OfState<T = object> = T & { readonly runtimeState: RaymarchRuntimeState };

/** The renderer's one way of showing sound, as operations on a state that the caller keeps. */
export interface RaymarchMethod {
  readonly method: 'raymarch';
  setup(options: RaymarchSetup): RaymarchRuntimeState;
  enqueueObservation(options: OfState<{ readonly model: CompleteAudioFeatureModel }>): boolean;
  revokeObservations(options: OfState): void;
  invalidatePresentation(options: OfState<{ readonly error: unknown }>): void;
  tick(options: RaymarchTick & { readonly deltaTime: number }): void;
  prepare(options: OfState<PresentationRequest>): PresentationPrepareResult;
  /** Draws where the frame belongs, even while a compilation holds the renderer. */
  draw<Result>(options: { readonly renderer: CompilingRenderer; readonly draw: () => Result }): Result;
  failClosed(
    options: OfState<{
      readonly status: SourceActivity | null;
      readonly time: number;
      readonly deltaTime: number;
    }>,
  ): void;
  dispose(state: RaymarchRuntimeState | null | undefined): void;
}

/**
 * The volume has a group of its own inside the visual root. Moving cymaticRoot moves the volume
 * alone, while moving visualRoot takes the idle logo along.
 */
function createCymaticSceneGraph(volumeMesh: Object3D, idleOverlay: Object3D) {
  const root = new Group();
  const visualRoot = new Group();
  const cymaticRoot = new Group();
  cymaticRoot.add(volumeMesh);
  visualRoot.add(cymaticRoot, idleOverlay);
  root.add(visualRoot);
  return { root, visualRoot, cymaticRoot };
}

function setupRaymarchRuntime({
  tesselGeometry,
  parameters,
  useWebGL = false,
}: RaymarchSetup): RaymarchRuntimeState {
  const { radius } = parameters;
  const uniforms = createRaymarchUniforms(radius);
  const requestedCavityGeometry = normalizeCavityGeometry(parameters.cavityGeometry);
  // Both geometries are kept in the state: the effective one shapes the mesh, the requested one
  // records what was asked for.
  const effectiveCavityGeometry = resolveEffectiveCavityGeometry(requestedCavityGeometry);
  // First the one part that can be refused, so that nothing on the GPU is left behind.
  const idleOverlay = createIdleLogoHologram({ tesselGeometry, uniforms });
  const fieldSource = createBroadbandFieldSource({
    // Read at each call, so that a later change of the uniform is followed; passing the number
    // would fix it at its setup value.
    getApertureRadius: () => uniforms.uRadius.value,
    useWebGL,
  });
  // The cache draws its aperture from the field source through these functions, so the source has
  // to exist first. The revision lets it tell whether the source has changed.
  const fieldCache = createCymaticFieldCache({
    radius: uniforms.uRadius,
    evaluateAperture: fieldSource.evaluateAperture,
    prepareAperture: (renderer) => fieldSource.prepare(renderer),
    getApertureRevision: () => fieldSource.read().revision,
    useWebGL,
  });
  const volumeMesh = createRaymarchVolumeMesh({
    radius,
    fieldCache,
    uniforms,
    cavityGeometry: effectiveCavityGeometry,
    volumeShape: normalizeVolumeShape(parameters.volumeShape),
  });
  // Nothing has been compiled or observed yet, so there is nothing to show.
  volumeMesh.visible = false;
  const { root, visualRoot, cymaticRoot } = createCymaticSceneGraph(volumeMesh, idleOverlay);
  return {
    method: 'raymarch',
    points: root,
    object: root,
    visualRoot,
    cymaticRoot,
    volumeMesh,
    idleOverlay,
    uniforms,
    fieldSource,
    fieldCache,
    ...createRestingState(),
    requestedCavityGeometry,
    effectiveCavityGeometry,
  };
}

function disposeRaymarchRuntime(state: RaymarchRuntimeState | null | undefined): void {
  if (!state || state.disposed) return;
  // Set before anything is freed: a compilation still under way looks at this flag after its waits
  // and stops there.
  state.disposed = true;
  state.observationHistory = null;
  state.latestFeatureFrame = null;
  // The cache goes before the source whose functions it holds.
  state.fieldCache.dispose();
  state.fieldSource.dispose();
  // Variants that aren't on the mesh at the moment can't be found by walking the scene, so they
  // are freed from the material cache. That is why the walk below passes over the volume's
  // material.
  for (const variant of state.volumeMesh.userData.raymarchMaterialCache.values()) variant.dispose();
  // A set, since several objects may share a geometry, which is then disposed once.
  const geometries = new Set<BufferGeometry>();
  state.points.traverse((object) => {
    const { geometry, material } = object as { geometry?: BufferGeometry; material?: Material };
    if (geometry) geometries.add(geometry);
    if (object !== state.volumeMesh) material?.dispose();
  });
  for (const geometry of geometries) geometry.dispose();
}

export function createRaymarchMethod(): RaymarchMethod {
  return {
    method: 'raymarch',
    setup: setupRaymarchRuntime,
    enqueueObservation: ({ runtimeState, model }) => enqueueRaymarchObservation(runtimeState, model),
    revokeObservations: ({ runtimeState }) => revokeRaymarchObservations(runtimeState),
    invalidatePresentation({ runtimeState, error }) {
      // Hides the volume but keeps topology and history. While the failure stands,
      // enqueueRaymarchObservation queues nothing more for the open history; a new history or a
      // new preparation clears it.
      runtimeState.presentationFailure = readErrorMessage(error);
      runtimeState.volumeMesh.visible = false;
    },
    tick: tickRaymarchRuntime,
    prepare: ({ runtimeState, ...request }) => prepareRaymarchPresentation(runtimeState, request),
    draw: ({ renderer, draw }) => withPreviousRenderTarget(renderer, draw),
    failClosed: ({ runtimeState, ...frame }) => failClosedRaymarchRuntime(runtimeState, frame),
    dispose: disposeRaymarchRuntime,
  };
}
