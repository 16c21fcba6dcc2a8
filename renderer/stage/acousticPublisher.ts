import {
  ACOUSTIC_MODEL_EVENT_MESSAGE_TYPE,
  type AcousticModelAck,
  type AcousticModelSubscription,
  type AcousticStreamIdentity,
} from '#shared';
import {
  type AcousticPresentationStream,
  createAcousticPresentationStream,
} from '../audio/mirror/acousticPresentationStream';
import type { AudioSession } from '../audio/session/audioSession';

/** Sends the stage's feature models to the main window for as long as that wants them. */
export function createAcousticPublisher({
  audioSession,
  post,
  readEpoch,
}: {
  readonly audioSession: Pick<AudioSession, 'getStatus' | 'featureRuntime'>;
  readonly post: (type: string, payload: unknown) => void;
  /** The bootstrap that a stream would belong to; null while none is applied. */
  readonly readEpoch: () => Pick<AcousticStreamIdentity, 'bootstrapEpoch'> | null;
}) {
  const { featureRuntime } = audioSession;
  let subscription: AcousticModelSubscription | null = null;
  let stream: AcousticPresentationStream | null = null;
  let streamGeneration = 0;

  function close(reason: string) {
    const former = stream;
    stream = null;
    try {
      former?.close(reason);
    } catch {
      // Nobody is there to hear it.
    }
  }

  function tell(speak: (open: AcousticPresentationStream) => unknown) {
    if (!stream) return;
    try {
      speak(stream);
    } catch {
      close('presentation-send-failed');
    }
  }

  const publish = (model: Parameters<AcousticPresentationStream['publish']>[0]) =>
    tell((open) => {
      const { isPlaying, isPlaybackPaused, isLiveInputActive } = audioSession.getStatus();
      open.publish(model, { isPlaying, isPlaybackPaused, isLiveInputActive });
    });

  function open() {
    const epoch = readEpoch();
    if (!subscription || !epoch || stream) return;
    const { sinkSessionId, subscriptionId } = subscription;
    stream = createAcousticPresentationStream({
      identity: { sinkSessionId, subscriptionId, streamGeneration: ++streamGeneration, ...epoch },
      send: (message) => post(ACOUSTIC_MODEL_EVENT_MESSAGE_TYPE, message),
    });
    const latest = featureRuntime.readLatestFeatureModel();
    if (latest) publish(latest);
  }

  const stopFollowing = featureRuntime.subscribeObservations(publish, undefined, (notice) =>
    tell((current) => current.revoke(notice)),
  );

  return {
    /** A bootstrap has been applied. */
    open,
    close,
    acknowledge: (ack: AcousticModelAck) => stream?.acknowledge(ack),
    follow(next: AcousticModelSubscription) {
      const isKnown = next.subscriptionId === subscription?.subscriptionId;
      if (!next.subscriptionId || isKnown === (next.enabled === true)) return;
      close(isKnown ? 'unsubscribed' : 'subscription-replaced');
      subscription = isKnown ? null : next;
      open();
    },
    /** The session is over, and its subscription with it. */
    reset(reason: string) {
      close(reason);
      subscription = null;
    },
    dispose: stopFollowing,
  };
}
