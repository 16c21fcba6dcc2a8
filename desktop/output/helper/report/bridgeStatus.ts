/*
 * Boils the program session's publication status and the sink's delivery record down to one
 * snapshot of how the stage's program is published. The publication is read first, because the
 * recorded delivery is looked up against it. The delivery then settles whether publishing still
 * counts as active, how large the frames are and how fast they leave. Nothing is kept between
 * calls, and one clock reading serves both the freshness test and the rate.
 */
import type { ProgramSession } from '@tessel/vexan';
import { readProgramSessionClientHandle } from '@tessel/vexan/diagnostics';
import { type FrameSize, OUTPUT_SERVER_NAME } from '#shared';
import { readCurrentPublicationDelivery, readProgramPublicationStatus } from '../program/publicationDelivery';
import type { SinkDeliveryState } from '../program/sinkDeliveryState';
import { NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS } from '../watch/watchdogs';

/** How the program that the long-lived stage renders is published. */
export interface AuthoritativeBridgeStatus {
  readonly publishActive: boolean;
  readonly publishErrors: readonly string[];
  readonly frameSize: FrameSize | null;
  readonly serverName: string | null;
  readonly serverDescriptionHandle: unknown;
  readonly publishFps: number | null;
}

interface BridgeStatusSource {
  readonly isRenderHostActive: boolean;
  readonly isNativeOutputSinkEnabled: boolean;
  readonly programSession: ProgramSession | null;
  readonly nativeSinkState: SinkDeliveryState;
  readonly nativeOutputError: string | null;
  readonly stageFrameSize: FrameSize | null;
  /** On the monotonic clock. */
  readonly nowMs?: number;
}

/**
 * One object serves every reading without an active host. The freeze is shallow, so only the
 * readonly type keeps callers from changing the list of errors in it.
 */
const INACTIVE: AuthoritativeBridgeStatus = Object.freeze({
  publishActive: false,
  publishErrors: [],
  frameSize: null,
  serverName: null,
  serverDescriptionHandle: null,
  publishFps: null,
});

/** What clients see the published program as; null when there is nothing to see, or when asking fails. */
export function readClientHandle(session: ProgramSession | null): unknown {
  try {
    return session && readProgramSessionClientHandle(session);
  } catch {
    return null;
  }
}

export function readAuthoritativeBridgeStatus({
  isRenderHostActive,
  isNativeOutputSinkEnabled,
  programSession,
  nativeSinkState,
  nativeOutputError,
  stageFrameSize,
  nowMs = performance.now(),
}: BridgeStatusSource): AuthoritativeBridgeStatus {
  if (!isRenderHostActive) return INACTIVE;
  // A sink that is switched off is treated like a missing session, so clients get no handle from
  // it.
  const session = isNativeOutputSinkEnabled ? programSession : null;
  const publication = readProgramPublicationStatus(session);
  const delivery = readCurrentPublicationDelivery(nativeSinkState.publicationDelivery, publication);
  const { lastElapsedMs } = delivery ?? {};
  // Without a delivery the elapsed time is undefined and publishing counts as inactive; a delivery
  // exactly as old as the timeout still counts as active. The publication's error precedes the
  // stage's, and the backend status passes on only the first.
  return {
    publishActive:
      lastElapsedMs !== undefined && nowMs - lastElapsedMs <= NATIVE_PUBLISH_FRESHNESS_TIMEOUT_MS,
    publishErrors: [publication?.error?.message, nativeOutputError].filter((text) => !!text) as string[],
    frameSize: delivery?.size ?? stageFrameSize,
    serverName: OUTPUT_SERVER_NAME,
    serverDescriptionHandle: readClientHandle(session),
    publishFps: delivery?.rate?.read(nowMs) ?? null,
  };
}
