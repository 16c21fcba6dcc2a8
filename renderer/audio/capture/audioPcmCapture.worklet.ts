import { createPcmCaptureTap, type PcmCaptureCommand, type PcmCaptureOptions } from './pcmCaptureTap';

// What the audio thread's scope offers; the page's own library doesn't know it.
declare const currentFrame: number;
declare const sampleRate: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(
  name: string,
  processor: new (options: { processorOptions: PcmCaptureOptions }) => AudioWorkletProcessor,
): void;

/** A silent listener on the audio thread: it copies its input and puts out nothing. */
class AudioPcmCapture extends AudioWorkletProcessor {
  readonly #tap;

  constructor({ processorOptions }: { processorOptions: PcmCaptureOptions }) {
    super();
    this.#tap = createPcmCaptureTap({
      options: processorOptions,
      sampleRate,
      readFrame: () => currentFrame,
      nodePort: this.port,
    });
    this.port.onmessage = ({ data }: MessageEvent<PcmCaptureCommand>) => this.#tap.command(data);
  }

  process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean {
    return this.#tap.render(inputs[0]!, outputs[0]![0]!.length);
  }
}

registerProcessor('tessel-pcm-capture', AudioPcmCapture);
