/*
 * Judges the health of the program output from its status in two ways. One names the most pressing
 * trouble of the output as a whole, the other tells whether the native output has failed with no
 * recovery under way. The second leans on two private helpers, which find a helper exit among the
 * reported reasons and check that an output is still wanted from it.
 */
import {
  AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE,
  normalizeProgramOutputSelection,
  normalizeStageRuntimeStatus,
  normalizeStatusText,
  type OutputStatus,
  PROGRAM_PICTURES_REFUSED,
  readAuthoritativeStageRuntimeStatus,
  readRecord,
  type StageRuntimeStatus,
} from '#shared';
import type { AuthoritativeOutputPhase } from '../liveInput/performerAudio';
import type { DisplayLoss } from '../status/displayLoss';

/** A stage that stalls in one of these never showed a frame. */
const STARTUP_STALL_CLASSIFICATIONS: readonly (string | null)[] = [
  'stage-ready',
  'bootstrap-ack',
  'first-publish',
];

/** Why the output helper is gone, if it is; several places may say so. */
function findOutputHelperExitReason(status: OutputStatus, runtime: StageRuntimeStatus | null): string | null {
  const { previewState, authoritativeSession } = status as Readonly<Record<string, unknown>>;
  const reasons = [
    status.error,
    status.failureReason,
    readRecord(previewState)?.failureReason,
    runtime?.stallReason,
    status.diagnostics?.authoritativeSession?.failureReason,
    readRecord(authoritativeSession)?.failureReason,
  ];
  // Picks the first reason that mentions the exit, not the first reason given, so an unrelated
  // error in front doesn't hide it. The match is on this wording; if the message changes, a dying
  // helper would count as a fault.
  return reasons.map(normalizeStatusText).find((reason) => reason?.includes('Output helper exited')) ?? null;
}

/**
 * Both modes must match, and something must need the helper: a destination other than 'off', or an
 * enabled structure export, which is enough even when the destination is 'off'.
 */
function isAuthoritativeOutputRequested(status: OutputStatus): boolean {
  const { authorityMode } = status as { authorityMode?: unknown };
  const structureExport = readRecord(status.structureExport);
  return (
    authorityMode === AUTHORITATIVE_RENDER_HOST_RUNTIME_MODE &&
    status.authoritativeSessionMode === 'external-helper' &&
    (normalizeProgramOutputSelection(status.programOutput).destination !== 'off' ||
      readRecord(structureExport?.config)?.enabled === true)
  );
}

/** What is wrong with the output as a whole, wherever the program goes. */
export type OutputTrouble = 'silent' | 'failed' | 'refused' | DisplayLoss;

/**
 * Ordered by precedence: a helper that doesn't answer hides a refusal, which hides a failed phase,
 * which hides a lost display. The strict comparison with false means that absent diagnostics are
 * no trouble.
 */
export function findOutputTrouble({
  outputStatus,
  outputPhase,
  displayLoss,
}: {
  outputStatus: OutputStatus | null;
  outputPhase: AuthoritativeOutputPhase;
  displayLoss: DisplayLoss | null;
}): OutputTrouble | null {
  if (outputStatus?.diagnostics?.helperDemand?.answers === false) return 'silent';
  if (outputStatus?.error === PROGRAM_PICTURES_REFUSED) return 'refused';
  return outputPhase === 'failed' ? 'failed' : displayLoss;
}

/** Whether the program output has failed for good. A helper that died is on its way back. */
export function isOutputFaulted({
  outputStatus,
  isShowEnabled,
}: {
  outputStatus: OutputStatus | null;
  isShowEnabled: boolean;
}): boolean {
  if (!outputStatus) return false;
  const runtime = normalizeStageRuntimeStatus(readAuthoritativeStageRuntimeStatus(outputStatus));
  const isComingBack =
    isShowEnabled &&
    findOutputHelperExitReason(outputStatus, runtime) !== null &&
    isAuthoritativeOutputRequested(outputStatus);
  // Has to come before the error check, because the exit message is itself an error text. With the
  // show enabled and Syphon requested it yields false here; with the show disabled the same
  // message is a fault.
  if (isComingBack) return false;
  if (normalizeStatusText(outputStatus.error)) return true;
  const { previewState } = outputStatus as { previewState?: unknown };
  const preview = readRecord(previewState);
  // Recovery excuses a bad stage but not an error text, which has already returned true above.
  if (preview?.recovering === true || outputStatus.runtimePhase === 'recovering' || runtime?.isRecovering)
    return false;
  // An unhealthy stage is a fault here if it stalled during startup. 'render-stall' gives false
  // and is left for the routing model to call stalled; a null classification isn't in the list
  // either.
  return (
    preview?.startupFailed === true ||
    (runtime?.unhealthy === true && STARTUP_STALL_CLASSIFICATIONS.includes(runtime.stallClassification))
  );
}
