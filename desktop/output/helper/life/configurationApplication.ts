/*
 * Applies one configuration turn after another in a fixed order: direct display, stage rebuild if
 * needed, wait for publication, then frame demand and announcements. Each turn is compared with
 * the last configuration that went all the way through, kept in `reconciled`, while `dirty`
 * remembers a turn that did not. After each awaited step `checkpoint` may throw and end the turn
 * there. The two variables are shared by all turns of one instance, so turns must run one at a
 * time.
 */
import {
  areDirectDisplayConfigsEqual,
  isOutputSinkEnabled,
  notifyMirrorObserver,
  type OutputConfig,
  type OutputSink,
} from '#shared';
import type { ConfigurationTurn } from './outputConfigQueue';

interface ConfigurationApplicationOptions {
  readonly initialConfig: OutputConfig;
  readonly outputSinkNative: OutputSink;
  configureDirectDisplay(
    config: OutputConfig['directDisplay'],
    context: { isCurrent(): boolean },
  ): Promise<unknown>;
  /** Brings the stage's surfaces to the configuration. */
  syncNativeOutputState(): Promise<void>;
  /** A rebuilding of the stage was asked for, and none has run to its end since. */
  isNativeOutputStateOwed(): boolean;
  waitForNativePublication(): Promise<unknown>;
  syncProgramPresentationDemand(): void;
  syncOsrWindowFrameRate(): void;
  isNativeOutputSinkEnabled(): boolean;
  isNativeOutputStageActive(): boolean;
  shouldUseAuthoritativeRenderHost(): boolean;
  pushNativeOutputTrace(event: string, details: Readonly<Record<string, unknown>>): void;
  requestNativeOutputRepaint(reason: string): void;
  rearmNativeOutputWatchdogs(reason: string): void;
  armProfileHandoffGate(reason: string): void;
  scheduleProfileRenderAckWatchdog(reason: string): void;
  clearSteadyStateWatchdog(): void;
  debugLog?(message: string, details: Readonly<Record<string, unknown>>): void;
}

const STAGE_FIELDS = [
  'authorityMode',
  'previewEnabled',
  'resolutionPreset',
  'qualityPreset',
  'customTargetFps',
  'rendererEligible',
] as const;

/** Brings the display, the stage and what is published to a configuration, doing only what its changes ask for. */
export function createConfigurationApplication(
  options: ConfigurationApplicationOptions,
): (turn: ConfigurationTurn) => Promise<void> {
  // Moves on only at the end of a complete turn, so a failed or overtaken configuration never
  // becomes the basis of a comparison.
  let reconciled = options.initialConfig;
  // From the first change until the last one: whatever is interrupted in between leaves nothing to compare with.
  let dirty = false;

  function changesStage(previous: OutputConfig, next: OutputConfig): boolean {
    // The sinks are compared as joined text, so a mere change of their order counts as a change
    // too.
    return (
      STAGE_FIELDS.some((field) => previous[field] !== next[field]) ||
      !areDirectDisplayConfigsEqual(previous.directDisplay, next.directDisplay) ||
      // The authoritative stage renders for every sink alike.
      (!options.shouldUseAuthoritativeRenderHost() &&
        previous.enabledSinks.join() !== next.enabledSinks.join())
    );
  }

  /** The running stage shows its next frames under new conditions: they are asked for, and waited for anew. */
  function announceStageChange(previous: OutputConfig, next: OutputConfig): boolean {
    const usesHost = options.shouldUseAuthoritativeRenderHost();
    const sinkWasEnabled = isOutputSinkEnabled(previous.enabledSinks, options.outputSinkNative);
    // Without the authoritative host, the sink's present state is held against what the previous
    // configuration enabled; with the host, only the resolution can change the topology.
    const topologyChanged =
      previous.resolutionPreset !== next.resolutionPreset ||
      (!usesHost && options.isNativeOutputSinkEnabled() !== sinkWasEnabled);
    const profileChanged =
      previous.qualityPreset !== next.qualityPreset || previous.customTargetFps !== next.customTargetFps;
    // A stage that is not active has no frames to ask for or watch. The result still goes back,
    // for the debug log.
    if (!options.isNativeOutputStageActive()) return topologyChanged;
    // Topology wins when both changed: going from 720p to 1080p together with a new quality preset
    // asks for one repaint and arms no profile handoff.
    if (topologyChanged) {
      const reason = 'topology change';
      options.pushNativeOutputTrace('topology-changed', {
        nativeOutputSinkEnabled: options.isNativeOutputSinkEnabled(),
        resolutionPreset: next.resolutionPreset,
      });
      options.requestNativeOutputRepaint(reason);
      options.rearmNativeOutputWatchdogs(reason);
    } else if (profileChanged && usesHost) {
      const reason = 'authoritative profile change';
      const { qualityPreset, customTargetFps } = next;
      options.pushNativeOutputTrace('authoritative-profile-changed', { qualityPreset, customTargetFps });
      options.armProfileHandoffGate(reason);
      options.scheduleProfileRenderAckWatchdog(reason);
      options.rearmNativeOutputWatchdogs(reason);
      options.clearSteadyStateWatchdog();
    }
    return topologyChanged;
  }

  return async ({ config, isCurrent, checkpoint, notePublication }) => {
    const previous = reconciled;
    const interrupted = dirty;
    // Set before the first await, so that a throw anywhere below leaves it standing. Say A is
    // reconciled, B is interrupted after its rebuild, and A comes again: comparing A with A finds
    // no change, yet the stage may already be B's, and `interrupted` forces the rebuild.
    dirty = true;
    await options.configureDirectDisplay(config.directDisplay, { isCurrent });
    checkpoint();

    const rebuilds = interrupted || options.isNativeOutputStateOwed() || changesStage(previous, config);
    if (rebuilds) {
      await options.syncNativeOutputState();
      checkpoint();
    }
    // Waited for even when nothing was rebuilt, and noted before the checkpoint, so a turn
    // overtaken during the wait has still reported what it found.
    notePublication(await options.waitForNativePublication());
    checkpoint();
    options.syncProgramPresentationDemand();
    let topologyChanged = false;
    if (rebuilds) {
      options.syncOsrWindowFrameRate();
      topologyChanged = announceStageChange(previous, config);
    }
    notifyMirrorObserver(options.debugLog, 'configure output applied', {
      previous,
      next: config,
      rebuilds,
      topologyChanged,
    });
    // Both are set together with no await between them, after the last step that can interrupt the
    // turn.
    reconciled = config;
    dirty = false;
  };
}
