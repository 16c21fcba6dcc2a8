import { min, mix, mrt, output, uniform, vec2, vec4 } from 'three/tsl';
import {
  type Camera,
  HalfFloatType,
  type Mesh,
  NearestFilter,
  type Node,
  type PerspectiveCamera,
  type Renderer,
  type Scene,
  type Texture,
} from 'three/webgpu';
import { isMirrorView } from '../volume/mirrorView';
import {
  getRaymarchMaterialVariant,
  type RaymarchVolumeMesh,
  type RaysFor,
} from '../volume/raymarchVolumeMesh';
import { RAYMARCH_SHADER_VARIABLES } from '../volume/volumeIntegrator';
import type { ScenePass } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { createSupersampledScene } from './supersampledScene';

function listVisibleMeshes(scene: Scene): Mesh[] {
  const meshes: Mesh[] = [];
  scene.traverseVisible((object) => {
    if ((object as Mesh).isMesh) meshes.push(object as Mesh);
  });
  return meshes;
}

/** The volume, when nothing else is to be seen. */
function findLoneVolume(meshes: readonly Mesh[]): RaymarchVolumeMesh | null {
  const [mesh] = meshes;
  return meshes.length === 1 && 'raymarchDrawsLeftHalf' in mesh!.userData
    ? (mesh as RaymarchVolumeMesh)
    : null;
}

const { motion, baseLight, transmittance, accentLight } = RAYMARCH_SHADER_VARIABLES;

/** What the scene's draw can leave beside the picture, by the names of the textures that hold it. */
const ATTACHMENTS = {
  /** How far the light of each pixel moved since the last frame. */
  velocity: () => vec4(motion, 0, 1),
  baseRadiance: () => vec4(baseLight, 1),
  transmittance: () => vec4(transmittance, transmittance, transmittance, 1),
  accentRadiance: () => vec4(accentLight, 1),
} satisfies Record<string, () => Node<'vec4'>>;
type AttachmentName = keyof typeof ATTACHMENTS;

const isIdleLogo = (meshes: readonly Mesh[]) =>
  meshes.length > 0 && meshes.every(({ userData }) => 'idleLogoLayer' in userData);

/** A scene as it was drawn: each pixel by itself, with smooth edges, or in blocks of 2 × 2 that `readBlock` reads. */
type SceneGrain = 'pixels' | 'smooth' | 'blocks';

type DrawnScene = ScenePass & {
  /** Where `render` leaves its picture. The colours of blocks are those of a picture of half the size. */
  readonly pictures: Readonly<Record<SceneGrain, Texture>>;
  /** Whether only the logo is to be seen, whose edges need no help of earlier frames. */
  readonly showsIdleLogo: () => boolean;
  /** Where to read what is to be shown at a place: half of a symmetric picture is never drawn. */
  readonly locate: (uv: Node<'vec2'>) => Node<'vec2'>;
  readonly render: (
    renderer: Renderer,
    width: number,
    height: number,
    options: { readonly allowsBlocks: boolean },
  ) => SceneGrain;
};

export function createScenePass(
  scene: Scene,
  camera: Camera,
  formats: PostFormats,
  attachments: readonly AttachmentName[],
): DrawnScene {
  // A device need not have room for more than one attachment beside a picture of 32-bit floats.
  const target = createPostTarget('output', attachments.length > 1 ? HalfFloatType : formats.light);
  for (const name of attachments) {
    const attachment = target.texture.clone();
    attachment.name = name;
    attachment.type = HalfFloatType;
    attachment.minFilter = attachment.magFilter = NearestFilter;
    target.textures.push(attachment);
  }
  const nodes = Object.fromEntries(attachments.map((name) => [name, ATTACHMENTS[name]()]));
  const layout = attachments.length > 0 ? mrt({ output, ...nodes }) : null;

  // Marching rays is most of a frame's work, and many views are mirror images of themselves: then half of it does.
  const isMirrored = uniform(0);
  const blocks = createPostTarget('Tessel.blocks', formats.light);

  function renderVolume(renderer: Renderer, volume: RaymarchVolumeMesh, raysFor: RaysFor): void {
    const { width, height } = target;
    const { material, userData } = volume;
    const view = camera as PerspectiveCamera;
    userData.raymarchDrawsLeftHalf = isMirrored.value === 1;
    if (raysFor === 'blocks') {
      blocks.setSize(Math.ceil(width / 2), Math.ceil(height / 2));
      view.setViewOffset(width, height, 0, 0, 2 * blocks.width, 2 * blocks.height);
      volume.material = getRaymarchMaterialVariant(volume, userData.raymarchVolumeShape, raysFor);
    }
    renderer.setRenderTarget(raysFor === 'blocks' ? blocks : target);
    renderer.render(scene, camera);
    volume.material = material;
    if (raysFor === 'blocks') view.clearViewOffset();
    userData.raymarchDrawsLeftHalf = false;
  }

  const supersampled = createSupersampledScene(formats);
  // What is smooth by itself has only colours to keep.
  const still = layout ? createPostTarget('Tessel.still', formats.light) : target;
  const showsIdleLogo = () => isIdleLogo(listVisibleMeshes(scene));

  return {
    renderTarget: target,
    getMRT: () => layout,
    pictures: { pixels: target.texture, smooth: still.texture, blocks: blocks.texture },
    showsIdleLogo,
    locate: (uv) => vec2(mix(uv.x, min(uv.x, uv.x.oneMinus()), isMirrored), uv.y),
    render(renderer, width, height, { allowsBlocks }) {
      target.setSize(width, height);
      const volume = layout ? null : findLoneVolume(listVisibleMeshes(scene));
      isMirrored.value = volume && isMirrorView(volume.matrixWorld, camera) ? 1 : 0;
      if (volume) {
        const raysFor = allowsBlocks ? volume.userData.raymarchRaysFor : 'pixels';
        renderVolume(renderer, volume, raysFor);
        return raysFor;
      }
      if (showsIdleLogo()) {
        still.setSize(width, height);
        if (supersampled.render(renderer, scene, camera, still)) return 'smooth';
      }
      renderer.setMRT(layout);
      renderer.setRenderTarget(target);
      renderer.render(scene, camera);
      renderer.setMRT(null);
      return 'pixels';
    },
    dispose() {
      for (const resource of [target, still, blocks, supersampled]) resource.dispose();
    },
  };
}
