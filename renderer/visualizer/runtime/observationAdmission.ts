import {
  type AudioFeatureObservationPacket,
  type AudioFeatureTopologyPacket,
  type CompleteAudioFeatureModel,
  createRendererFeatureFrame,
  type PacketRevisions,
  REVISION_KEYS,
  readErrorMessage,
} from '#engine';
import { createObservationHistory, ObservationHistoryOverflowError } from '../field/observationHistory';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';

const HISTORY_CAPACITY = 64;

/** When each observation reached the page, for measuring how far the picture is behind. */
const arrivals = new WeakMap<AudioFeatureObservationPacket, number>();

export const readObservationArrivalMs = (observation: AudioFeatureObservationPacket): number | null =>
  arrivals.get(observation) ?? null;

type Revisions = Pick<PacketRevisions, (typeof REVISION_KEYS)[number]>;

/** Below 0 when `a` is older than `b`, above 0 when it is newer; the first revision that differs decides. */
export function compareRevisions(a: Revisions, b: Revisions): number {
  const key = REVISION_KEYS.find((candidate) => a[candidate] !== b[candidate]);
  return key ? a[key] - b[key] : 0;
}

export const isStaleTopology = (topology: Revisions, current: Revisions | null | undefined): boolean =>
  current ? compareRevisions(topology, current) < 0 : false;

/** Everything the picture was made of is void. What was compiled stays, so that it can soon go on. */
export function revokeRaymarchObservations(state: RaymarchRuntimeState): void {
  if (state.disposed) return;
  state.presentationReady = false;
  state.presentationRevision += 1;
  state.observationTopology = null;
  state.observationHistory = null;
  state.latestFeatureFrame = null;
  state.lastBakedFeatureFrame = null;
  state.lastObserverResetToken = null;
  state.volumeMesh.visible = false;
}

function openHistory(state: RaymarchRuntimeState, topology: AudioFeatureTopologyPacket, endSample: number) {
  state.observationTopology = topology;
  state.observationHistory = createObservationHistory({ generation: topology, capacity: HISTORY_CAPACITY });
  state.latestFeatureFrame = null;
  state.presentationFailure = null;
  const gap = state.observationDiscontinuity;
  if (gap && gap.resumedEndSample === null && compareRevisions(gap, topology) === 0) {
    state.observationDiscontinuity = { ...gap, resumedEndSample: endSample };
  }
}

/** On a GPU that can't keep up, what has waited for too long makes way, so that the picture never has to stop. */
function makeRoom({ observationHistory, observationMerging }: RaymarchRuntimeState): void {
  const { queued, capacity } = observationHistory!.read();
  if (queued < capacity) return;
  observationHistory!.takeNewest();
  observationMerging.overtakenObservationCount += queued;
}

/** Queues a feature model for the next frame; true when it will be shown. */
export function enqueueRaymarchObservation(
  state: RaymarchRuntimeState,
  model: CompleteAudioFeatureModel,
): boolean {
  if (state.disposed) return false;
  const frame = createRendererFeatureFrame(model)!;
  if (!state.presentationReady) return false;
  const { topology, observation } = frame;
  if (!arrivals.has(observation)) arrivals.set(observation, performance.now());
  const order = state.observationTopology ? compareRevisions(topology, state.observationTopology) : 0;
  if (order < 0) return false;
  if (order > 0) {
    // A new generation is never mixed into the old one's history; its next model finds the way clear.
    revokeRaymarchObservations(state);
    return false;
  }
  if (!state.observationTopology) openHistory(state, topology, observation.endSample);
  if (frame.frameId <= (state.latestFeatureFrame?.frameId ?? 0) || state.presentationFailure) return false;
  state.latestFeatureFrame = frame;
  if (state.observationMerging.enabled) makeRoom(state);
  try {
    return state.observationHistory!.offer(observation);
  } catch (error) {
    if (!(error instanceof ObservationHistoryOverflowError)) {
      state.presentationFailure = readErrorMessage(error);
      throw error;
    }
    const { sourceGeneration, workerGeneration, timelineRevision, processingRevision, topologyRevision } =
      topology;
    state.observationDiscontinuity = {
      count: (state.observationDiscontinuity?.count ?? 0) + 1,
      reason: 'observation-history-overflow',
      sourceGeneration,
      workerGeneration,
      timelineRevision,
      processingRevision,
      topologyRevision,
      firstDiscardedEndSample: error.firstDiscardedEndSample,
      overflowEndSample: error.overflowEndSample,
      resumedEndSample: null,
    };
    revokeRaymarchObservations(state);
    return false;
  }
}
