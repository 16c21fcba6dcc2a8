/*
 * Works out which transport sink fits a platform and an output status, and which stage session
 * stands behind it. isTransportSinkAvailable weighs the platform, whereas canSelectTransportSink
 * leaves it out and weighs the renderer and perform support.
 */
import {
  isOutputSinkEnabled,
  type OutputStatus,
  PERFORM_NATIVE_RUNTIME_REQUIRED_REASON,
  readEnabledOutputSinks,
  readSinkSessionIdForSink,
  TRANSPORT_SINKS,
  type TransportSink,
} from '#shared';
import type { PerformSupport } from './performSupport';

type MaybeStatus = OutputStatus | null | undefined;

const PLATFORM_SINKS: Readonly<Record<string, TransportSink>> = { darwin: 'syphon', win32: 'spout' };

function readTransport(status: MaybeStatus): TransportSink | null {
  // Searching the known sinks makes an unknown transport name yield null.
  return TRANSPORT_SINKS.find((sink) => sink === status?.transport) ?? null;
}

/** The way to other programs that this platform has. */
export function resolveNativeOutputDestination(
  platform: string | null | undefined,
  status: MaybeStatus,
): TransportSink | null {
  // On darwin and win32 the platform decides alone; elsewhere the transport named in the status
  // does.
  return PLATFORM_SINKS[platform ?? ''] ?? readTransport(status);
}

/** The stage session behind the sink that the program now goes through. */
export function readActiveTransportSinkSessionId(status: MaybeStatus): string | null {
  const enabled = readEnabledOutputSinks(status);
  // An enabled sink comes first, then the reported transport. Only with a requested helper session
  // is the first sink that has a session id taken.
  const sink =
    TRANSPORT_SINKS.find((candidate) => enabled.includes(candidate)) ??
    readTransport(status) ??
    (status?.externalHelperSessionRequested === true
      ? TRANSPORT_SINKS.find((candidate) => readSinkSessionIdForSink(status, candidate))
      : null);
  return readSinkSessionIdForSink(status, sink);
}

export function isTransportSinkAvailable({
  platform,
  outputStatus,
  sinkName,
}: {
  platform: string | null | undefined;
  outputStatus: MaybeStatus;
  sinkName: TransportSink;
}): boolean {
  // Comes before the platform checks, so an enabled sink counts as available on any platform.
  if (isOutputSinkEnabled(outputStatus?.enabledSinks, sinkName)) return true;
  // An unknown platform rules out spout but not syphon.
  if (sinkName === 'syphon' && platform && platform !== 'darwin') return false;
  if (sinkName === 'spout' && platform !== 'win32') return false;
  const transport = outputStatus?.transport;
  // With no transport reported, win32 gets spout and darwin or an unknown platform syphon.
  if (!transport) return sinkName === (platform === 'win32' ? 'spout' : 'syphon');
  return transport === sinkName && outputStatus.supported !== false;
}

/** Whether the renderer and the output could serve this sink, wherever they run. */
export function canSelectTransportSink({
  rendererEligible,
  outputStatus,
  performSupport,
  sinkName,
}: {
  rendererEligible: boolean;
  outputStatus: MaybeStatus;
  performSupport: PerformSupport;
  sinkName: TransportSink;
}): boolean {
  if (!rendererEligible || !performSupport.supported) return false;
  if (!outputStatus) return true;
  const { supported, performSupported, performUnavailableReason, transport } = outputStatus;
  if (supported === false) return false;
  // A refusal for want of the native runtime doesn't rule the sink out; any other reason, or none,
  // does.
  if (performSupported === false && performUnavailableReason !== PERFORM_NATIVE_RUNTIME_REQUIRED_REASON)
    return false;
  return !transport || transport === sinkName;
}
