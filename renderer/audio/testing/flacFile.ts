const RATE = 48000;
const FRAME_SAMPLES = 65535;

function computeCrc(bytes: readonly number[], bits: 8 | 16, polynomial: number): number {
  const top = 1 << (bits - 1);
  let crc = 0;
  for (const byte of bytes) {
    crc ^= byte << (bits - 8);
    for (let bit = 0; bit < 8; bit++) crc = crc & top ? (crc << 1) ^ polynomial : crc << 1;
    crc &= 2 * top - 1;
  }
  return crc;
}

/** As the format writes numbers: like the letters of UTF-8. */
function encodeNumber(value: number): number[] {
  if (value < 0x80) return [value];
  if (value < 0x800) return [0xc0 | (value >> 6), 0x80 | (value & 63)];
  return [0xe0 | (value >> 12), 0x80 | ((value >> 6) & 63), 0x80 | (value & 63)];
}

/** An hour of silence in 40 kB, up to a whole day; `announcedSeconds` is what the file says of its length, 0 nothing. */
export function createSilentFlac(seconds: number, announcedSeconds: number): Uint8Array<ArrayBuffer> {
  const samples = announcedSeconds * RATE;
  const frameSize = [FRAME_SAMPLES >> 8, FRAME_SAMPLES & 255];
  const bytes = [...new TextEncoder().encode('fLaC'), 0x80, 0, 0, 34, ...frameSize, ...frameSize];
  // No sizes of frames; 48000 Hz, one channel, 16 bits, the length; no checksum of the sound.
  bytes.push(0, 0, 0, 0, 0, 0, RATE >> 12, (RATE >> 4) & 255, (RATE & 15) << 4, 0xf0);
  for (let shift = 24; shift >= 0; shift -= 8) bytes.push(Math.floor(samples / 2 ** shift) & 255);
  bytes.push(...new Array(16).fill(0));
  const count = Math.ceil((seconds * RATE) / FRAME_SAMPLES);
  for (let number = 0; number < count; number++) {
    const frame = [0xff, 0xf8, 0x7a, 0x08, ...encodeNumber(number), 0xff, 0xfe];
    frame.push(computeCrc(frame, 8, 0x07), 0, 0, 0);
    const crc = computeCrc(frame, 16, 0x8005);
    bytes.push(...frame, crc >> 8, crc & 255);
  }
  return Uint8Array.from(bytes);
}
