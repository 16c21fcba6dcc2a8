/*
 * Fires 25 randomly drawn actions at one audio runtime without waiting for their results, then a
 * final click, and checks that the session settles in the state that this click asks for. The seed
 * fixes which actions are drawn and how long each pause is, while the promises pile up unawaited
 * so that loads, starts and stops overlap. Only after all of them have settled is the session's
 * status polled.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createAudioSession } from '../session/audioSession';
import { plugInAudioDevice } from '../testing/heardAudio';
import { createNoise, createWaveFile } from '../testing/waveFile';
import { createAudioRuntime } from './audioRuntime';

let device: ReturnType<typeof plugInAudioDevice>;
afterEach(() => device.unplug());

/** The same sequence for the same seed. */
function createDice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // The shift by 0 keeps the state an unsigned 32-bit number, so the quotient below stays under
    // 1 and a roll under its number of sides. Seed 1 gives 1015568748, about 0.236 of the range;
    // with six sides that is 1, the click that opens a.wav and b.wav.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

const song = (name: string, seconds: number) =>
  new File([createWaveFile(createNoise(48000 * seconds), 48000)], name);

test.each([1, 2, 3])('after the hastiest clicks the last one has its way (%i)', async (seed) => {
  device = plugInAudioDevice({ sampleRate: 48000 });
  const session = createAudioSession();
  const runtime = createAudioRuntime({
    session,
    storage: null,
    demoAudioFileLoader: async () => song('demo.wav', 20),
  });
  const stop = runtime.start();
  const { describe, readState } = runtime;
  const actions = describe(readState());
  await vi.waitFor(() => expect(readState().listedDevices?.length).toBeGreaterThan(0), { timeout: 20_000 });
  const microphone = readState().listedDevices!.at(-1)!.deviceId;

  type Outcome = 'file' | 'live';
  const clicks: (() => Promise<unknown>)[] = [
    () => actions.loadDemoAudioFile({ autoPlay: true }),
    () => actions.openAudioFiles([song('a.wav', 20), song('b.wav', 20)]),
    () => actions.commitScrub(5),
    () => actions.startLiveInput(microphone),
    () => actions.handlePlayPause(),
    () => actions.playNextLocalFile(),
  ];
  const last: readonly [Outcome, () => Promise<unknown>][] = [
    ['live', () => actions.startLiveInput(microphone)],
    ['file', () => actions.openAudioFiles([song('last.wav', 20)])],
  ];
  const roll = createDice(seed);
  const pending: Promise<unknown>[] = [];
  for (let click = 0; click < 25; click++) {
    // A click that is overtaken may reject, which is no failure here; the final click has no such
    // catch, so its rejection fails the test.
    pending.push(clicks[roll(clicks.length)]!().catch(() => {}));
    await new Promise((resolve) => setTimeout(resolve, roll(4) * 20));
  }
  // Seeds 1 and 3 end with the file, seed 2 with the microphone.
  const [wanted, finalClick] = last[seed % 2]!;
  pending.push(finalClick());
  await Promise.all(pending);

  await vi.waitFor(
    () => {
      const { isPlaying, isLiveInputActive } = session.getStatus();
      expect({ isPlaying, isLiveInputActive }).toEqual({
        isPlaying: wanted === 'file',
        isLiveInputActive: wanted === 'live',
      });
      // Whatever is heard is analysed.
      expect(session.featureRuntime.getStatus()).toMatchObject({ state: 'ready', phase: 'running' });
    },
    { timeout: 30_000, interval: 50 },
  );
  stop();
  await session.dispose();
});
