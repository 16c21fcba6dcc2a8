/*
 * Turns an analysis model into the frozen frame the renderer draws, and tells real frames from
 * lookalikes. A model is looked up in a cache first, then checked for earlier admission, and only
 * then validated in full, so drawing the same model repeatedly stays cheap. Two weak collections
 * carry this: one finds the frame of an observation, the other marks frames built here, which the
 * guards then accept without another validation.
 */
import { admittedTopologies, isCompleteAudioFeatureModel } from '../contracts/featureAdmission';
import type {
  AudioFeatureObservationPacket,
  AudioFeatureTopologyPacket,
  CompleteAudioFeatureModel,
} from '../contracts/featureProtocol';
import { isRecord } from '../contracts/fieldChecks';

/**
 * A feature model as the renderer draws it, with what it may do: drive the picture at all, and move the
 * picture (a paused source is still drawn, but holds still).
 */
export interface RendererFeatureFrame extends CompleteAudioFeatureModel {
  readonly frameId: number;
  readonly sourceGeneration: number;
  readonly workerGeneration: number;
  readonly topologyRevision: number;
  readonly renderAuthority: boolean;
  readonly audioMotionAuthority: boolean;
}

/**
 * A frame refers to its own key here, which a WeakMap allows: the entry can still go once nothing
 * else holds the observation or its frame.
 */
const rendererFeatureFrameCache = new WeakMap<AudioFeatureObservationPacket, RendererFeatureFrame>();
/**
 * Holds only frames built from frozen packets, so membership can stand in for the full test.
 */
const builtRendererFeatureFrames = new WeakSet<object>();

/** Whether this very model was admitted in this thread, so that it needs no second test. */
export function isAdmittedAudioFeatureModel(model: unknown): model is CompleteAudioFeatureModel {
  if (!isRecord(model) || !isRecord(model.observation)) return false;
  const observation = model.observation as unknown as AudioFeatureObservationPacket;
  const topology = admittedTopologies.get(observation);
  // Both halves must belong together: an admitted observation paired with another topology object
  // gets no shortcut and goes to the full test.
  return topology !== undefined && topology === model.topology;
}

/** A model drawn on many frames in a row gives the same frame each time. */
export function createRendererFeatureFrame(
  model: CompleteAudioFeatureModel | null | undefined,
): RendererFeatureFrame | null {
  if (model === null || model === undefined) return null;
  if (!isRecord(model)) throw new TypeError('Invalid complete v3 audio feature model');
  const { topology, observation } = model;
  // Fields of an unfrozen packet could be reassigned after the test, so a frame built on one is
  // never remembered.
  const isCacheable =
    isRecord(topology) && isRecord(observation) && Object.isFrozen(topology) && Object.isFrozen(observation);
  if (isCacheable) {
    const cached = rendererFeatureFrameCache.get(observation);
    // The key is the observation alone, so the topology has to be compared too; a different one
    // leads to a new frame that replaces this entry.
    if (cached && cached.topology === topology) return cached;
  }
  // The lookup comes first because it spares the full validation for models already admitted.
  if (!isAdmittedAudioFeatureModel(model) && !isCompleteAudioFeatureModel(model))
    throw new TypeError('Invalid complete v3 audio feature model');

  const frame: RendererFeatureFrame = Object.freeze({
    topology,
    observation,
    frameId: observation.frameId,
    sourceGeneration: observation.sourceGeneration,
    workerGeneration: observation.workerGeneration,
    topologyRevision: observation.topologyRevision,
    renderAuthority: true,
    audioMotionAuthority: mayMove(observation),
  });
  if (isCacheable) {
    rendererFeatureFrameCache.set(observation, frame);
    builtRendererFeatureFrames.add(frame);
  }
  return frame;
}

function mayMove(observation: AudioFeatureObservationPacket): boolean {
  return observation.sourcePhase !== 'paused';
}

export function isRendererFeatureFrame(
  frame: unknown,
  topology?: AudioFeatureTopologyPacket | null,
): frame is RendererFeatureFrame {
  if (!isRecord(frame)) return false;
  // Without a topology to compare, a frame of any topology will do.
  const isOfTopology = !topology || frame.topology === topology;
  if (builtRendererFeatureFrames.has(frame)) return isOfTopology;
  // Frames that were not remembered, such as spread copies or frames over unfrozen packets, are
  // validated in full, and their motion authority must match what the observation gives.
  return (
    typeof frame.renderAuthority === 'boolean' &&
    typeof frame.audioMotionAuthority === 'boolean' &&
    isCompleteAudioFeatureModel(frame) &&
    (frame as Partial<RendererFeatureFrame>).frameId === frame.observation.frameId &&
    isOfTopology &&
    (frame as Partial<RendererFeatureFrame>).audioMotionAuthority === mayMove(frame.observation)
  );
}

export function hasFeatureFrameRenderAuthority(frame: unknown): frame is RendererFeatureFrame {
  // The guard above asks only that renderAuthority is a boolean, so its value still has to be read
  // here.
  return isRendererFeatureFrame(frame) && frame.renderAuthority;
}

export function hasFeatureFrameAudioMotionAuthority(frame: unknown): frame is RendererFeatureFrame {
  // Motion presupposes drawing: a frame without render authority has no motion authority either.
  return hasFeatureFrameRenderAuthority(frame) && frame.audioMotionAuthority;
}
