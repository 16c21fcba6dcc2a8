/*
 * Maps debug command names to answers, held in two tables that differ in how they are run.
 * Readings are called directly, while interventions go through `runUnsafeOutputWork` and so wait
 * for its permission. `runDebugCommand` looks in the readings first, then in the interventions,
 * and answers an unknown name with an error object instead of throwing.
 */
import { isRecord } from '#engine';
import type { RunUnsafeOutputWork } from './updateWorkSafety';

type Answer = (payload: Readonly<Record<string, unknown>>) => unknown;

export interface OutputDebugOptions {
  /** Without it every command is answered with null. */
  readonly detailedDiagnosticsEnabled: boolean;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  getProgramMonitorState(): object;
  restartCoordinator(): void;
  recreateNativeOutputStageWindow(): Promise<void>;
  recreateNativeOutputSurface(): Promise<void>;
  /** Switches the main window's live input. */
  setLiveInputState(enabled: boolean): Promise<unknown>;
  getNativePublisherStatus(): unknown;
  getNativeOutputStageTraceSnapshot(selection: {
    readonly traceLimit?: unknown;
    readonly traceEvent?: unknown;
  }): object;
  resetNativeOutputBenchmarkStats(): unknown;
}

/** Lets developers and tests look into the running output, and shake it. */
export function createOutputDebugRuntime(options: OutputDebugOptions): {
  runDebugCommand(command: unknown, payload?: unknown): Promise<unknown>;
} {
  /** Disturb nothing, so that they may run at any time. */
  const readings: Readonly<Record<string, Answer>> = {
    'get-program-monitor-state': () => ({
      ...options.getProgramMonitorState(),
      clockTimeNs: String(process.hrtime.bigint()),
    }),
    'get-native-publisher-status': options.getNativePublisherStatus,
    'get-native-output-trace': options.getNativeOutputStageTraceSnapshot,
    'reset-native-output-benchmark-stats'() {
      try {
        // Null stands both for a reset that had nothing to return and for one that threw, so this
        // command never rejects.
        return options.resetNativeOutputBenchmarkStats() ?? null;
      } catch {
        return null;
      }
    },
  };
  const interventions: Readonly<Record<string, Answer>> = {
    'restart-coordinator': options.restartCoordinator,
    'recreate-stage-window': options.recreateNativeOutputStageWindow,
    'recreate-native-output-surface': options.recreateNativeOutputSurface,
    'set-live-input-state': ({ enabled }) => options.setLiveInputState(enabled === true),
  };

  return {
    async runDebugCommand(command, payload) {
      if (!options.detailedDiagnosticsEnabled) return null;
      const name = typeof command === 'string' ? command : 'unknown';
      // A payload that is no record becomes an empty one, so the answers can destructure it. For
      // `set-live-input-state` a missing `enabled` therefore switches the input off, as does
      // anything but a literal true.
      const values = isRecord(payload) ? payload : {};
      // Own keys only: a name such as `constructor` would otherwise find an inherited function and
      // call it.
      if (Object.hasOwn(readings, name)) return readings[name]!(values);
      if (Object.hasOwn(interventions, name)) {
        const answer = await options.runUnsafeOutputWork(() => interventions[name]!(values));
        // Interventions that return nothing, such as the restart, still need a visible success;
        // readings hand back their value as it is.
        return answer ?? { ok: true };
      }
      return { ok: false, error: `Unknown output debug command: ${name}`, payload };
    },
  };
}
