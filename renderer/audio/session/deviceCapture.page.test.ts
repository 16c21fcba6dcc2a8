import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { joinBlocks, openSoundCheck } from '../testing/soundCheck';

let check: ReturnType<typeof openSoundCheck>;
const getUserMedia = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
const readTrack = async () => (await getUserMedia.mock.results.at(-1)!.value).getAudioTracks()[0]!;
const waitFor = (condition: () => unknown) =>
  vi.waitFor(() => expect(condition()).toBeTruthy(), { timeout: 20_000, interval: 5 });

beforeEach(() => {
  check = openSoundCheck();
  getUserMedia.mockClear();
});
afterEach(() => check.close());

test('a microphone is analysed, and never heard', async () => {
  const { session, analysis, device } = check;
  expect(await session.startLiveInputStream()).toBe(true);
  expect(session.getStatus()).toMatchObject({
    isLiveInputActive: true,
    liveInputDeviceKind: 'live',
    resolvedLiveInputAnalysisClass: 'acoustic-mic',
    liveInputCalibrationVersion: 1,
    liveInputTrack: { present: true, streamActive: true, readyState: 'live' },
  });
  // The test browser's microphone beeps once a second.
  const meter = session.createLevelMeter();
  await waitFor(() => (meter.readRms() ?? 0) > 0.01);
  meter.dispose();
  await vi.waitFor(
    async () =>
      expect(joinBlocks(await analysis.read())[0]!.some((sample) => Math.abs(sample) > 0.1)).toBe(true),
    { timeout: 20_000 },
  );
  expect((await device.read()).channels[0]!.every((sample) => sample === 0)).toBe(true);

  analysis.consumer.invalidate('tried');
  expect(await session.recoverPcmAnalysis('worker-error')).toBe(false);
  expect(await session.recoverPcmAnalysis('pool-exhausted')).toBe(true);

  await session.stopLiveInputStream();
  expect((await readTrack()).readyState).toBe('ended');
  expect(session.getStatus().sourceSession).toMatchObject({ phase: 'stopped', terminalReason: 'stopped' });
});

test('a device that moved to another socket is found by its name', async () => {
  const devices = await navigator.mediaDevices.enumerateDevices();
  const wanted = devices.filter(({ kind }) => kind === 'audioinput').at(-1)!;
  expect(await check.session.startLiveInputStream('gone', 'system', ` ${wanted.label.toUpperCase()} `)).toBe(
    true,
  );
  expect(check.session.getStatus()).toMatchObject({
    selectedLiveInputDeviceId: wanted.deviceId,
    selectedLiveInputDeviceLabel: wanted.label,
    resolvedLiveInputAnalysisClass: 'line-feed',
  });
});

test('a chosen microphone is heard again when another was put in its place, as is right for the default one', async () => {
  const { session } = check;
  const replace = () => navigator.mediaDevices.dispatchEvent(new Event('inputreplaced'));
  await session.startLiveInputStream('default');
  replace();
  expect(getUserMedia).toHaveBeenCalledTimes(1);

  const devices = await navigator.mediaDevices.enumerateDevices();
  await session.startLiveInputStream(devices.filter(({ kind }) => kind === 'audioinput').at(-1)!.deviceId);
  const { sessionId } = session.getStatus().sourceSession;
  for (let time = 0; time < 2; time++) {
    const replaced = await readTrack();
    // Each time twice, as when a plug is loose.
    replace();
    replace();
    await waitFor(() => replaced.readyState === 'ended');
    expect(session.getStatus()).toMatchObject({ isLiveInputActive: true, sourceSession: { sessionId } });
    const meter = session.createLevelMeter();
    await waitFor(() => (meter.readRms() ?? 0) > 0.01);
    meter.dispose();
  }
  const streams: MediaStream[] = await Promise.all(getUserMedia.mock.results.map(({ value }) => value));
  expect(streams.filter(({ active }) => active)).toHaveLength(1);

  const { selectedLiveInputDeviceId } = session.getStatus();
  const hang = () => new Promise<never>(() => {});
  const refuse = () => Promise.reject(new DOMException('Requested device not found', 'NotFoundError'));
  for (const answer of [hang, refuse]) {
    const replaced = await readTrack();
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    getUserMedia.mockImplementationOnce(answer);
    replace();
    await vi.advanceTimersByTimeAsync(60_000);
    vi.useRealTimers();
    expect(replaced.readyState).toBe('ended');
    expect(session.getStatus().sourceSession.terminalReason).toBe('track-ended');
    await session.startLiveInputStream(selectedLiveInputDeviceId);
  }
});

test('new processing reaches a running microphone, and leaves a line feed alone', async () => {
  const { session } = check;
  await session.startLiveInputStream();
  await session.setLiveInputSettings({ echoCancellation: true });
  expect((await readTrack()).getSettings().echoCancellation).toBe(true);
  expect(session.getStatus().isLiveInputActive).toBe(true);

  await session.startLiveInputStream(null, 'system');
  const starts = getUserMedia.mock.calls.length;
  await session.setLiveInputSettings({ noiseSuppression: true });
  expect(getUserMedia).toHaveBeenCalledTimes(starts);
  expect((await readTrack()).getSettings()).toMatchObject({
    echoCancellation: false,
    noiseSuppression: false,
  });
});

test('settings that change while a microphone opens are the ones it runs with', async () => {
  const { session } = check;
  const start = session.startLiveInputStream();
  await waitFor(() => getUserMedia.mock.calls.length === 1);
  await session.setLiveInputSettings({ echoCancellation: true });
  expect(await start).toBe(true);
  expect((await readTrack()).getSettings().echoCancellation).toBe(true);
  expect(session.getStatus().isLiveInputActive).toBe(true);
});

/** Starts a microphone that opens only when it is told to, and lets a minute pass. */
async function startSlowly(meanwhile: () => unknown = () => {}) {
  let answer = () => {};
  getUserMedia.mockImplementationOnce(async (constraints) => {
    await new Promise<void>((resolve) => (answer = resolve));
    return MediaDevices.prototype.getUserMedia.call(navigator.mediaDevices, constraints);
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const start = check.session.startLiveInputStream();
  start.catch(() => {});
  await vi.advanceTimersByTimeAsync(1000);
  meanwhile();
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  return { start, answer: () => answer() };
}

test('a Mac may take its time to ask whether it may listen, and later openings may not', async () => {
  const userAgent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Macintosh; Intel Mac OS X');
  const { start, answer } = await startSlowly();
  answer();
  expect(await start).toBe(true);
  await expect((await startSlowly()).start).rejects.toMatchObject({ code: 'device-unresponsive' });
  userAgent.mockRestore();
});

test('a microphone that never opens is given up, and its late answer changes nothing', async () => {
  const { session } = check;
  const { start, answer } = await startSlowly();
  await expect(start).rejects.toMatchObject({ code: 'device-unresponsive' });
  expect(session.getStatus().sourceSession).toMatchObject({
    phase: 'error',
    terminalReason: 'device-unresponsive',
  });

  const late = getUserMedia.mock.results[0]!.value;
  expect(await session.startLiveInputStream('default', 'system')).toBe(true);
  answer();
  const [track] = (await late).getAudioTracks();
  await waitFor(() => track!.readyState === 'ended');
  expect(session.getStatus()).toMatchObject({ isLiveInputActive: true, liveInputDeviceKind: 'system' });
});

test('nobody waits for ever for a microphone whose session has ended before it opened', async () => {
  const { start } = await startSlowly(() => check.session.stopLiveInputStream());
  await expect(start).rejects.toMatchObject({ code: 'device-unresponsive' });
});

test.each([
  ['track-ended', async () => (await readTrack()).dispatchEvent(new Event('ended'))],
  [
    'track-muted-timeout',
    async () => {
      const track = await readTrack();
      vi.spyOn(track, 'muted', 'get').mockReturnValue(true);
    },
  ],
  [
    'track-muted-timeout',
    async () => Object.defineProperty(await readTrack(), 'stats', { value: { totalFrames: 480 } }),
  ],
  ['audio-context-interrupted', () => check.device.contexts.at(-1)!.suspend()],
])('an interruption ends the capture with its reason: %s', async (reason, interrupt) => {
  const { session } = check;
  await session.startLiveInputStream();
  await interrupt();
  await waitFor(() => session.getStatus().sourceSession.phase === 'error');
  expect(session.getStatus()).toMatchObject({
    isLiveInputActive: false,
    sourceSession: { terminalReason: reason },
    lastLiveInputInterruption: { reason, deviceLabel: expect.stringMatching(/./) },
  });
});

test('what can not be captured says so', async () => {
  const { session } = check;
  await expect(session.startLiveInput({ type: 'odd' } as never)).rejects.toThrow(
    'Invalid live input selection',
  );
  const native = session.startLiveInput({ type: 'system', label: '' });
  await expect(native).rejects.toMatchObject({ code: 'unsupported' });
  getUserMedia.mockRejectedValueOnce(new DOMException('Permission denied', 'NotAllowedError'));
  await expect(session.startLiveInputStream()).rejects.toThrow();
  expect(session.getStatus().sourceSession).toMatchObject({
    phase: 'error',
    terminalReason: 'Permission denied',
  });
});
