import { expect, test, vi } from 'vitest';
import { encodePng } from '../../../../tools/pngFile.mjs';
import {
  createOutputDebugRuntime,
  MAX_RECORDED_AUDIO_LENGTH,
  type OutputDebugOptions,
} from './debugCommands';

const ANSWER = { readyState: 'complete' };
/** Black, but for one half-transparent pixel. */
const PICTURE = encodePng(2, 2, Buffer.from([0, 0, 0, 255, 0, 0, 0, 255, 60, 120, 30, 127, 0, 0, 0, 255]));

/**
 * In the result, run sends a debug command, while inPage is the mock that receives the functions
 * meant for the page.
 */
function setUp(options: Partial<OutputDebugOptions> = {}) {
  const asked = vi.fn();
  const run = vi.fn(async (): Promise<unknown> => ANSWER);
  const debug = createOutputDebugRuntime({
    detailedDiagnosticsEnabled: true,
    isTestApiEnabled: false,
    // Counts the requests and lets the work go ahead at once, so asked tells how many commands
    // took this way.
    async runUnsafeOutputWork(work) {
      asked();
      return work();
    },
    getCurrentStagePage: () =>
      ({ isDestroyed: () => false, run, inspection: { captureImage: async () => PICTURE } }) as never,
    getProgramMonitorState: () => ({ active: false }),
    restartCoordinator: () => {},
    recreateNativeOutputStageWindow: async () => {},
    recreateNativeOutputSurface: async () => {},
    requestSourceLiveInputStateChange: async (enabled) => ({ enabled }),
    getNativePublisherStatus: () => ({ alive: true }),
    getNativeOutputStageTraceSnapshot: () => ({ trace: [] }),
    // Throws so that the reset command can be seen to answer null instead of failing.
    resetNativeOutputBenchmarkStats() {
      throw new Error('No session.');
    },
    stageDebugTimeoutMs: 20,
    ...options,
  });
  return { run: debug.runDebugCommand, asked, inPage: run };
}

test('readings answer at once, and whatever disturbs the output asks first', async () => {
  const { run, asked, inPage } = setUp();
  expect(await run('get-program-monitor-state')).toMatchObject({
    active: false,
    clockTimeNs: expect.any(String),
  });
  // One pixel of four is lit, with 60, 120 and 30: the mean colour is 210 / (3 * 4) = 17.5, and
  // the mean alpha is (3 * 255 + 127) / 4 = 223.
  const captureVisualMetrics = {
    width: 2,
    height: 2,
    pixelCount: 4,
    nonBlackPixelCount: 1,
    nonBlackPixelRatio: 0.25,
    nonOpaquePixelCount: 1,
    maxRgb: 120,
    meanRgb: 17.5,
    meanAlpha: 223,
  };
  const stageDebugState = { ...ANSWER, captureVisualMetrics };
  expect(await run('get-native-output-trace')).toEqual({ trace: [], stageDebugState });
  expect(await run('get-native-output-trace', { includeStageDebugState: false })).toEqual({ trace: [] });
  expect(await run('reset-native-output-benchmark-stats')).toBeNull();
  // This promise never settles, so only the timer of 20 ms can end the inspection.
  inPage.mockReturnValueOnce(new Promise(() => {}));
  expect(await run('get-stage-debug-state')).toEqual({
    error: 'Error: Authoritative stage debug snapshot timed out after 20ms.',
  });
  expect(asked).not.toHaveBeenCalled();

  expect(await run('restart-coordinator')).toEqual({ ok: true });
  expect(await run('recreate-stage-window')).toEqual({ ok: true });
  // Only true itself switches the input on; the number 1 is passed along as false.
  expect(await run('set-live-input-state', { enabled: 1 })).toEqual({ enabled: false });
  expect(asked).toHaveBeenCalledTimes(3);
  const error = 'Unknown output debug command: ';
  // Every object inherits a constructor, so this name would find a function if the tables were
  // searched beyond their own keys. The payload comes back as it was given, though 7 is no record.
  expect(await run('constructor', 7)).toEqual({ ok: false, error: `${error}constructor`, payload: 7 });
  expect(await run(null)).toMatchObject({ error: `${error}unknown` });
});

test('a recording is taken only from tests, up to its longest, and travels as a value', async () => {
  const audio = { audioBase64: 'QUJD' };
  expect(await setUp().run('install-test-audio-source', audio)).toBeNull();
  const { run, inPage } = setUp({ isTestApiEnabled: true });
  expect(await run('install-test-audio-source', audio)).toBe(ANSWER);
  expect(inPage).toHaveBeenLastCalledWith(expect.any(Function), 'QUJD');
  // One character more than allowed.
  const tooLong = 'A'.repeat(MAX_RECORDED_AUDIO_LENGTH + 1);
  expect(await run('install-test-audio-source', { audioBase64: tooLong })).toBeNull();
  const alone = setUp({ isTestApiEnabled: true, getCurrentStagePage: () => null });
  expect(await alone.run('install-test-audio-source', audio)).toEqual({
    ok: false,
    error: 'Stage unavailable',
  });
  // With the diagnostics off even an unknown name gets null and not the error text.
  expect(await setUp({ detailedDiagnosticsEnabled: false }).run('anything')).toBeNull();
});
