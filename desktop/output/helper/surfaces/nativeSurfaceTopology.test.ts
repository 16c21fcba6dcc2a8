/*
 * Drives the whole native output through a rig with fake windows and fake timers, and checks which
 * windows, sessions and errors are left after each change. A test asks for a configuration, lets
 * time pass, then ends windows, shows frames or breaks the loading by hand. The rig is made anew
 * before each test, after the fake clock is in place, and keeps every window it has made, so that
 * leftovers show up among the living ones.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type OutputConfig, PROGRAM_PICTURES_REFUSED } from '#shared';
import { createNativeOutputRig, type NativeOutputRig } from '../testing/nativeOutputRig';

let rig: NativeOutputRig;
/**
 * One fake millisecond also lets waiting promises run on. Longer chains, such as a loss and its
 * replacement, are given two of these.
 */
const settle = () => vi.advanceTimersByTimeAsync(1);
const HOSTED = { authorityMode: 'output-stage-authoritative', enabledSinks: ['syphon'] } as const;
const OFF = { authorityMode: 'local-presented', enabledSinks: [] } as const;

/**
 * Gives the error message, or null when it went well. The failure is caught before time moves on,
 * so that a rejection never goes unhandled. A load that hangs leaves the result pending, and the
 * caller may move the clock on before awaiting it.
 */
async function configure(changes: Partial<OutputConfig>): Promise<unknown> {
  const failure = rig.configure(changes).then(
    () => null,
    (error: Error) => error.message,
  );
  await settle();
  return failure;
}
const living = () => rig.windows.filter((window) => !window.isDestroyed());

beforeEach(() => {
  vi.useFakeTimers();
  rig = createNativeOutputRig();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the long-lived stage keeps its page, its session and its counters through every size', async () => {
  await configure(HOSTED);
  const window = rig.getWindow()!;
  const session = rig.getSession();
  expect(window.told[0]).toBe(
    'load ?outputSink=syphon&outputRenderer=webgpu&outputHost=authoritative-render-host&outputSurface=transport',
  );
  await rig.showFrame(1);
  for (const resolutionPreset of ['1080p', '2160p', '1080p'] as const) await configure({ resolutionPreset });
  // Without any sink the stage must still stay, as long as the authority mode asks for it.
  await configure({ enabledSinks: [] });
  expect(rig.windows).toEqual([window]);
  expect(window.size).toEqual({ width: 1920, height: 1080 });
  expect(rig.getSession()).toBe(session);
  expect(rig.sink).toMatchObject({
    phase: 'publishing',
    programCompletedCount: 1,
    topologyFrameSize: { width: 1920, height: 1080 },
    lastRepaintReason: 'authoritative output resized',
  });

  await configure(OFF);
  expect([living(), rig.stage.window, rig.getSession()]).toEqual([[], null, null]);
});

test('ten quick changes of everything leave one window with one session', async () => {
  // Five resolutions, each hosted and then off, make ten changes. The eleventh, hosted at 720p, is
  // the one that has to win. None is awaited before the next is made.
  const changes = (['1080p', '720p', '1440p', '2160p', 'dci4k'] as const).flatMap((resolutionPreset) => [
    { ...HOSTED, resolutionPreset },
    { ...OFF, resolutionPreset },
  ]);
  const results = [...changes, { ...HOSTED, resolutionPreset: '720p' as const }].map((change) =>
    rig.configure(change).catch(() => {}),
  );
  await settle();
  await settle();
  await Promise.all(results);
  expect(living()).toEqual([rig.getWindow()]);
  expect(rig.getWindow()!.size).toEqual({ width: 1280, height: 720 });
  await rig.showFrame(1);
  expect(rig.sink.phase).toBe('publishing');
});

test('a stage that has died is replaced; when four in a row have shown nothing, none comes any more, and it says why', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  // The main process has to agree first.
  rig.runUnsafeOutputWork = async (work) => {
    await Promise.resolve();
    return work();
  };
  await configure(HOSTED);
  const session = rig.getSession();
  for (const end of ['die', 'destroy'] as const) {
    await rig.showFrame(1);
    rig.getWindow()![end]();
    await settle();
    await settle();
    expect(living()).toEqual([rig.getWindow()]);
    expect([rig.errors.at(-1), rig.getSession()]).toEqual([null, session]);
  }
  // The next one ends while it still loads.
  const { load } = rig;
  // Keeps hold of the pending load, so that the test can let it fail together with the page.
  let breakOff = (_error: Error) => {};
  rig.load = () => new Promise((_, reject) => (breakOff = reject));
  rig.getWindow()!.die();
  await settle();
  rig.load = load;
  for (let count = 0; count < 2; count++) {
    expect(living()).toEqual([rig.windows.at(-1)]);
    // Cleared on each pass, so that the count below covers the last death alone.
    error.mockClear();
    rig.windows.at(-1)!.die();
    // On the second pass this does nothing: the promise was already rejected on the first.
    breakOff(new Error('The page is gone.'));
    await settle();
    await settle();
  }
  const reason = 'Authoritative render host renderer process exited. {"reason":"killed","exitCode":9}';
  expect(rig.errors.at(-1)).toBe(reason);
  // Another size does not bring the stage back; the kept reason is given again and no window is
  // made.
  expect(await configure({ resolutionPreset: '1080p' })).toBe(reason);
  expect(living()).toEqual([]);
  expect(error).toHaveBeenCalledOnce();

  // Leaving the hosted mode drops the kept failure, so the next hosted request may make a stage
  // again.
  await configure(OFF);
  expect(await configure(HOSTED)).toBeNull();
  expect(living()).toHaveLength(1);

  // Within a show, its output is switched off and on again. Somebody may also have ended the browser in good order.
  for (const end of ['die', 'destroy'] as const) {
    // No frame is shown between these four ends, so the stage counts as lost after them.
    for (let count = 0; count < 4; count++) {
      rig.getWindow()![end]();
      await settle();
      await settle();
    }
    expect([rig.errors.at(-1), rig.output.isStageLost()]).toEqual([expect.any(String), true]);
    // "On" may overtake "off".
    void configure({ enabledSinks: [] });
    expect(await configure({ enabledSinks: ['syphon'] })).toBeNull();
    expect(living()).toEqual([rig.getWindow()]);
  }
});

test('a stage whose browser gives no frames out is given up at once, and says why', async () => {
  await configure(HOSTED);
  rig.getWindow()!.refusePaint();
  expect([rig.errors.at(-1), rig.sink.phase]).toEqual([PROGRAM_PICTURES_REFUSED, 'unhealthy']);
});

test('a plain stage window is made anew for another size, and its session stays', async () => {
  await configure({ enabledSinks: ['syphon'] });
  const window = rig.getWindow()!;
  const session = rig.getSession();
  // A change that leaves the size alone must leave the window alone too.
  await configure({ previewEnabled: false });
  expect(rig.getWindow()).toBe(window);
  await configure({ resolutionPreset: '1080p' });
  expect(living()).toEqual([rig.getWindow()]);
  expect(rig.getWindow()).not.toBe(window);
  expect(rig.getSession()).toBe(session);
  // The long-lived stage takes over.
  await configure(HOSTED);
  expect(living()).toEqual([rig.getWindow()]);
  expect(rig.stage.renderHost?.getWindow()).toBe(rig.getWindow());
});

test('what can not be made is told, and nothing is left of it', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const onLostScreen = { directDisplay: { enabled: true, displayId: 9 } };
  expect(await configure({ ...HOSTED, ...onLostScreen })).toBe('The selected direct display is unavailable.');
  // The screen is looked up before any window is made, so there is nothing to clean up.
  expect(rig.windows).toEqual([]);
  rig.load = async () => {
    throw new Error('ERR_ABORTED (-3) loading the page');
  };
  const off = { directDisplay: { enabled: false, displayId: null } };
  expect(await configure({ ...HOSTED, ...off })).toBe('ERR_ABORTED (-3) loading the page');
  const traceEvent = 'authoritative-render-host-load-failure';
  expect(rig.output.getNativeOutputStageTraceSnapshot({ traceEvent }).trace).toMatchObject([
    { errorCode: -3, validatedUrl: expect.stringContaining('://'), isMainFrame: true },
  ]);
  expect(await configure({ ...OFF, enabledSinks: ['syphon'] })).toBe('ERR_ABORTED (-3) loading the page');
  expect(living()).toEqual([]);

  // Loading never settles here, so only the time limit can end it. 8010 ms, on top of the one that
  // configure lets pass, goes beyond the 8000 ms of the message.
  rig.load = () => new Promise(() => {});
  for (const authorityMode of ['output-stage-authoritative', 'local-presented'] as const) {
    const hung = configure({ authorityMode, enabledSinks: ['syphon'] });
    await vi.advanceTimersByTimeAsync(8010);
    expect(await hung).toBe('The output stage did not load within 8000ms.');
  }
  expect(living()).toEqual([]);
});
