import type { AudioCaptureLease } from '../contracts/audioCaptureLease';
import type { AudioFeatureEpoch } from './featureEpoch';

// The one definition of what travels on the port between a producer of samples and the feature worker.

export const PCM_LOAN_FRAMES = 512;
export const PCM_LOAN_BUFFER_BYTES = PCM_LOAN_FRAMES * Float32Array.BYTES_PER_ELEMENT;

/** Credits may come back this late before a producer runs out of slots. */
export const PCM_RETURN_STALL_MS = 500;

/** How many slots a producer makes before it captures: enough for late credits, and one that is being filled. */
export function pcmSlotCapacity(sampleRate: number, returnStallMs = PCM_RETURN_STALL_MS): number {
  return 1 + Math.ceil((sampleRate * returnStallMs) / 1000 / PCM_LOAN_FRAMES);
}

/** Which run of analysis a producer's message is for, and how its samples are laid out. */
export interface PcmMessageEpoch extends AudioFeatureEpoch {
  readonly protocolVersion: 3;
  readonly sampleRate: number;
  readonly channelCount: number;
}

/** Under which grant, and when on the capturing machine's clock, a loan was captured outside the page. */
export interface AudioCaptureEnvelope extends AudioCaptureLease {
  readonly hostTimeNs: bigint;
}

/**
 * One block of samples, lent to the worker until its credit comes back. Each channel's buffer holds
 * `PCM_LOAN_FRAMES` 32-bit floats, of which the first `frameCount` are samples.
 */
export interface PcmLoanMessage extends PcmMessageEpoch {
  readonly type: 'pcm';
  readonly slot: number;
  readonly sequence: number;
  readonly startSample: number;
  readonly frameCount: number;
  readonly postSourceSilence: boolean;
  /** Where the page's audio clock stood; only the capture worklet tells it. */
  readonly contextFrame?: number;
  readonly buffers: readonly ArrayBuffer[];
  readonly capture?: AudioCaptureEnvelope;
}

export type PcmLifecycleType = 'started' | 'resumed' | 'paused' | 'ended' | 'fault';

/** A change in the life of a captured source, at the place in the stream where it takes effect. */
export interface PcmLifecycleEvent extends PcmMessageEpoch {
  readonly type: PcmLifecycleType;
  readonly reason: string | null;
  readonly contextFrame: number;
  readonly startSample: number;
  readonly nextSequence: number;
  readonly phase: string;
  readonly postSourceSilence: boolean;
}

export type PcmRefusalReason =
  | 'generation-mismatch'
  | 'paused'
  | 'processing'
  | 'discontinuous'
  | 'invalid-pcm'
  | 'duplicate'
  | 'stale-block'
  | 'sample-gap-or-overlap'
  | 'source-ended'
  | 'invalid-post-source-silence'
  | 'cursor-overflow'
  | 'processing-failed';

/** What became of a block; a refusal with `discontinuity` broke the stream for good. */
export type PcmAdmissionResult<Reason extends string = string> =
  | { readonly accepted: true; readonly processedFrames: number }
  | { readonly accepted: false; readonly reason: Reason; readonly discontinuity?: true };

/** Gives a loan's slot back to its producer, whatever became of the samples. */
export interface PcmRecycleCredit {
  readonly type: 'recycle';
  readonly slot: number;
  readonly sequence: number;
  readonly accepted: PcmAdmissionResult;
  readonly capture?: AudioCaptureLease;
  /** The loan's own buffers, when they were moved to the worker instead of copied. */
  readonly buffers?: readonly ArrayBuffer[];
}
