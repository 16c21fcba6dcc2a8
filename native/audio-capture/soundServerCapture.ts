import type { CaptureTarget, NativeCapture } from './contract';
import { type SoundServerState, watchSoundServer } from './soundServer';
import { createStreamMixer, SAMPLE_RATE } from './streamMixer';
import { startTiedProcess, type TiedProcess } from './tiedProcess';

const MIX_INTERVAL_MS = 10;
const FORMAT = ['--raw', '--format=float32le', `--rate=${SAMPLE_RATE}`, '--channels=2', '--latency-msec=10'];
/** After the end of its stream, PipeWire would else let a recorder go on with the microphone. */
const RECORD = [...FORMAT, '--property=node.dont-reconnect=true'];

/** Captures every stream that the target plays, each by a recorder of its own, for as long as it is there. */
export function createSoundServerCapture(
  { type, processes, ownerPids = [] }: CaptureTarget,
  /** Hears what is played while the capture is open, and null when nobody follows it any more. */
  onState: (state: SoundServerState | null) => void,
): NativeCapture {
  const named = new Set(type === 'system' ? ownerPids : processes.map(({ pid }) => pid));
  const isWanted = (pid: number) => named.has(pid) === (type === 'application');
  const mixer = createStreamMixer();
  /** One for each stream, by its index. */
  const recorders = new Map<number, TiedProcess>();
  let watch: ReturnType<typeof watchSoundServer> | null = null;
  let played: SoundServerState['streams'] = [];
  let timer: ReturnType<typeof setInterval> | undefined;
  let onFrames = () => {};
  let phase = 'new';
  let reason = 'none';

  function record(index: number): void {
    const recorder = startTiedProcess('parec', [...RECORD, `--monitor-stream=${index}`]);
    const stream = mixer.addStream();
    recorder.stdout.on('data', (bytes: Buffer) => {
      stream.write(bytes);
      onFrames();
    });
    recorders.set(index, recorder);
    void recorder.gone.then(() => {
      stream.end();
      recorders.delete(index);
      // It ends with its stream, and when the stream moves to another device.
      if (phase === 'running') void watch?.refresh();
    });
  }

  function recordPlayed(): void {
    if (phase !== 'running') return;
    for (const { index, pid } of played) if (isWanted(pid) && !recorders.has(index)) record(index);
  }

  function follow(state: SoundServerState): void {
    onState(state);
    played = state.streams;
    recordPlayed();
  }

  return {
    async open() {
      watch = watchSoundServer({
        onState: follow,
        onLost() {
          phase = 'stopped';
          reason = 'sound-server-lost';
          onState(null);
        },
      });
      // By the start it mostly has an answer. The start doesn't wait for one: what is captured meanwhile would grow old.
      void watch.refresh();
      phase = 'open';
      return { sampleRate: SAMPLE_RATE, channels: 2, maxCallbackFrames: 4096 };
    },
    progress: () => ({ phase, reason, ...mixer.readCounters(), initialDiscontinuity: false }),
    async start(hear = onFrames) {
      if (phase !== 'open') throw Object.assign(new Error(reason), { code: reason });
      onFrames = hear;
      phase = 'running';
      timer = setInterval(mixer.mix, MIX_INTERVAL_MS);
      recordPlayed();
    },
    read: mixer.read,
    async close() {
      phase = 'closed';
      clearInterval(timer);
      onState(null);
      await Promise.all([watch?.close(), ...[...recorders.values()].map((recorder) => recorder.end())]);
    },
  };
}
