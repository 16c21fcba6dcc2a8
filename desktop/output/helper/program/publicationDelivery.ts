import type { FrameSize } from './frameSize';

/**
 * How frames last reached Syphon or Spout. It speaks of one publication, named by attachment epoch and revision;
 * before the first delivery it holds only that name and why a frame was dropped.
 */
export interface PublicationDelivery {
  readonly attachmentEpoch: number | null;
  readonly revision: number | null;
  readonly dropReason: string | null;
  /** Wall clock. */
  readonly lastAt?: number;
  /** The same moment on the monotonic clock. */
  readonly lastElapsedMs?: number;
  readonly fps?: number | null;
  readonly size?: FrameSize;
  readonly renderCount?: number;
  readonly handleAt?: number | null;
}

/** A program session's own account of what it publishes. */
export interface ProgramPublicationStatus {
  readonly state: string;
  readonly attachmentEpoch?: number | null;
  readonly revision?: number | null;
  readonly hasClients?: boolean;
  readonly identity?: unknown;
  readonly error?: { readonly message?: string } | null;
}

export function readProgramPublicationStatus(
  session: { getStatus(): { readonly publication?: ProgramPublicationStatus | null } } | null,
): ProgramPublicationStatus | null {
  try {
    return session?.getStatus().publication ?? null;
  } catch {
    return null;
  }
}

/** The delivery, unless it was left by an earlier attachment or revision. */
export function readCurrentPublicationDelivery(
  delivery: PublicationDelivery | null,
  publication: ProgramPublicationStatus | null,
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
