/*
 * Boils an output status down to one word for the session's health. The checks run in order of
 * priority and the first that matches decides, so moving one changes the result for statuses that
 * meet several.
 */
import {
  hasTransportOutput,
  normalizeStageRuntimeStatus,
  type OutputStatus,
  readAuthoritativeStageRuntimeStatus,
  readPublishActive,
  readRecord,
} from '#shared';
import type { AppMode } from './performSupport';

/** How the show's session with the output stage fares. */
export type AuthoritativeSessionHealth = 'failed' | 'recovering' | 'degraded' | 'live' | 'ready' | 'booting';

/** Null outside of a show. */
export function resolveAuthoritativeSessionHealth({
  appMode,
  performerActive,
  status,
}: {
  appMode: AppMode;
  performerActive: boolean;
  status: OutputStatus | null;
}): AuthoritativeSessionHealth | null {
  if (appMode !== 'performer' || !performerActive) return null;
  if (typeof status?.error === 'string' && status.error !== '') return 'failed';
  const runtime = normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(status));
  if (runtime?.isRecovering) return 'recovering';
  if (runtime?.unhealthy || runtime?.stallClassification) return 'degraded';
  // From here on the status is known to exist, since a missing one ends as 'booting' too.
  if (status?.runtimeBootstrapped !== true) return 'booting';
  const isShown = status.programOutputActive === true || readPublishActive(status);
  if (status.externalHelperSessionRequested === true) return isShown ? 'live' : 'ready';
  const structureExport = readRecord(status.structureExport);
  // A nested config record takes precedence over the export record, even when it has no enabled
  // field itself.
  const { enabled } = readRecord(structureExport?.config) ?? structureExport ?? {};
  const isHeard = enabled === true || status.diagnostics?.sourceLiveState?.isLive === true;
  if (!hasTransportOutput(status) && isHeard) return 'ready';
  return isShown ? 'live' : 'booting';
}
