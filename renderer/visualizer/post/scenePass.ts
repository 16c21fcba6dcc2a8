import { mrt, output, vec4 } from 'three/tsl';
import {
  type Camera,
  HalfFloatType,
  type MRTNode,
  NearestFilter,
  type Node,
  type Renderer,
  type Scene,
  type Texture,
} from 'three/webgpu';
import { RAYMARCH_SHADER_VARIABLES } from '../volume/volumeIntegrator';
import type { CheckpointAovMode, ScenePass } from './postNodes';
import { createPostTarget, type PostFormats } from './postTargets';

const { baseLight, accentLight, transmittance, motion } = RAYMARCH_SHADER_VARIABLES;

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
  readonly render: (renderer: Renderer, width: number, height: number) => void;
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
  return {
    renderTarget: target,
    getMRT: () => layout,
    attachments: new Map(target.textures.slice(1).map((texture) => [texture.name, texture])),
    render(renderer, width, height) {
      target.setSize(width, height);
      renderer.setMRT(layout);
      renderer.setRenderTarget(target);
      renderer.render(scene, camera);
      renderer.setMRT(null);
    },
    dispose: () => target.dispose(),
  };
}
