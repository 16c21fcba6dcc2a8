// A recorded clip in place of the stage's microphone, for tests. The function runs in the stage's page; it is sent as
// text, so it holds all that it needs, and the clip comes as a value beside it.

interface AudioTrack {
  stop(): void;
}
interface AudioStream {
  clone(): AudioStream;
  getTracks(): readonly AudioTrack[];
}
interface Clip {
  readonly sampleRate: number;
  readonly duration: number;
  readonly numberOfChannels: number;
}
interface ClipPlayer {
  buffer: Clip | null;
  loop: boolean;
  connect(target: object): void;
  start(): void;
  stop(): void;
}
/**
 * Declares just the parts used below, for the type checker; the class itself is the browser's.
 */
declare class AudioContext {
  readonly state: string;
  readonly currentTime: number;
  resume(): Promise<void>;
  close(): Promise<void>;
  decodeAudioData(bytes: ArrayBuffer): Promise<Clip>;
  createBufferSource(): ClipPlayer;
  createMediaStreamDestination(): { readonly stream: AudioStream };
}
type GetUserMedia = (constraints?: { readonly audio?: unknown }) => Promise<AudioStream>;
declare const navigator: { readonly mediaDevices: { getUserMedia: GetUserMedia } };

interface Fixture {
  readonly status: Readonly<Record<string, unknown>>;
  dispose(): void;
}

/** Settles with what the fixture says of itself once the clip plays, or can't. */
export async function installRecordedAudio(audioBase64: string): Promise<Fixture['status']> {
  // Both values live on the page, so they outlast a call: the fixture lets the next installation
  // dispose of this one, and the symbol tells which installation is the latest.
  const page = globalThis as { __tesselTestAudioSource?: Fixture; __tesselTestAudioGeneration?: symbol };
  // Has to come before getUserMedia is read below, so that the function remembered there is the
  // page's own and not the previous fixture's.
  page.__tesselTestAudioSource?.dispose();
  const generation = Symbol('recorded audio');
  page.__tesselTestAudioGeneration = generation;

  const context = new AudioContext();
  const player = context.createBufferSource();
  const destination = context.createMediaStreamDestination();
  const devices = navigator.mediaDevices;
  const ownGetUserMedia = devices.getUserMedia;
  let isDisposed = false;
  // Replaced as the preparation moves on. It is called at each reading of status, so the context
  // state and the elapsed seconds are those of that moment.
  let readStatus = (): Fixture['status'] => ({ ok: false, phase: 'preparing' });

  const close = () => {
    if (context.state !== 'closed') context.close();
  };

  async function prepare() {
    try {
      // Started here but awaited only after decoding, so that both go on side by side.
      const resumed = context.resume();
      // atob gives one character for each byte, with codes from 0 to 255; text that isn't base64
      // throws and ends in the error status.
      const bytes = Uint8Array.from(atob(audioBase64), (letter) => letter.charCodeAt(0));
      const clip = await context.decodeAudioData(bytes.buffer);
      const tooLate = new Promise((_, reject) =>
        setTimeout(() => reject(new Error('Test audio context did not resume')), 5000),
      );
      // A browser may leave resume pending for as long as the page isn't allowed to play sound, so
      // the wait has an end after five seconds.
      await Promise.race([resumed, tooLate]);
      // The clip may have been disposed of or replaced during the awaits above; the throw leads to
      // the catch, which closes this context before anything plays.
      if (isDisposed || page.__tesselTestAudioGeneration !== generation) {
        throw new Error('Test audio replaced');
      }
      player.buffer = clip;
      player.loop = true;
      player.connect(destination);
      const startedAt = context.currentTime;
      player.start();
      readStatus = () => ({
        ok: true,
        phase: 'ready',
        sampleRate: clip.sampleRate,
        duration: clip.duration,
        channels: clip.numberOfChannels,
        contextState: context.state,
        elapsedPlaybackSeconds: Math.max(0, context.currentTime - startedAt),
      });
    } catch (error) {
      close();
      readStatus = () => ({ ok: false, phase: 'error', error: String(error) });
    }
  }
  const prepared = prepare();

  const getRecordedAudio: GetUserMedia = async (constraints) => {
    // Requests without audio go to the page's own function, called on devices because it needs
    // that as its this.
    if (!constraints?.audio) return ownGetUserMedia.call(devices, constraints);
    await prepared;
    const { ok, error } = readStatus();
    if (!ok || isDisposed) throw new Error(typeof error === 'string' ? error : 'Test audio replaced');
    // Each caller gets its own tracks, so stopping them doesn't silence the clip for the others.
    return destination.stream.clone();
  };
  // Set before the preparation is awaited, so an early request for audio waits for the clip
  // instead of opening the microphone.
  devices.getUserMedia = getRecordedAudio;

  const fixture: Fixture = {
    get status() {
      return readStatus();
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      // Gives the own function back only if nobody has put another in its place since.
      if (devices.getUserMedia === getRecordedAudio) devices.getUserMedia = ownGetUserMedia;
      // A player that was never started throws when it is stopped, and the status is ok only after
      // start.
      if (readStatus().ok) player.stop();
      for (const track of destination.stream.getTracks()) track.stop();
      close();
      if (page.__tesselTestAudioSource === fixture) delete page.__tesselTestAudioSource;
    },
  };
  page.__tesselTestAudioSource = fixture;
  // prepare catches its own errors, so a clip that can't play settles here with an error status
  // and its fixture stays installed.
  await prepared;
  return fixture.status;
}
