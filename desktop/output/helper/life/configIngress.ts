import { createDeferred, type Deferred, readErrorMessage } from '#engine';
import {
  createOutputError,
  createSupersededOutputConfigError,
  normalizeOutputConfigIdentity,
  notifyMirrorObserver,
  OUTPUT_ERROR_CODES,
  type OutputConfig,
  type OutputConfigIdentity,
  type OutputConfigReceipt,
  snapshotOutputConfig,
} from '#shared';
import type { ConfigurationApplication } from './outputConfigQueue';

/** How a configuration is followed on its way: whether it is still the newest, and the moment it is taken. */
interface ConfigurationContext {
  isCurrent?(): boolean;
  onAccepted?(): void;
}

/**
 * Where configurations of the main process arrive. An older one than the newest is refused, the newest is answered as
 * soon as it is taken, and what came of it stands in the latest receipt.
 */
interface HelperConfigIngress {
  /** An identity that is none throws at once. */
  configure(config: unknown, identity: unknown): Promise<OutputConfigReceipt>;
  getObservation(): OutputConfigReceipt | null;
  dispose(): void;
}

interface Operation {
  readonly identity: OutputConfigIdentity;
  readonly acceptance: Deferred<OutputConfigReceipt>;
  accepted: boolean;
}

export function createHelperConfigIngress({
  configure,
  getApplication = () => null,
  onObservation,
}: {
  configure(
    config: Partial<OutputConfig>,
    context: OutputConfigIdentity & Required<ConfigurationContext>,
  ): Promise<unknown>;
  getApplication?(): ConfigurationApplication | null;
  onObservation?(receipt: OutputConfigReceipt): void;
}): HelperConfigIngress {
  let helperGeneration: number | null = null;
  let latest: Operation | null = null;
  let observation: OutputConfigReceipt | null = null;
  let disposed = false;

  function publish(receipt: OutputConfigReceipt): OutputConfigReceipt {
    observation = snapshotOutputConfig(receipt);
    notifyMirrorObserver(onObservation, observation);
    return observation;
  }

  async function run(config: Partial<OutputConfig>, operation: Operation): Promise<void> {
    const { identity, acceptance } = operation;
    const isCurrent = () => latest === operation;
    const checkpoint = () => {
      if (!isCurrent()) throw createSupersededOutputConfigError();
    };
    // The caller has the answer's promise before any work begins.
    await null;
    try {
      checkpoint();
      await configure(config, {
        ...identity,
        isCurrent,
        onAccepted() {
          checkpoint();
          if (operation.accepted) return;
          operation.accepted = true;
          acceptance.resolve(publish({ ...identity, state: 'accepted' }));
        },
      });
      checkpoint();
      if (!operation.accepted) {
        const reason = 'Output configuration was not authorized or accepted.';
        throw createOutputError(OUTPUT_ERROR_CODES.rejected, reason);
      }
      publish({ ...identity, state: 'applied', publication: getApplication()?.publication ?? null });
    } catch (error) {
      acceptance.reject(error);
      if (isCurrent() && operation.accepted) {
        const code = (error as { code?: unknown } | null)?.code;
        publish({
          ...identity,
          state: 'failed',
          error: {
            code: typeof code === 'string' ? code : OUTPUT_ERROR_CODES.failed,
            message: readErrorMessage(error),
          },
        });
      }
    }
  }

  return {
    configure(config, value) {
      const identity = normalizeOutputConfigIdentity(value);
      const superseded = () => Promise.reject(createSupersededOutputConfigError());
      if (disposed || (helperGeneration ?? identity.helperGeneration) !== identity.helperGeneration)
        return superseded();
      if (latest) {
        const newest = BigInt(latest.identity.configRevision);
        if (BigInt(identity.configRevision) < newest) return superseded();
        if (BigInt(identity.configRevision) === newest) return latest.acceptance.promise;
      }

      helperGeneration = identity.helperGeneration;
      latest?.acceptance.reject(createSupersededOutputConfigError());
      latest = { identity, acceptance: createDeferred(), accepted: false };
      // Receipts tell how it goes on; nobody waits for it.
      void run(snapshotOutputConfig(config) as Partial<OutputConfig>, latest);
      return latest.acceptance.promise;
    },
    getObservation: () => observation,
    dispose() {
      disposed = true;
      latest?.acceptance.reject(createSupersededOutputConfigError());
      latest = null;
    },
  };
}
