/*
 * Turns commands into request records that can later be held against a status, and queues commands
 * that have yet to be sent. A record is made by checking the id and letting the domain's reader
 * pick the desired values from the payload. The queue has one place per domain, so a newer command
 * replaces one that still waits. Queues are never changed in place, and the caller must keep the
 * one that is returned.
 */
import { type CameraIntent, isRecord, normalizeCameraIntent } from '#engine';
import { normalizeStatusText } from '../output/statusFields';
import { normalizeAuthoritativeRequestId } from './canonicalLive';
import type { AuthoritativeCommandDomain } from './commands';
import {
  normalizeRequestedLiveInputSelection,
  type RequestedLiveSelection,
  readAnalysisChoice,
} from './liveSelection';

interface RequestRecord<Domain extends AuthoritativeCommandDomain> {
  readonly domain: Domain;
  readonly requestId: number;
}

/** The newest request of each domain, with what it takes to see that it has come true. */
interface AuthoritativeRequests {
  readonly liveInputToggle: RequestRecord<'liveInputToggle'> & {
    readonly desiredActive: boolean;
    readonly requestedLiveInputSelection?: RequestedLiveSelection;
  };
  readonly device: RequestRecord<'device'> & {
    readonly desiredDeviceId: string | null;
    readonly desiredDeviceLabel: string | null;
    readonly desiredLiveInputKind: string | null;
  };
  readonly analysisSettings: RequestRecord<'analysisSettings'> & {
    readonly desiredAnalysisClass: string;
    readonly desiredAcousticIntent: string;
  };
  readonly liveInputSettings: RequestRecord<'liveInputSettings'>;
  readonly controls: RequestRecord<'controls'>;
  readonly camera: RequestRecord<'camera'> & {
    readonly cameraIntent?: CameraIntent;
    readonly cameraCut?: false;
  };
  readonly outputConfig: RequestRecord<'outputConfig'>;
}
export type AuthoritativeRequestRecord = AuthoritativeRequests[keyof AuthoritativeRequests];

/**
 * Requests for outputConfig have a record type but no place here.
 */
export type LatestAuthoritativeRequests = {
  readonly [Domain in Exclude<AuthoritativeCommandDomain, 'outputConfig'>]:
    | AuthoritativeRequests[Domain]
    | null;
};

/**
 * Fills each place that is missing with null, so readers can rely on all six keys being there.
 */
export function createEmptyLatestAuthoritativeRequests(
  record: Partial<LatestAuthoritativeRequests> = {},
): LatestAuthoritativeRequests {
  return {
    liveInputToggle: record.liveInputToggle ?? null,
    device: record.device ?? null,
    analysisSettings: record.analysisSettings ?? null,
    liveInputSettings: record.liveInputSettings ?? null,
    controls: record.controls ?? null,
    camera: record.camera ?? null,
  };
}

type Loose = Readonly<Record<string, unknown>>;

/** What a command's payload asks for, as far as a status can tell that it was done. */
const READ_DESIRES: Partial<Record<AuthoritativeCommandDomain, (payload: Loose) => Loose>> = {
  liveInputToggle(payload) {
    const desiredActive = payload.desiredActive === true;
    const selection = payload.requestedLiveInputSelection as object | null | undefined;
    // When the input is to be turned off this is false, and spreading false adds no key, so the
    // record then carries no selection.
    const requestedLiveInputSelection = desiredActive && normalizeRequestedLiveInputSelection(selection);
    return { desiredActive, ...(requestedLiveInputSelection && { requestedLiveInputSelection }) };
  },
  device({ requestedLiveInputSelection }) {
    const selection = isRecord(requestedLiveInputSelection) ? requestedLiveInputSelection : {};
    // The label is checked again after trimming, because a text of blanks passes the first check
    // and is empty only then. The id is not trimmed.
    return {
      desiredDeviceId: normalizeStatusText(selection.deviceId),
      desiredDeviceLabel: normalizeStatusText(normalizeStatusText(selection.deviceLabel)?.trim()),
      desiredLiveInputKind: normalizeStatusText(selection.liveInputKind),
    };
  },
  analysisSettings({ liveInputAnalysisSettings }) {
    const { analysisClass, acousticIntent } = readAnalysisChoice(
      isRecord(liveInputAnalysisSettings) ? liveInputAnalysisSettings : null,
    );
    return { desiredAnalysisClass: analysisClass, desiredAcousticIntent: acousticIntent };
  },
  camera(payload) {
    const cameraIntent = normalizeCameraIntent(payload.cameraIntent);
    // Only an explicit false is recorded as a cut. With true or nothing given, the key is absent.
    return {
      ...(cameraIntent && { cameraIntent }),
      ...(payload.cameraCut === false && { cameraCut: false }),
    };
  },
};

export function createAuthoritativeRequestRecord<Domain extends AuthoritativeCommandDomain>(
  domain: Domain,
  requestId: unknown,
  payload: unknown = null,
): AuthoritativeRequests[Domain] | null {
  const id = normalizeAuthoritativeRequestId(requestId);
  // Without a usable id there is no record, so callers must expect null.
  if (id === 0) return null;
  // A domain without a reader, such as controls, gives undefined here, and its record is just
  // domain and id. A malformed payload reads as an empty one, so a toggle then desires inactive.
  const desires = READ_DESIRES[domain]?.(isRecord(payload) ? payload : {});
  // The cast vouches for the shape, as the compiler can't tie a reader's loose result to its
  // domain. A reader that changes must still match AuthoritativeRequests.
  return { domain, requestId: id, ...desires } as unknown as AuthoritativeRequests[Domain];
}

/** The newest command of each domain that has yet to be sent, in the order in which the domains were first used. */
type AuthoritativeCommandQueue<Command> = {
  readonly [Domain in AuthoritativeCommandDomain]?: Command | null;
};

export function setQueuedAuthoritativeCommand<Command>(
  queue: AuthoritativeCommandQueue<Command> = {},
  domain: AuthoritativeCommandDomain,
  command: Command | null,
): AuthoritativeCommandQueue<Command> {
  // An overwritten key keeps its place: after device, camera and device again, the newer device
  // command still comes first. A null empties the place but leaves the key.
  return { ...queue, [domain]: command };
}

/** Takes the waiting commands of these domains out of the queue. */
export function takeQueuedAuthoritativeCommands<Command>(
  queue: AuthoritativeCommandQueue<Command> = {},
  domains: readonly AuthoritativeCommandDomain[] = [],
): { nextQueue: AuthoritativeCommandQueue<Command>; commands: Command[] } {
  const nextQueue: { [Domain in AuthoritativeCommandDomain]?: Command } = {};
  const commands: Command[] = [];
  // Walks the queue and not the given domains, so commands come out in queue order however the
  // caller lists them.
  for (const [key, command] of Object.entries(queue) as [AuthoritativeCommandDomain, Command | null][]) {
    // Emptied places are dropped here, so a domain that is queued again afterwards goes to the
    // end.
    if (!command) continue;
    if (domains.includes(key)) commands.push(command);
    else nextQueue[key] = command;
  }
  // The given queue still holds the taken commands. Unless the caller stores nextQueue, they will
  // be taken again.
  return { nextQueue, commands };
}
