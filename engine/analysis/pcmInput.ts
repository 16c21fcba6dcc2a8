import type { AudioCaptureLease } from '../contracts/audioCaptureLease';
import { isAudioCaptureLease } from '../contracts/audioCaptureLease';
import type { PcmLifecycleType, PcmMessageEpoch } from './pcmPortMessages';

export const PCM_INPUT_SAMPLE_RATES = Object.freeze([44100, 48000, 88200, 96000] as const);

/** How an input's samples come: always two channels, at a rate that is never converted. */
export interface PcmInputFormat {
  readonly sampleRate: number;
  readonly channelCount: 2;
}

/**
 * How sample buffers come back to an input: moved there and back ("transfer"), or copied into each message so
 * that only the word returns ("credit"). Sound captured outside the page is tied to its lease.
 */
export interface PcmInputConnection {
  readonly recycleMode: 'transfer' | 'credit';
  readonly captureLease?: AudioCaptureLease;
}

/** When something is to happen to an input: at a frame of the page's audio clock, or as soon as sound comes. */
export type PcmInputBoundary =
  { readonly type: 'scheduled-frame'; readonly frame: number } | { readonly type: 'next-callback' };

export interface PcmInputStartPlan {
  readonly boundary: PcmInputBoundary;
  readonly endBoundary?: PcmInputBoundary;
}

/** What an input tells of its own life; the capture worklet's events carry more than is read here. */
export interface PcmInputEvent {
  readonly type: PcmLifecycleType;
  readonly reason?: string | null;
  readonly phase?: string;
  readonly postSourceSilence?: boolean;
}

/** The epoch an input is bound to; its samples count from 0. */
export interface PcmInputEpoch extends PcmMessageEpoch {
  readonly startSample: number;
}

export interface PcmInputPreparation {
  readonly epoch: PcmInputEpoch;
  readonly pcmPort: MessagePort;
  readonly signal: AbortSignal;
  readonly onEvent: (event: PcmInputEvent) => void;
}

export interface PcmInputProgress {
  /** The input's own clock: a standing clock means that no sound is due. */
  readonly livenessTimeMs: number;
}

/**
 * The one object through which a source offers its samples to the analysis. It sends nothing before `start`,
 * and `stop` and `dispose` may be called at any time, any number of times.
 */
export interface PreparedPcmInput {
  readonly format: PcmInputFormat;
  readonly connection: PcmInputConnection;
  prepare(preparation: PcmInputPreparation): Promise<unknown> | unknown;
  planStart(): PcmInputStartPlan;
  start(boundary: PcmInputBoundary): Promise<unknown> | unknown;
  resume?(boundary: PcmInputBoundary): Promise<unknown> | unknown;
  pause?(boundary?: PcmInputBoundary): Promise<unknown> | unknown;
  end?(boundary?: PcmInputBoundary): Promise<unknown> | unknown;
  stop(): Promise<unknown> | unknown;
  dispose(): Promise<unknown> | unknown;
  readProgress(): PcmInputProgress;
  /** Asked once after the analysis of this input has failed; it may start the source afresh. */
  recover?(reason: string): Promise<unknown> | unknown;
}

export function createPcmInputFormat({
  sampleRate,
  channelCount,
}: {
  readonly sampleRate?: unknown;
  readonly channelCount?: unknown;
}): PcmInputFormat {
  const rate = PCM_INPUT_SAMPLE_RATES.find((candidate) => candidate === sampleRate);
  if (rate === undefined || channelCount !== 2) throw new RangeError('Unsupported PCM input format');
  return Object.freeze({ sampleRate: rate, channelCount });
}

const REQUIRED_OPERATIONS = ['prepare', 'start', 'stop', 'dispose', 'readProgress', 'planStart'] as const;

/** Answers the same input, or throws what is wrong with it. */
export function validatePcmInput(input: PreparedPcmInput | null | undefined): PreparedPcmInput {
  if (!input || REQUIRED_OPERATIONS.some((operation) => typeof input[operation] !== 'function'))
    throw new TypeError('Invalid prepared PCM input');
  createPcmInputFormat(input.format ?? {});
  if (!Object.isFrozen(input.format)) throw new TypeError('PCM input format must be immutable');
  if (!isPcmInputConnection(input.connection)) throw new TypeError('Invalid PCM input connection');
  if (!Number.isFinite(input.readProgress()?.livenessTimeMs))
    throw new TypeError('PCM input requires a finite liveness clock');
  return input;
}

function isPcmInputConnection(connection: PcmInputConnection | null | undefined): boolean {
  if (connection?.recycleMode !== 'transfer' && connection?.recycleMode !== 'credit') return false;
  const { captureLease, recycleMode } = connection;
  if (captureLease === undefined || captureLease === null) return true;
  return recycleMode === 'credit' && isAudioCaptureLease(captureLease);
}
