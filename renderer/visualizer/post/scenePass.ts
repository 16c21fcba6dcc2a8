import { float, min, mrt, output, texture, vec2, vec4 } from 'three/tsl';
import {
  type Camera,
  HalfFloatType,
  type Mesh,
  type MRTNode,
  NearestFilter,
  type Node,
  type Renderer,
  type Scene,
  type Texture,
} from 'three/webgpu';
import { isMirrorView } from '../volume/mirrorView';
import type { RaymarchVolumeMesh } from '../volume/raymarchVolumeMesh';
import { RAYMARCH_SHADER_VARIABLES } from '../volume/volumeIntegrator';
import type { CheckpointAovMode, ScenePass } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';
import { resolveSceneBounds } from './sceneBounds';
import { createScreenPass, screenPassUv } from './screenPass';
import { createSupersampledScene } from './supersampledScene';

const { baseLight, accentLight, transmittance, motion } = RAYMARCH_SHADER_VARIABLES;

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

const isIdleLogo = (meshes: readonly Mesh[]) =>
  meshes.length > 0 && meshes.every(({ userData }) => 'idleLogoLayer' in userData);

/** What the scene's draw writes beside the picture, by the names of its attachments. */
const ATTACHMENTS = {
  velocity: () => vec4(motion, 0, 1),
  baseRadiance: () => vec4(baseLight, 1),
  transmittance: () => vec4(transmittance, transmittance, transmittance, 1),
  accentRadiance: () => vec4(accentLight, 1),
} satisfies Record<string, () => Node<'vec4'>>;
type AttachmentName = keyof typeof ATTACHMENTS;

/** The raymarch's own quantities that a checkpoint capture reads back. */
export const CHECKPOINT_ATTACHMENTS: Record<CheckpointAovMode, readonly AttachmentName[]> = {
  off: [],
  base: ['baseRadiance', 'transmittance'],
  current: ['baseRadiance', 'transmittance', 'accentRadiance'],
};

export type DrawnScene = ScenePass & {
  readonly attachments: ReadonlyMap<string, Texture>;
  /** Answers whether its edges are smooth already. */
  readonly render: (renderer: Renderer, width: number, height: number) => boolean;
};

export function createScenePass(
  scene: Scene,
  camera: Camera,
  formats: PostFormats,
  { followsMotion, checkpointAovMode }: { followsMotion: boolean; checkpointAovMode: CheckpointAovMode },
): DrawnScene {
  const checkpoints = CHECKPOINT_ATTACHMENTS[checkpointAovMode];
  const names: AttachmentName[] = [...(followsMotion ? (['velocity'] as const) : []), ...checkpoints];
  // So many attachments only fit a pixel when all of them are half floats.
  const target = createPostTarget('output', checkpoints.length > 0 ? HalfFloatType : formats.light);
  for (const name of names) {
    const texture = target.texture.clone();
    texture.name = name;
    texture.type = HalfFloatType;
    texture.minFilter = texture.magFilter = NearestFilter;
    target.textures.push(texture);
  }
  const layout: MRTNode | null =
    names.length > 0
      ? mrt({ output, ...Object.fromEntries(names.map((name) => [name, ATTACHMENTS[name]()])) })
      : null;

  // Marching rays is most of a frame's work, and many views are mirror images of themselves: then half of it does.
  const half = createPostTarget('Tessel.leftHalf', formats.light, { nearest: true });
  const mirrored = vec2(min(screenPassUv.x, screenPassUv.x.oneMinus()), screenPassUv.y);
  const mirrorPass = createScreenPass(
    'Tessel.mirror',
    texture<'vec4'>(half.texture, mirrored).level(float(0)),
  );
  function renderMirrored(renderer: Renderer, volume: RaymarchVolumeMesh, width: number, height: number) {
    half.setSize(width, height);
    volume.userData.raymarchDrawsLeftHalf = true;
    renderer.setRenderTarget(half);
    renderer.render(scene, camera);
    volume.userData.raymarchDrawsLeftHalf = false;
    mirrorPass.render(renderer, target, resolveSceneBounds(scene, camera, width, height) ?? undefined);
  }

  const supersampled = createSupersampledScene(formats);

  return {
    renderTarget: target,
    getMRT: () => layout,
    attachments: new Map(target.textures.slice(1).map((texture) => [texture.name, texture])),
    render(renderer, width, height) {
      target.setSize(width, height);
      const meshes = layout ? [] : listVisibleMeshes(scene);
      const volume = findLoneVolume(meshes);
      if (volume && isMirrorView(volume.matrixWorld, camera)) {
        renderMirrored(renderer, volume, width, height);
        return false;
      }
      if (isIdleLogo(meshes) && supersampled.render(renderer, scene, camera, target)) return true;
      renderer.setMRT(layout);
      renderer.setRenderTarget(target);
      renderer.render(scene, camera);
      renderer.setMRT(null);
      return false;
    },
    dispose() {
      for (const resource of [target, half, mirrorPass, supersampled]) resource.dispose();
    },
  };
}
