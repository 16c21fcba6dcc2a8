import { basename, posix, win32 } from 'node:path';
import type { CaptureApplication } from '#shared';
import { createCaptureError } from '#shared';

const MAX_PROCESSES = 16384;
const MAX_ANCESTORS = 64;
const MAX_APPLICATIONS = 1024;
const MAX_TEXT = 32768;
const HIGHEST_PID = 2 ** 32 - 1;
const HIGHEST_UINT64 = 2n ** 64n - 1n;
const WINDOWS_ROOT = /^(?:[a-z]:\\|\\\\[^\\]+\\[^\\]+)/i;

export type CapturePlatform = 'darwin' | 'win32';

/** One process as the native module has found it, with everything checked. */
export interface NativeCaptureProcess {
  readonly pid: number;
  readonly parentPid: number;
  readonly hostPid: number;
  /** Tells two runs apart that were given the same process id. */
  readonly creationTime: bigint;
  readonly executablePath: string;
  readonly bundleId: string;
  /** macOS only; 0 for a process without sound. */
  readonly audioObjectId?: number;
  readonly name: string;
  readonly runningOutput: boolean;
  readonly hasWindow: boolean;
}

/** An application as it runs now, with the processes that are captured for it. */
export interface RunningApplication extends Omit<CaptureApplication, 'applicationToken'> {
  readonly processes: readonly NativeCaptureProcess[];
  /** The process that the others belong to. On Windows it changes with the window. */
  readonly root: NativeCaptureProcess;
}

/** Which folders tell applications from what runs behind them. */
export interface ApplicationFolders {
  readonly homeDir: string;
  readonly windowsDir: string;
}

export type CaptureInventory = ReadonlyMap<number, NativeCaptureProcess>;

export const isProcessId = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= HIGHEST_PID;
const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_TEXT && !value.includes('\0');

const readPathRules = (platform: CapturePlatform) => (platform === 'win32' ? win32 : posix);

function isProgramPath(path: unknown, platform: CapturePlatform): path is string {
  const rules = readPathRules(platform);
  return (
    isText(path) &&
    rules.isAbsolute(path) &&
    rules.normalize(path) === path &&
    (platform === 'darwin' || WINDOWS_ROOT.test(path))
  );
}

function readProcess(value: unknown, platform: CapturePlatform): NativeCaptureProcess | null {
  const { pid, parentPid, hostPid, creationTime, executablePath, bundleId, audioObjectId, name, ...flags } =
    (value ?? {}) as { [Name in keyof NativeCaptureProcess]?: unknown };
  const isOther = (id: unknown) => isProcessId(id) && id !== pid;
  const isMac = platform === 'darwin';
  const isValid =
    isProcessId(pid) &&
    typeof creationTime === 'bigint' &&
    creationTime >= 1n &&
    creationTime <= HIGHEST_UINT64 &&
    isProgramPath(executablePath, platform) &&
    isText(bundleId) &&
    (parentPid === undefined || parentPid === 0 || isOther(parentPid)) &&
    (hostPid === undefined || (isMac && (hostPid === 0 || isOther(hostPid)))) &&
    (isMac ? audioObjectId === 0 || isProcessId(audioObjectId) : audioObjectId === undefined);
  if (!isValid) return null;
  return Object.freeze({
    pid,
    parentPid: (parentPid as number | undefined) ?? 0,
    hostPid: (hostPid as number | undefined) ?? 0,
    creationTime,
    executablePath,
    bundleId,
    ...(isMac && { audioObjectId: audioObjectId as number }),
    name: isText(name) ? name : readPathRules(platform).basename(executablePath),
    runningOutput: flags.runningOutput === true,
    hasWindow: flags.hasWindow === true,
  });
}

/** Everything that the native module has found, or "invalid-inventory" when any of it can't be true. */
export function readInventory(processes: unknown, platform: CapturePlatform): CaptureInventory {
  const inventory = new Map<number, NativeCaptureProcess>();
  const audioObjects = new Set<number>();
  const isList = Array.isArray(processes) && processes.length <= MAX_PROCESSES;
  for (const value of isList ? processes : [null]) {
    const found = readProcess(value, platform);
    if (!found || inventory.has(found.pid) || audioObjects.has(found.audioObjectId ?? 0))
      throw createCaptureError('invalid-inventory');
    inventory.set(found.pid, found);
    if (found.audioObjectId) audioObjects.add(found.audioObjectId);
  }
  return inventory;
}

/** The nearest first. A parent that is younger than its child has only been given the id of the real one. */
export function listAncestors(
  process: NativeCaptureProcess,
  inventory: CaptureInventory,
): NativeCaptureProcess[] {
  const ancestors: NativeCaptureProcess[] = [];
  for (let child = process; ; ) {
    const parent = inventory.get(child.parentPid);
    if (!parent || parent.creationTime > child.creationTime) return ancestors;
    if (parent === process || ancestors.includes(parent) || ancestors.length === MAX_ANCESTORS)
      throw createCaptureError('invalid-inventory');
    ancestors.push(parent);
    child = parent;
  }
}

const readProcessKey = ({
  pid,
  creationTime,
  audioObjectId,
  executablePath,
  bundleId,
}: NativeCaptureProcess) =>
  JSON.stringify([pid, String(creationTime), audioObjectId ?? null, executablePath, bundleId]);

export const readGroupKey = (processes: readonly NativeCaptureProcess[]) =>
  processes.map(readProcessKey).sort().join('\n');

/** The ".app" folder that a program lies in. */
function readBundle({ executablePath }: NativeCaptureProcess): string | null {
  const end = executablePath.indexOf('.app/Contents/');
  return end < 0 ? null : executablePath.slice(0, end + '.app'.length);
}

function findMacRoot(process: NativeCaptureProcess, inventory: CaptureInventory): NativeCaptureProcess {
  const bundle = readBundle(process);
  let root = process;
  if (bundle !== null)
    for (const ancestor of listAncestors(process, inventory)) {
      if (readBundle(ancestor) !== bundle) break;
      root = ancestor;
    }
  return inventory.get(root.hostPid) ?? root;
}

/** Null for a process that people neither see nor hear. */
function findWindowsRoot(
  process: NativeCaptureProcess,
  inventory: CaptureInventory,
): NativeCaptureProcess | null {
  if (process.hasWindow) return process;
  if (!process.runningOutput) return null;
  return listAncestors(process, inventory).find(({ hasWindow }) => hasWindow) ?? process;
}

function describeMacApplication(
  root: NativeCaptureProcess,
  runningOutput: boolean,
  { homeDir }: ApplicationFolders,
) {
  const bundle = readBundle(root);
  const name = root.name.trim() || basename(root.executablePath);
  if (bundle === null || !root.executablePath.startsWith(`${bundle}/Contents/MacOS/`))
    return { label: `${name} (process ${root.pid})`, scope: 'process', category: 'background' } as const;
  const folders = ['/Applications/', '/System/Applications/', `${homeDir}/Applications/`];
  const isApp = runningOutput || folders.some((folder) => bundle.startsWith(folder));
  return {
    label: posix.basename(bundle, '.app'),
    scope: 'application',
    category: isApp ? 'app' : 'background',
  } as const;
}

function describeWindowsApplication(
  root: NativeCaptureProcess,
  runningOutput: boolean,
  { windowsDir }: ApplicationFolders,
) {
  const systemFolder = `${windowsDir.replace(/\\+$/, '')}\\`.toLowerCase();
  const isApp =
    root.hasWindow && (runningOutput || !root.executablePath.toLowerCase().startsWith(systemFolder));
  return {
    label: root.name.trim().replace(/\.exe$/i, '') || win32.parse(root.executablePath).name,
    scope: 'process-tree',
    category: isApp ? 'app' : 'background',
  } as const;
}

/** The applications that can be heard, in the order in which their first process was found. */
export function groupApplications(
  inventory: CaptureInventory,
  platform: CapturePlatform,
  isOwned: (process: NativeCaptureProcess) => boolean,
  folders: ApplicationFolders,
): RunningApplication[] {
  const isMac = platform === 'darwin';
  const groups = new Map<NativeCaptureProcess, NativeCaptureProcess[]>();
  for (const process of inventory.values()) {
    if (process.audioObjectId === 0 || isOwned(process)) continue;
    const root = (isMac ? findMacRoot : findWindowsRoot)(process, inventory);
    if (!root || isOwned(root)) continue;
    const members = groups.get(root);
    if (members) members.push(process);
    else groups.set(root, [process]);
  }
  if (groups.size > MAX_APPLICATIONS) throw createCaptureError('invalid-inventory');
  return [...groups].map(([root, members]) => {
    const runningOutput = members.some((member) => member.runningOutput);
    const processes = isMac ? members.sort((a, b) => a.pid - b.pid) : [root];
    const describe = isMac ? describeMacApplication : describeWindowsApplication;
    const { executablePath, bundleId } = root;
    return {
      ...describe(root, runningOutput, folders),
      identity: Object.freeze({ platform, executablePath, bundleId: bundleId || null }),
      runningOutput,
      processes: Object.freeze(processes),
      root,
    };
  });
}
