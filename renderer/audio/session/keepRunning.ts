/** The system's own choice, or none; the platform's types don't know of this yet. */
type ContextSink = '' | { readonly type: 'none' };
type SinkContext = AudioContext & {
  readonly sinkId: ContextSink;
  setSinkId(sink: ContextSink): Promise<void>;
};

const SILENCE: ContextSink = { type: 'none' };

const LOOK_INTERVAL_MS = 1000;
/** A device that just begins may let time stand still for a second and a half. */
const STANDSTILL_MS = 3000;
/** What a device has to play before it is trusted. */
const TRIAL_SECONDS = 0.2;

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function hasDevice(): Promise<boolean> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.some(({ kind }) => kind === 'audiooutput');
}

/** A second without a sound, as a WAV file. */
function makeSilentFile(): Blob {
  const rate = 8000;
  const [riff, wave, format, data] = [0x46464952, 0x45564157, 0x20746d66, 0x61746164];
  const header = [riff, 36 + rate, wave, format, 16, 0x10001, rate, rate, 0x80001, data, rate];
  return new Blob([Uint32Array.from(header), new Uint8Array(rate).fill(128)], { type: 'audio/wav' });
}

/**
 * Tries the system's device with a player of its own: one that is asleep is listed like any other. A context would do
 * it too, but as long as the browser's audio process hangs, each new one blocks the page, and its picture, for seconds.
 */
async function canPlay(): Promise<boolean> {
  if (!(await hasDevice())) return false;
  const address = URL.createObjectURL(makeSilentFile());
  const trial = new Audio(address);
  trial.play().catch(() => {});
  const endsAtMs = performance.now() + STANDSTILL_MS;
  while (trial.currentTime < TRIAL_SECONDS && performance.now() < endsAtMs) await sleep(50);
  const hasPlayed = trial.currentTime >= TRIAL_SECONDS;
  trial.src = '';
  URL.revokeObjectURL(address);
  return hasPlayed;
}

/**
 * Keeps a context running whatever becomes of the device that it plays on. Without one, time and analysis go on in
 * silence, so that nobody who plays, pauses, seeks or captures ever waits for a device; and it is heard again by itself
 * as soon as there is one.
 */
export function keepRunning(given: AudioContext): void {
  const context = given as SinkContext;

  async function change(sink: ContextSink): Promise<void> {
    // A start that has failed is still under way for the platform, and the next one would wait for it.
    await context.suspend();
    try {
      await context.setSinkId(sink);
    } finally {
      await context.resume();
    }
  }
  /** Whatever comes of it, the next look finds out. A device that is gone again may never answer. */
  const moveTo = (sink: ContextSink) => Promise.race([change(sink).catch(() => {}), sleep(STANDSTILL_MS)]);

  async function watch(): Promise<void> {
    let reachedSeconds = 0;
    let movedAtMs = performance.now();
    for (; context.state !== 'closed'; await sleep(LOOK_INTERVAL_MS)) {
      if (context.sinkId !== '') {
        if (!(await canPlay().catch(() => false))) continue;
        await moveTo('');
        if (context.state === 'suspended') await moveTo(SILENCE);
      }
      // A device that fell asleep says nothing.
      const isMoving = context.state !== 'running' || context.currentTime !== reachedSeconds;
      reachedSeconds = context.currentTime;
      if (isMoving) movedAtMs = performance.now();
      else if (performance.now() - movedAtMs > STANDSTILL_MS) await moveTo(SILENCE);
    }
  }

  // The device is gone, or the browser's audio process.
  context.addEventListener('error', () => void moveTo(SILENCE));
  // Without any device, a context believes for ever that it plays on one.
  hasDevice().then(
    (isThere) => void (isThere || moveTo(SILENCE)),
    () => {},
  );
  void watch();
}
