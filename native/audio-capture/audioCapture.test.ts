/*
 * Plays tones from separate programs into a sound server and checks which of them each capture
 * hears. One helper waits until a program shows up as playing, another opens a capture and returns
 * a check on its newest sound. Both tests share one server per describe block, and the second
 * stops it, so it has to run last.
 */
import { afterAll, beforeAll, describe, expect, test as testAnywhere, vi } from 'vitest';
import {
  type CaptureTarget,
  createNativeCapture,
  discoverNativeAudioProcesses,
  getNativeCaptureAvailability,
} from './index';
import { openSoundServer, readTone, SOUND_SERVERS, type SoundServer } from './testing/openSoundServer';

const PATIENCE = { timeout: 30_000, interval: 200 };
let sound: SoundServer;

/**
 * Resolves to the process record itself, as waitUntil returns the first truthy result; a process
 * that is listed but not playing yet is waited for.
 */
const findPlaying = (pid: number | undefined) =>
  vi.waitUntil(
    () => discoverNativeAudioProcesses().find((found) => found.pid === pid && found.runningOutput),
    PATIENCE,
  );

async function openCapture(target: CaptureTarget) {
  const capture = createNativeCapture(target);
  await capture.open();
  await capture.start();
  const left = new Float32Array(4096);
  const right = new Float32Array(4096);
  const newest = new Float32Array(4096);
  let nextSample = 0n;
  /** Waits until the newest whole block holds exactly the tones that are wanted. */
  const hear = (wanted: readonly boolean[]) =>
    vi.waitUntil(() => {
      let isWhole = false;
      // Drains all that waits: 200 ms bring about 9600 frames, read as 4096, 4096 and 1408. The
      // short block ends the loop and isn't judged, because the rest of its array still holds
      // older samples, but its frames count towards the next start.
      while (true) {
        const { frameCount, startSample } = capture.read(left, right);
        expect(startSample).toBe(nextSample);
        nextSample += BigInt(frameCount);
        if (frameCount < left.length) break;
        isWhole = true;
        newest.set(left);
      }
      return isWhole && [440, 1000].every((tone, at) => readTone(newest, tone) > 0.2 === wanted[at]);
    }, PATIENCE);
  return { capture, hear };
}

describe.each(['pulseaudio', 'pipewire'] as const)('over %s', (server) => {
  /** Only Linux has the sound servers on which others' programs are imitated. */
  const test = testAnywhere.skipIf(!SOUND_SERVERS.includes(server));

  beforeAll(async () => {
    sound = await openSoundServer(server);
    // The listing commands inherit this environment, so it has to be set before the first question
    // to the server.
    vi.stubEnv('PULSE_SERVER', sound.env.PULSE_SERVER);
    // The server's tools speak the language of the desktop.
    vi.stubEnv('LC_ALL', 'C.UTF-8');
    vi.stubEnv('LANGUAGE', 'de');
  }, 60_000);
  afterAll(() => {
    sound.close();
    vi.unstubAllEnvs();
  });

  test('one program is heard without its neighbour, the system without its owner, and both as they come and go', async () => {
    const low = sound.play('Low', 440);
    const high = sound.play('High', 1000);
    const { name, executablePath, audioObjectId } = await findPlaying(low.pid);
    // The path is composed, not found on disk: a program at /x/Low is reported as
    // /x/Low.app/Contents/MacOS/Low.
    expect({ name, executablePath }).toEqual({
      name: 'Low',
      executablePath: expect.stringMatching(/\/Low\.app\/Contents\/MacOS\/Low$/),
    });
    expect(audioObjectId).toBeGreaterThan(0);
    await findPlaying(high.pid);

    const one = await openCapture({ type: 'application', processes: [{ pid: low.pid! }] });
    await one.hear([true, false]);
    const all = await openCapture({ type: 'system', processes: [], ownerPids: [process.pid] });
    await all.hear([true, true]);
    const others = await openCapture({ type: 'system', processes: [], ownerPids: [high.pid!] });
    await others.hear([true, false]);
    low.kill('SIGKILL');
    await all.hear([false, true]);
    // Silence goes on, as from any program that is quiet.
    await one.hear([false, false]);
    await vi.waitUntil(() => !discoverNativeAudioProcesses().some(({ pid }) => pid === low.pid), PATIENCE);
    sound.play('Late', 440);
    // A system capture takes in any pid that is not an owner's, hence the newcomer too.
    await all.hear([true, true]);
    for (const { capture } of [one, all, others]) await capture.close();
  }, 120_000);

  test('a sound server that ends is no crash: the capture says so, and so does the next question', async () => {
    const { capture } = await openCapture({ type: 'system', processes: [], ownerPids: [] });
    expect(getNativeCaptureAvailability()).toEqual({ available: true });
    await sound.stop();
    // The loss also drops the followed state, so the availability question below has to ask the
    // server anew.
    await vi.waitUntil(() => capture.progress().reason === 'sound-server-lost', PATIENCE);
    await capture.close();
    expect(getNativeCaptureAvailability()).toEqual({ available: false, reason: 'sound-server-unavailable' });
  }, 120_000);
});
