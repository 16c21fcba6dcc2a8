/** The output stage has no native output to run on. */
export const PERFORM_NATIVE_RUNTIME_REQUIRED_REASON =
  'Perform requires the authoritative native output runtime on this platform.';
export const PERFORM_LINUX_UNAVAILABLE_REASON = 'Perform is not available on Linux in this release.';

export function resolvePlatformPerformUnavailableReason(platform: unknown): string | null {
  return platform === 'linux' ? PERFORM_LINUX_UNAVAILABLE_REASON : null;
}

export function isPerformPlatformSupported(platform: unknown): boolean {
  return resolvePlatformPerformUnavailableReason(platform) === null;
}

export function isNativeRuntimeRequiredReason(reason: unknown): boolean {
  return reason === PERFORM_NATIVE_RUNTIME_REQUIRED_REASON;
}

/** A reason that holds whatever else the status says. Others may be passing ones of a session that is starting. */
export function isBlockingPerformReason(reason: unknown): boolean {
  return isNativeRuntimeRequiredReason(reason) || reason === PERFORM_LINUX_UNAVAILABLE_REASON;
}

type Environment = Readonly<Record<string, string | undefined>>;

/** Tests may run the whole output road with no native output at its end. */
export function isFakeDesktopOutputBackend(env: Environment): boolean {
  return env.TESSEL_OUTPUT_BACKEND === 'fake' || env.TESSEL_OUTPUT_FAKE_DISPLAYS === '1';
}

export function resolveDesktopPerformUnavailableReason({
  platform,
  env,
}: {
  platform: string;
  env: Environment;
}): string | null {
  return isFakeDesktopOutputBackend(env)
    ? PERFORM_NATIVE_RUNTIME_REQUIRED_REASON
    : resolvePlatformPerformUnavailableReason(platform);
}
