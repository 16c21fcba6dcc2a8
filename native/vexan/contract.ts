// What the module gives and takes. Numbers in text are unsigned and 64 bits wide.

export type OutputBackend = 'syphon' | 'spout';
export type SharedHandleKind = 'io-surface' | 'dxgi-shared-handle';
export type ConsumerRole = 'monitor' | 'display';

export interface OutputBackendAvailability {
  readonly requestedBackend: OutputBackend;
  readonly resolvedBackend: OutputBackend | null;
  readonly supported: boolean;
  readonly reason: string | null;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** One finished frame of the program. */
export interface ProgramFrame extends Size {
  readonly version: 1;
  readonly sessionId: string;
  readonly producerEpoch: string;
  /** Rises with every change of size; both consumers then hear `onReady` again. */
  readonly resourceEpoch: string;
  readonly frameSequence: string;
  readonly format: 'bgra8unorm';
  readonly primaries: 'srgb';
  readonly transfer: 'srgb';
  readonly alpha: 'opaque';
  readonly origin: 'top-left';
  readonly captureTimeNs: string;
  readonly provenance: null;
}

export interface SessionIdentity {
  readonly sessionId: string;
  readonly producerEpoch: string;
}

/** A picture of a program frame, lent to a consumer until it is released. */
export interface LentImage extends Size {
  readonly program: ProgramFrame;
  readonly imageEpoch: string;
  readonly consumerEpoch: string;
  readonly leaseId: string;
  readonly allocationId: string;
}

/** Which generation of pictures a consumer wants to be sent, and for which of its deliveries. */
export interface ImageBinding extends SessionIdentity {
  readonly imageEpoch: string;
  readonly consumerEpoch: string;
  readonly deliveryEpoch: string;
}

export interface ImageConsumerCallbacks {
  onReady(program: ProgramFrame): void;
  /** True: the picture is lent until `release`, which may come inside the call. False: nobody took it. */
  onFrame(frame: LentImage): boolean;
  onError(failure: ImageBinding & { readonly error: string }): void;
  onStopped(identity: SessionIdentity): void;
}

export interface PublicationSelection {
  readonly destination: OutputBackend | 'off';
  readonly serverName?: string;
}

export interface ProgramSessionOptions {
  readonly consumers: Readonly<Record<ConsumerRole, ImageConsumerCallbacks>>;
  /** Runs each change of the publication; it may refuse one, which then fails. */
  runPublicationWork<Result>(
    work: () => Promise<Result>,
    context: { readonly isCurrent: () => boolean },
  ): Promise<Result>;
  /** The publication's status has changed: it stands, has failed or ended, or is received or no longer received. */
  onPublicationSettled(): void;
  /** Comes before the submission settles. */
  onProgramCompleted(program: ProgramFrame, submissionId: string): void;
}

export interface ProgramFrameSubmission {
  readonly submissionId: string;
  readonly handleKind: SharedHandleKind;
  readonly handle: Uint8Array;
  readonly region: Size & { readonly x: number; readonly y: number };
  readonly size: Size;
  readonly flipped: true;
  readonly outputMode: 'opaque';
  readonly captureTimeNs: string;
}

export interface SubmissionOutcome {
  readonly program:
    | { readonly state: 'completed' }
    | { readonly state: 'dropped'; readonly reason: string }
    | { readonly state: 'failed'; readonly error: { readonly message: string } };
  /** "off": nobody had asked for a publication. */
  readonly publication: {
    readonly state: 'published' | 'dropped' | 'failed' | 'off';
    readonly reason: string | null;
    readonly attachmentEpoch: string | null;
    readonly revision: string;
  };
}

export interface PublicationFailure {
  readonly message: string;
  readonly code: string;
}

export interface PublicationResult {
  readonly state: 'attached' | 'detached' | 'superseded' | 'failed';
  readonly error: PublicationFailure | null;
}

export interface PublicationStatus {
  readonly state: 'attached' | 'attaching' | 'detached' | 'failed';
  /** Another one with every attachment. */
  readonly attachmentEpoch: string | null;
  readonly revision: string;
  readonly hasClients: boolean;
  readonly identity: string | null;
  readonly error: PublicationFailure | null;
}

/** What a consumer's process asks for: three backings of one size, handed over through its own transport. */
export interface ImageRequest extends SessionIdentity, Size {
  readonly protocolVersion: 2;
  readonly reservationId: string;
  readonly channel: string;
  readonly token: string;
  readonly forceNewGeneration: boolean;
}

/** What `adopt` turns into backings, in the consumer's process. */
export interface MonitorHandoffResult extends Size {
  readonly imageEpoch: string;
  readonly proof: string;
}

export interface ImageConsumerState {
  readonly program: ProgramFrame | null;
  readonly active: boolean;
  readonly demanded: boolean;
  readonly copyInFlight: boolean;
  readonly pending: boolean;
  readonly outstandingReads: number;
  readonly nativeResources: { readonly imageEpoch: string; readonly bytes: number } | null;
}

export interface ImageConsumer {
  configure(request: ImageRequest): Promise<MonitorHandoffResult | null>;
  activate(binding: ImageBinding): boolean;
  deactivate(identity: SessionIdentity & { readonly consumerEpoch: string | null }): boolean;
  /** Harmless when repeated, inside `onFrame`, and while the session ends. */
  release(lease: Omit<LentImage, 'allocationId'>): boolean;
  getState(): ImageConsumerState;
}

export interface ProgramSession extends SessionIdentity {
  setPublication(selection: PublicationSelection): { readonly revision: string };
  waitForPublication(revision: string): Promise<PublicationResult>;
  getStatus(): { readonly publication: PublicationStatus };
  isPublicationAttached(attachmentEpoch: string, revision: string): boolean;
  submitFrame(submission: ProgramFrameSubmission): Promise<SubmissionOutcome>;
  imageConsumer(role: ConsumerRole): ImageConsumer;
  getStats(): { readonly native: { readonly benchmark: Readonly<Record<string, number>> } };
  /** Doesn't wait for lent pictures. */
  dispose(): Promise<void>;
}

/** One third of a generation, as the consumer's process holds it. */
export interface MonitorBacking extends Size {
  readonly allocationId: string;
  readonly nativeId: string;
  readonly allocationBytes: number | null;
  readonly handle: Uint8Array;
}

/** A consumer's own way to a producer's pictures. Its token is a secret between the two. */
export interface MonitorCapabilityTransport {
  readonly channel: string;
  readonly token: string;
  adopt(result: unknown): readonly MonitorBacking[];
  release(nativeId: string): void;
  close(): void;
  getStats(): { readonly backings: number; readonly allocationBytes: number };
}
