/** Keeps everything that comes through, frame by frame, and notices when the audio thread skipped some. */
const RECORDER = `
registerProcessor('heard-audio', class extends AudioWorkletProcessor {
  constructor({ processorOptions: { frames } }) {
    super();
    this.channels = [new Float32Array(frames), new Float32Array(frames)];
    this.firstFrame = null;
    this.gaps = [];
    this.port.onmessage = () => {
      const { channels, firstFrame, nextFrame, gaps } = this;
      this.port.postMessage({ channels, firstFrame, nextFrame, gaps });
    };
  }
  process([input]) {
    if (this.firstFrame === null) this.firstFrame = this.nextFrame = currentFrame;
    // The clock may tell the last quantum's frame again; it never runs ahead.
    const frame = Math.max(currentFrame, this.nextFrame);
    if (frame !== this.nextFrame) this.gaps.push([this.nextFrame, frame]);
    this.nextFrame = frame + 128;
    input.forEach((samples, channel) => this.channels[channel]?.set(samples, frame - this.firstFrame));
    return true;
  }
})`;

export interface HeardAudio {
  readonly channels: readonly Float32Array[];
  /** The frame of the audio clock at which the recording begins. */
  readonly firstFrame: number;
  readonly nextFrame: number;
  /** Stretches that the audio thread skipped, by their first frame and the first one after them. */
  readonly gaps: readonly (readonly [from: number, to: number])[];
}

/**
 * Stands in for the page's audio device: every audio context that the page opens runs at `sampleRate` unless
 * told otherwise, and what reaches its speakers is recorded.
 */
export function plugInAudioDevice({
  sampleRate,
  seconds = 5,
  blockSeconds = 0.15,
}: {
  readonly sampleRate: number;
  readonly seconds?: number;
  /** How much the device takes at once; the more it is, the more time a busy machine has for each command. */
  readonly blockSeconds?: number;
}) {
  const Original = globalThis.AudioContext;
  const recorders: Promise<AudioWorkletNode>[] = [];
  const contexts: AudioContext[] = [];

  class DeviceContext extends Original {
    readonly speakers: GainNode;

    constructor(options?: AudioContextOptions) {
      super({ sampleRate, ...options });
      this.speakers = new GainNode(this, { channelCount: 2, channelCountMode: 'explicit' });
      this.speakers.connect(super.destination);
      contexts.push(this);
      const recorder = this.#record();
      recorders.push(recorder);
      // A context may be closed before anybody listens.
      recorder.catch(() => {});
    }

    override get destination(): AudioDestinationNode {
      return this.speakers as unknown as AudioDestinationNode;
    }

    override get baseLatency(): number {
      return blockSeconds;
    }

    async #record(): Promise<AudioWorkletNode> {
      const address = URL.createObjectURL(new Blob([RECORDER], { type: 'text/javascript' }));
      await this.audioWorklet.addModule(address);
      URL.revokeObjectURL(address);
      const processorOptions = { frames: Math.ceil(this.sampleRate * seconds) };
      const recorder = new AudioWorkletNode(this, 'heard-audio', { processorOptions });
      this.speakers.connect(recorder).connect(super.destination);
      return recorder;
    }
  }
  globalThis.AudioContext = DeviceContext;

  return {
    contexts,
    /** Resolves when the newest context is being recorded. */
    ready: () => recorders.at(-1),
    async read(): Promise<HeardAudio> {
      const recorder = (await recorders.at(-1))!;
      return new Promise((resolve) => {
        recorder.port.onmessage = ({ data }) => resolve(data);
        recorder.port.postMessage('read');
      });
    },
    async unplug(): Promise<void> {
      globalThis.AudioContext = Original;
      await Promise.all(contexts.map((context) => context.state !== 'closed' && context.close()));
    },
  };
}
