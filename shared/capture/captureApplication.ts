/** What an application is known by from one start of the machine to the next. */
export interface CaptureApplicationIdentity {
  readonly platform: 'darwin' | 'win32';
  readonly executablePath: string;
  readonly bundleId: string | null;
}

/** One running application whose sound can be captured; its token is good only while it runs. */
export interface CaptureApplication {
  readonly applicationToken: string;
  readonly label: string;
  readonly identity: CaptureApplicationIdentity;
  readonly scope: 'application' | 'process' | 'process-tree';
  readonly category: 'app' | 'background';
  /** The application is producing sound right now. */
  readonly runningOutput: boolean;
}

/** What can be captured outside the page, as the main process last listed it. */
export interface CaptureSourceList {
  readonly available: boolean;
  readonly applications: readonly CaptureApplication[];
  readonly reason: string | null;
}

const MAX_EXECUTABLE_PATH = 32768;
const MAX_BUNDLE_ID = 1024;
/** A drive, or a server's share. */
const WINDOWS_ROOT = /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+\\)/i;

function isText(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= limit && !value.includes('\0');
}

function isAbsoluteFilePath(path: string, platform: 'darwin' | 'win32'): boolean {
  const windows = platform === 'win32';
  if (windows ? !WINDOWS_ROOT.test(path) || path.includes('/') : !path.startsWith('/')) return false;
  const segments = path.split(windows ? '\\' : '/');
  return segments.at(-1) !== '' && !segments.some((segment) => segment === '.' || segment === '..');
}

export function normalizeCaptureApplicationIdentity(value: unknown): CaptureApplicationIdentity | null {
  if (typeof value !== 'object' || value === null) return null;
  const { platform, executablePath, bundleId = null } = value as Record<string, unknown>;
  if (platform !== 'darwin' && platform !== 'win32') return null;
  if (!isText(executablePath, MAX_EXECUTABLE_PATH) || !isAbsoluteFilePath(executablePath, platform))
    return null;
  if (bundleId === null || bundleId === '') return { platform, executablePath, bundleId: null };
  return isText(bundleId, MAX_BUNDLE_ID) ? { platform, executablePath, bundleId } : null;
}
