import { createDeferred, type Deferred } from '#engine';
import { notifyMirrorObserver, type StructureExportConfig, snapshotOutputConfig } from '#shared';
import type { ProducerOwner, StructureExport } from './collaborators';

/** What the main process and its helper are to do about outputs; further fields travel along unread. */
export interface ParentOutputConfig extends Readonly<Record<string, unknown>> {
  readonly structureExport: StructureExportConfig;
}

/** Applies one configuration after the other, the newest as soon as it comes. */
interface ParentOutputConfigurationRuntime {
  /** "superseded" when a newer one came before this one was done. The same configuration is never applied twice. */
  configure(config: ParentOutputConfig): Promise<'applied' | 'superseded'>;
  isBusy(): boolean;
  /** Takes nothing more, and settles when nothing is under way. */
  dispose(): Promise<void>;
}

interface ParentOutputConfigurationOptions {
  readonly initialConfig: ParentOutputConfig;
  /** Told everything but the structure export, and not again when only that has changed. */
  configureHelper(config: Readonly<Record<string, unknown>>): Promise<unknown>;
  readonly structureExport: Pick<StructureExport, 'configure' | 'refreshExpectedProducer'>;
  resolveProducerOwner(config: Readonly<Record<string, unknown>>): ProducerOwner;
  onPendingChanged?(isBusy: boolean): void;
}

export function createParentOutputConfigurationRuntime({
  initialConfig,
  configureHelper,
  structureExport,
  resolveProducerOwner,
  onPendingChanged,
}: ParentOutputConfigurationOptions): ParentOutputConfigurationRuntime {
  type Outcome = ReturnType<ParentOutputConfigurationRuntime['configure']>;
  let latest: { readonly key: string; outcome: Outcome } | null = null;
  let helperAttempt: { readonly key: string; readonly done: Promise<unknown> } | null = null;
  let producerOwner = resolveProducerOwner(initialConfig);
  let exports: Promise<unknown> = Promise.resolve();
  let disposed = false;
  let workCount = 0;
  let idle: Deferred<void> | null = null;

  function applyStructureExport(config: ParentOutputConfig, isLatest: () => boolean): Promise<void> {
    const applied = exports.then(async () => {
      if (!isLatest()) return;
      const owner = resolveProducerOwner(config);
      if (owner !== producerOwner) {
        await structureExport.refreshExpectedProducer({ forceRotation: true });
        if (!isLatest()) return;
        producerOwner = owner;
      }
      await structureExport.configure(config.structureExport);
      if (isLatest()) await structureExport.refreshExpectedProducer();
    });
    exports = applied.catch(() => {});
    return applied;
  }

  async function track<Result>(work: () => Promise<Result>): Promise<Result> {
    workCount++;
    notifyMirrorObserver(onPendingChanged, true);
    try {
      return await work();
    } finally {
      workCount--;
      if (workCount === 0) idle?.resolve();
      notifyMirrorObserver(onPendingChanged, workCount > 0);
    }
  }

  return {
    async configure(value) {
      if (disposed) throw new Error('Parent output configuration is disposed.');
      const config = snapshotOutputConfig(value);
      const key = JSON.stringify(config);
      if (latest?.key === key) return latest.outcome;
      const operation = { key, outcome: null as unknown as Outcome };
      const isLatest = () => operation === latest;
      latest = operation;
      operation.outcome = track(async () => {
        const { structureExport: _, ...helperConfig } = config;
        const helperKey = JSON.stringify(helperConfig);
        if (helperAttempt?.key !== helperKey) {
          helperAttempt = { key: helperKey, done: configureHelper(helperConfig) };
        }
        const exported = applyStructureExport(config, isLatest);
        const outcomes = await Promise.allSettled([helperAttempt.done, exported]);
        for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
        return isLatest() ? 'applied' : 'superseded';
      });
      return operation.outcome;
    },
    isBusy: () => workCount > 0,
    async dispose() {
      disposed = true;
      latest = null;
      if (workCount > 0) {
        idle ??= createDeferred();
        await idle.promise;
      }
    },
  };
}
