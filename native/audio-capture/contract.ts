/** Whether sound can be captured here; the reason says why not. */
export interface CaptureAvailability {
  readonly available: boolean;
  readonly reason?: string;
}

/** One process that takes part in the computer's sound, or stands above one that does. */
export interface AudioProcessRecord {
  readonly pid: number;
  readonly parentPid: number;
  /** Tells two runs apart that were given the same process id. */
  readonly creationTime: bigint;
  readonly executablePath: string;
  readonly bundleId: string;
  /** 0 for a process without a line to the sound server. */
  readonly audioObjectId: number;
  readonly name?: string;
  /** It plays right now. */
  readonly runningOutput: boolean;
  readonly hasWindow: boolean;
}

/** What to capture: these processes, or everything but the processes named as the owner's. */
export interface CaptureTarget {
  readonly type: 'application' | 'system';
  readonly processes: readonly { readonly pid: number }[];
  readonly ownerPids?: readonly number[];
}

interface CaptureFormat {
  readonly sampleRate: number;
  readonly channels: number;
  readonly maxCallbackFrames: number;
}

interface CaptureCounters {
  readonly phase: string;
  /** "none" when there is none. */
  readonly reason: string;
  readonly capturedFrames: bigint;
  readonly readFrames: bigint;
  readonly initialDiscontinuity: boolean;
}

/** Where a block that was read stands in the capture, and in time. */
export interface CapturedBlock {
  readonly frameCount: number;
  readonly startSample: bigint;
  readonly hostTimeNs: bigint;
  readonly ageNs: number;
}

/** One capture in its life: opened, started, read until it is closed. */
export interface NativeCapture {
  open(): Promise<CaptureFormat>;
  progress(): CaptureCounters;
  /** Calls back when there is something to read, for whoever can't wait until they look again. */
  start(onFrames?: () => void): Promise<void>;
  /** Copies the oldest frames that wait; none is a block of 0 frames. */
  read(left: Float32Array, right: Float32Array): CapturedBlock;
  close(): Promise<void>;
}
