import { expect, test, vi } from 'vitest';
import {
  createOutputDebugRuntime,
  MAX_RECORDED_AUDIO_LENGTH,
  type OutputDebugOptions,
} from './debugCommands';

function setUp(options: Partial<OutputDebugOptions> = {}) {
  const asked = vi.fn();
  const run = vi.fn(async (): Promise<unknown> => 'answer');
  const debug = createOutputDebugRuntime({
    detailedDiagnosticsEnabled: true,
    isTestApiEnabled: false,
    async runUnsafeOutputWork(work) {
      asked();
      return work();
    },
    getCurrentStagePage: () => ({ isDestroyed: () => false, run }) as never,
    getProgramMonitorState: () => ({ active: false }),
    restartCoordinator: () => {},
    recreateNativeOutputStageWindow: async () => {},
    recreateNativeOutputSurface: async () => {},
    requestSourceLiveInputStateChange: async (enabled) => ({ enabled }),
    getNativePublisherStatus: () => ({ alive: true }),
    getNativeOutputStageTraceSnapshot: () => ({ trace: [] }),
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
  expect(await run('get-native-output-trace')).toEqual({ trace: [], stageDebugState: 'answer' });
  expect(await run('get-native-output-trace', { includeStageDebugState: false })).toEqual({ trace: [] });
  expect(await run('reset-native-output-benchmark-stats')).toBeNull();
  inPage.mockReturnValueOnce(new Promise(() => {}));
  expect(await run('get-stage-debug-state')).toEqual({
    error: 'Error: Authoritative stage debug snapshot timed out after 20ms.',
  });
  expect(asked).not.toHaveBeenCalled();

  expect(await run('restart-coordinator')).toEqual({ ok: true });
  expect(await run('recreate-stage-window')).toEqual({ ok: true });
  expect(await run('set-live-input-state', { enabled: 1 })).toEqual({ enabled: false });
  expect(asked).toHaveBeenCalledTimes(3);
  const error = 'Unknown output debug command: ';
  expect(await run('constructor', 7)).toEqual({ ok: false, error: `${error}constructor`, payload: 7 });
  expect(await run(null)).toMatchObject({ error: `${error}unknown` });
});

test('a recording is taken only from tests, up to its longest, and travels as a value', async () => {
  const audio = { audioBase64: 'QUJD' };
  expect(await setUp().run('install-test-audio-source', audio)).toBeNull();
  const { run, inPage } = setUp({ isTestApiEnabled: true });
  expect(await run('install-test-audio-source', audio)).toBe('answer');
  expect(inPage).toHaveBeenLastCalledWith(expect.any(Function), 'QUJD');
  const tooLong = 'A'.repeat(MAX_RECORDED_AUDIO_LENGTH + 1);
  expect(await run('install-test-audio-source', { audioBase64: tooLong })).toBeNull();
  const alone = setUp({ isTestApiEnabled: true, getCurrentStagePage: () => null });
  expect(await alone.run('install-test-audio-source', audio)).toEqual({
    ok: false,
    error: 'Stage unavailable',
  });
  expect(await setUp({ detailedDiagnosticsEnabled: false }).run('anything')).toBeNull();
});
