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

const applicationBinding = ({ identity }: RunningApplication) =>
  `application:${JSON.stringify([identity.executablePath, identity.bundleId ?? ''])}`;
const runBinding = ({ groupKey }: RunningApplication) => `run:${groupKey}`;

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
  /** By what an application is known; the oldest first. */
  let tokens: ReadonlyMap<string, string> = new Map();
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

  function selectApplication({ applications }: Survey, binding: string): NativeCaptureSelection {
    const isOfAnyRun = binding.startsWith('application:');
    const matches = applications.filter(
      (candidate) => (isOfAnyRun ? applicationBinding : runBinding)(candidate) === binding,
    );
    const [match] = matches;
    if (!match && isOfAnyRun)
      throw createCaptureError('source-unavailable', 'Selected application is not running');
    if (!match || matches.length > 1)
      throw createCaptureError('source-changed', 'Selected application no longer matches one running copy');
    return { type: 'application', processes: match.processes };
  }

  /** The binding of an application's token; null for the whole system. */
  function findBinding(selection: unknown): string | null {
    const { type, applicationToken, label: _, ...others } = isRecord(selection) ? selection : {};
    const isValid =
      Object.keys(others).length === 0 &&
      (type === 'application'
        ? typeof applicationToken === 'string'
        : type === 'system' && applicationToken === undefined);
    if (!isValid) throw createCaptureError('invalid-selection');
    if (type === 'system') return null;
    const binding = [...tokens].find(([, token]) => token === applicationToken)?.[0];
    if (binding === undefined) throw createCaptureError('stale-selection');
    return binding;
  }

  return {
    async refresh(context: CaptureDiscoveryContext): Promise<CaptureSourceList> {
      const refresh = ++refreshes;
      const reset = resets;
      const { applications } = await survey(context);
      if (refresh !== refreshes || reset !== resets) throw createCaptureError('stale-discovery');
      const shared = applications.map(applicationBinding);
      const runs = new Set(applications.map(runBinding));
      const next = new Map<string, string>();
      const given = new Set<string>();
      const listed = applications.map((application, at): CaptureApplication => {
        const own = shared[at]!;
        const isOnlyCopy = shared.indexOf(own) === shared.lastIndexOf(own);
        const binding = isOnlyCopy ? own : runBinding(application);
        const applicationToken = tokens.get(binding) ?? createToken();
        if (!isToken(applicationToken) || given.has(applicationToken))
          throw createCaptureError('invalid-selection-token');
        given.add(applicationToken);
        next.set(binding, applicationToken);
        const { processes: _, groupKey: __, ...shown } = application;
        return Object.freeze({ applicationToken, ...shown });
      });
      // An application may come back, and a copy that still runs may have been chosen while there were two.
      for (const [binding, token] of tokens) {
        const isKept = binding.startsWith('application:') || runs.has(binding);
        if (isKept && !next.has(binding) && next.size < MAX_TOKENS) next.set(binding, token);
      }
      tokens = next;
      return Object.freeze({ available: true, applications: Object.freeze(listed), reason: null });
    },

    async resolve(selection: unknown, context: CaptureDiscoveryContext): Promise<CaptureSourceResolution> {
      const binding = findBinding(selection);
      const isSystem = binding === null;
      const reset = resets;
      const assertSameCatalogue = () => {
        if (reset !== resets) throw createCaptureError('source-changed', 'Source catalogue was reset');
      };
      async function find() {
        const found = await survey(context, { isOwnershipStable: isSystem });
        assertSameCatalogue();
        const target = isSystem ? selectSystem(found) : selectApplication(found, binding);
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
      tokens = new Map();
      resets += 1;
    },
  };
}
