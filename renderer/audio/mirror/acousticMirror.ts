/*
 * Checks messages from another page's presentation stream and keeps the newest model they bring,
 * along with a frame ready for drawing. A subscription is bound first, then an opening message
 * starts a stream, and from there messages must arrive numbered without a gap. Model and frame are
 * replaced together and dropped together, and observers hear of both. A break in the stream leaves
 * the mirror failed until a newer stream opens or it is bound again, whereas a revoked source only
 * empties it.
 */
import {
  type AudioFeatureObservationPacket,
  type CompleteAudioFeatureModel,
  createAdmittedAudioFeatureModel,
  createRendererFeatureFrame,
  isPositiveProtocolInteger,
  isRecord,
  nonnegativeInteger,
  REVISION_KEYS,
  type RendererFeatureFrame,
} from '#engine';
import type { AcousticSourceStatus, AcousticStreamIdentity, AcousticStreamMessage } from '#shared';
import { createFeatureObservers, type FeatureObservers } from '../featureObservers';
import { isSameAcousticStream } from './acousticPresentationStream';

/** One mirrored model in the form in which a preview draws a frame that comes from elsewhere. */
export interface AcousticExternalFrame {
  readonly featureFrame: RendererFeatureFrame;
  readonly status: AcousticSourceStatus;
  readonly clockMode: 'live' | 'file';
  /** Seconds. */
  readonly time: number;
  readonly deltaTime: number;
  readonly frameSequence: number;
  /**
   * Made of subscription, stream generation and message sequence, so that a frame number used
   * again after a restart still gives a new identity.
   */
  readonly frameIdentity: string;
}

interface AcousticMirrorStatus {
  readonly sourceGeneration: number | null;
  readonly workerGeneration: number | null;
  readonly timelineRevision: number | null;
  readonly processingRevision: number | null;
  readonly topologyRevision: number | null;
  readonly latestAcceptedFrameId: number;
  readonly phase: string;
  /**
   * True whenever no model is held, so also before the first one has come.
   */
  readonly revoked: boolean;
  readonly renderAuthorityRevoked: boolean;
  readonly state: 'idle' | 'ready' | 'failed';
  readonly reason: string;
}

/** Holds the feature models of another page, to be read in place of an analysis of one's own. */
export interface AcousticMirror {
  /** Follows a subscription from its beginning, or none. */
  bind(subscription: Pick<AcousticStreamIdentity, 'sinkSessionId' | 'subscriptionId'> | null): void;
  /** Whether the message was accepted; exactly those are to be acknowledged. */
  accept(message: AcousticStreamMessage): boolean;
  readLatestFeatureModel(): CompleteAudioFeatureModel | null;
  readExternalFrame(): AcousticExternalFrame | null;
  getStatus(): AcousticMirrorStatus;
  subscribeObservations: FeatureObservers['subscribe'];
}

/** Why a model can't follow the one before it, if it can't. */
function findBreak(next: AudioFeatureObservationPacket, last: AudioFeatureObservationPacket): string | null {
  // The first key that differs decides, in the order of the list. A higher value starts a new run,
  // in which frame and sample numbers needn't continue; a lower one is a leftover.
  const changed = REVISION_KEYS.find((key) => next[key] !== last[key]);
  if (changed) return next[changed] < last[changed] ? 'stale-acoustic-epoch' : null;
  // Both must fit: after frame 5 ending at sample 4000 only frame 6 starting at 4000 continues.
  const continues = next.frameId === last.frameId + 1 && next.startSample === last.endSample;
  return continues ? null : 'acoustic-observation-gap';
}

export function createAcousticMirror(): AcousticMirror {
  const observers = createFeatureObservers();
  let binding: Parameters<AcousticMirror['bind']>[0] = null;
  let stream: AcousticStreamIdentity | null = null;
  let lastSequence = 0;
  // Models of a lower source generation are refused; the generation itself is still welcome.
  let oldestValidSource = 0;
  let model: CompleteAudioFeatureModel | null = null;
  let frame: AcousticExternalFrame | null = null;
  let failed = false;
  let reason = 'not-subscribed';

  // Model and frame go before the observers are told, so that one that reads back finds nothing
  // old. The failed flag is left to the caller.
  function drop(why: string) {
    model = null;
    frame = null;
    reason = why;
    observers.revoke({ reason, sourceGeneration: oldestValidSource });
  }

  // Resets all that belongs to one stream. The revocation limit goes too, since it was counted for
  // the stream before; observers therefore hear of generation 0 here.
  function begin(next: AcousticStreamIdentity | null, sequence: number, why: string) {
    stream = next;
    lastSequence = sequence;
    oldestValidSource = 0;
    failed = false;
    drop(why);
  }

  // Answers false so that a caller can return it directly, and the message that broke the stream
  // is not acknowledged.
  function fail(why: string): false {
    failed = true;
    drop(why);
    return false;
  }

  function isAddressedHere({ sinkSessionId, subscriptionId, ...message }: AcousticStreamMessage): boolean {
    return (
      binding !== null &&
      sinkSessionId === binding.sinkSessionId &&
      subscriptionId === binding.subscriptionId &&
      isPositiveProtocolInteger(message.streamGeneration) &&
      isPositiveProtocolInteger(message.sequence) &&
      nonnegativeInteger(message.bootstrapEpoch)
    );
  }

  function open(message: AcousticStreamMessage): boolean {
    const { sinkSessionId, subscriptionId, streamGeneration, bootstrapEpoch, sequence } = message;
    // The generation must rise and the bootstrap epoch must not fall. After generation 1 in epoch
    // 1, generation 2 in epoch 1 opens, but generation 2 in epoch 0 doesn't. With no stream since
    // the binding, any passes.
    const isNewer =
      !stream || (bootstrapEpoch >= stream.bootstrapEpoch && streamGeneration > stream.streamGeneration);
    // A refused opening leaves the current stream as it was, without failing it.
    if (sequence !== 1 || !isNewer) return false;
    begin({ sinkSessionId, subscriptionId, streamGeneration, bootstrapEpoch }, 1, 'stream-opened');
    return true;
  }

  function acceptModel(message: AcousticStreamMessage): boolean {
    const given = message.kind === 'model' && isRecord(message.model) ? message.model : null;
    if (!given?.observation || !given.topology) return fail('invalid-acoustic-model');
    // Each message brings its own copy of the apparatus; while it is the same, so is the object.
    const isSameApparatus = REVISION_KEYS.every((key) => given.topology[key] === model?.topology[key]);
    const next = createAdmittedAudioFeatureModel(
      given.observation,
      isSameApparatus ? model!.topology : given.topology,
    );
    if (!next) return fail('invalid-acoustic-model');
    const { observation, topology } = next;
    // After a revocation with generation 2, a model of generation 1 ends the stream and one of
    // generation 2 is taken.
    if (observation.sourceGeneration < oldestValidSource) return fail('revoked-source-model');
    // Without a model before it, as after an opening or a revocation, any frame may be the first.
    const broken = model && findBreak(observation, model.observation);
    if (broken) return fail(broken);

    const { sourceStatus, subscriptionId, streamGeneration, sequence } = message as Extract<
      AcousticStreamMessage,
      { kind: 'model' }
    >;
    model = next;
    // The time is that of the frame's end: end sample 1600 at 48000 Hz gives about 0.033 seconds,
    // and its 800 samples a delta of about 0.017.
    frame = Object.freeze({
      featureFrame: createRendererFeatureFrame(next)!,
      status: sourceStatus,
      clockMode: sourceStatus?.isLiveInputActive === true ? 'live' : 'file',
      time: observation.endSample / topology.sampleRate,
      deltaTime: (observation.endSample - observation.startSample) / topology.sampleRate,
      frameSequence: observation.frameId,
      frameIdentity: `${subscriptionId}:${streamGeneration}:${sequence}`,
    });
    reason = 'observation-accepted';
    // Comes last, so that an observer that reads the mirror finds the model, frame and reason that
    // belong together.
    observers.publish(next);
    return true;
  }

  return {
    bind(subscription) {
      binding = subscription;
      // Forgets the stream even when the same subscription is bound again, so its next opening may
      // have any generation.
      begin(null, 0, subscription ? 'awaiting-stream' : 'not-subscribed');
    },
    accept(message) {
      if (!isRecord(message) || !isAddressedHere(message)) return false;
      // Stands before the check for failure, because a newer opening is the way out of it.
      if (message.kind === 'opened') return open(message);
      // Repeats and messages of another stream are ignored without harm: with 2 as the last
      // sequence, another 2 changes nothing.
      if (!stream || failed || !isSameAcousticStream(message, stream) || message.sequence <= lastSequence) {
        return false;
      }
      if (message.sequence !== lastSequence + 1) return fail('acoustic-mirror-sequence-gap');
      // Counted before the content is looked at, so a message that is then refused has still used
      // its number.
      lastSequence = message.sequence;
      // An orderly end also counts as failure: the model is dropped and later messages of this
      // stream are ignored.
      if (message.kind === 'closed') return fail(message.reason || 'stream-closed');
      if (message.kind !== 'revoked') return acceptModel(message);
      if (!isPositiveProtocolInteger(message.sourceGeneration)) return fail('invalid-source-revocation');
      // The limit never sinks, even if a later notice names a lower generation.
      oldestValidSource = Math.max(oldestValidSource, message.sourceGeneration);
      drop(message.reason || 'source-revoked');
      return true;
    },
    readLatestFeatureModel: () => model,
    readExternalFrame: () => frame,
    getStatus() {
      const observation = model?.observation;
      return {
        sourceGeneration: observation?.sourceGeneration ?? null,
        workerGeneration: observation?.workerGeneration ?? null,
        timelineRevision: observation?.timelineRevision ?? null,
        processingRevision: observation?.processingRevision ?? null,
        topologyRevision: observation?.topologyRevision ?? null,
        latestAcceptedFrameId: observation?.frameId ?? 0,
        phase: observation?.sourcePhase ?? 'idle',
        revoked: !model,
        renderAuthorityRevoked: !model,
        state: failed ? 'failed' : model ? 'ready' : 'idle',
        reason,
      };
    },
    subscribeObservations: observers.subscribe,
  };
}
