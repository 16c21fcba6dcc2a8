import { RENDER_DEFAULTS } from '#engine';
import { normalizeOutputMode, OUTPUT_MODES, type OutputMode } from '#shared';
import type { PostNodes, PostPipeline } from './postNodes';

type TopologyKeyParts = {
  carrierTruthEnabled?: boolean;
  outputMode: OutputMode;
  smaaEnabled: boolean;
  temporalHistoryEnabled: boolean;
};

/** Two topologies with equal keys draw the same stages, so switching between them does nothing. */
export function buildOutputTopologyKey(parts: TopologyKeyParts): string {
  if (parts.carrierTruthEnabled) return `carrier-truth:${parts.outputMode}`;
  return `${parts.outputMode}:${parts.temporalHistoryEnabled ? 1 : 0}:${parts.smaaEnabled ? 1 : 0}`;
}

function resolveTemporalHistoryEnabled(postNodes: PostNodes, requested?: boolean | null): boolean {
  if (!postNodes.traaNode) return false;
  return requested ?? postNodes.__tesselOutputTopologyTemporalEnabled;
}

/** Morphological anti-aliasing blends neighbours, which would smear the coverage of a transparent picture. */
export function resolveSmaaEnabled(
  postNodes: Pick<PostNodes, 'carrierTruthEnabled'> & Partial<PostNodes>,
  requested?: boolean | null,
  outputMode?: OutputMode | null,
): boolean {
  if (postNodes.carrierTruthEnabled || normalizeOutputMode(outputMode) === OUTPUT_MODES.transparent) {
    return false;
  }
  return requested ?? postNodes.__tesselOutputTopologySmaaEnabled ?? RENDER_DEFAULTS.smaaEnabled;
}

/** Switches a pipeline's last stages; true when they changed. */
export function applyOutputTopology(
  pipeline: PostPipeline | null | undefined,
  postNodes: PostNodes | null | undefined,
  requested: {
    outputMode: OutputMode;
    temporalHistoryEnabled?: boolean | null;
    smaaEnabled?: boolean | null;
  },
): boolean {
  if (!pipeline || !postNodes) return false;
  const { outputMode } = requested;
  const temporalHistoryEnabled = resolveTemporalHistoryEnabled(postNodes, requested.temporalHistoryEnabled);
  const smaaEnabled = resolveSmaaEnabled(postNodes, requested.smaaEnabled, outputMode);
  const { carrierTruthEnabled } = postNodes;
  const key = buildOutputTopologyKey({
    carrierTruthEnabled,
    outputMode,
    smaaEnabled,
    temporalHistoryEnabled,
  });
  if (key === postNodes.__tesselOutputTopologyKey) return false;
  postNodes.composeOutput({ outputMode, temporalHistoryEnabled, smaaEnabled });
  postNodes.__tesselOutputTopologyKey = key;
  postNodes.__tesselOutputTopologyTemporalEnabled = temporalHistoryEnabled;
  postNodes.__tesselOutputTopologySmaaEnabled = smaaEnabled;
  return true;
}

/** Whether morphological anti-aliasing is part of the picture now. */
export function readSmaaActive(postNodes: PostNodes | null | undefined): boolean {
  return Boolean(postNodes?.smaaNode);
}

export function readTemporalHistoryState(postNodes: PostNodes | null | undefined): boolean {
  return Boolean(postNodes?.traaNode && postNodes.__tesselOutputTopologyTemporalEnabled);
}

type BloomSettings = {
  enabled?: boolean | null;
  strength?: number | null;
  radius?: number | null;
  threshold?: number | null;
};

export function setPostBloomUniforms(
  postNodes: PostNodes | null | undefined,
  { enabled, strength, radius, threshold }: BloomSettings,
): void {
  if (!postNodes) return;
  if (typeof enabled === 'boolean') postNodes.bloomUniforms.enabled.value = enabled ? 1 : 0;
  for (const pass of postNodes.bloomPasses) {
    pass.strength.value = strength ?? pass.strength.value;
    pass.radius.value = radius ?? pass.radius.value;
    pass.threshold.value = threshold ?? pass.threshold.value;
  }
}
