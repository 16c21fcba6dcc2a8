import type { AudioCaptureLease, NativeLiveInputSelection } from '#engine';
import type { PageContract } from '../pageContract';
import type { CaptureSourceList } from './captureApplication';
import type { CaptureFailure } from './captureFailure';
import type { CaptureGrant, CaptureStateSnapshot } from './captureLease';

interface CaptureCommand {
  readonly operation: string;
  readonly argument: unknown;
}

export type CaptureReply =
  { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly error: CaptureFailure };

/** Whether the port for the samples has reached the capture. */
export type CapturePreparation = { readonly leaseId: string } & (
  | { readonly ok: true }
  | { readonly ok: false; readonly error: CaptureFailure }
);

/** What a page may ask of the sound outside it. */
interface AudioCaptureOperations {
  command(command: CaptureCommand): Promise<CaptureReply>;
  /** Travels with exactly one port. */
  prepare(grant: AudioCaptureLease): void;
  subscribePrepared(listener: (preparation: CapturePreparation) => void): () => void;
  subscribeState(listener: (snapshot: CaptureStateSnapshot) => void): () => void;
}

export const AUDIO_CAPTURE_CHANNELS: PageContract<AudioCaptureOperations> = {
  command: { asks: 'native-audio:command' },
  prepare: { tells: 'native-audio:prepare' },
  subscribePrepared: { hears: 'native-audio:prepared' },
  subscribeState: { hears: 'native-audio:state' },
};

/** How the port for the samples leaves the page, and the answer comes back: as messages to its own window. */
export const PREPARE_WINDOW_MESSAGE = 'native-audio:prepare';
export const PREPARED_WINDOW_MESSAGE = 'native-audio:prepared';

interface CaptureOpenRequest {
  /** Rises with every request of a page. */
  readonly requestId: number;
  readonly selection: NativeLiveInputSelection;
}

/** The page's way to the sound of other programs. Every failure has a code. */
export interface AudioCapturePageBridge {
  list(): Promise<CaptureSourceList>;
  open(request: CaptureOpenRequest): Promise<CaptureGrant>;
  start(grant: CaptureGrant): Promise<unknown>;
  stop(grant: CaptureGrant): Promise<unknown>;
  cancelOpen(requestId: number): Promise<unknown>;
  subscribe(listener: (snapshot: CaptureStateSnapshot) => void): () => void;
}
