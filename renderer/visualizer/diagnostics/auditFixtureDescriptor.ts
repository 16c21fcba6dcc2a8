import type { WebGPURenderer } from 'three/webgpu';
import { CYMATIC_OBSERVER_REFERENCE, clamp01, type RendererFeatureFrame, type VolumeShape } from '#engine';
import type { SurfaceControls } from '../runtime/controlApplication';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';
import { setRaymarchVolumeSteps } from '../volume/raymarchVolumeMesh';

/** Values a mode takes in each of the fixture's lists. */
const SLOT_STRIDES = {
  identitySlots: 3,
  coefficientSlots: 1,
  phaseSlots: 4,
  spectralMomentSlots: 4,
  metadataSlots: 4,
} as const;
export type SlotName = keyof typeof SLOT_STRIDES;
export type SlotViews = Readonly<Record<SlotName, ArrayLike<number>>>;

/** What a reference renderer and this one must agree on for their pictures to be comparable. */
const PRODUCTION_MATERIAL = {
  plasmaRadianceGain: Math.SQRT2,
  plasmaExtinctionCoefficient: 0.6,
  plasmaEmissionCoefficient: 0.1125,
  plasmaContinuitySpineRadiancePerExtinctionLimit: 24,
  plasmaDetailSpineRadiancePerExtinctionLimit: 3,
  plasmaBodyRadiancePerExtinctionLimit: 2,
  observerFineApertureFwhmWorld: CYMATIC_OBSERVER_REFERENCE.fineApertureFwhmWorld,
  observerTopologyApertureFwhmWorld: CYMATIC_OBSERVER_REFERENCE.topologyApertureFwhmWorld,
  observerFineResidualScaleWorld: CYMATIC_OBSERVER_REFERENCE.fineResidualScaleWorld,
  observerFineResidualDetailLimit: CYMATIC_OBSERVER_REFERENCE.fineResidualDetailLimit,
  observerSheetFwhmWorld: CYMATIC_OBSERVER_REFERENCE.sheetFwhmWorld,
};

const CHECKPOINT_OUTPUT = {
  volumeKernelIdentity: 'safe-volumetric-carrier-emission-extinction/v2',
  stepControllerIdentity: 'adaptive-error-half-step/v1',
  attachmentFormat: 'rgba16float',
  aovIdentities: ['baseRadiance', 'transmittance', 'coverage'],
};

/** Everything that determines one picture, frozen, so that another renderer can draw the same. */
export interface FrozenDescriptorSources {
  readonly modal: Readonly<Record<SlotName, readonly number[]>> & {
    readonly capacity: number;
    readonly activeModeCount: number;
  };
  readonly phase: { readonly evaluationTimeSec: number; readonly authority: number };
  readonly domain: {
    readonly radius: number;
    readonly boundaryMode: string;
    readonly cavityGeometry: string;
    readonly volumeShape: VolumeShape;
  };
  readonly camera: {
    readonly viewMatrix: readonly number[];
    readonly projectionMatrix: readonly number[];
    readonly viewport: { readonly width: number; readonly height: number; readonly dpr: number };
  };
  readonly material: typeof PRODUCTION_MATERIAL & { readonly densityGain: number };
  readonly spectral: { readonly colorMode: 'spectral' | 'static'; readonly spectralChroma: number };
  readonly output: typeof CHECKPOINT_OUTPUT & {
    readonly width: number;
    readonly height: number;
    readonly raymarchSteps: number;
  };
  readonly post: {
    readonly toneMapping: string;
    readonly exposure: number;
    readonly bloomEnabled: boolean;
    readonly opticalPsfEnabled: boolean;
  };
  readonly transport: {
    readonly apparatusIdentity: string;
    readonly cacheIdentity: null;
    readonly expectedDispatchCount: 0;
  };
  readonly transportDispatchCount: 0;
}

export interface FixtureDescriptor extends FrozenDescriptorSources {
  readonly descriptorId: string;
  readonly modal: FrozenDescriptorSources['modal'] & { readonly fieldAuthority: string };
  readonly checkpoint: { readonly mode: 'base' | 'current' };
}

/** A runtime that keeps a list of single modes, as the reference renderer does; the raymarch runtime keeps none. */
export type FixtureRuntimeState = RaymarchRuntimeState & {
  modalFieldCapacity?: number;
  modalDescriptor?: { readonly fieldAuthority: string; readonly slotViews: Partial<SlotViews> };
  modalUpload?: {
    readonly basisPlanRevision?: number;
    readonly driveFrame?: object;
    readonly driveUpdateCount?: number;
  };
  modalPhaseEvaluationEpoch?: number;
  baseOnly?: boolean;
  readonly uniforms: RaymarchRuntimeState['uniforms'] & {
    readonly uModalFieldModeCount?: { readonly value: number };
    readonly uPhaseEvaluationTime?: { readonly value: number };
  };
};

type ModalFrame = RendererFeatureFrame & {
  readonly activeModalFieldModeCount?: number;
  readonly activeModeCount?: number;
  readonly modalPhaseAuthority?: number;
};

const atLeastOne = (value: number | undefined) => Math.max(1, Math.round(value ?? 1));

function readSlots(views: Partial<SlotViews>, capacity: number) {
  const entries = Object.entries(SLOT_STRIDES) as [SlotName, number][];
  for (const [name, stride] of entries) {
    if ((views[name]?.length ?? 0) < stride)
      throw new Error(`The live modal descriptor has no ${name} view.`);
  }
  const modes = Math.max(
    1,
    Math.min(capacity, ...entries.map(([name, stride]) => Math.floor(views[name]!.length / stride))),
  );
  const slots = entries.map(([name, stride]) => [name, Array.from(views[name]!).slice(0, stride * modes)]);
  return { modes, slots: Object.fromEntries(slots) as Record<SlotName, number[]> };
}

/** Reads the live state as a descriptor; refuses what another renderer couldn't reproduce. */
export function readFrozenDescriptorSources({
  state,
  frame,
  gl,
  camera,
  controls,
}: {
  state: FixtureRuntimeState;
  frame: RendererFeatureFrame | null;
  gl: WebGPURenderer;
  camera: {
    matrixWorldInverse: { elements: readonly number[] };
    projectionMatrix: { elements: readonly number[] };
  };
  controls: SurfaceControls;
}): FrozenDescriptorSources {
  if (!frame) throw new Error('No authoritative live feature frame has been observed yet.');
  if (state.modalDescriptor?.fieldAuthority !== 'complete') {
    throw new Error(
      'The live modal field authority is not complete; a frozen descriptor cannot pin partial state.',
    );
  }
  const capacity = Math.max(1, Math.floor(state.modalFieldCapacity ?? 0));
  const { modes, slots } = readSlots(state.modalDescriptor.slotViews, capacity);
  const { activeModalFieldModeCount, activeModeCount, modalPhaseAuthority } = frame as ModalFrame;
  const activeModes = Math.floor(activeModalFieldModeCount ?? activeModeCount ?? 0);
  const phaseTime = state.uniforms.uPhaseEvaluationTime?.value;
  const evaluationTimeSec = Number.isFinite(phaseTime) ? phaseTime! : (state.modalPhaseEvaluationEpoch ?? 0);
  if (!Number.isFinite(evaluationTimeSec)) {
    throw new Error('The live modal phase evaluation time is unavailable.');
  }
  const { userData } = state.volumeMesh;
  const width = atLeastOne(gl.domElement.width);
  const height = atLeastOne(gl.domElement.height);
  return {
    modal: { ...slots, capacity: modes, activeModeCount: Math.min(modes, Math.max(0, activeModes)) },
    phase: { evaluationTimeSec, authority: clamp01(modalPhaseAuthority ?? 0) },
    domain: {
      radius: state.uniforms.uRadius.value,
      boundaryMode: userData.raymarchBoundaryMode,
      cavityGeometry: state.effectiveCavityGeometry,
      volumeShape: userData.raymarchVolumeShape,
    },
    camera: {
      viewMatrix: [...camera.matrixWorldInverse.elements],
      projectionMatrix: [...camera.projectionMatrix.elements],
      viewport: { width, height, dpr: gl.getPixelRatio() || 1 },
    },
    material: { ...PRODUCTION_MATERIAL, densityGain: state.uniforms.uDensityGain.value },
    spectral: {
      colorMode: state.uniforms.uSpectralPresentationEnabled.value > 0 ? 'spectral' : 'static',
      spectralChroma: state.uniforms.uSpectralChroma.value,
    },
    output: { ...CHECKPOINT_OUTPUT, width, height, raymarchSteps: atLeastOne(state.effectiveRaymarchSteps) },
    post: {
      toneMapping: String(gl.toneMapping),
      exposure: gl.toneMappingExposure,
      bloomEnabled: controls.bloomEnabled === true,
      opticalPsfEnabled: true,
    },
    transport: {
      apparatusIdentity: 'analytic-weak-deflection-volumetric-cymatics',
      cacheIdentity: null,
      expectedDispatchCount: 0,
    },
    transportDispatchCount: 0,
  };
}

const isClose = (a: number, b: number, tolerance: number) => Math.abs(a - b) <= tolerance;

/** Sets the runtime up as a descriptor says; throws when the descriptor is of another kind of picture. */
export function applyFixtureDescriptor(state: FixtureRuntimeState, descriptor: FixtureDescriptor): void {
  const { domain, material, spectral, output, checkpoint } = descriptor;
  const { uniforms, volumeMesh } = state;
  if (!isClose(uniforms.uRadius.value, domain.radius, 1e-9)) {
    throw new Error('Fixture domain radius does not match the active runtime.');
  }
  if (state.effectiveCavityGeometry !== domain.cavityGeometry) {
    throw new Error('Fixture cavity geometry does not match the active runtime.');
  }
  if (volumeMesh.userData.raymarchVolumeShape !== domain.volumeShape) {
    throw new Error('Fixture volume shape does not match the active runtime.');
  }
  state.baseOnly = checkpoint.mode === 'base';
  state.baseDensityGain = uniforms.uDensityGain.value = material.densityGain;
  const { plasmaExtinctionCoefficient, ...calibration } = PRODUCTION_MATERIAL;
  if (!isClose(material.plasmaExtinctionCoefficient, plasmaExtinctionCoefficient, 1e-12)) {
    throw new Error('Fixture plasma extinction does not match the production kernel.');
  }
  for (const [name, value] of Object.entries(calibration)) {
    if (!isClose(material[name as keyof typeof calibration], value, 1e-12)) {
      throw new Error('Fixture observer or plasma calibration does not match production.');
    }
  }
  uniforms.uSpectralPresentationEnabled.value = spectral.colorMode === 'spectral' ? 1 : 0;
  uniforms.uSpectralChroma.value = spectral.spectralChroma;
  state.requestedRaymarchSteps = state.effectiveRaymarchSteps = output.raymarchSteps;
  uniforms.uRaymarchSteps.value = output.raymarchSteps;
  setRaymarchVolumeSteps(volumeMesh, output.raymarchSteps);
}
