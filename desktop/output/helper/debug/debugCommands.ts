/*
 * Answers debug commands by name from two tables: readings run directly, while interventions run
 * inside runUnsafeOutputWork. A command first has to pass the diagnostics switch; then its payload
 * is brought into the form of a record and its name is looked up, readings before interventions.
 * Looks into the stage go through inspectStage, which sets a time limit and turns a failure into
 * an answer with an error text.
 */
import { isRecord } from '#engine';
import type { RunUnsafeOutputWork } from '../life/helperUpdateWorkSafety';
import { measureCapture } from './captureMetrics';
import { installRecordedAudio } from './recordedAudio';
import { probeStageAlpha, readStageClock, readStageState } from './stageInspection';

type Payload = Readonly<Record<string, unknown>>;
type Answer = (payload: Payload) => unknown;

/** A page in which functions can be run; what they are given and return travels as data. */
interface InspectedPage {
  isDestroyed(): boolean;
  /**
   * A step can't use variables from around it on this side; whatever it needs has to be handed
   * over in values.
   */
  run<Values extends readonly unknown[], Result>(
    step: (...values: Values) => Result | Promise<Result>,
    ...values: Values
  ): Promise<Result>;
  readonly inspection: {
    /** As a PNG file. */
    captureImage(): Promise<Uint8Array>;
  };
}

/** The longest recording that a test may bring, as base64 text. */
export const MAX_RECORDED_AUDIO_LENGTH = 64 * 1024 * 1024;

export interface OutputDebugOptions {
  /** Without it every command is answered with null. */
  readonly detailedDiagnosticsEnabled: boolean;
  /** Whether tests may replace the stage's microphone. */
  readonly isTestApiEnabled: boolean;
  readonly runUnsafeOutputWork: RunUnsafeOutputWork;
  getCurrentStagePage(): InspectedPage | null;
  getProgramMonitorState(): object;
  restartCoordinator(): void;
  recreateNativeOutputStageWindow(): Promise<void>;
  recreateNativeOutputSurface(): Promise<void>;
  requestSourceLiveInputStateChange(enabled: boolean): Promise<unknown>;
  getNativePublisherStatus(): unknown;
  getNativeOutputStageTraceSnapshot(selection: Payload): object;
  resetNativeOutputBenchmarkStats(): unknown;
  readonly stageDebugTimeoutMs?: number;
}

/** Lets developers and tests look into the running output, and shake it. */
export function createOutputDebugRuntime({ stageDebugTimeoutMs = 2000, ...options }: OutputDebugOptions): {
  runDebugCommand(command: unknown, payload?: unknown): Promise<unknown>;
} {
  // The page is fetched anew for each use, and a destroyed one counts as none, so callers have
  // just null to deal with.
  const getPage = () => {
    const page = options.getCurrentStagePage();
    return page?.isDestroyed() ? null : page;
  };

  /** A page that hangs is worth knowing about, too. */
  async function inspectStage(inspect: (page: InspectedPage) => Promise<unknown>) {
    const page = getPage();
    if (!page) return null;
    let timer: NodeJS.Timeout | undefined;
    // Can only reject, so the race below ends either with the inspection's own outcome or with the
    // timeout error.
    const tooLate = new Promise<never>((_, reject) => {
      const text = `Authoritative stage debug snapshot timed out after ${stageDebugTimeoutMs}ms.`;
      timer = setTimeout(() => reject(new Error(text)), stageDebugTimeoutMs);
    });
    try {
      // The limit ends the waiting, not the work: a step that is already running in the page goes
      // on, and its late result is dropped.
      return await Promise.race([inspect(page), tooLate]);
    } catch (error) {
      return { error: String(error) };
    } finally {
      // Without this, each quick inspection would leave a timer running for the rest of the limit.
      clearTimeout(timer);
    }
  }

  const inspectStageState = () =>
    inspectStage(async (page) => {
      // A failed capture becomes an error inside captureVisualMetrics, so the state is still
      // returned. A failed readStageState rejects the whole pair and leaves only the error of
      // inspectStage.
      const [state, captureVisualMetrics] = await Promise.all([
        page.run(readStageState),
        page.inspection
          .captureImage()
          .then(measureCapture)
          .catch((error) => ({ error: String(error) })),
      ]);
      return { ...state, captureVisualMetrics };
    });

  /** Disturb nothing, so that they may run at any time. */
  const readings: Readonly<Record<string, Answer>> = {
    'get-program-monitor-state': () => ({
      ...options.getProgramMonitorState(),
      clockTimeNs: String(process.hrtime.bigint()),
    }),
    'get-native-publisher-status': options.getNativePublisherStatus,
    // The payload also serves as the selection for the snapshot. The stage is inspected unless
    // includeStageDebugState is exactly false, so leaving it out means the longer answer.
    async 'get-native-output-trace'(payload) {
      const snapshot = options.getNativeOutputStageTraceSnapshot(payload);
      if (payload.includeStageDebugState === false) return snapshot;
      return { ...snapshot, stageDebugState: await inspectStageState() };
    },
    'get-stage-debug-state': ({ clockOnly }) =>
      clockOnly === true ? inspectStage((page) => page.run(readStageClock)) : inspectStageState(),
    'reset-native-output-benchmark-stats'() {
      // A missing result and a thrown error both become null, so a caller can't tell them apart.
      try {
        return options.resetNativeOutputBenchmarkStats() ?? null;
      } catch {
        return null;
      }
    },
  };
  const done = { ok: true };
  const interventions: Readonly<Record<string, Answer>> = {
    'restart-coordinator'() {
      options.restartCoordinator();
      return done;
    },
    'recreate-stage-window': () => options.recreateNativeOutputStageWindow().then(() => done),
    'recreate-native-output-surface': () => options.recreateNativeOutputSurface().then(() => done),
    'set-live-input-state': ({ enabled }) => options.requestSourceLiveInputStateChange(enabled === true),
    'run-stage-alpha-probe': () =>
      getPage()
        ?.run(probeStageAlpha)
        .catch((error) => ({ error: String(error) })) ?? null,
    'install-test-audio-source'({ audioBase64 }) {
      if (!options.isTestApiEnabled || typeof audioBase64 !== 'string') return null;
      // Counts characters of base64, four for three bytes: 67,108,864 characters carry about 48
      // MiB of audio.
      if (audioBase64.length > MAX_RECORDED_AUDIO_LENGTH) return null;
      // The fallback stands for a missing page only, since run returns a promise even when the
      // installation goes wrong.
      return getPage()?.run(installRecordedAudio, audioBase64) ?? { ok: false, error: 'Stage unavailable' };
    },
  };

  return {
    async runDebugCommand(command, payload) {
      if (!options.detailedDiagnosticsEnabled) return null;
      const name = typeof command === 'string' ? command : 'unknown';
      // Lets the answers take fields from any payload, be it null or a number; a field that isn't
      // there is undefined.
      const values = isRecord(payload) ? payload : {};
      // Asks for own keys only, because a name such as 'constructor' would otherwise find what
      // every object inherits.
      if (Object.hasOwn(readings, name)) return readings[name]!(values);
      if (Object.hasOwn(interventions, name))
        return options.runUnsafeOutputWork(() => interventions[name]!(values));
      return { ok: false, error: `Unknown output debug command: ${name}`, payload };
    },
  };
}
