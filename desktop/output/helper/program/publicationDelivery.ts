import type { ProgramSession, PublicationStatus } from '@tessel/vexan';
import type { EventRate } from '#engine';
import type { PixelSize } from '#shared';

/**
 * How frames last reached Syphon or Spout. It speaks of one publication, named by attachment epoch and revision;
 * before the first delivery it holds only that name and why a frame was dropped.
 */
export interface PublicationDelivery {
  readonly attachmentEpoch: string | null;
  readonly revision: string | null;
  readonly dropReason: string | null;
  /** Wall clock. */
  readonly lastAt?: number;
  /** The same moment on the monotonic clock. */
  readonly lastElapsedMs?: number;
  readonly rate?: EventRate;
  readonly size?: PixelSize;
  readonly renderCount?: number;
  readonly handleAt?: number | null;
}

export function readProgramPublicationStatus(
  session: Pick<ProgramSession, 'getStatus'> | null,
): PublicationStatus | null {
  try {
    return session?.getStatus().publication ?? null;
  } catch {
    return null;
  }
}

/** The delivery, unless it was left by an earlier attachment or revision. */
export function readCurrentPublicationDelivery(
  delivery: PublicationDelivery | null,
  publication: PublicationStatus | null,
): PublicationDelivery | null {
  const attached =
    publication?.state === 'attached' &&
    (publication.attachmentEpoch ?? null) !== null &&
    (publication.revision ?? null) !== null;
  return attached &&
    delivery?.attachmentEpoch === publication.attachmentEpoch &&
    delivery?.revision === publication.revision
    ? delivery
    : null;
}
