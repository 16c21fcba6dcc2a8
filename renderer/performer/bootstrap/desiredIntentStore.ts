import type { BootstrapReplaySource } from '../commands/outputAuthoritativeDriver';
import type { BootstrapEntry } from './bootstrapEntry';

export interface DesiredIntentDiagnostics {
  /** How often the operator's wishes have changed. */
  readonly intentRevision: number;
  /** How often anything in the bootstrap has. */
  readonly bootstrapRevision: number;
  readonly lastBootstrapReplaySource: BootstrapReplaySource | null;
}

/** Holds the show that the operator now wants the stage to begin with. */
export interface DesiredAuthoritativeIntentStore {
  getBootstrapEntry(): BootstrapEntry | null;
  /** Gives the entry that counts: the old record, if the new one says the same. */
  publishBootstrapEntry(entry: BootstrapEntry): BootstrapEntry;
  recordReplaySource(source: BootstrapReplaySource | null): DesiredIntentDiagnostics;
  getDiagnostics(): DesiredIntentDiagnostics;
}

export function createDesiredAuthoritativeIntentStore(): DesiredAuthoritativeIntentStore {
  let entry: BootstrapEntry | null = null;
  let diagnostics: DesiredIntentDiagnostics = {
    intentRevision: 0,
    bootstrapRevision: 0,
    lastBootstrapReplaySource: null,
  };

  return {
    getBootstrapEntry: () => entry,
    publishBootstrapEntry(next) {
      if (entry?.key === next.key) return entry;
      diagnostics = {
        ...diagnostics,
        intentRevision: diagnostics.intentRevision + Number(entry?.semanticKey !== next.semanticKey),
        bootstrapRevision: diagnostics.bootstrapRevision + 1,
      };
      entry = next;
      return next;
    },
    recordReplaySource(source) {
      diagnostics = { ...diagnostics, lastBootstrapReplaySource: source };
      return { ...diagnostics };
    },
    getDiagnostics: () => ({ ...diagnostics }),
  };
}
