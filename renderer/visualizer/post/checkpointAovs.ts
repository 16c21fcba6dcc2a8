/** What a capture keeps of the ray march beside the picture: nothing, its plain light, or the sound's brightening too. */
const CHECKPOINT_AOV_MODES = ['off', 'base', 'current'] as const;
export type CheckpointAovMode = (typeof CHECKPOINT_AOV_MODES)[number];

export function normalizeCheckpointAovMode(value: unknown): CheckpointAovMode {
  return CHECKPOINT_AOV_MODES.find((mode) => mode === value) ?? 'off';
}

const BASE_CHECKPOINT_ATTACHMENT_NAMES = ['baseRadiance', 'transmittance'] as const;

/** What the scene's draw writes for each mode, by the names of its attachments. */
export const CHECKPOINT_ATTACHMENT_NAMES = {
  off: [],
  base: BASE_CHECKPOINT_ATTACHMENT_NAMES,
  current: [...BASE_CHECKPOINT_ATTACHMENT_NAMES, 'accentRadiance'],
} as const satisfies Record<CheckpointAovMode, readonly string[]>;

const BASE_CHECKPOINT_AOV_NAMES = [...BASE_CHECKPOINT_ATTACHMENT_NAMES, 'coverage'] as const;

/** Names the checkpoint data for whoever compares them with a renderer of their own. */
export const CHECKPOINT_AOV_CONTRACT = {
  volumeKernelIdentity: 'safe-volumetric-carrier-emission-extinction/v2',
  stepControllerIdentity: 'adaptive-error-half-step/v1',
  attachmentFormat: 'rgba16float',
  baseAovIdentities: BASE_CHECKPOINT_AOV_NAMES,
  currentAovIdentities: [...BASE_CHECKPOINT_AOV_NAMES, 'accentRadiance'],
} as const;
