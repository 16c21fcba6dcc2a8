/*
 * Drives the native output through a rig on a fake clock and checks how it recovers from stages
 * that never start, shows that freeze, and rebuilds that fail or are overtaken. The tests report
 * facts or frames for the stage, advance time past a watchdog's budget, and read the outcome from
 * the sink, the list of windows and the errors. Budgets are often overshot by a few milliseconds,
 * so that the work a timer starts has finished as well. A rebuild shows as one more entry in the
 * list of windows.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createNativeOutputRig, type NativeOutputRig } from '../testing/nativeOutputRig';

let rig: NativeOutputRig;
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const settle = () => wait(1);

beforeEach(() => {
  vi.useFakeTimers();
  rig = createNativeOutputRig();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function goOnAir(enabledSinks: readonly 'syphon'[] = ['syphon']) {
  const directDisplay = { enabled: false, displayId: null };
  const configured = rig.configure({
    authorityMode: 'output-stage-authoritative',
    enabledSinks,
    directDisplay,
  });
  // The clock has to move before configured is awaited, since fake timers don't run on by
  // themselves.
  await settle();
  await configured;
  // Without a sink, a requested monitor is what gives the stage somebody to show its frames to.
  if (enabledSinks.length === 0) rig.output.presentationDemand.setMonitorRequested(true);
  await rig.showFrame(1);
  expect(rig.sink.phase).toBe('publishing');
}

test.each([
  ['never gets ready', {}, 8000, 'did not report ready after surface recovery', 'stage-ready'],
  [
    'never takes its bootstrap',
    { ready: true },
    12_000,
    'did not acknowledge bootstrap for stage:1',
    'bootstrap-ack',
  ],
  [
    'never brings a frame',
    { ready: true, bootstrapped: true, renderCount: 3 },
    8000,
    'did not complete a program image within 8000ms',
    'first-publish',
  ],
])(
  'a stage that %s is built anew once, and then given up',
  async (_name, facts, budgetMs, text, classification) => {
    const configured = rig.configure({
      authorityMode: 'output-stage-authoritative',
      enabledSinks: ['syphon'],
    });
    await settle();
    await configured;
    const session = rig.getSession();
    rig.report(facts);
    await wait(budgetMs + 10);
    expect(rig.windows).toHaveLength(2);
    expect(rig.windows[0]!.isDestroyed()).toBe(true);
    // Of the three cases, only the stage that never published loses its session too; the other
    // stalls keep it and replace the window.
    expect(rig.getSession() === session).toBe(classification !== 'first-publish');
    expect(rig.sink).toMatchObject({ isRecovering: false, surfaceRecoveryCount: 1 });
    expect(rig.output.getNativeOutputStageTraceSnapshot().trace).toContainEqual(
      expect.objectContaining({ event: 'native-output-startup-stalled', classification }),
    );

    // The second stage sticks at the same point, and as the first remedy is spent, its stall ends
    // in giving up.
    rig.report({ sessionId: 'stage:1', ...facts });
    await wait(budgetMs + 10);
    expect(rig.windows).toHaveLength(2);
    expect(rig.sink).toMatchObject({ phase: 'unhealthy', unhealthy: true });
    expect(rig.errors.at(-1)).toContain(text);
    // Nobody tries any more, until the operator does.
    await wait(60_000);
    expect(rig.sink.surfaceRecoveryCount).toBe(1);
    rig.configure({ authorityMode: 'local-presented', enabledSinks: [] });
    await settle();
    rig.configure({ authorityMode: 'output-stage-authoritative', enabledSinks: ['syphon'] });
    await settle();
    await rig.showFrame(1);
    expect(rig.sink).toMatchObject({ phase: 'publishing', unhealthy: false });
  },
);

test('a stage that comes after it was given up is watched like any other', async () => {
  const configured = rig.configure({ authorityMode: 'output-stage-authoritative', enabledSinks: ['syphon'] });
  await settle();
  await configured;
  // Two stage-ready budgets of 8000 ms run out here, the first with a rebuild and the second with
  // giving up.
  await wait(16_100);
  expect(rig.sink.unhealthy).toBe(true);
  for (const renderCount of [1, 2]) await rig.showFrame(renderCount);
  expect([rig.errors.at(-1), rig.output.isStageLost()]).toEqual([null, false]);
  await wait(3010);
  expect(rig.windows).toHaveLength(3);
  await rig.showFrame(1);
  expect(rig.sink).toMatchObject({ phase: 'publishing', surfaceRecoveryCount: 2 });
});

test('an output that is restarted has as many tries as before', async () => {
  const output = { authorityMode: 'output-stage-authoritative', enabledSinks: ['syphon'] } as const;
  // The recovery count goes on from round to round, but each restart allows one rebuild again: the
  // first 8100 ms bring it, and the next 8100 ms the end.
  for (const surfaceRecoveryCount of [1, 2]) {
    for (const enabledSinks of [[], output.enabledSinks]) {
      const configured = rig.configure({ ...output, enabledSinks });
      await settle();
      await configured;
    }
    await wait(8100);
    expect(rig.sink).toMatchObject({ surfaceRecoveryCount, unhealthy: false });
    await wait(8100);
    expect(rig.sink).toMatchObject({ surfaceRecoveryCount, unhealthy: true });
  }
});

test.each([
  ['other programs', ['syphon'] as const],
  ['a screen or the preview alone', []],
])('a show for %s that freezes is asked for a frame, then built anew, and goes on', async (_for, sinks) => {
  await goOnAir(sinks);
  // A newer render is reported without its image, so there is something to ask for, and the first
  // stall leads to a repaint request.
  rig.report({ renderCount: 2 });
  await wait(1500);
  expect(rig.sink).toMatchObject({ phase: 'stalled', steadyStateRecoveryStage: 'repaint-requested' });
  expect(rig.windows).toHaveLength(1);
  // The retry had another 1500 ms; when they pass without an image, the surface is rebuilt.
  await wait(1510);
  expect(rig.windows).toHaveLength(2);
  expect(rig.sink).toMatchObject({ surfaceRecoveryCount: 1, isRecovering: false });
  await rig.showFrame(1);
  expect(rig.sink).toMatchObject({ phase: 'publishing', steadyStateRecoveryStage: 'none' });
});

test('frames that keep coming are never a stall, and neither is a stage that is not live', async () => {
  await goOnAir();
  // Frames come 1400 ms apart, inside the 1500 ms allowed, so each one arrives before the wait
  // runs out.
  for (let renderCount = 2; renderCount < 8; renderCount += 1) {
    await wait(1400);
    await rig.showFrame(renderCount);
  }
  rig.setLivePhase('idle');
  await rig.showFrame(9);
  await wait(60_000);
  expect(rig.sink).toMatchObject({ phase: 'publishing', surfaceRecoveryCount: 0 });
});

test('a stage that freezes on its way to being live has longer, and is built anew as well', async () => {
  await goOnAir();
  rig.setLivePhase('idle');
  await rig.showFrame(2);
  await wait(60_000);
  rig.setLivePhase('starting');
  rig.output.scheduleSteadyStatePublishWatchdog('live request');
  // On the way to being live the longer budget of 10,000 ms applies: quiet at 9000, rebuilt just
  // after 10,000. Nothing newer than frame 2 was rendered, so the rebuild follows without a second
  // wait for a repaint.
  await wait(9000);
  expect(rig.sink.phase).toBe('publishing');
  await wait(1010);
  expect(rig.windows).toHaveLength(2);
  expect(rig.sink).toMatchObject({ surfaceRecoveryCount: 1, isRecovering: false });
});

test('a frozen show can be restarted by hand before it is built anew', async () => {
  await goOnAir([]);
  rig.report({ renderCount: 2 });
  await wait(1500);
  expect(rig.windows).toHaveLength(1);
  // The operator restarts the output, which begins by switching it off.
  const off = rig.configure({ directDisplay: { enabled: false, displayId: null } });
  await settle();
  await off;
  // Barely a millisecond of the retry's budget has passed, so the second window comes from the
  // restart and not from the watchdog.
  expect(rig.windows.map((window) => window.isDestroyed())).toEqual([true, false]);
});

test('a remedy that has to wait is asked about again, and dropped when the show has healed meanwhile', async () => {
  await goOnAir();
  const waiting: (() => void)[] = [];
  const judged: (boolean | undefined)[] = [];
  // As the main process does when a configuration arrives: it asks whether the work is still wanted.
  rig.runUnsafeOutputWork = async (work, context) => {
    await new Promise<void>((resolve) => waiting.push(resolve));
    judged.push(context?.isCurrent?.());
    if (!judged.at(-1)) throw new Error('Output work was superseded.');
    return work();
  };
  // The stall queues its remedy, and frame 2 arrives before the remedy may run.
  await wait(1500);
  await rig.showFrame(2);
  waiting.shift()!();
  await settle();
  expect(judged).toEqual([false]);
  expect(rig.sink).toMatchObject({ phase: 'publishing', steadyStateRecoveryStage: 'none' });

  await wait(1500);
  waiting.shift()!();
  await settle();
  expect(judged).toEqual([false, true]);
  // The repaint retry found nothing newer to ask for, so a rebuild was queued in its turn and
  // needs a release of its own.
  waiting.shift()!();
  await settle();
  expect(rig.windows).toHaveLength(2);
});

test('a surface that can not be built again leaves the reason', async () => {
  await goOnAir();
  rig.load = async () => {
    throw new Error('net::ERR_CONNECTION_REFUSED');
  };
  vi.spyOn(console, 'error').mockReturnValue();
  // A failed build is tried again while fewer than three stages are lost, so the message appears
  // only after the last attempt.
  await wait(3010);
  expect(rig.errors.at(-1)).toBe('Native output surface recovery failed: net::ERR_CONNECTION_REFUSED');
  expect(rig.sink).toMatchObject({ phase: 'unhealthy', isRecovering: false });
});

test('a setting that is changed during a recovery takes over from it, and is no failure', async () => {
  await goOnAir();
  let arrive = () => {};
  rig.load = () => new Promise((resolve) => (arrive = resolve));
  const recovery = rig.output.requestFullNativeSurfaceRecovery({ reason: 'test' });
  await settle();
  // The change arrives while the rebuild still waits for its page; a recovery that is overtaken
  // like this counts as a success.
  const changed = rig.configure({ resolutionPreset: '1080p' });
  arrive();
  await settle();
  expect(await recovery).toBe(true);
  await changed;
  expect([rig.sink.unhealthy, rig.errors.at(-1)]).toEqual([false, null]);
  expect(rig.stage.frameSize).toEqual({ width: 1920, height: 1080 });
});

test('going off air ends a recovery that is still under way', async () => {
  await goOnAir();
  let arrive = () => {};
  rig.load = () => new Promise((resolve) => (arrive = resolve));
  const recovery = rig.output.requestFullNativeSurfaceRecovery({ reason: 'test' });
  await settle();
  expect(rig.sink.isRecovering).toBe(true);
  expect(await rig.output.requestFullNativeSurfaceRecovery({ reason: 'again' })).toBe(false);
  const off = rig.configure({ authorityMode: 'local-presented', enabledSinks: [] });
  // Checked without awaiting anything, so configure has to end the recovery before it returns.
  expect(rig.sink.isRecovering).toBe(false);
  // The page of the abandoned recovery arrives late and must not leave a window behind.
  arrive();
  await settle();
  await off;
  await recovery;
  expect(rig.stage.window).toBeNull();
  expect(rig.windows.every((window) => window.isDestroyed())).toBe(true);
});
