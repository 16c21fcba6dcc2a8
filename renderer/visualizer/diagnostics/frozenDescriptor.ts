/*
 * Takes down everything the live picture is drawn from as plain data, and checks such a
 * description against a running renderer. Reading starts with the time of the last baked sound
 * frame and stops there if there is none; then domain, camera, material, output and post settings
 * are copied out, and last the field modes are awaited. The check goes the other way: it compares
 * a description's domain with the runtime and its calibration with the same constants that reading
 * wrote into the material.
 */
import type { Camera, WebGPURenderer } from 'three/webgpu';
import { type CavityGeometry, CYMATIC_OBSERVER_REFERENCE, type VolumeShape } from '#engine';
import { CHECKPOINT_AOV_CONTRACT } from '../post/checkpointAovs';
import type { PostNodes } from '../post/postNodes';
import type { RaymarchRuntimeState } from '../runtime/raymarchRuntimeState';
import { PLASMA_CALIBRATION } from '../volume/plasmaCalibration';
import { type FieldModes, readFieldModes } from './fieldModes';

/** What pictures can only be compared by when both renderers take it for the same. */
const PRODUCTION_CALIBRATION = {
  plasmaRadianceGain: PLASMA_CALIBRATION.plasmaRadianceGain,
  plasmaExtinctionCoefficient: PLASMA_CALIBRATION.plasmaExtinctionCoefficient,
  plasmaEmissionCoefficient: PLASMA_CALIBRATION.plasmaEmissionCoefficient,
  plasmaContinuitySpineRadiancePerExtinctionLimit:
    PLASMA_CALIBRATION.plasmaContinuitySpineRadiancePerExtinctionLimit,
  plasmaDetailSpineRadiancePerExtinctionLimit: PLASMA_CALIBRATION.plasmaDetailSpineRadiancePerExtinctionLimit,
  /** Never reached, so the shader does without it. */
  plasmaBodyRadiancePerExtinctionLimit: 2,
  observerFineApertureFwhmWorld: CYMATIC_OBSERVER_REFERENCE.fineApertureFwhmWorld,
  observerTopologyApertureFwhmWorld: CYMATIC_OBSERVER_REFERENCE.topologyApertureFwhmWorld,
  observerFineResidualScaleWorld: CYMATIC_OBSERVER_REFERENCE.fineResidualScaleWorld,
  observerFineResidualDetailLimit: CYMATIC_OBSERVER_REFERENCE.fineResidualDetailLimit,
  observerSheetFwhmWorld: CYMATIC_OBSERVER_REFERENCE.sheetFwhmWorld,
};

/**
 * Everything that one picture follows from, as plain data: to be drawn again, here or by another renderer. Controls that
 * a description leaves out stand where they begin.
 */
interface FrozenDescriptorSources {
  readonly modal: FieldModes & { readonly capacity: number };
  /**
   * The reader writes the sound time here in seconds, and an authority of 1, since it throws
   * before this point when no complete field is shown.
   */
  readonly phase: { readonly evaluationTimeSec: number; readonly authority: number };
  readonly domain: {
    readonly radius: number;
    readonly boundaryMode: string;
    readonly cavityGeometry: CavityGeometry;
    readonly volumeShape: VolumeShape;
  };
  /**
   * Both matrices are flat arrays of 16 numbers in column order, as toArray of three.js writes
   * them.
   */
  readonly camera: {
    /** From the cavity's own axes: it may have turned. */
    readonly viewMatrix: readonly number[];
    readonly projectionMatrix: readonly number[];
    /**
     * Width and height come from the canvas's own size, so they are pixels of the drawing buffer
     * and must not be multiplied by dpr again. The reader puts the same two numbers into the
     * output section.
     */
    readonly viewport: { readonly width: number; readonly height: number; readonly dpr: number };
  };
  /**
   * The calibration constants travel inside each description so that assertComparable can later
   * tell whether it was made with the values this renderer uses.
   */
  readonly material: typeof PRODUCTION_CALIBRATION & {
    readonly densityGain: number;
    readonly volumeColor?: string;
    readonly surfaceColor?: string;
    readonly laserDeflectionGain?: number;
    readonly causticStrength?: number;
    readonly laserFocus?: number;
  };
  readonly spectral: { readonly colorMode: 'spectral' | 'static'; readonly spectralChroma: number };
  readonly output: {
    readonly volumeKernelIdentity: string;
    readonly stepControllerIdentity: string;
    readonly attachmentFormat: string;
    readonly aovIdentities: readonly string[];
    readonly width: number;
    readonly height: number;
    readonly raymarchSteps: number;
  };
  /**
   * toneMapping is the renderer's numeric constant turned into a string, and opticalPsfEnabled is
   * the opposite of carrierTruthEnabled on the post nodes.
   */
  readonly post: {
    readonly toneMapping: string;
    readonly exposure: number;
    readonly backgroundColor?: string;
    readonly bloomEnabled: boolean;
    readonly bloomStrength?: number;
    readonly bloomRadius?: number;
    readonly bloomThreshold?: number;
    readonly opticalPsfEnabled: boolean;
  };
  readonly transport: {
    readonly apparatusIdentity: string;
    readonly cacheIdentity: null;
    readonly expectedDispatchCount: number;
  };
  readonly transportDispatchCount: number;
}

/**
 * A finished description: the sources plus an id, a fieldAuthority inside modal, and the
 * checkpoint mode. The declared result of readFrozenDescriptorSources has none of these three, so
 * whoever calls it has to add them.
 */
export interface FrozenDescriptor extends FrozenDescriptorSources {
  readonly descriptorId: string;
  readonly modal: FrozenDescriptorSources['modal'] & { readonly fieldAuthority: string };
  readonly checkpoint: { readonly mode: 'base' | 'current' };
}

/** The acoustic time of the sound that is to be seen, or null. */
export function readSoundTimeSec({ lastBakedFeatureFrame, volumeMesh }: RaymarchRuntimeState): number | null {
  // A baked frame counts only while the mesh is visible: one left over from before the mesh was
  // hidden is not what is on screen.
  if (!(lastBakedFeatureFrame && volumeMesh.visible)) return null;
  const { topology, observation } = lastBakedFeatureFrame;
  // The end of the observation in samples becomes seconds: endSample 96000 at a sampleRate of
  // 48000 gives 2.
  return observation.endSample / topology.sampleRate;
}

/**
 * Rounds to a whole number and lifts anything below one: 639.6 gives 640, while 0 and a missing
 * value give 1.
 */
const atLeastOne = (value = 1) => Math.max(1, Math.round(value));

/** Describes the live picture; only on WebGPU, which gives back what it draws from. */
export async function readFrozenDescriptorSources(
  state: RaymarchRuntimeState,
  renderer: WebGPURenderer,
  camera: Camera,
  postNodes: PostNodes,
): Promise<FrozenDescriptorSources> {
  const evaluationTimeSec = readSoundTimeSec(state);
  // Compared with null and not tested for truth, because a time of 0 seconds is valid.
  if (evaluationTimeSec === null) {
    throw new Error(
      'The live modal field authority is not complete; a frozen descriptor cannot pin partial state.',
    );
  }
  const { uniforms, volumeMesh } = state;
  const { raymarchFieldCache, raymarchBoundaryMode, raymarchVolumeShape } = volumeMesh.userData;
  const { bloomUniforms, outputUniforms } = postNodes;
  // The current identities are taken out under a throwaway name so that spreading the rest into
  // output does not carry them along. The base identities go in separately, as a fresh array under
  // aovIdentities.
  const { baseAovIdentities, currentAovIdentities: _, ...contract } = CHECKPOINT_AOV_CONTRACT;
  const [width, height] = [atLeastOne(renderer.domElement.width), atLeastOne(renderer.domElement.height)];
  // All of this is read in one synchronous stretch before the await below, so a frame drawn
  // meanwhile cannot mix its values in. The view matrix is the camera's inverse world matrix times
  // the mesh's world matrix, which takes points from the mesh's own space straight to view space;
  // the clone is needed because multiply writes into the matrix it is called on.
  const sources = {
    phase: { evaluationTimeSec, authority: 1 },
    domain: {
      radius: uniforms.uRadius.value,
      boundaryMode: raymarchBoundaryMode,
      cavityGeometry: state.effectiveCavityGeometry,
      volumeShape: raymarchVolumeShape,
    },
    camera: {
      viewMatrix: camera.matrixWorldInverse.clone().multiply(volumeMesh.matrixWorld).toArray(),
      projectionMatrix: camera.projectionMatrix.toArray(),
      viewport: { width, height, dpr: renderer.getPixelRatio() || 1 },
    },
    material: {
      ...PRODUCTION_CALIBRATION,
      densityGain: uniforms.uDensityGain.value,
      volumeColor: `#${uniforms.uColor.value.getHexString()}`,
      surfaceColor: `#${uniforms.uCausticColor.value.getHexString()}`,
      laserDeflectionGain: uniforms.uLaserDeflectionGain.value,
      causticStrength: uniforms.uCausticStrength.value,
      laserFocus: uniforms.uLaserFocus.value,
    },
    spectral: {
      colorMode: uniforms.uSpectralPresentationEnabled.value > 0 ? 'spectral' : 'static',
      spectralChroma: uniforms.uSpectralChroma.value,
    },
    output: {
      ...contract,
      aovIdentities: [...baseAovIdentities],
      width,
      height,
      raymarchSteps: atLeastOne(state.effectiveRaymarchSteps),
    },
    post: {
      toneMapping: String(renderer.toneMapping),
      exposure: renderer.toneMappingExposure,
      backgroundColor: `#${outputUniforms.backgroundColor.value.getHexString()}`,
      bloomEnabled: bloomUniforms.enabled.value === 1,
      bloomStrength: bloomUniforms.strength.value,
      bloomRadius: bloomUniforms.radius.value,
      bloomThreshold: bloomUniforms.threshold.value,
      opticalPsfEnabled: !postNodes.carrierTruthEnabled,
    },
    transport: {
      apparatusIdentity: 'analytic-weak-deflection-volumetric-cymatics',
      cacheIdentity: null,
      expectedDispatchCount: 0,
    },
    transportDispatchCount: 0,
  } as const;
  // The assertion relies on the check at the top: a visible mesh with a baked frame is expected to
  // have its field cache.
  const modes = await readFieldModes(renderer, raymarchFieldCache!);
  // The capacity is set to the number of active modes, but modes is spread after it, so a capacity
  // that modes brought along would win.
  return { modal: { capacity: modes.activeModeCount, ...modes }, ...sources };
}

/** Throws when a description is of another kind of picture than the runtime draws. */
export function assertComparable(
  { uniforms, effectiveCavityGeometry, volumeMesh }: RaymarchRuntimeState,
  { domain, material }: FrozenDescriptor,
): void {
  // The tolerance lets rounding pass: 1 and 1.0000000001 count as the same radius, 1 and 1.001 do
  // not.
  if (Math.abs(uniforms.uRadius.value - domain.radius) > 1e-9) {
    throw new Error('Fixture domain radius does not match the active runtime.');
  }
  if (effectiveCavityGeometry !== domain.cavityGeometry) {
    throw new Error('Fixture cavity geometry does not match the active runtime.');
  }
  if (volumeMesh.userData.raymarchVolumeShape !== domain.volumeShape) {
    throw new Error('Fixture volume shape does not match the active runtime.');
  }
  // Written as a negated "at most" so that a missing or NaN value counts as different: undefined
  // minus a number is NaN, which fails the comparison. A plain "greater than" would let it
  // through.
  const differs = (name: keyof typeof PRODUCTION_CALIBRATION) =>
    !(Math.abs(material[name] - PRODUCTION_CALIBRATION[name]) <= 1e-12);
  // The loop below covers this constant too; testing it first gives a wrong extinction its own
  // message.
  if (differs('plasmaExtinctionCoefficient')) {
    throw new Error('Fixture plasma extinction does not match the production kernel.');
  }
  // The keys come from the constants and not from the description, so an entry the description
  // lacks is caught, and extra material entries such as colours are ignored.
  if ((Object.keys(PRODUCTION_CALIBRATION) as (keyof typeof PRODUCTION_CALIBRATION)[]).some(differs)) {
    throw new Error('Fixture observer or plasma calibration does not match production.');
  }
}
