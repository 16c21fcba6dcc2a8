import { isRecord } from '#engine';
import type { CommandMessage, OutputSourceReplayCache, ReplaySnapshot } from '#shared';
import type { HelperSourceBridgeRuntime } from './sourceBridge';

/** Whether a new helper takes up a live input that was running, or the operator has to start it again. */
export type OutputReplaySourceReplayPolicy = 'restore-cached-source-state' | 'interrupt-live-input';

interface HelperReseedOptions {
  readonly hasSource: () => boolean;
  readonly replayCache: Pick<OutputSourceReplayCache, 'getRecoverySnapshot'>;
  readonly sourceBridge: Pick<HelperSourceBridgeRuntime, 'provisionSourcePort' | 'replayToHelper'>;
  /** Sends the configuration again when the last helper had it, and settles when it was accepted or refused. */
  replayConfigOnReady(): Promise<unknown>;
}

/**
 * Brings a new helper to where the last one stood: the main window's line, the configuration, then the show. It ends
 * as soon as that helper is no longer the current one.
 */
export async function reseedHelperState(
  { hasSource, replayCache, sourceBridge, replayConfigOnReady }: HelperReseedOptions,
  policy: OutputReplaySourceReplayPolicy,
  isCurrent: () => boolean,
): Promise<void> {
  // Whoever waited for the helper speaks first.
  await null;
  if (!isCurrent()) return;
  if (hasSource()) sourceBridge.provisionSourcePort();
  await replayConfigOnReady();
  const snapshot = replayCache.getRecoverySnapshot();
  sourceBridge.replayToHelper(
    policy === 'interrupt-live-input' ? withoutLiveInput(snapshot) : snapshot,
    isCurrent,
  );
}

/** The same show with its live input off. */
function withoutLiveInput({ bootstrap, commands, revision }: ReplaySnapshot): ReplaySnapshot {
  const isLiveToggle = ({ payload }: CommandMessage) =>
    payload.domain === 'liveInputToggle' ||
    payload.commandType === 'live-input:start' ||
    payload.commandType === 'live-input:stop';
  const payload = bootstrap?.payload;
  const interrupted =
    payload && isRecord(payload.liveInput)
      ? { ...bootstrap, payload: { ...payload, liveInput: { ...payload.liveInput, desiredActive: false } } }
      : bootstrap;
  return { revision, bootstrap: interrupted, commands: commands.filter((command) => !isLiveToggle(command)) };
}
