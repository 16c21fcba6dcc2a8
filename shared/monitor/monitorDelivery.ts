import { isRecord } from '#engine';
import { type ImageLease, normalizeImageLease } from './imageLease';
import { isSessionId, MAX_PROGRAM_FRAME_SIZE, type ProgramFrameDescriptor } from './programFrame';
import { normalizeUint64 } from './uint64';

/** What a consumer is asked to show right now. */
export interface MonitorDeliveryIdentity {
  readonly consumerEpoch: string;
  readonly deliveryEpoch: string;
}

/** Tells a producer to send the pictures of one generation. */
interface MonitorActivation extends MonitorDeliveryIdentity {
  readonly sessionId: string;
  readonly producerEpoch: string;
  readonly imageEpoch: string;
}

/** What comes with every picture that a page receives. */
export interface MonitorDelivery extends ImageLease {
  readonly deliveryEpoch: string;
}

/** A consumer's report that a delivery, or one picture of it, could not be shown. */
export interface MonitorFailure extends MonitorDeliveryIdentity {
  readonly lease: MonitorDelivery | null;
  /** The GPU may still be reading the picture. */
  readonly unconfirmed: boolean;
  readonly error: string;
}

/** A producer's report that it can't go on with what it was activated for. */
interface MonitorProducerFailure extends MonitorActivation {
  readonly error: string;
}

/** Names a program across its frames; null without one. */
export function identifyMonitorProgram(
  program: Pick<ProgramFrameDescriptor, 'sessionId' | 'producerEpoch' | 'resourceEpoch'> | null | undefined,
): string | null {
  return program ? [program.sessionId, program.producerEpoch, program.resourceEpoch].join('|') : null;
}

export function isMonitorDeliveryIdentity(value: unknown): value is MonitorDeliveryIdentity {
  return (
    isRecord(value) &&
    normalizeUint64(value.consumerEpoch, true) !== null &&
    normalizeUint64(value.deliveryEpoch, true) !== null
  );
}

export function hasCurrentMonitorDeliveryIdentity(
  value: unknown,
  current: { readonly consumerEpoch: string | null; readonly deliveryEpoch: string },
): boolean {
  return (
    isMonitorDeliveryIdentity(value) &&
    value.deliveryEpoch === current.deliveryEpoch &&
    value.consumerEpoch === current.consumerEpoch
  );
}

export function normalizeImageBinding(value: unknown): MonitorActivation | null {
  if (!isMonitorDeliveryIdentity(value)) return null;
  const { sessionId, producerEpoch, imageEpoch, consumerEpoch, deliveryEpoch } = value as MonitorActivation;
  if (!isSessionId(sessionId)) return null;
  if (normalizeUint64(producerEpoch, true) === null || normalizeUint64(imageEpoch, true) === null)
    return null;
  return { sessionId, producerEpoch, imageEpoch, consumerEpoch, deliveryEpoch };
}

export function normalizeMonitorDelivery(value: unknown): MonitorDelivery | null {
  if (!isMonitorDeliveryIdentity(value)) return null;
  const lease = normalizeImageLease(value, MAX_PROGRAM_FRAME_SIZE);
  return lease && { ...lease, deliveryEpoch: value.deliveryEpoch };
}

export function normalizeMonitorFailure(value: unknown): MonitorFailure | null {
  if (!isRecord(value)) return null;
  const lease = normalizeMonitorDelivery(value.lease);
  if (!lease && (value.lease ?? null) !== null) return null;
  const identity = lease ?? value;
  const unconfirmed = value.unconfirmed === true;
  if (!isMonitorDeliveryIdentity(identity) || typeof value.error !== 'string') return null;
  if (unconfirmed && !lease) return null;
  const { consumerEpoch, deliveryEpoch } = identity;
  if ((value.consumerEpoch ?? consumerEpoch) !== consumerEpoch) return null;
  if ((value.deliveryEpoch ?? deliveryEpoch) !== deliveryEpoch) return null;
  return { consumerEpoch, deliveryEpoch, lease, unconfirmed, error: value.error };
}

export function normalizeMonitorProducerFailure(value: unknown): MonitorProducerFailure | null {
  const binding = normalizeImageBinding(value);
  const { error } = (value ?? {}) as { error?: unknown };
  return binding && typeof error === 'string' ? { ...binding, error } : null;
}
