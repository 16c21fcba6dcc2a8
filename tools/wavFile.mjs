/** @typedef {{ sampleRate: number, channels: Float32Array[] }} WavFile */

const INTEGER = 1;
const FLOAT = 3;
const EXTENSIBLE = 0xfffe;

/** How one sample is read, by format and width in bits. */
const READERS = {
  /** @type {Record<number, (bytes: Buffer, at: number) => number>} */
  [INTEGER]: {
    8: (bytes, at) => bytes.readUInt8(at) / 128 - 1,
    16: (bytes, at) => bytes.readInt16LE(at) / 2 ** 15,
    24: (bytes, at) => bytes.readIntLE(at, 3) / 2 ** 23,
    32: (bytes, at) => bytes.readInt32LE(at) / 2 ** 31,
  },
  /** @type {Record<number, (bytes: Buffer, at: number) => number>} */
  [FLOAT]: {
    32: (bytes, at) => bytes.readFloatLE(at),
    64: (bytes, at) => bytes.readDoubleLE(at),
  },
};

/**
 * Reads uncompressed sound.
 * @param {Buffer} bytes
 * @returns {WavFile}
 */
export function readWavFile(bytes) {
  if (bytes.toString('latin1', 0, 4) !== 'RIFF' || bytes.toString('latin1', 8, 12) !== 'WAVE')
    throw new Error('This is no WAV file.');
  let layout = null;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const body = at + 8;
    if (name === 'fmt ') {
      const code = bytes.readUInt16LE(body);
      layout = {
        format: code === EXTENSIBLE ? bytes.readUInt16LE(body + 24) : code,
        channelCount: bytes.readUInt16LE(body + 2),
        sampleRate: bytes.readUInt32LE(body + 4),
        bits: bytes.readUInt16LE(body + 14),
      };
    } else if (name === 'data' && layout) {
      const { format, channelCount, sampleRate, bits } = layout;
      const read = READERS[/** @type {1 | 3} */ (format)]?.[bits];
      if (!read || channelCount === 0) throw new Error('Only uncompressed WAV files can be read.');
      const width = bits / 8;
      const frameCount = Math.floor(Math.min(size, bytes.length - body) / (width * channelCount));
      const channels = Array.from({ length: channelCount }, (_, channel) =>
        Float32Array.from({ length: frameCount }, (_, frame) =>
          read(bytes, body + (frame * channelCount + channel) * width),
        ),
      );
      return { sampleRate, channels };
    }
    at = body + size + (size % 2);
  }
  throw new Error('This WAV file holds no sound.');
}
