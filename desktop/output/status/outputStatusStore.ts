import { isDeepStrictEqual } from 'node:util';
import { type MirrorObserver, notifyMirrorObserver, type OutputStatus } from '#shared';
import {
  OUTPUT_STATUS_SLICE_OWNERSHIP_MAP,
  type StatusOwnershipMap,
  validateOwnershipMap,
} from './statusOwnership';
import {
  cloneValue,
  extractOwnedFields,
  getValueAtPath,
  listDisallowedFields,
  setValueAtPath,
} from './statusPaths';

interface StatusOwnershipViolation {
  readonly error: Error;
  readonly sliceName: string;
  readonly path: string;
  readonly violationCount: number;
}

interface OutputStatusStoreOptions {
  /** Completes each status before anybody sees it. What it adds is published with the next change, or by `republish`. */
  mapStatus?: (status: OutputStatus) => OutputStatus;
  onStatusChange?: MirrorObserver<[status: OutputStatus | null]>;
  ownershipMap?: StatusOwnershipMap;
  /** Whether a field that its writer doesn't own is an error, or left out and counted, as on stage. */
  enforcementMode?: 'throw' | 'ignore';
  onViolation?: MirrorObserver<[violation: StatusOwnershipViolation]>;
}

/** Puts the output status together from what its writers say, and tells one observer when that has changed. */
export interface OutputStatusStore {
  /** Replaces all that a writer has said. */
  publishSlice(name: string, slice: object | null | undefined): OutputStatus | null;
  publishSlices(
    slices: readonly (readonly [name: string, slice: object | null | undefined])[],
  ): OutputStatus | null;
  clearSlice(name: string): OutputStatus | null;
  clearSlices(names: readonly string[]): OutputStatus | null;
  /** A copy of the newest status, with the count of violations. */
  getStatus(): OutputStatus | null;
  /** Publishes though nothing has changed. */
  republish(): OutputStatus | null;
  getSlices(): Record<string, unknown>;
}

const VIOLATION_COUNT = 'diagnostics.runtime.statusOwnershipViolationCount';

export function createOutputStatusStore({
  mapStatus = (status) => status,
  onStatusChange,
  ownershipMap = OUTPUT_STATUS_SLICE_OWNERSHIP_MAP,
  enforcementMode = process.env.NODE_ENV === 'production' ? 'ignore' : 'throw',
  onViolation,
}: OutputStatusStoreOptions = {}): OutputStatusStore {
  validateOwnershipMap(ownershipMap);
  const slices = new Map<string, Record<string, unknown>>();
  let latest: OutputStatus | null = null;
  let lastMerged: OutputStatus | null = null;
  let violationCount = 0;

  function handleViolation(sliceName: string, path: string) {
    const error = new Error(`Output status slice "${sliceName}" does not own "${path}".`);
    if (enforcementMode === 'throw') throw error;
    violationCount++;
    notifyMirrorObserver(onViolation, { error, sliceName, path, violationCount });
  }

  function buildMergedStatus(): OutputStatus | null {
    const merged = {};
    for (const [name, slice] of slices) {
      for (const path of ownershipMap[name]!) {
        const value = getValueAtPath(slice, path);
        if (value !== undefined) setValueAtPath(merged, path, value);
      }
    }
    return Object.keys(merged).length > 0 ? merged : null;
  }

  function publish(isForced = false): OutputStatus | null {
    const merged = buildMergedStatus();
    if (!isForced && isDeepStrictEqual(merged, lastMerged)) return latest;
    lastMerged = cloneValue(merged);
    latest = merged && mapStatus(merged);
    notifyMirrorObserver(onStatusChange, cloneValue(latest));
    return latest;
  }

  function getStatus(): OutputStatus | null {
    const status = cloneValue(latest);
    if (!status || (violationCount === 0 && !status.diagnostics?.runtime)) return status;
    const reported = getValueAtPath(status, VIOLATION_COUNT);
    const count = Number.isFinite(reported) ? (reported as number) : 0;
    setValueAtPath(status as Record<string, unknown>, VIOLATION_COUNT, Math.max(violationCount, count));
    return status;
  }

  const store: OutputStatusStore = {
    publishSlice: (name, slice) => store.publishSlices([[name, slice]]),
    publishSlices(entries) {
      const violationsBefore = violationCount;
      let hasStored = false;
      for (const [name, slice] of entries) {
        if (!name || !slice) continue;
        const ownedPaths = Object.hasOwn(ownershipMap, name) ? ownershipMap[name] : undefined;
        if (!ownedPaths) throw new Error(`Unknown output status slice "${name}".`);
        for (const path of listDisallowedFields(slice, ownedPaths)) handleViolation(name, path);
        slices.set(name, extractOwnedFields(slice, ownedPaths));
        hasStored = true;
      }
      return hasStored ? publish(violationCount > violationsBefore) : latest;
    },
    clearSlice: (name) => store.clearSlices([name]),
    clearSlices(names) {
      const countBefore = slices.size;
      for (const name of names) slices.delete(name);
      if (slices.size < countBefore) publish();
      return getStatus();
    },
    getStatus,
    republish: () => publish(true),
    getSlices: () => cloneValue(Object.fromEntries(slices)),
  };
  return store;
}
