import { isRecord } from '#engine';
import {
  createDefaultOutputConfig,
  DEFAULT_PROGRAM_OUTPUT_SELECTION,
  isExternalHelperSessionRequested,
  isSupersededOutputConfigError,
  MAX_CONFIG_REVISION,
  normalizeProgramOutputSelection,
  type OutputStatus,
  type ProgramOutputSelection,
  snapshotOutputConfig,
} from '#shared';
import type { HelperLifecycleRuntime } from './helperLifecycle';
import type { HelperStatusRuntime } from './helperStatus';

/** What the helper is to run with; further fields travel along unread. */
interface HelperOutputConfig extends Readonly<Record<string, unknown>> {
  readonly authorityMode: unknown;
  readonly programOutput: ProgramOutputSelection;
}

/** Leads the helper: what it is to run with, and whether there is to be one at all. */
interface HelperControlRuntime {
  getDesiredConfig(): HelperOutputConfig;
  /** Starts, tells or ends the helper. Resolves with the status; a newer configuration's when overtaken. */
  configureOutput(config: Readonly<Record<string, unknown>>): Promise<OutputStatus | null>;
  /** Tells a new helper what the last one knew, if that ended without being asked to. Never fails. */
  replayConfigOnReady(): Promise<void>;
}

interface HelperControlOptions {
  /** False where no show can run: then there is never a helper, whatever a configuration asks for. */
  readonly isPerformSupported: boolean;
  readonly lifecycle: Pick<
    HelperLifecycleRuntime,
    'setDesired' | 'clearFailureReason' | 'markConfigured' | 'consumeConfigReplayIntent' | 'getSnapshot'
  >;
  readonly status: Pick<HelperStatusRuntime, 'emitStatus' | 'getLatestStatus'>;
  /** Resolves when the helper has accepted the configuration. */
  sendConfig(config: HelperOutputConfig, configRevision: string, isCurrent: () => boolean): Promise<unknown>;
  endHelper(): Promise<void>;
}

/** The main process keeps the structure export to itself; sinks and display follow from the program output. */
function omitNonHelperConfig(config: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const { structureExport, enabledSinks, directDisplay, ...rest } = config;
  return rest;
}

export function createHelperControlRuntime({
  isPerformSupported,
  lifecycle,
  status,
  sendConfig,
  endHelper,
}: HelperControlOptions): HelperControlRuntime {
  let desiredConfig: HelperOutputConfig = snapshotOutputConfig({
    ...omitNonHelperConfig({ ...createDefaultOutputConfig() }),
    authorityMode: null,
    programOutput: DEFAULT_PROGRAM_OUTPUT_SELECTION,
  });
  let configRevision = 0n;

  async function configureHelper(): Promise<OutputStatus | null> {
    const revision = configRevision;
    const isCurrent = () => revision === configRevision && lifecycle.getSnapshot().desired;
    try {
      await sendConfig(desiredConfig, String(revision), isCurrent);
    } catch (error) {
      // Whoever was overtaken has no failure to report: the newer configuration has its own outcome. And when its
      // helper has died, the next one is told the same, while the status says how that goes.
      const { configReplayPending } = lifecycle.getSnapshot();
      if (isCurrent() && !configReplayPending && !isSupersededOutputConfigError(error)) throw error;
      return status.getLatestStatus();
    }
    if (!isCurrent()) return status.getLatestStatus();
    lifecycle.markConfigured();
    return status.emitStatus();
  }

  return {
    getDesiredConfig: () => desiredConfig,
    async configureOutput(config) {
      if (configRevision === MAX_CONFIG_REVISION) throw new Error('Output configuration revision exhausted.');
      const revision = ++configRevision;
      desiredConfig = snapshotOutputConfig({
        ...desiredConfig,
        ...omitNonHelperConfig(config),
        programOutput: normalizeProgramOutputSelection(
          isRecord(config.programOutput) ? config.programOutput : null,
          desiredConfig.programOutput,
        ),
      });
      const isWanted = isPerformSupported && isExternalHelperSessionRequested(desiredConfig);
      lifecycle.setDesired(isWanted);
      lifecycle.clearFailureReason();
      if (isWanted) return configureHelper();
      await endHelper();
      return revision === configRevision ? status.emitStatus(null) : status.getLatestStatus();
    },
    async replayConfigOnReady() {
      if (lifecycle.consumeConfigReplayIntent()) await configureHelper().catch(() => {});
    },
  };
}
