/** Of which release, system and process an event tells. */
export interface CrashReportIdentity {
  readonly release: string;
  readonly dist: string;
  readonly environment: string;
  readonly tags: Readonly<Record<string, string>>;
}

export interface CrashReportOrigin {
  readonly appVersion: string;
  readonly platform: string;
  readonly arch: string;
  /** Empty leaves it to the version. */
  readonly environment: string;
  readonly processRole: 'main' | 'output-helper';
}

const ENVIRONMENTS = { stable: 'production', beta: 'beta', unknown: 'development' } as const;

/**
 * Takes three numbers with an optional -suffix and +suffix; any other text is unknown. A hyphen
 * anywhere then means beta, so '1.7.0-beta.2' and '1.6.1+build-7' both do, while '1.6.1' is
 * stable.
 */
function getDesktopReleaseChannel(version: string): keyof typeof ENVIRONMENTS {
  if (!/^\d+\.\d+\.\d+(?:-[\da-z.-]+)?(?:\+[\da-z.-]+)?$/i.test(version.trim())) return 'unknown';
  return version.includes('-') ? 'beta' : 'stable';
}

/**
 * Empty parts become 'unknown', so 'linux' without an arch gives the dist 'linux-unknown'. A blank
 * environment falls back to that of the channel.
 */
export function identifyCrashReports(origin: CrashReportOrigin): CrashReportIdentity {
  const version = origin.appVersion.trim() || 'unknown';
  const platform = origin.platform || 'unknown';
  const arch = origin.arch || 'unknown';
  const channel = getDesktopReleaseChannel(version);
  return {
    release: `tessel-desktop@${version}`,
    dist: `${platform}-${arch}`,
    environment: origin.environment.trim() || ENVIRONMENTS[channel],
    tags: { platform, arch, appVersion: version, channel, 'desktop.process': origin.processRole },
  };
}

/** By the files that they begin with. */
const PAGE_NAMES = new Map([
  ['index.html', 'operator'],
  ['output-stage.html', 'stage'],
  ['display-output.html', 'display'],
]);

/** What a report calls the page at that address. */
export function namePage(address = ''): string {
  // The query and hash go first, because they may hold slashes too:
  // 'output-stage.html?from=/index.html' has to stay 'output-stage.html'. Without a slash
  // lastIndexOf gives -1, and the whole text is looked up.
  const [place = ''] = address.split(/[?#]/);
  return PAGE_NAMES.get(place.slice(place.lastIndexOf('/') + 1)) ?? 'renderer';
}
