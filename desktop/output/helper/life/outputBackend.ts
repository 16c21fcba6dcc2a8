/*
 * Decides from the platform and the environment how the program leaves this machine's process:
 * through the native module, a fake adapter or an unsupported one. That choice is made once, when
 * the runtime is created. What can change later is the availability, which starts as an assumption
 * drawn from the platform and is replaced by each attempt to import the native module. The sink
 * status combines that availability with the configuration of the moment, so its answer can differ
 * from call to call.
 */
import type { OutputBackendAvailability, SharedHandleKind } from '@tessel/vexan';
import { readErrorMessage } from '#engine';
import {
  type FrameSize,
  isFakeDesktopOutputBackend,
  isOutputSinkEnabled,
  OUTPUT_SERVER_NAME,
  type OutputConfig,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
  resolveDesktopPerformUnavailableReason,
  TRANSPORT_SINKS,
  type TransportSink,
} from '#shared';

type OutputModule = typeof import('@tessel/vexan');

/** How the program is published, or why it isn't. */
export interface OutputBackendStatus {
  readonly transport: string;
  readonly supported: boolean;
  readonly active: boolean;
  readonly serverName: string | null;
  readonly serverDescriptionHandle?: unknown;
  readonly hasClients?: boolean | null;
  readonly frameSize: FrameSize | null;
  readonly error: string | null;
}

/** Stands where Syphon and Spout can't be. It takes frames, and nobody ever sees them. */
export interface OutputBackendAdapter {
  getStatus(): OutputBackendStatus;
  setEnabled(options: { readonly enabled: boolean }): Promise<OutputBackendStatus>;
  publishFrame(frame: FrameSize & { readonly rgba: Uint8Array }): Promise<void>;
  dispose(): Promise<void>;
}

/** Plays a working output, so that tests can run the whole road without a native one. */
function createFakeOutputBackend(): OutputBackendAdapter {
  let active = false;
  let frameSize: FrameSize | null = null;
  // Builds a new object each time, so a status handed out earlier doesn't change with the adapter.
  const getStatus = () => ({
    transport: 'fake',
    supported: true,
    active,
    serverName: OUTPUT_SERVER_NAME,
    frameSize,
    error: null,
  });
  async function setEnabled({ enabled }: { enabled: boolean }) {
    active = enabled;
    // An inactive output has no frame size, so one enabled again reports null until its next
    // frame.
    if (!active) frameSize = null;
    return getStatus();
  }
  return {
    getStatus,
    setEnabled,
    async publishFrame({ width, height }) {
      // Frames that come while it is off are dropped without an error.
      if (active) frameSize = { width, height };
    },
    async dispose() {
      await setEnabled({ enabled: false });
    },
  };
}

/**
 * Accepts each call and changes nothing: enabling resolves to the same inactive status with its
 * error, so callers must read the status rather than expect a rejection.
 */
function createUnsupportedOutputBackend(
  error = 'External output is not supported on this platform.',
): OutputBackendAdapter {
  const status = {
    transport: 'unsupported',
    supported: false,
    active: false,
    serverName: null,
    frameSize: null,
    error,
  };
  return {
    getStatus: () => status,
    setEnabled: async () => status,
    publishFrame: async () => {},
    dispose: async () => {},
  };
}

/** The one way in which the program can reach other programs on this machine. */
export interface OutputBackendRuntime {
  readonly platform: string;
  readonly outputBackend: TransportSink;
  readonly outputHandleKind: SharedHandleKind;
  readonly usingNativeOutput: boolean;
  /** Null with native output. */
  readonly adapter: OutputBackendAdapter | null;
  /** What blocks Perform here whatever is configured. */
  readonly performUnavailableReason: string | null;
  isNativeOutputSinkEnabled(): boolean;
  getNativeOutputAvailability(): Omit<OutputBackendAvailability, 'requestedBackend' | 'resolvedBackend'>;
  /** An enabled sink that can't work, and why. */
  getUnsupportedExternalSinkStatus(): { readonly sink: TransportSink; readonly reason: string } | null;
  /** Loads the native module, and learns from it what is available. */
  importNativeOutputModule(): Promise<OutputModule>;
}

export function createOutputBackendRuntime({
  platform,
  env,
  getConfig,
  importVexanOutputModule = () => import('@tessel/vexan'),
}: {
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  getConfig(): Readonly<OutputConfig>;
  importVexanOutputModule?(): Promise<OutputModule>;
}): OutputBackendRuntime {
  // Platforms other than win32 get syphon as their own sink, Linux included, where it then counts
  // as unavailable rather than foreign.
  const outputBackend = platform === 'win32' ? 'spout' : 'syphon';
  const isFake = isFakeDesktopOutputBackend(env);
  // The fake setting wins over the platform: on darwin with it set, this is false and the adapter
  // is the fake one.
  const usingNativeOutput = !isFake && (platform === 'win32' || platform === 'darwin');
  const supported = usingNativeOutput || isFake;
  // Holds until the first import. On win32 and darwin it says supported before the module has been
  // loaded, so a load failure shows up only after importNativeOutputModule has run.
  let availability: ReturnType<OutputBackendRuntime['getNativeOutputAvailability']> = {
    supported,
    reason: supported ? null : PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
  };
  // Reads the configuration anew each time, so a changed set of sinks counts at once.
  const isEnabled = (sink: TransportSink) => isOutputSinkEnabled(getConfig().enabledSinks, sink);

  return {
    platform,
    outputBackend,
    outputHandleKind: platform === 'win32' ? 'dxgi-shared-handle' : 'io-surface',
    usingNativeOutput,
    adapter: usingNativeOutput ? null : isFake ? createFakeOutputBackend() : createUnsupportedOutputBackend(),
    performUnavailableReason: resolveDesktopPerformUnavailableReason({ platform, env }),
    isNativeOutputSinkEnabled: () => isEnabled(outputBackend),
    getNativeOutputAvailability: () => availability,
    getUnsupportedExternalSinkStatus() {
      // A foreign sink is looked for first and is reported even when the platform's own sink
      // works: spout and syphon together on win32 yield syphon.
      const foreign = TRANSPORT_SINKS.find((sink) => sink !== outputBackend && isEnabled(sink));
      if (foreign) return { sink: foreign, reason: `Backend ${foreign} is not supported on ${platform}.` };
      // An unavailable backend is no problem as long as its sink is switched off.
      if (availability.supported || !isEnabled(outputBackend)) return null;
      const reason = availability.reason ?? `Backend ${outputBackend} is unavailable.`;
      return { sink: outputBackend, reason };
    },
    async importNativeOutputModule() {
      try {
        const outputModule = await importVexanOutputModule();
        availability = outputModule.getOutputBackendAvailability(outputBackend);
        return outputModule;
      } catch (error) {
        // The failure is kept for the sink status and still thrown to the caller. A later import
        // that succeeds overwrites it.
        availability = { supported: false, reason: readErrorMessage(error) };
        throw error;
      }
    },
  };
}
