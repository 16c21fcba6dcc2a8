/*
 * Turns the sound that has arrived into the state of the picture, once per tick. An authorized
 * frame is enqueued, the waiting observations are uploaded to the field and baked into the
 * observer, and then the presentation cache, response signals, visibility and debug snapshot
 * follow. Whatever lacks authority, has failed or isn't ready takes a shorter path that hides the
 * volume and clears the signals. Everything is passed on through the runtime state, which is
 * written in place, so the order of these steps matters.
 */
import {
  type AudioFeatureTopologyPacket,
  clamp01,
  clampGeometryExposureSeconds,
  createRendererFeatureFrame,
  hasFeatureFrameRenderAuthority,
  type PacketRevisions,
  RESPONSE_ENVELOPE_GAIN,
  type RendererFeatureFrame,
} from '#engine';
import type { FieldUploadResult } from '../field/fieldSourceRecords';
import { isSilence } from '../field/fieldSynthesis';
import type { CompilingRenderer } from '../gpu/passCompilation';
import { enqueueRaymarchObservation, isStaleTopology } from './observationAdmission';
import { buildRaymarchDebugSnapshot } from './raymarchDebugSnapshot';
import type { RaymarchRuntimeState } from './raymarchRuntimeState';

/** A frame without a sound that may be drawn, and what is known of its source. */
interface IdleFrame {
  readonly fieldState: 'idle';
  readonly renderAuthority: false;
  readonly renderAuthorityRevoked: true;
  /**
   * Decides between the logo and darkness while there is nothing to draw.
   */
  readonly isLiveInputActive: boolean;
}

export interface SourceActivity {
  readonly isPlaying?: boolean;
  readonly isLiveInputActive?: boolean;
}

export interface RaymarchTick {
  /**
   * With null nothing is drained or baked, but time, signals and visibility are still brought up
   * to date.
   */
  readonly renderer: CompilingRenderer | null;
  readonly runtimeState: RaymarchRuntimeState;
  /**
   * Null and an idle frame both mean that there is no sound; only an idle frame can also hide the
   * logo.
   */
  readonly featureFrame: RendererFeatureFrame | IdleFrame | null;
  readonly time: number;
}

/**
 * The presence of `fieldState` tells the two kinds apart, not its value, so a renderer feature
 * frame must not gain a property of that name.
 */
const isIdleFrame = (frame: RaymarchTick['featureFrame']): frame is IdleFrame =>
  frame !== null && 'fieldState' in frame;

/** Whatever changes the observer's pattern at one moment of the sound. */
function buildObserverPatternKey(state: RaymarchRuntimeState, topology: PacketRevisions): string {
  const { raymarchVolumeShape, raymarchBaseRadius } = state.volumeMesh.userData;
  // JSON keeps neighbouring numbers apart: revisions 1 and 23 give a different text from 12 and 3.
  // The presentation revision is left out here and added by the reset token, so a revocation
  // restarts the observer without changing the pattern key.
  return JSON.stringify([
    topology.sourceGeneration,
    topology.workerGeneration,
    topology.timelineRevision,
    topology.processingRevision,
    topology.topologyRevision,
    raymarchVolumeShape,
    raymarchBaseRadius,
    state.cymaticObserverTuning.geometryExposureSeconds,
  ]);
}

/** The observer starts afresh whenever this text changes. */
const buildObserverResetToken = (state: RaymarchRuntimeState, topology: PacketRevisions): string =>
  `${state.presentationRevision} ${buildObserverPatternKey(state, topology)}`;

/**
 * Remembers a frame only once the field has accepted it. After a refusal `uploadedFeatureFrame`
 * still names the earlier frame, which a restart of the observer can bake again.
 */
export function uploadRaymarchFeatureFrame(
  state: RaymarchRuntimeState,
  frame: RendererFeatureFrame,
): FieldUploadResult {
  const result = state.fieldSource.upload(frame);
  if (result.accepted) state.uploadedFeatureFrame = frame;
  return result;
}

/**
 * Expects `frame` to be in the field already: the parameters carry its time, shape and reset
 * token, but not the sound's modal data.
 */
function bakeCymaticObserver(
  state: RaymarchRuntimeState,
  frame: RendererFeatureFrame,
  renderer: CompilingRenderer,
): void {
  const { topology, observation } = frame;
  const { volumeMesh, observationMerging } = state;
  volumeMesh.userData.raymarchBoundaryMode = topology.boundaryMode;
  const observationResetToken = buildObserverResetToken(state, topology);
  // The observer's time comes from the sound, not from the tick: an `endSample` of 102912 at 48000
  // samples a second is 2.144 seconds, however late it is baked.
  const result = state.fieldCache.bake(renderer as never, {
    boundaryMode: topology.boundaryMode,
    volumeShape: volumeMesh.userData.raymarchVolumeShape,
    observationTimeSeconds: observation.endSample / topology.sampleRate,
    observationAdvancing: observation.sourcePhase !== 'paused',
    isSilent: isSilence(observation.normalizationEnergy),
    geometryExposureSeconds: clampGeometryExposureSeconds(
      state.cymaticObserverTuning.geometryExposureSeconds,
    ),
    observationResetToken,
    observationPatternKey: buildObserverPatternKey(state, topology),
    observationCheckpointKey: null,
    modalFieldSpectralSeedDirection: [1, 0],
    mergeSteps: observationMerging.enabled,
  });
  state.cymaticObserverBakeResult = result;
  // Recorded even when nothing was baked; otherwise the comparison in the tick would ask for the
  // same restart again and again.
  state.lastObserverResetToken = observationResetToken;
  if (!result.baked) return;
  state.lastBakedFeatureFrame = frame;
  // One step would have been due anyway, so 128 steps count as 127 merged. A reset may report 0
  // steps, which must not lower the count.
  if (observationMerging.enabled) observationMerging.mergedStepCount += Math.max(0, result.stepCount - 1);
}

/** Bakes the observations that wait: each in turn, or on a GPU that can't keep up the newest for all of them. */
function drainObservations(
  state: RaymarchRuntimeState,
  topology: AudioFeatureTopologyPacket,
  renderer: CompilingRenderer,
): void {
  const { observationHistory: history, observationMerging } = state;
  const bake = (observation: RendererFeatureFrame['observation']) => {
    // The queue holds observations alone, so each is joined again with the topology that its
    // history belongs to.
    const frame = createRendererFeatureFrame({ topology, observation })!;
    uploadRaymarchFeatureFrame(state, frame);
    bakeCymaticObserver(state, frame, renderer);
  };
  if (observationMerging.enabled) {
    // Empties the queue in one go; `overtaken` is the number of older observations that the newest
    // one replaces.
    const newest = history!.takeNewest();
    if (!newest) return;
    observationMerging.overtakenObservationCount += newest.overtaken;
    bake(newest.observation);
    return;
  }
  // The length is read once, so the loop makes no more passes than there were observations at its
  // start, and it ends early if the queue runs dry.
  for (let { queued } = history!.read(); queued > 0; queued--) {
    const observation = history!.take();
    if (!observation) return;
    bake(observation);
  }
}

/**
 * Derives the response from the square root of the energy, scaled by the gain and held between 0
 * and 1. A null frame gives 0, so no glow or motion outlasts the sound.
 */
function setResponseSignals(state: RaymarchRuntimeState, frame: RendererFeatureFrame | null): void {
  const energy = frame ? Math.sqrt(frame.observation.normalizationEnergy) * RESPONSE_ENVELOPE_GAIN : 0;
  const envelope = clamp01(energy);
  state.visualRoot.scale.setScalar(1);
  state.responseEnvelope = state.motionSignal = state.bloomResponseSignal = envelope;
  state.scaleSignal = state.accentEnvelope = 0;
  const { uDensityGain } = state.uniforms;
  if (uDensityGain.value !== state.baseDensityGain) uDensityGain.value = state.baseDensityGain;
}

/** Brings the picture up to the sound that has arrived; without a sound that may be drawn, the idle logo shows. */
export function tickRaymarchRuntime({
  renderer,
  runtimeState: state,
  featureFrame,
  time,
}: RaymarchTick): void {
  // A disposed surface must not be written to or baked again by a late tick.
  if (state.disposed) return;
  // The field treats an idle frame as no frame, while `featureFrame` itself is kept for the choice
  // of the logo below.
  const frame = isIdleFrame(featureFrame) ? null : featureFrame;
  // A frame of an outdated topology leaves everything as it is, even the time, so the picture of
  // the newer one stays up.
  if (frame?.topology && isStaleTopology(frame.topology, state.fieldSource.read().topology)) return;
  // Cleared first, so that after the tick it tells only of a bake made in this tick.
  state.cymaticObserverBakeResult = null;
  const { uTime } = state.uniforms;
  if (uTime.value !== time) uTime.value = time;

  const authorized = hasFeatureFrameRenderAuthority(frame) ? frame : null;
  // Runs before readiness is tested, because the first sound of a newer generation withdraws the
  // presentation, and the volume must then be hidden in this same tick.
  if (authorized && !state.presentationFailure) enqueueRaymarchObservation(state, authorized);
  if (!authorized || state.presentationFailure || !state.presentationReady) {
    state.volumeMesh.visible = false;
    // The logo also shows while a sound is there but its presentation is still being prepared or
    // has failed.
    state.idleOverlay.visible = !(isIdleFrame(featureFrame) && featureFrame.isLiveInputActive);
    setResponseSignals(state, null);
    state.debugSnapshot = buildRaymarchDebugSnapshot(state, null);
    return;
  }

  if (renderer) {
    if (state.observationHistory) drainObservations(state, state.observationTopology!, renderer);
    // Read after the drain, which may have replaced it. If the drain has just baked, the reset
    // token already matches and there is no second bake.
    const uploaded = state.uploadedFeatureFrame;
    // A new shape, radius or persistence restarts the observer even while no new sound arrives.
    if (uploaded && state.lastObserverResetToken !== buildObserverResetToken(state, uploaded.topology)) {
      bakeCymaticObserver(state, uploaded, renderer);
    }
    state.fieldCache.updatePresentationCache(renderer as never);
  }
  // Follows the latest frame accepted, so the response doesn't depend on a bake having taken place
  // in this tick.
  setResponseSignals(state, state.latestFeatureFrame);
  // Until the observer has baked something there is no volume to show, and with the logo hidden as
  // well the picture stays dark.
  state.volumeMesh.visible = state.fieldCache.getObserverState().hasHistory;
  state.idleOverlay.visible = false;
  state.debugSnapshot = buildRaymarchDebugSnapshot(state, state.latestFeatureFrame);
}

/** Draws nothing that isn't backed by a sound: the volume gives way to the logo, or to darkness for a live input. */
export function failClosedRaymarchRuntime(
  state: RaymarchRuntimeState,
  { status, time }: { readonly status: SourceActivity | null; readonly time: number },
): void {
  // Takes the ordinary tick with an idle frame and no renderer, so hiding the volume and clearing
  // the signals is written only once. A null status counts as no live input and shows the logo.
  tickRaymarchRuntime({
    renderer: null,
    runtimeState: state,
    featureFrame: {
      fieldState: 'idle',
      renderAuthority: false,
      renderAuthorityRevoked: true,
      isLiveInputActive: status?.isLiveInputActive === true,
    },
    time,
  });
}
