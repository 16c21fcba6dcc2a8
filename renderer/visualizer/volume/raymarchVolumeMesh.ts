import { uniform } from 'three/tsl';
import {
  BackSide,
  Box3,
  BufferAttribute,
  BufferGeometry,
  Mesh,
  NoBlending,
  NodeMaterial,
  type Renderer,
  Sphere,
  type UniformNode,
  Vector3,
} from 'three/webgpu';
import {
  type CavityGeometry,
  normalizeCavityGeometry,
  normalizeVolumeShape,
  SIMULATION_DEFAULTS,
  type VolumeShape,
} from '#engine';
import type { ObserverPresentation } from '../field/observerSampler';
import { createBlockVolumeOutput } from './blockIntegrator';
import { createPlasmaOpticalTransfer } from './cymaticPlasmaTransfer';
import { createPlasmaControls } from './plasmaControls';
import type { RaymarchUniforms } from './raymarchUniforms';
import { createRaymarchVolumeOutput, VOLUME_MARGIN } from './volumeIntegrator';
import { createVolumeView, type VolumeView } from './volumeView';

/** Whether each pixel gets a ray of its own, or each block of four. */
export type RaysFor = 'pixels' | 'blocks';

/** A volume's material for one shape. Its step budget may change at any time without a new shader. */
export class RaymarchVolumeMaterial extends NodeMaterial {
  readonly raymarchVolumeShape: VolumeShape;
  readonly stepsNode: UniformNode<'float'>;

  constructor(shape: VolumeShape, steps: number, raysFor: RaysFor = 'pixels') {
    super();
    this.name = `TesselRaymarchVolume_${shape}_${raysFor}`;
    this.raymarchVolumeShape = shape;
    this.stepsNode = uniform(steps);
    this.side = BackSide;
    this.transparent = true;
    // Nothing is ever drawn behind the volume, so its premultiplied light replaces what the target was cleared to.
    this.blending = NoBlending;
    this.depthTest = this.depthWrite = false;
    this.lights = this.fog = this.toneMapped = false;
  }

  /** Samples across the volume's diameter. */
  get steps(): number {
    return this.stepsNode.value;
  }
  set steps(value: number) {
    this.stepsNode.value = value;
  }
}

/** What a volume mesh remembers between draws, for its own switches and for diagnostics. */
type RaymarchVolumeRecord = {
  readonly raymarchMaterialCache: Map<string, RaymarchVolumeMaterial>;
  readonly raymarchCreateMaterialVariant: (shape: VolumeShape, raysFor: RaysFor) => RaymarchVolumeMaterial;
  raymarchBoundaryMode: 'dirichlet' | 'neumann';
  raymarchVolumeShape: VolumeShape;
  raymarchCavityGeometry: CavityGeometry;
  readonly raymarchFieldCache: ObserverPresentation | null;
  readonly raymarchModalResourceBindings: { readonly fieldCache: ObserverPresentation | null };
  readonly raymarchBaseRadius: number;
  raymarchRequestedSteps: number;
  /** Set for draws that need only the left half, because the right one is its mirror image. */
  raymarchDrawsLeftHalf: boolean;
  /** What rays are marched for, where nothing but the picture is wanted of them. */
  raymarchRaysFor: RaysFor;
};

/** The cymatic volume as an object of the scene: two triangles over its place on the screen, marched through. */
export type RaymarchVolumeMesh = Mesh<BufferGeometry, RaymarchVolumeMaterial> & {
  userData: RaymarchVolumeRecord;
};

/** The nearest whole number of samples, at least one. */
function normalizeRaymarchSteps(value: number): number {
  return Number.isFinite(value) ? Math.max(1, Math.round(value)) : 1;
}

/** Two triangles that the material spreads over the screen; the bounds are those of the body they stand for. */
function createRaymarchVolumeGeometry(radius: number, shape: VolumeShape): BufferGeometry {
  const geometry = new BufferGeometry();
  const corners = new Float32Array([0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 0]);
  geometry.setAttribute('position', new BufferAttribute(corners, 3));
  geometry.setIndex([0, 1, 2, 2, 1, 3]);
  const half = radius * VOLUME_MARGIN;
  geometry.boundingBox = new Box3(new Vector3(-half, -half, -half), new Vector3(half, half, half));
  geometry.boundingSphere = new Sphere(new Vector3(), shape === 'cube' ? half * Math.sqrt(3) : half);
  return geometry;
}

export function createRaymarchVolumeMesh({
  radius,
  fieldCache = null,
  uniforms,
  cavityGeometry = SIMULATION_DEFAULTS.cavityGeometry,
  volumeShape = SIMULATION_DEFAULTS.volumeShape,
}: {
  radius: number;
  fieldCache?: ObserverPresentation | null;
  uniforms: RaymarchUniforms;
  cavityGeometry?: CavityGeometry;
  volumeShape?: VolumeShape;
}): RaymarchVolumeMesh {
  const radiusNode = uniforms.uRadius;
  const view: VolumeView = createVolumeView();
  const controls = createPlasmaControls(uniforms);
  const transfer = fieldCache
    ? createPlasmaOpticalTransfer({
        radius: radiusNode,
        pixelSpread: view.pixelSpread,
        controls,
        fieldCache,
      })
    : null;

  const createVariant = (shape: VolumeShape, raysFor: RaysFor) => {
    const steps = normalizeRaymarchSteps(uniforms.uRaymarchSteps.value);
    const material = new RaymarchVolumeMaterial(shape, steps, raysFor);
    const march = { view, cube: shape === 'cube', radius: radiusNode, steps: material.stepsNode };
    material.vertexNode = view.cornerPosition;
    material.outputNode =
      fieldCache && raysFor === 'blocks'
        ? createBlockVolumeOutput({ ...march, controls, fieldCache })
        : createRaymarchVolumeOutput({ ...march, transfer });
    return material;
  };

  const shape = normalizeVolumeShape(volumeShape);
  const material = createVariant(shape, 'pixels');
  const mesh = new Mesh(createRaymarchVolumeGeometry(radius, shape), material) as RaymarchVolumeMesh;
  mesh.name = 'TesselRaymarchVolume';
  mesh.frustumCulled = false;
  mesh.onBeforeRender = (renderer, _scene, camera) => {
    view.update(renderer as unknown as Renderer, mesh, camera, mesh.userData.raymarchDrawsLeftHalf);
    controls.update();
  };
  mesh.userData = {
    raymarchMaterialCache: new Map([[`${shape} pixels`, material]]),
    raymarchCreateMaterialVariant: createVariant,
    raymarchBoundaryMode: 'neumann',
    raymarchVolumeShape: shape,
    raymarchCavityGeometry: normalizeCavityGeometry(cavityGeometry),
    raymarchFieldCache: fieldCache,
    raymarchModalResourceBindings: { fieldCache },
    raymarchBaseRadius: radius,
    raymarchRequestedSteps: Math.round(uniforms.uRaymarchSteps.value),
    raymarchDrawsLeftHalf: false,
    raymarchRaysFor: 'pixels',
  };
  return mesh;
}

/** The material for a shape, made when it is first asked for and kept for the mesh's life. */
export function getRaymarchMaterialVariant(
  mesh: RaymarchVolumeMesh,
  shape: VolumeShape = 'sphere',
  raysFor: RaysFor = 'pixels',
): RaymarchVolumeMaterial {
  const { raymarchMaterialCache: cache, raymarchCreateMaterialVariant } = mesh.userData;
  const key = `${shape} ${raysFor}`;
  const known = cache.get(key);
  if (known) return known;
  const variant = raymarchCreateMaterialVariant(shape, raysFor);
  variant.steps = normalizeRaymarchSteps(mesh.userData.raymarchRequestedSteps);
  cache.set(key, variant);
  return variant;
}

export function applyRaymarchVolumeShape(mesh: RaymarchVolumeMesh, volumeShape: VolumeShape): void {
  const shape = normalizeVolumeShape(volumeShape);
  const record = mesh.userData;
  if (record.raymarchVolumeShape === shape) return;
  const variant = getRaymarchMaterialVariant(mesh, shape);
  mesh.material = variant;
  record.raymarchVolumeShape = shape;
  mesh.geometry.dispose();
  mesh.geometry = createRaymarchVolumeGeometry(record.raymarchBaseRadius, shape);
}

export function setRaymarchVolumeSteps(mesh: RaymarchVolumeMesh, steps: number): void {
  mesh.userData.raymarchRequestedSteps = Math.round(steps);
  for (const variant of mesh.userData.raymarchMaterialCache.values()) {
    variant.steps = normalizeRaymarchSteps(steps);
  }
}

export function recordRaymarchBoundaryMode(mesh: RaymarchVolumeMesh, mode: unknown): void {
  mesh.userData.raymarchBoundaryMode = mode === 'dirichlet' ? mode : 'neumann';
}

export function recordRaymarchCavityGeometry(mesh: RaymarchVolumeMesh, geometry: unknown): void {
  mesh.userData.raymarchCavityGeometry = normalizeCavityGeometry(geometry);
}
