/** Sound that can be told apart at every frame: reproducible noise, another one in each channel. */
export function createNoise(frames: number, channelCount = 2): Float32Array[] {
  return Array.from({ length: channelCount }, (_, channel) => {
    let state = channel + 1;
    return Float32Array.from({ length: frames }, () => {
      state ^= state << 13;
      state ^= state >>> 17;
      state ^= state << 5;
      return state / 2 ** 31;
    });
  });
}

/** A WAV file of 32-bit floats, which every decoder gives back bit by bit. */
export function createWaveFile(
  channels: readonly Float32Array[],
  sampleRate: number,
  name = 'noise.wav',
): File {
  const frames = channels[0]!.length;
  const frameBytes = channels.length * 4;
  const view = new DataView(new ArrayBuffer(44 + frames * frameBytes));
  const text = (at: number, value: string) => {
    for (let index = 0; index < value.length; index++) view.setUint8(at + index, value.charCodeAt(index));
  };
  text(0, 'RIFF');
  view.setUint32(4, 36 + frames * frameBytes, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 3, true);
  view.setUint16(22, channels.length, true);
  view.setUint32(24, sampleRate, true);
  view.setUint32(28, sampleRate * frameBytes, true);
  view.setUint16(32, frameBytes, true);
  view.setUint16(34, 32, true);
  text(36, 'data');
  view.setUint32(40, frames * frameBytes, true);
  for (let frame = 0; frame < frames; frame++)
    for (const [channel, samples] of channels.entries())
      view.setFloat32(44 + frame * frameBytes + channel * 4, samples[frame]!, true);
  return new File([view], name, { type: 'audio/wav' });
}
