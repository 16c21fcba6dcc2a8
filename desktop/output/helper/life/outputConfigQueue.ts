import { createDeferred, type Deferred } from '#engine';
import {
  createSupersededOutputConfigError,
  isSupersededOutputConfigError,
  normalizeDirectDisplayConfig,
  notifyMirrorObserver,
  type OutputConfig,
  type OutputStatus,
  readMirrorObserver,
  snapshotOutputConfig,
} from '#shared';
import type { RunUnsafeOutputWork } from './helperUpdateWorkSafety';
import { normalizeOutputConfigUpdate } from './outputConfigUpdate';

/** The program session's promise to publish what was chosen. */
interface PublicationReceipt {
  wait(): Promise<unknown>;
}

/** What came of applying a configuration, as far as it got. */
export interface ConfigurationApplication {
  readonly publication: unknown;
}

/** A configuration whose turn has come, while the stage is brought to it. */
export interface ConfigurationTurn {
  readonly config: OutputConfig;
  isCurrent(): boolean;
  /** Fails once a newer configuration has come, or the queue has closed. Belongs behind everything that waits. */
  checkpoint(): void;
  notePublication(publication: unknown): void;
}

interface OutputConfigRuntimeOptions {
  getConfig(): OutputConfig;
  setConfig(config: OutputConfig): void;
  /** Hands the program session what the current configuration publishes; null without a session. */
  syncNativePublication(): PublicationReceipt | null;
  /** Takes the program off a display that is no longer chosen, before anything else is brought there. */
  retireObsoleteDirectDisplay(config: OutputConfig['directDisplay']): void;
  applyConfiguration(turn: ConfigurationTurn): Promise<void>;
  runUnsafeOutputWork: RunUnsafeOutputWork;
  emitStatusChange(): OutputStatus | null;
  /** Told once for every configuration that is taken, and once when it has settled. */
  onConfigurationAccepted?(): void;
  onConfigurationSettled?(result: { readonly applied: boolean }): void;
}

/**
 * Takes every configuration at once and applies them one at a time. The latest wins: whatever it overtakes is dropped
 * while it waits, or stops at its next checkpoint.
 */
interface OutputConfigRuntime {
  /** Settles with the status once the configuration is applied. The latest one repeated shares its outcome. */
  enqueueOutputConfigUpdate(
    update?: unknown,
    context?: { onAccepted?(): void },
  ): Promise<OutputStatus | null>;
  /** Takes nothing any more, and settles when nothing is applied or published any more. */
  close(): Promise<void>;
  getConfigurationApplication(): ConfigurationApplication | null;
}

interface Operation {
  readonly config: OutputConfig;
  readonly key: string;
  readonly outcome: Deferred<OutputStatus | null>;
  readonly result: Promise<OutputStatus | null>;
  receipt: PublicationReceipt | null;
  application: ConfigurationApplication | null;
}

/** A stage that is being repaired changes under a configuration more than once. */
const TRIES = 3;

export function createOutputConfigRuntime(options: OutputConfigRuntimeOptions): OutputConfigRuntime {
  let desired = snapshotOutputConfig(options.getConfig());
  let latest: Operation | null = null;
  let pending: Operation | null = null;
  let active: Promise<unknown> | null = null;
  let closed = false;
  let closing: Promise<void> | null = null;

  function createOperation(config: OutputConfig, key: string): Operation {
    const outcome = createDeferred<OutputStatus | null>();
    const settle = (applied: boolean) => notifyMirrorObserver(options.onConfigurationSettled, { applied });
    const result = outcome.promise.then(
      (status) => {
        settle(true);
        return status;
      },
      (error) => {
        settle(false);
        throw error;
      },
    );
    return { config, key, outcome, result, receipt: null, application: null };
  }

  const isCurrent = (operation: Operation) => latest === operation;

  function checkpoint(operation: Operation) {
    if (!isCurrent(operation)) throw createSupersededOutputConfigError();
  }

  async function apply(operation: Operation) {
    const turn: ConfigurationTurn = {
      config: operation.config,
      isCurrent: () => isCurrent(operation),
      checkpoint: () => checkpoint(operation),
      notePublication(publication) {
        operation.application = { publication: publication ?? null };
      },
    };
    for (let triesLeft = TRIES; ; triesLeft -= 1) {
      turn.checkpoint();
      try {
        // Only the first time: another session than the one that gave it has nothing to say about it.
        if (triesLeft === TRIES) turn.notePublication(await operation.receipt?.wait());
        turn.checkpoint();
        await options.applyConfiguration(turn);
        return readMirrorObserver(options.emitStatusChange, null);
      } catch (error) {
        // A repair of the output has come in between: no newer configuration makes up for that.
        const isOvertakenByRepair = isSupersededOutputConfigError(error) && isCurrent(operation);
        if (!isOvertakenByRepair || triesLeft === 1) throw error;
      }
    }
  }

  async function run(operation: Operation) {
    // The request that brought it returns first.
    await null;
    try {
      operation.outcome.resolve(
        await options.runUnsafeOutputWork(() => apply(operation), { isCurrent: () => isCurrent(operation) }),
      );
    } catch (error) {
      operation.outcome.reject(isCurrent(operation) ? error : createSupersededOutputConfigError());
    }
    active = null;
    startNext();
  }

  function startNext() {
    if (active || !pending) return;
    const operation = pending;
    pending = null;
    active = run(operation);
  }

  async function withdrawProgram() {
    options.setConfig(desired);
    await options.syncNativePublication()?.wait();
  }

  async function end() {
    closed = true;
    latest = null;
    pending?.outcome.reject(createSupersededOutputConfigError());
    pending = null;
    desired = snapshotOutputConfig({
      ...desired,
      enabledSinks: [],
      directDisplay: normalizeDirectDisplayConfig({ enabled: false }, desired.directDisplay),
    });
    const withdrawn = withdrawProgram();
    await Promise.allSettled([active, withdrawn]);
    await withdrawn;
    options.retireObsoleteDirectDisplay(desired.directDisplay);
  }

  return {
    async enqueueOutputConfigUpdate(update, { onAccepted } = {}) {
      if (closed) throw new Error('Output configuration is closed.');
      const config = normalizeOutputConfigUpdate(update, desired);
      const key = JSON.stringify(config);
      if (latest?.key === key) {
        onAccepted?.();
        return latest.result;
      }

      const operation = createOperation(config, key);
      const replaced = pending;
      latest = pending = operation;
      desired = config;
      replaced?.outcome.reject(createSupersededOutputConfigError());
      notifyMirrorObserver(options.onConfigurationAccepted);
      try {
        // Whoever is told may bring the next configuration in the same turn.
        checkpoint(operation);
        options.setConfig(config);
        operation.receipt = options.syncNativePublication();
        checkpoint(operation);
        options.retireObsoleteDirectDisplay(config.directDisplay);
        checkpoint(operation);
        onAccepted?.();
      } catch (error) {
        if (pending === operation) pending = null;
        operation.outcome.reject(error);
      }
      startNext();
      return operation.result;
    },

    close() {
      closing ??= end();
      return closing;
    },

    getConfigurationApplication: () => latest?.application ?? null,
  };
}
