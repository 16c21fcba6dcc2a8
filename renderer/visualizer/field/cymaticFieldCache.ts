import { FloatType, HalfFloatType, type Node, type RenderTarget, type WebGPURenderer } from 'three/webgpu';
import {
  advanceObserverClock,
  CYMATIC_OBSERVER_REFERENCE,
  createObserverClockState,
  exposureBlendWeight,
  fieldMixForStep,
  type VolumeShape,
} from '#engine';
import { createKernelTable, type GpuKernel } from '../gpu/gpuKernel';
import { StoredTextureNode } from '../gpu/gpuTable';
import { createOffscreenPass, type OffscreenPass } from '../gpu/offscreenPass';
import { startInTurn } from '../gpu/slicedWork';
import { isSoftwareRenderer } from '../gpu/softwareAdapter';
import { BALL_READ_VOXELS, OCTANT_NODES, OCTANT_VOXELS } from './fieldCacheGrid';
import { type ApertureRequest, countApertureRuns } from './fieldSynthesis';
import { createObserverGeometry, createObserverTarget } from './observerAtlas';
import { validateObserverBakeParameters } from './observerBakeParameters';
import type {
  ObserverBakeParameters,
  ObserverBakeResult,
  ObserverStateSnapshot,
} from './observerBakeRecords';
import { OBSERVER_DIRECTION_GATES } from './observerDirection';
import {
  createObserverEvolutionMaterial,
  createObserverSeedMaterial,
  createObserverUniforms,
} from './observerMaterials';
import { createObserverPresentation } from './observerPresentation';
import type { ObserverPresentation } from './observerSampler';
import { resolveField } from './resolvedField';
import { triplePlace } from './sortedPlaces';

/**
 * The observer: a lasting, slowly deforming picture of the sound field's surfaces, light and colours, moved on a
 * clock of its own. The ray march reads it through `createCymaticObserverSampler`.
 */
export interface CymaticFieldCache extends ObserverPresentation {
  compile(renderer: WebGPURenderer): Promise<void>;
  /** Lets the observer take in the field as it is at one instant of acoustic time. */
  bake(renderer: WebGPURenderer, parameters: ObserverBakeParameters): ObserverBakeResult;
  /** Shows the ray march what was baked since; once for each frame is enough. Says whether there was news. */
  updatePresentationCache(renderer: WebGPURenderer): boolean;
  getObserverState(): ObserverStateSnapshot;
  dispose(): void;
}

interface CymaticFieldCacheOptions {
  /** The cavity's radius in world units. */
  readonly radius: Node<'float'>;
  readonly evaluateAperture: (request: ApertureRequest) => void;
  readonly prepareAperture?: (renderer: WebGPURenderer) => unknown;
  /** Changes when `evaluateAperture` speaks of another field's resources. */
  readonly getApertureRevision?: () => number;
  readonly useWebGL?: boolean;
}

/** After a second of silence nothing is left of the light that an observer has gathered. */
const FADING_STEPS = Math.ceil(1 / CYMATIC_OBSERVER_REFERENCE.fixedStepSeconds);

const VOXEL_COUNT = triplePlace(OCTANT_VOXELS - 1, OCTANT_VOXELS - 1, OCTANT_VOXELS - 1) + 1;

export function createCymaticFieldCache({
  radius,
  evaluateAperture,
  prepareAperture = () => {},
  getApertureRevision = () => 0,
  useWebGL = false,
}: CymaticFieldCacheOptions): CymaticFieldCache {
  if (typeof evaluateAperture !== 'function') {
    throw new TypeError('The field cache requires a complete aperture-field evaluator');
  }
  const clock = createObserverClockState();
  const uniforms = createObserverUniforms(radius);

  // The field of this bake and of the one before: surfaces are followed from one to the other.
  const field = createKernelTable({ length: VOXEL_COUNT, planes: 3, useWebGL, generations: 2 });
  const resolveRuns = countApertureRuns(useWebGL);
  let resolving: { kernel: GpuKernel; revision: number } | null = null;

  // Each step reads one state and writes the other.
  let [state, nextState] = [createObserverTarget(), createObserverTarget()];
  const stateNodes = state.textures.map((texture) => new StoredTextureNode(texture)) as [
    StoredTextureNode,
    StoredTextureNode,
  ];
  const { geometry, cover } = createObserverGeometry(useWebGL);
  const seeding = createOffscreenPass(createObserverSeedMaterial(field, uniforms, useWebGL), geometry);
  const [evolving, finishing] = [false, true].map((isLast) =>
    createOffscreenPass(
      createObserverEvolutionMaterial(field, stateNodes, uniforms, { isLast, useWebGL }),
      geometry,
    ),
  ) as [OffscreenPass, OffscreenPass];
  const presentation = createObserverPresentation(stateNodes, useWebGL);

  let hasHistory = false;
  /** More has gone into the pattern than the present field, which alone couldn't bring it back. */
  let hasPast = false;
  /** How long it has seen nothing but silence. */
  let silentSteps = 0;
  let isPresentationStale = false;
  let volumeShape: VolumeShape = 'sphere';
  let isDisposed = false;
  let hasType = false;
  let checkpoint: { target: RenderTarget; key: string; stepIndex: number } | null = null;
  /** What is seen at which step of the clock. */
  let shown = { key: '', stepIndex: -1 };
  let setAside: (typeof shown & { target: RenderTarget }) | null = null;

  /** 32-bit floats are the faster ones where there is no GPU; elsewhere half of the memory traffic wins. */
  function chooseType(renderer: WebGPURenderer) {
    if (hasType) return;
    const isPrecise = isSoftwareRenderer(renderer) && renderer.hasFeature('float32-filterable');
    const type = isPrecise ? FloatType : HalfFloatType;
    for (const texture of [...state.textures, ...nextState.textures]) texture.type = type;
    presentation.setType(type);
    hasType = true;
  }

  function readyResolving(): GpuKernel {
    const revision = getApertureRevision();
    if (resolving?.revision !== revision) {
      resolving?.kernel.dispose();
      const kernel = field.createKernel({
        name: 'TesselFieldCacheResolve',
        invocations: resolveRuns.cube,
        compute: (invocation, store) =>
          evaluateAperture({
            invocation,
            visit: (voxel, seen) => store(voxel, resolveField(seen, radius)),
          }),
      });
      resolving = { kernel, revision };
    }
    return resolving.kernel;
  }

  function show(target: RenderTarget) {
    if (target !== state) [state, nextState] = [nextState, state];
    stateNodes.forEach((node, plane) => {
      node.value = state.textures[plane]!;
    });
  }

  /**
   * Begins anew from the present field. Where no time has passed, as in a pause, nothing would bring the old pattern
   * back, so it is set aside: whoever only tries other shapes, or another persistence, finds it again.
   */
  function restart(renderer: WebGPURenderer, left: typeof shown): void {
    const isSameMoment = left.stepIndex === shown.stepIndex;
    // Nothing that is seen has changed.
    if (isSameMoment && hasPast && left.key === shown.key) return;
    const returns = isSameMoment && setAside?.stepIndex === shown.stepIndex && setAside.key === shown.key;
    if (returns) [setAside!.target, nextState] = [nextState, setAside!.target];
    else seeding.draw(renderer, nextState);
    show(nextState);
    if (isSameMoment && hasPast) {
      const free = setAside?.target ?? createObserverTarget();
      for (const texture of free.textures) texture.type = state.texture.type;
      setAside = { ...left, target: nextState };
      nextState = free;
    } else if (returns) setAside!.key = '';
    hasPast = returns;
  }

  function copyState(renderer: WebGPURenderer, from: RenderTarget, to: RenderTarget) {
    from.textures.forEach((texture, plane) => {
      renderer.copyTextureToTexture(texture, to.textures[plane]!);
    });
  }

  function evolve(renderer: WebGPURenderer, steps: number, parameters: ObserverBakeParameters) {
    const passes = parameters.mergeSteps ? 1 : steps;
    const merged = steps / passes;
    const { fixedStepSeconds, radianceExposureSeconds } = CYMATIC_OBSERVER_REFERENCE;
    // Exposures forget exponentially, so several steps blend like one that lasts as long.
    const blend = (exposure: number) => exposureBlendWeight(merged * fixedStepSeconds, exposure);
    uniforms.geometryBlend.value = blend(parameters.geometryExposureSeconds);
    uniforms.radianceBlend.value = blend(radianceExposureSeconds);
    uniforms.phaseBlend.value = exposureBlendWeight(
      fixedStepSeconds,
      OBSERVER_DIRECTION_GATES.spectralExposureSeconds,
    );
    uniforms.mergedSteps.value = merged;
    for (let pass = 0; pass < passes; pass++) {
      const { previousFieldMix, currentFieldMix } = fieldMixForStep(pass, passes);
      uniforms.previousFieldMix.value = previousFieldMix;
      uniforms.currentFieldMix.value = currentFieldMix;
      (pass === passes - 1 ? finishing : evolving).draw(renderer, nextState);
      show(nextState);
    }
  }

  return {
    observerGeometryTexture: presentation.observerGeometryTexture,
    observerAppearanceTexture: presentation.observerAppearanceTexture,

    async compile(renderer) {
      if (isDisposed) return;
      chooseType(renderer);
      // Bakes may go on meanwhile, so the observer's own textures are no place to try shaders out.
      const trial = createObserverTarget(1, 1);
      for (const texture of trial.textures) texture.type = state.texture.type;
      const kernel = readyResolving();
      await startInTurn([
        () => kernel.compile(renderer),
        () => seeding.compile(renderer, trial),
        () => finishing.compile(renderer, trial),
        () => evolving.compile(renderer, trial),
        () => presentation.compile(renderer),
      ]);
      trial.dispose();
    },

    bake(renderer, parameters) {
      validateObserverBakeParameters(parameters);
      const { observationCheckpointKey: checkpointKey, modalFieldSpectralSeedDirection: seed } = parameters;
      const idle = { baked: false, reset: false, advanced: false, stepCount: 0 };
      if (isDisposed || typeof renderer?.setRenderTarget !== 'function') return idle;
      const left = shown;
      const { reset, stepCount, stepIndex } = advanceObserverClock(clock, {
        resetToken: parameters.observationResetToken,
        observationTimeSeconds: parameters.observationTimeSeconds,
        advancing: parameters.observationAdvancing,
      });
      shown = { key: parameters.observationPatternKey ?? parameters.observationResetToken, stepIndex };
      const staysDark = parameters.isSilent === true && silentSteps >= FADING_STEPS;
      silentSteps = parameters.isSilent && !reset ? silentSteps + stepCount : 0;
      if (hasHistory && !reset && (stepCount === 0 || staysDark)) return { ...idle, stepIndex };

      chooseType(renderer);
      volumeShape = parameters.volumeShape;
      cover(volumeShape);
      uniforms.historyRadius.value = volumeShape === 'sphere' ? BALL_READ_VOXELS : OCTANT_NODES * 2;
      const length = Math.hypot(seed[0]!, seed[1]!);
      uniforms.seedDirection.value.set(seed[0]! / length, seed[1]! / length);
      const restarts = reset || !hasHistory;
      const restored = restarts && checkpoint?.key === checkpointKey && checkpoint?.stepIndex === stepIndex;
      const saved = restarts && !restored && checkpointKey !== null;
      prepareAperture(renderer);
      const kernel = readyResolving();
      kernel.setInvocations(resolveRuns[volumeShape]);
      kernel.run(renderer);
      if (restored) copyState(renderer, checkpoint!.target, state);
      else if (restarts) restart(renderer, left);
      else evolve(renderer, stepCount, parameters);
      hasPast ||= restored || !restarts;
      if (saved) {
        const target = checkpoint?.target ?? createObserverTarget();
        for (const [plane, texture] of target.textures.entries()) texture.type = state.textures[plane]!.type;
        copyState(renderer, state, target);
        checkpoint = { target, key: checkpointKey, stepIndex };
      }

      field.advance();
      hasHistory = true;
      isPresentationStale = true;
      return {
        baked: true,
        reset: restarts,
        advanced: !restarts,
        checkpointRestored: restored,
        checkpointSaved: saved,
        checkpointKey,
        stepCount,
        stepIndex,
      };
    },

    updatePresentationCache(renderer) {
      if (isDisposed || !isPresentationStale || typeof renderer?.setRenderTarget !== 'function') return false;
      presentation.update(renderer, volumeShape);
      isPresentationStale = false;
      return true;
    },

    getObserverState: () => ({
      hasHistory,
      stepIndex: clock.stepIndex,
      checkpointKey: checkpoint?.key ?? null,
      checkpointStepIndex: checkpoint?.stepIndex ?? null,
    }),

    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      for (const resource of [
        seeding,
        evolving,
        finishing,
        geometry,
        presentation,
        field,
        state,
        nextState,
        resolving?.kernel,
        checkpoint?.target,
        setAside?.target,
      ]) {
        resource?.dispose();
      }
    },
  };
}
