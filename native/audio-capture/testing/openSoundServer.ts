import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';

const RATE = 48000;

/** Endless, and whole after each piece: every frequency that divides by 10 fits. */
function* tone(frequency: number): Generator<Buffer> {
  const samples = new Float32Array((2 * RATE) / 10);
  for (let at = 0; at < samples.length; at++)
    samples[at] = 0.3 * Math.sin((2 * Math.PI * frequency * (at >> 1)) / RATE);
  while (true) yield Buffer.from(samples.buffer);
}

/** A sound server of its own, without any device, and programs that play through it. */
export async function openSoundServer() {
  const folder = mkdtempSync(join(tmpdir(), 'tessel-sound-'));
  const socket = join(folder, 'socket');
  const address = `unix:${socket}`;
  const env = { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder, PULSE_SERVER: address };
  const children = new Set<ChildProcess>();
  const closeAll = () => {
    for (const child of children) child.kill('SIGKILL');
  };
  process.on('exit', closeAll);
  const own = <Child extends ChildProcess>(child: Child) => {
    children.add(child);
    child.once('exit', () => children.delete(child));
    return child;
  };
  const modules = [
    `module-native-protocol-unix socket=${socket}`,
    `module-null-sink sink_name=out rate=${RATE}`,
  ];
  const server = own(
    spawn(
      'pulseaudio',
      [
        ...['-n', '--daemonize=no', '--exit-idle-time=-1', '--use-pid-file=no'],
        ...modules.flatMap((module) => ['-L', module]),
      ],
      { env: { ...env, PULSE_SERVER: '' }, stdio: 'ignore' },
    ),
  );
  while (spawnSync('pactl', ['info'], { env, stdio: 'ignore' }).status !== 0) {
    if (server.exitCode !== null) throw new Error('The sound server could not be started.');
    await new Promise((resolve) => setTimeout(resolve, 50));
  }

  return {
    /** For the programs that are to play here. */
    env: { PULSE_SERVER: address },
    /** Starts a program of this name that plays a tone until it is killed. */
    play(name: string, frequency: number) {
      const program = join(folder, name);
      if (!existsSync(program))
        copyFileSync(spawnSync('which', ['pacat'], { encoding: 'utf8' }).stdout.trim(), program);
      const format = ['--raw', '--format=float32le', `--rate=${RATE}`, '--channels=2', '--latency-msec=50'];
      const player = own(
        spawn(program, ['--playback', ...format, `--client-name=${name}`], {
          env,
          stdio: ['pipe', 'ignore', 'ignore'],
        }),
      );
      player.stdin.on('error', () => {});
      Readable.from(tone(frequency)).pipe(player.stdin);
      return player;
    },
    server,
    close() {
      process.off('exit', closeAll);
      closeAll();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export type SoundServer = Awaited<ReturnType<typeof openSoundServer>>;

/** How strong one frequency is in a signal; a tone's amplitude. */
export function readTone(samples: Float32Array, frequency: number): number {
  let [cosine, sine] = [0, 0];
  for (const [at, sample] of samples.entries()) {
    const angle = (2 * Math.PI * frequency * at) / RATE;
    cosine += sample * Math.cos(angle);
    sine += sample * Math.sin(angle);
  }
  return (2 * Math.hypot(cosine, sine)) / samples.length;
}
