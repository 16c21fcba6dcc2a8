/*
 * Numbers the messages of one stream, hands them to a given sender and remembers which ones are
 * still unacknowledged. Making the stream sends its opening message at once; models and
 * revocations follow through the same path, which refuses them once the stream is closed. Too many
 * open acknowledgements or a sender that throws closes it for good.
 */
import {
  type CompleteAudioFeatureModel,
  isCompleteAudioFeatureModel,
  isPositiveProtocolInteger,
  nonnegativeInteger,
} from '#engine';
import type {
  AcousticModelAck,
  AcousticSourceStatus,
  AcousticStreamIdentity,
  AcousticStreamMessage,
} from '#shared';

type Kinds = AcousticStreamMessage['kind'];
/**
 * What a caller has to give for a kind; identity, sequence and kind are added on sending.
 */
type Content<Kind extends Kinds> = Omit<
  Extract<AcousticStreamMessage, { kind: Kind }>,
  keyof AcousticStreamIdentity | 'sequence' | 'kind' | 'sink'
>;

const IDENTITY_FIELDS = ['sinkSessionId', 'subscriptionId', 'streamGeneration', 'bootstrapEpoch'] as const;

/**
 * The sequence is not compared, so messages and acknowledgements can be matched to their stream
 * alike.
 */
export const isSameAcousticStream = (one: AcousticStreamIdentity, other: AcousticStreamIdentity): boolean =>
  IDENTITY_FIELDS.every((field) => one[field] === other[field]);

/**
 * Sends a page's feature models to another one that mirrors them. A listener that has stopped acknowledging ends the
 * stream instead of being sent ever more; each answer says whether the stream was still open.
 */
export interface AcousticPresentationStream {
  publish(model: CompleteAudioFeatureModel, sourceStatus: AcousticSourceStatus): boolean;
  revoke(notice: { readonly sourceGeneration: number; readonly reason: string }): boolean;
  /** Whether it was one that was waited for. */
  acknowledge(ack: AcousticModelAck): boolean;
  close(reason?: string): boolean;
  read(): { closed: boolean; sequence: number; pending: number; capacity: number };
}

export function createAcousticPresentationStream({
  identity,
  send,
  capacity = 64,
}: {
  readonly identity: AcousticStreamIdentity;
  readonly send: (message: AcousticStreamMessage) => void;
  /**
   * How many messages may wait for an acknowledgement, with the opening one and revocations
   * counted in.
   */
  readonly capacity?: number;
}): AcousticPresentationStream {
  const isValid =
    identity.sinkSessionId &&
    identity.subscriptionId &&
    isPositiveProtocolInteger(identity.streamGeneration) &&
    nonnegativeInteger(identity.bootstrapEpoch) &&
    isPositiveProtocolInteger(capacity);
  if (!isValid) throw new TypeError('Invalid acoustic presentation stream');

  const unacknowledged = new Set<number>();
  let sequence = 0;
  let closed = false;

  function post<Kind extends Kinds>(kind: Kind, content: Content<Kind>) {
    sequence += 1;
    send({ ...identity, sequence, kind, ...content } as unknown as AcousticStreamMessage);
  }

  function close(reason = 'stream-closed'): boolean {
    if (closed) return false;
    // Set before sending, so that a sender that calls back into the stream finds it closed. The
    // closing message itself awaits no acknowledgement and may go out when the capacity is used
    // up.
    closed = true;
    unacknowledged.clear();
    post('closed', { reason });
    return true;
  }

  function tell<Kind extends Kinds>(kind: Kind, content: Content<Kind>): boolean {
    if (closed) return false;
    if (unacknowledged.size >= capacity) {
      close('acoustic-mirror-capacity-exceeded');
      return false;
    }
    try {
      // Noted before it is sent, under the number that post is about to give it, so that an answer
      // arriving during the call is recognised.
      unacknowledged.add(sequence + 1);
      post(kind, content);
    } catch (cause) {
      // No closing message is tried here, since the sender has just failed.
      closed = true;
      unacknowledged.clear();
      throw new Error('Acoustic mirror send failed', { cause });
    }
    return true;
  }

  // This is sequence 1, which the mirror demands of an opening.
  tell('opened', {});
  return {
    publish(model, sourceStatus) {
      if (!isCompleteAudioFeatureModel(model)) throw new TypeError('Invalid acoustic model publication');
      return tell('model', { model, sourceStatus });
    },
    revoke: ({ sourceGeneration, reason }) => tell('revoked', { sourceGeneration, reason }),
    // Deleting answers true only while the number was waiting, so a second acknowledgement of the
    // same message gives false.
    acknowledge: (ack) =>
      !closed && isSameAcousticStream(ack, identity) && unacknowledged.delete(ack.sequence),
    close,
    read: () => ({ closed, sequence, pending: unacknowledged.size, capacity }),
  };
}
