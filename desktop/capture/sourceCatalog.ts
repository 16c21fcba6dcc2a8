import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { isRecord } from '#engine';
import { type CaptureApplication, type CaptureSourceList, createCaptureError } from '#shared';
import {
  type ApplicationFolders,
  type CaptureInventory,
  type CapturePlatform,
  groupApplications,
  isProcessId,
  listAncestors,
  type NativeCaptureProcess,
  type RunningApplication,
  readGroupKey,
  readInventory,
} from './captureInventory';
import { isStillOurs } from './isStillOurs';

const MAX_OWNED_PROCESSES = 16384;
const MAX_DISCOVERIES = 4;
const MAX_TOKENS = 4096;
const MAX_TOKEN_LENGTH = 128;

/** Whom to ask what plays: a utility, which is a process of the application itself. */
export interface CaptureDiscoveryContext {
  readonly utilityPid: number | undefined;
  discover(): Promise<unknown>;
}

/** What the native module is told to capture. */
interface NativeCaptureSelection {
  readonly type: 'application' | 'system';
  readonly processes: readonly NativeCaptureProcess[];
  readonly ownerPids?: readonly number[];
}

export interface CaptureSourceResolution {
  readonly selection: NativeCaptureSelection;
  /** Fails when the source is no longer what was chosen. */
  revalidate(options?: { readonly active?: boolean }): Promise<void>;
}

/** The processes that belong to the application; incomplete while one of its parts hasn't told its own. */
interface OwnedProcesses {
  readonly complete: boolean;
  readonly pids: readonly number[];
}

interface CaptureSourceCatalogOptions extends Partial<ApplicationFolders> {
  readonly platform: string;
  readonly mainPid: number;
  readOwnedProcesses(): Promise<OwnedProcesses> | OwnedProcesses;
  createToken?(): string;
}

interface Survey {
  readonly inventory: CaptureInventory;
  readonly applications: readonly RunningApplication[];
  /** In rising order. */
  readonly ownedPids: readonly number[];
}

const isSameProgram = (a: NativeCaptureProcess, b: NativeCaptureProcess) =>
  a.executablePath === b.executablePath && a.bundleId === b.bundleId;
/** A process id is given again after its end. */
const isSameRun = (a: NativeCaptureProcess, b: NativeCaptureProcess) =>
  a.pid === b.pid && a.creationTime === b.creationTime && isSameProgram(a, b);

function isToken(value: unknown): value is string {
  return (
    typeof value === 'string' && value !== '' && value.length <= MAX_TOKEN_LENGTH && value === value.trim()
  );
}

/**
 * Lists what people may listen to, each application under a token that says nothing, and finds the processes behind a
 * token again. What belongs to this application is never among them.
 */
export function createAudioCaptureSourceCatalog({
  platform: givenPlatform,
  mainPid,
  readOwnedProcesses,
  homeDir = homedir(),
  windowsDir = process.env.SystemRoot ?? 'C:\\Windows',
  createToken = randomUUID,
}: CaptureSourceCatalogOptions) {
  if (!isProcessId(mainPid)) throw createCaptureError('invalid-owner');
  const folders = { homeDir, windowsDir };
  /** The copy of an application that each token stands for, by its root. What was heard last stands last. */
  let copies = new Map<string, NativeCaptureProcess>();
  let refreshes = 0;
  let resets = 0;

  async function readOwned(utilityPid: number | undefined): Promise<readonly number[]> {
    const { complete, pids } = await readOwnedProcesses();
    const isUsable =
      isProcessId(utilityPid) &&
      complete === true &&
      Array.isArray(pids) &&
      pids.length <= MAX_OWNED_PROCESSES &&
      pids.every(isProcessId);
    if (!isUsable) throw createCaptureError('exclusion-unavailable');
    return [...new Set([mainPid, utilityPid, ...pids])].sort((a, b) => a - b);
  }

  function readPlatform(): CapturePlatform {
    if (givenPlatform !== 'darwin' && givenPlatform !== 'win32') throw createCaptureError('unsupported');
    return givenPlatform;
  }

  async function survey(
    { utilityPid, discover }: CaptureDiscoveryContext,
    { isOwnershipStable = true } = {},
  ): Promise<Survey> {
    const platform = readPlatform();
    let before = await readOwned(utilityPid);
    let reply = await discover();
    let ownedPids = await readOwned(utilityPid);
    // A browser starts processes of its own accord, as with the first sound that it plays.
    for (let tries = 1; isOwnershipStable && String(before) !== String(ownedPids); tries++) {
      if (tries === MAX_DISCOVERIES)
        throw createCaptureError('source-changed', 'Owned process inventory changed during discovery');
      before = ownedPids;
      reply = await discover();
      ownedPids = await readOwned(utilityPid);
    }
    const { available, reason, processes } = isRecord(reply) ? reply : {};
    if (available !== true) throw createCaptureError(typeof reason === 'string' ? reason : 'unsupported');
    const inventory = readInventory(processes, platform);
    const owned = new Set([...before, ...ownedPids]);
    const isOwned = (process: NativeCaptureProcess) =>
      [process, ...listAncestors(process, inventory)].some(({ pid }) => owned.has(pid));
    return { inventory, ownedPids, applications: groupApplications(inventory, platform, isOwned, folders) };
  }

  /** The application's own processes, whose sound is left out. */
  function selectSystem({ inventory, ownedPids }: Survey): NativeCaptureSelection {
    if (readPlatform() === 'darwin') {
      const own = ownedPids.flatMap((pid) => inventory.get(pid) ?? []);
      return { type: 'system', processes: own.filter((found) => found.audioObjectId), ownerPids: ownedPids };
    }
    // The main process stands for all that it has started.
    const main = inventory.get(mainPid);
    const isWhole = ownedPids.every((pid) => {
      const found = inventory.get(pid);
      return found && (found === main || listAncestors(found, inventory).some((above) => above === main));
    });
    if (!main || !isWhole) throw createCaptureError('exclusion-unavailable');
    return { type: 'system', processes: [main] };
  }

  /**
   * Each copy keeps its token for as long as it runs, however many others are started. After its end the next one that
   * starts takes its place, unless several do at once: nobody knows then which of them is meant.
   */
  function giveTokens({ applications, inventory }: Survey): ReadonlyMap<string, RunningApplication> {
    const known = [...copies];
    const findToken = (root: NativeCaptureProcess) => known.find(([, copy]) => isSameRun(copy, root))?.[0];
    const started = applications.filter(({ root }) => !findToken(root));
    // One that is only quiet may be missing from the inventory.
    const hasEnded = (copy: NativeCaptureProcess) =>
      inventory.has(copy.pid) ? !isSameRun(copy, inventory.get(copy.pid)!) : !isStillOurs(copy.pid);
    const isListed = (copy: NativeCaptureProcess) => applications.some(({ root }) => isSameRun(copy, root));
    const isBelow = (process: NativeCaptureProcess, top: NativeCaptureProcess) =>
      listAncestors(process, inventory).some((above) => isSameRun(above, top));
    // While its window is closed, a program on Windows is known by that process of it which plays.
    const isOfOneRun = (copy: NativeCaptureProcess, root: NativeCaptureProcess) =>
      !isListed(copy) && (isBelow(copy, root) || isBelow(root, copy));
    function findFormerToken(root: NativeCaptureProcess) {
      if (started.filter((other) => isSameProgram(other.root, root)).length > 1) return undefined;
      const isFormer = (copy: NativeCaptureProcess) =>
        isSameProgram(copy, root) && (hasEnded(copy) || isOfOneRun(copy, root));
      return known.findLast(([, copy]) => isFormer(copy))?.[0];
    }
    const running = new Map<string, RunningApplication>();
    for (const application of applications) {
      const { root } = application;
      const token = findToken(root) ?? findFormerToken(root) ?? createToken();
      if (!isToken(token) || running.has(token)) throw createCaptureError('invalid-selection-token');
      running.set(token, application);
    }
    for (const [token, { root }] of running) copies.set(token, root);
    for (const token of copies.keys())
      if (copies.size > MAX_TOKENS && !running.has(token)) copies.delete(token);
    return running;
  }

  function selectApplication(found: Survey, token: string): NativeCaptureSelection {
    const application = giveTokens(found).get(token);
    if (!application) throw createCaptureError('source-unavailable', 'Selected application is not running');
    copies.delete(token);
    copies.set(token, application.root);
    return { type: 'application', processes: application.processes };
  }

  /** An application's token; null for the whole system. */
  function readSelectedToken(selection: unknown): string | null {
    const { type, applicationToken, label: _, ...others } = isRecord(selection) ? selection : {};
    const isValid =
      Object.keys(others).length === 0 &&
      (type === 'application'
        ? typeof applicationToken === 'string'
        : type === 'system' && applicationToken === undefined);
    if (!isValid) throw createCaptureError('invalid-selection');
    if (type === 'system') return null;
    if (!copies.has(applicationToken as string)) throw createCaptureError('stale-selection');
    return applicationToken as string;
  }

  return {
    async refresh(context: CaptureDiscoveryContext): Promise<CaptureSourceList> {
      const refresh = ++refreshes;
      const reset = resets;
      const found = await survey(context);
      if (refresh !== refreshes || reset !== resets) throw createCaptureError('stale-discovery');
      const listed = [...giveTokens(found)].map(([applicationToken, application]): CaptureApplication => {
        const { processes: _, root: __, ...shown } = application;
        return Object.freeze({ applicationToken, ...shown });
      });
      return Object.freeze({ available: true, applications: Object.freeze(listed), reason: null });
    },

    async resolve(selection: unknown, context: CaptureDiscoveryContext): Promise<CaptureSourceResolution> {
      const token = readSelectedToken(selection);
      const isSystem = token === null;
      const reset = resets;
      const assertSameCatalogue = () => {
        if (reset !== resets) throw createCaptureError('source-changed', 'Source catalogue was reset');
      };
      async function find() {
        const found = await survey(context, { isOwnershipStable: isSystem });
        assertSameCatalogue();
        const target = isSystem ? selectSystem(found) : selectApplication(found, token);
        return { target, groupKey: readGroupKey(target.processes), ownedPids: found.ownedPids };
      }
      const first = await find();
      const isLeftOut = (pid: number) => first.ownedPids.includes(pid);
      return Object.freeze({
        selection: Object.freeze(first.target),
        async revalidate({ active = false } = {}) {
          if (active && isSystem && givenPlatform === 'darwin') {
            assertSameCatalogue();
            if ((await readOwned(context.utilityPid)).every(isLeftOut)) return;
          }
          // Browsers start processes at any time, as when a device is plugged in. Only one with sound would be heard.
          const { target, groupKey } = await find();
          const isSame = isSystem
            ? target.processes.every(({ pid }) => isLeftOut(pid))
            : groupKey === first.groupKey;
          if (!isSame) throw createCaptureError('source-changed', 'Resolved source or exclusion set changed');
        },
      });
    },

    reset(): void {
      copies = new Map();
      resets += 1;
    },
  };
}
