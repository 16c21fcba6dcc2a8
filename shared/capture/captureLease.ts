import type { AudioCaptureLease, PcmInputFormat } from '#engine';

/** A page's right to one capture, with what it will hear. It is sent back with every further request. */
export interface CaptureGrant extends AudioCaptureLease {
  readonly format: PcmInputFormat;
}

/** How far one capture has come. Frames are counted from its start. */
export interface CaptureProgress {
  readonly phase: string;
  readonly reason: string | null;
  readonly hostTimeNs: bigint;
  /** How loud the newest sound was; null before any, and after the end. */
  readonly rms: number | null;
  readonly initialDiscontinuity: boolean;
  readonly capturedFrames: bigint;
  readonly nativeQueuedFrames: bigint;
  readonly pendingFrames: number;
  readonly acceptedFrames: number;
  readonly inFlightFrames: number;
  readonly cancelledFrames: bigint;
}

export type CapturePhase =
  | 'waiting-for-utility'
  | 'resolving'
  | 'opening'
  | 'opened'
  | 'preparing'
  | 'prepared'
  | 'starting'
  | 'running'
  | 'stopping'
  | 'stopped'
  | 'faulted';

/** What a page hears of its capture, with every change. */
export interface CaptureStateSnapshot extends AudioCaptureLease {
  /** The request that opened it. */
  readonly requestId: number;
  readonly phase: CapturePhase;
  readonly reason: string | null;
  readonly capture: CaptureProgress | null;
}
